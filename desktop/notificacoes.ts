import type { PessoaComFoto } from '../shared/client/avatares.ts';
import { el } from '../shared/client/dom.ts';
import type { Pagina, Plataforma } from '../shared/client/pagina.ts';
import { iniciaisDe } from '../shared/regras/texto.ts';
import { baixarFoto, desenharFoto } from './foto.ts';
import type { DesktopStream } from './ponte.ts';

const LADO = 128;
const COR_PADRAO = '#7c5cff';
/** Numa linha lenta, o aviso chegaria depois da conversa. */
const FOTO_MAX_MS = 2000;

async function desenharIniciais(pincel: CanvasRenderingContext2D, { usuario, cor }: PessoaComFoto): Promise<void> {
  pincel.fillStyle = cor || COR_PADRAO;
  pincel.fillRect(0, 0, LADO, LADO);
  const letra = `bold 56px ${getComputedStyle(document.body).fontFamily}`;
  const iniciais = iniciaisDe(usuario) || '?';
  // Ainda por chegar, a letra da página sairia trocada pela do sistema.
  await document.fonts.load(letra, iniciais).catch(() => {});
  Object.assign(pincel, { fillStyle: '#fff', font: letra, textAlign: 'center', textBaseline: 'middle' });
  pincel.fillText(iniciais, LADO / 2, LADO / 2 + 3);
}

/** A pessoa num círculo, em PNG. `certa` diz se é como ela é: com foto, as iniciais são só para uma vez. */
async function desenhar(pessoa: PessoaComFoto): Promise<{ png: string; certa: boolean }> {
  const tela = el('canvas', { width: LADO, height: LADO });
  const pincel = tela.getContext('2d') as CanvasRenderingContext2D;
  pincel.arc(LADO / 2, LADO / 2, LADO / 2, 0, 2 * Math.PI);
  pincel.clip();
  const { id, avatar } = pessoa;
  const espera = AbortSignal.timeout(FOTO_MAX_MS);
  const foto = id && avatar ? await baixarFoto(id, avatar, espera).catch(() => null) : null;
  if (foto) desenharFoto(pincel, foto);
  else await desenharIniciais(pincel, pessoa);
  return { png: tela.toDataURL('image/png'), certa: foto !== null || !avatar };
}

const prontas = new Map<string, string>();

async function fotoDe(pessoa: PessoaComFoto | undefined): Promise<string | null> {
  if (!pessoa?.id) return null;
  const chave = `${pessoa.id}|${pessoa.avatar ?? ''}`;
  const pronta = prontas.get(chave);
  if (pronta) return pronta;
  const { png, certa } = await desenhar(pessoa);
  if (certa) prontas.set(chave, png);
  return png;
}

/** Avisa pelo sistema, com a foto de quem escreveu. Sem a casca, a página avisa como num navegador. */
export function criarNotificar({ notificacoes }: Partial<DesktopStream>): Plataforma['notificar'] {
  if (!notificacoes) return undefined;
  return async ({ titulo, corpo, alvo = null, autor }) => {
    const icone = await fotoDe(autor).catch(() => null);
    notificacoes.mostrar({ titulo, corpo, alvo, icone });
  };
}

/** A casca já trouxe a janela para a frente: aqui se abre a conversa. */
export function ligarNotificacoes(pagina: Pagina, { notificacoes }: Partial<DesktopStream>): void {
  notificacoes?.aoClicar((alvo) => {
    if (alvo) pagina.notificacoes.abrir(alvo);
  });
}
