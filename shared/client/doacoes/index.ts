import { anunciarGuardados } from '../anunciar-guardados.ts';
import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import { icone, svgIcone } from '../icones.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { abridor, comFolha } from '../tela-a-pedido.ts';
import { criarFila } from '../ui/index.ts';
import type { Caminhos } from './caminhos.ts';

const CORACAO = svgIcone(
  '<path d="M12 19.5S4.5 15 4.5 9.6A3.9 3.9 0 0 1 12 7.8a3.9 3.9 0 0 1 7.5 1.8C19.5 15 12 19.5 12 19.5z"/>',
);

/** O botão 💜, e o agradecimento a quem doou. */
export function ligarDoacoes(nucleo: Nucleo, caminhos: Caminhos = {}) {
  const { casca, ligacao, pagina, pedir } = nucleo;
  const abrir = abridor(
    nucleo,
    () => import('./doar.ts'),
    ({ abrirDoacao }) => abrirDoacao(nucleo, caminhos),
  );

  casca.acoesDoTopo.append(
    botao([icone(CORACAO), el('span', { class: 'rotulo' }, 'Apoie o Quorbel')], abrir, {
      class: 'topo-acao',
      id: 'btn-doar',
      title: 'Apoie o Quorbel — doação por Pix',
      'aria-label': 'Apoie o Quorbel',
    }),
  );

  let totalAgradecido = 0;
  const porAgradecer = () => {
    const doacao = pagina.estado.eu?.porAgradecer;
    return doacao && doacao.resumo.centavos > totalAgradecido ? doacao : null;
  };
  const obrigados = criarFila({
    async preparar(_: 'obrigado') {
      const tela = await comFolha(import('./obrigado.ts'));
      // Lida só agora: enquanto esta esperava a vez, outra pode ter chegado.
      const doacao = porAgradecer();
      return doacao && tela.agradecer(doacao, caminhos);
    },
    aoVerTodos() {
      totalAgradecido = porAgradecer()?.resumo.centavos ?? totalAgradecido;
      pedir('POST', '/doacoes/agradecidas').catch(() => {});
    },
  });
  const agradecer = () => {
    if (porAgradecer()) obrigados.por('obrigado');
  };
  ligacao.ouvir('doacao:confirmada', ({ usuario }) => pagina.mudar({ eu: usuario }));

  return {
    abrir,
    /** Também a quem estava fora: quem paga pelo telefone sai daqui para o banco, e o fundador confere horas depois. */
    agradecer: () => anunciarGuardados(nucleo, agradecer),
  };
}
