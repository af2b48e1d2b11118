import { nomearPrint } from '../shared/client/colar-e-soltar.ts';
import type { Plataforma } from '../shared/client/pagina.ts';
import type { Bytes, DesktopStream, Imagem } from './ponte.ts';
import { SERVIDOR, token } from './sessao.ts';

const comoArquivo = ({ tipo, dados }: Imagem, nome: string): File => new File([dados], nome, { type: tipo });

/** O meio da parte da imagem que está na janela, e não na beira dela. */
function pontoNaTela(imagem: HTMLElement): [x: number, y: number] {
  const { left, right, top, bottom } = imagem.getBoundingClientRect();
  const meio = (inicio: number, fim: number, janela: number) =>
    Math.min(Math.max((inicio + fim) / 2, Math.max(inicio, 0) + 1), Math.min(fim, janela) - 1);
  return [meio(left, right, innerWidth), meio(top, bottom, innerHeight)];
}

function criarAreaDeTransferencia(
  area: DesktopStream['areaDeTransferencia'] | undefined,
): Plataforma['areaDeTransferencia'] {
  return (
    area && {
      async copiarImagem(imagem, png) {
        // Enquanto ela se prepara, a conversa pode rolar.
        const ponto = pontoNaTela(imagem);
        const dados: Promise<Bytes> = png.then((pronta) => pronta.arrayBuffer()).then((lida) => new Uint8Array(lida));
        const copiou = await dados.then(area.copiarImagem).catch(() => false);
        return copiou || area.copiarImagemNaTela(...ponto);
      },
      async colarImagem() {
        const copiada = await area.imagem().catch(() => null);
        return copiada && copiada.dados.length > 0 ? [nomearPrint(comoArquivo(copiada, 'image.png'))] : [];
      },
    }
  );
}

const CONVERSA_MIN = 170;

/** O que sobra da coluna para as transmissões e a conversa. */
function alturaLivre(coluna: HTMLElement): number {
  const emVolta = coluna.querySelectorAll('.cabecalho, .dm-chamada, .palco-barra, .divisor, .faixa-live');
  return [...emVolta].reduce((livre, parte) => livre - parte.getBoundingClientRect().height, coluna.clientHeight);
}

const medidaDoPalco: Plataforma['medidaDoPalco'] = {
  chave: 'quorbel.desk.palco',
  medir(coluna) {
    const livre = alturaLivre(coluna);
    return { padrao: livre * 0.6, maximo: livre - CONVERSA_MIN };
  },
};

/** O que a página do navegador responde sozinha, respondido pelo computador. */
export function criarPlataforma(ponte: Partial<DesktopStream>) {
  const { notificacoes, ociosoSegundos, areaDeTransferencia, escolherImagem } = ponte;
  return {
    servidor: SERVIDOR,
    token,
    // O aplicativo abre sempre no Início, e volta a ele quando a sala aberta acaba.
    lugarInicial: () => null,
    lugarAoPerderSala: () => null,
    pedidoInicial: () => null,
    mostrarNaoLidas: (total) => notificacoes?.naoLidas(total),
    medidaDoPalco,
    programa: 'Quorbel',
    // Para estar lá também depois de o aplicativo sair ou reiniciar.
    rascunhos: () => localStorage,
    ociosoDoSistema: ociosoSegundos,
    areaDeTransferencia: criarAreaDeTransferencia(areaDeTransferencia),
    escolherImagem:
      escolherImagem &&
      (async () => {
        try {
          const escolhida = await escolherImagem();
          return escolhida && comoArquivo(escolhida, escolhida.nome);
        } catch {
          // O que o sistema não deixa ler se diz como a imagem que não abre.
          return new File([], '', { type: 'image/png' });
        }
      }),
  } satisfies Partial<Plataforma>;
}
