/*
 * Connects gifts to the page: one path lets a giver open the choosing dialog, the other queues
 * received gifts and announces them. Live events and gifts stored in the account feed the same
 * queue, and both dialogs load their code only when needed.
 */
import type { ContaPropria } from '../../protocolo/registros.ts';
import { fundoPorId } from '../../regras/fundos.ts';
import { anunciarGuardados } from '../anunciar-guardados.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { comFolha } from '../tela-a-pedido.ts';
import { criarFila } from '../ui/index.ts';
import type { QuemRecebe } from './dar.ts';

type Presente = ContaPropria['presentesNovos'][number];

/** As bordas que o fundador dá: quem dá escolhe, e quem recebe fica sabendo. */
export function ligarPresentes(nucleo: Nucleo) {
  const { pagina, ligacao, pedir, trazer } = nucleo;

  const recebidos = criarFila({
    async preparar({ fundo, de }: Presente) {
      const borda = fundoPorId.get(fundo);
      // An id with no known border gives null, and the announcement's code is not even loaded.
      return borda ? (await comFolha(import('./recebido.ts'))).recebido(nucleo, borda, de) : null;
    },
    // Quem fecha sem escolher também já sabe.
    aoVerTodos: () => pedir('POST', '/presentes/vistos').catch(() => {}),
  });
  ligacao.ouvir('presente:recebido', ({ presente, usuario }) => {
    // The account that came with the gift is stored first, so the announcement is queued over
    // up-to-date state.
    pagina.mudar({ eu: usuario });
    recebidos.por(presente);
  });

  return {
    async dar(pessoa: QuemRecebe): Promise<void> {
      const tela = await trazer(comFolha(import('./dar.ts')));
      tela?.darPresente(nucleo, pessoa);
    },
    mostrar: () => anunciarGuardados(nucleo, () => recebidos.porGuardados(pagina.estado.eu?.presentesNovos)),
  };
}
