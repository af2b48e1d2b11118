import type { Mensagem } from '../../../protocolo/registros.ts';
import { ICONES } from '../../icones.ts';
import { copiarTexto, type GrupoDeMenu } from '../../ui/index.ts';
import type { AcoesDoChat } from './acoes.ts';

const REACOES_DO_MENU = ['👍', '❤️', '😂', '😮', '😢', '🔥'] as const;

/** Onde o menu foi pedido. */
interface Pedido {
  m: Mensagem;
  minha: boolean;
  /** O que estava sob o ponteiro. */
  sob: Element | null;
  /** Junto de quê abrir o que o menu ainda pergunta. */
  ancora: HTMLElement;
  selecao: string;
  acoes: AcoesDoChat;
}

const reacoes = ({ m, acoes }: Pedido): GrupoDeMenu => ({
  classe: 'msg-menu-reacoes',
  emLinha: REACOES_DO_MENU.map((emoji) => ({
    texto: emoji,
    dica: `Reagir com ${emoji}`,
    aoClicar: () => acoes.reagir(m, emoji),
  })),
});

const imagemSob = (sob: Element | null) => sob?.closest<HTMLImageElement>('img.anexo-imagem');

function daImagem({ sob, acoes: { aviso, baixar, copiarImagem } }: Pedido): GrupoDeMenu {
  const imagem = imagemSob(sob);
  if (!imagem) return [];
  // A que vem de um link não está guardada aqui: só há o endereço dela.
  const { url, nome = 'imagem' } = imagem.dataset;
  const endereco = new URL(url ?? imagem.src, location.href).href;
  return [
    { texto: 'Copiar imagem', icone: ICONES.copiar, aoClicar: () => copiarImagem(imagem) },
    url !== undefined && { texto: 'Salvar imagem', icone: ICONES.baixar, aoClicar: () => baixar(url, nome) },
    { texto: 'Abrir imagem', icone: ICONES.imagem, aoClicar: () => imagem.click() },
    { texto: 'Copiar link', icone: ICONES.link, aoClicar: () => copiarTexto(endereco, aviso, 'Link copiado.') },
  ];
}

/** Um telefone não tem como apontar para o vídeo: basta que a mensagem tenha um. */
function doTocador({ sob, ancora, acoes: { baixar } }: Pedido): GrupoDeMenu {
  const mensagem = (sob ?? ancora).closest('[data-msg-id]');
  const tocador = mensagem?.querySelector<HTMLMediaElement>(':is(video, audio)[data-url]');
  if (!tocador) return [];
  const { url = '', nome = '' } = tocador.dataset;
  const texto = tocador instanceof HTMLVideoElement ? 'Salvar vídeo' : 'Salvar áudio';
  return [{ texto, icone: ICONES.baixar, aoClicar: () => baixar(url, nome) }];
}

function doLink({ sob, acoes: { aviso } }: Pedido): GrupoDeMenu {
  const link = sob?.closest<HTMLAnchorElement>('a[href]');
  if (!link || imagemSob(sob)) return [];
  return [
    { texto: 'Abrir link', icone: ICONES.abrir, aoClicar: () => link.click() },
    { texto: 'Copiar link', icone: ICONES.link, aoClicar: () => copiarTexto(link.href, aviso, 'Link copiado.') },
  ];
}

function daMensagem({ m, minha, selecao, ancora, acoes }: Pedido): GrupoDeMenu {
  const { aviso } = acoes;
  const fixada = m.fixada_em !== null;
  return [
    selecao !== '' && { texto: 'Copiar', icone: ICONES.copiar, aoClicar: () => copiarTexto(selecao, aviso) },
    {
      texto: 'Adicionar reação',
      icone: ICONES.reagir,
      aoClicar: () => acoes.escolherEmoji(ancora, (emoji) => acoes.reagir(m, emoji)),
    },
    minha &&
      acoes.podeEscrever() &&
      m.texto !== '' &&
      !m.enquete && { texto: 'Editar mensagem', icone: ICONES.editar, aoClicar: () => acoes.editar(m) },
    acoes.podeEscrever() && { texto: 'Responder', icone: ICONES.responder, aoClicar: () => acoes.responder(m) },
    // Uma figurinha é da sala dela.
    !m.figurinha && { texto: 'Encaminhar', icone: ICONES.encaminhar, aoClicar: () => acoes.encaminhar(m) },
    acoes.podeFixar() && {
      texto: fixada ? 'Desafixar mensagem' : 'Fixar mensagem',
      icone: ICONES.fixar,
      aoClicar: () => acoes.fixar(m, !fixada),
    },
    m.texto !== '' &&
      selecao === '' && {
        texto: 'Copiar texto',
        icone: ICONES.copiar,
        aoClicar: () => copiarTexto(m.texto, aviso, 'Texto copiado.'),
      },
  ];
}

const apagar = ({ m, minha, acoes }: Pedido): GrupoDeMenu => [
  (minha || acoes.podeModerar()) && {
    texto: 'Apagar mensagem',
    icone: ICONES.lixeira,
    classe: 'perigo',
    aoClicar: () => acoes.apagar(m),
  },
];

/** O menu inteiro, na ordem em que aparece. O que uma mensagem ganhar de novo entra com uma linha. */
const GRUPOS: readonly ((pedido: Pedido) => GrupoDeMenu)[] = [reacoes, daImagem, doTocador, doLink, daMensagem, apagar];

/** Abre tudo o que dá para fazer com a mensagem e, no clique direito, com o que está sob o ponteiro. */
export function abrirMenuDaMensagem(m: Mensagem, onde: MouseEvent | HTMLElement, acoes: AcoesDoChat): void {
  const sob = onde instanceof MouseEvent && onde.target instanceof Element ? onde.target : null;
  if (sob?.closest('input, textarea')) return;
  if (onde instanceof MouseEvent) onde.preventDefault();
  const selecao = getSelection()?.toString().trim() ?? '';
  const ancora = onde instanceof HTMLElement ? onde : (sob?.closest<HTMLElement>('[data-msg-id]') ?? document.body);
  const pedido = { m, minha: acoes.euId() === m.usuario_id, sob, ancora, selecao, acoes };
  acoes.menu.abrir(
    GRUPOS.map((grupo) => grupo(pedido)),
    onde,
    'msg-menu',
  );
}
