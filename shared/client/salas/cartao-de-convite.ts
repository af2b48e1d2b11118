/*
 * Finds invite codes in a conversation's text, decides whether a code is really an invite, and
 * builds the card that shows the room and accepts the invite. The module-level set ties the first
 * two steps together: a code the server calls unknown is added while checking, and later searches
 * of any text skip it for as long as the page lives. The card is returned at once in a loading
 * state and fills itself in when its own request ends.
 */
import type { LinhaDaSala } from '../../protocolo/registros.ts';
import { iniciaisDe } from '../../regras/texto.ts';
import { ErroApi, textoDaFalha } from '../api.ts';
import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import { partesComLinks } from '../links.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';

const RE_CONVITE = /\/convite\/([a-z\d]{4,16})\b/i;

/** Os que outros sites escrevem do mesmo jeito, e o servidor já disse que não conhece. */
const desconhecidos = new Set<string>();

/** O código do primeiro convite de um texto, como o servidor o conhece. */
export function conviteNoTexto(texto: string): string | null {
  // Upper case makes `/convite/ab12` and `/convite/AB12` the same code, both for the set and for
  // the comparison in `ehConvite`.
  const codigo = RE_CONVITE.exec(texto)?.[1]?.toUpperCase() ?? null;
  return codigo !== null && desconhecidos.has(codigo) ? null : codigo;
}

/**
 * Se o endereço com jeito de convite é um. Num link daqui é sempre; no de outro site só o servidor sabe, porque o nosso
 * pode ter mudado de endereço.
 */
export function ehConvite(
  texto: string,
  codigo: string,
  { pedir, plataforma }: Pick<Nucleo, 'pedir' | 'plataforma'>,
): true | Promise<boolean> {
  const link = partesComLinks(texto).find((parte) => 'href' in parte && conviteNoTexto(parte.href) === codigo);
  // A relative `servidor` resolves against the page's address, so there is always a host to
  // compare.
  const nosso = new URL(`${plataforma.servidor}/`, location.href).host;
  // A link to this host is settled without a request, so callers get either a plain `true` or a
  // promise and must handle both.
  if (!link || !('href' in link) || new URL(link.href).host === nosso) return true;
  return pedir('GET', `/convites/${encodeURIComponent(codigo)}`).then(
    () => true,
    (erro) => {
      // Only the explicit `desconhecido` answer means no. A network failure or another refusal
      // still counts as an invite, and nothing is remembered.
      const conhecido = !(erro instanceof ErroApi) || erro.corpo?.codigo !== 'desconhecido';
      if (!conhecido) desconhecidos.add(codigo);
      return conhecido;
    },
  );
}

/** O cartão de um convite mandado numa conversa: entra-se na sala sem sair dela. */
export function cartaoDeConvite(
  codigo: string,
  { pedir, plataforma }: Pick<Nucleo, 'pedir' | 'plataforma'>,
  { aoEntrar }: { aoEntrar: (sala: LinhaDaSala) => unknown },
): HTMLElement {
  const icone = el('span', { class: 'cartao-convite-icone', 'aria-hidden': 'true' });
  const nome = el('b', {}, 'Carregando…');
  const detalhe = el('small');
  // Disabled until `mostrar` has the room's details, so an invite can't be accepted before it is
  // known to load.
  const botaoDeEntrar = botao('Entrar', entrar, { class: 'btn btn-primario cartao-convite-btn', disabled: true });
  const cartao = el(
    'div',
    { class: 'cartao-convite' },
    el('span', { class: 'cartao-convite-rotulo' }, 'Convite para uma sala'),
    el(
      'div',
      { class: 'cartao-convite-linha' },
      icone,
      el('span', { class: 'cartao-convite-txt' }, nome, detalhe),
      botaoDeEntrar,
    ),
  );

  async function mostrar(): Promise<void> {
    try {
      const { convite } = await pedir('GET', `/convites/${encodeURIComponent(codigo)}`);
      nome.textContent = convite.salaNome;
      detalhe.textContent = `${convite.membros} pessoa${convite.membros === 1 ? '' : 's'}`;
      icone.textContent = iniciaisDe(convite.salaNome);
      icone.style.background = convite.salaCor || 'var(--roxo)';
      botaoDeEntrar.disabled = false;
      if (!convite.salaIcone) return;
      // The initials stay until the image has loaded, so an icon that fails leaves them in place.
      const imagem = el('img', { alt: '', onload: () => icone.replaceChildren(imagem) });
      const versao = encodeURIComponent(convite.salaIcone);
      imagem.src = `${plataforma.servidor}/api/convites/${encodeURIComponent(codigo)}/icone?v=${versao}`;
    } catch (erro) {
      nome.textContent = 'Convite indisponível';
      detalhe.textContent = textoDaFalha(erro, 'Ele expirou ou já foi usado.');
      icone.textContent = '✕';
      cartao.classList.add('invalido');
      botaoDeEntrar.hidden = true;
    }
  }

  async function entrar(): Promise<void> {
    // Stops a second click while the request runs. Only a failure enables the button again; after
    // a success it stays disabled.
    botaoDeEntrar.disabled = true;
    botaoDeEntrar.textContent = 'Entrando…';
    try {
      const { sala } = await pedir('POST', `/convites/${encodeURIComponent(codigo)}/aceitar`);
      botaoDeEntrar.textContent = 'Você entrou ✓';
      aoEntrar(sala);
    } catch (erro) {
      botaoDeEntrar.disabled = false;
      botaoDeEntrar.textContent = 'Entrar';
      detalhe.textContent = textoDaFalha(erro, 'Não consegui entrar agora.');
    }
  }
  mostrar();
  return cartao;
}
