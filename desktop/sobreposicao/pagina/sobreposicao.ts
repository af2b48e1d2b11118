/*
 * Draws the voice panel and the notices from what the bridge sends. Each event updates estado or
 * editando and then redraws the whole panel through desenhar, which reads only those two and
 * reuses one criarPessoa row per sid. Dragging and the saved position belong to lugar, which asks
 * for editando at each press. The only thing sent back is the request to finish editing.
 */
import { arrumar, el } from '../../../shared/client/dom.ts';
import { ICONES, icone } from '../../../shared/client/icones.ts';
import { conhecerTeclado, paraTexto } from '../../atalhos/teclas.ts';
import type { EstadoDaSobreposicao } from '../../ponte.ts';
import { criarLugar } from './lugar.ts';
import { criarPessoa } from './pessoa.ts';
import { mostrarRecado } from './recado.ts';

/** A página por cima do jogo. Não tem conta nem rede: tudo o que mostra chega pela ponte. */
const ponte = window.sobreposicao;
const achar = (onde: string) => document.querySelector(onde) as HTMLElement;
const painel = achar('.painel');
const cabeca = achar('.painel-cabeca');
const canal = achar('.painel-cabeca > span');
const lista = achar('.pessoas');
const dica = achar('.barra p');
cabeca.prepend(icone(ICONES.volume));
conhecerTeclado();

let estado: Partial<EstadoDaSobreposicao> = {};
let editando = false;
const lugar = criarLugar(painel, () => editando);
/** Refeitas a cada sílaba, as fotos piscariam. */
let pessoas = new Map<string, ReturnType<typeof criarPessoa>>();

function desenhar(): void {
  const { avatar, nomes, pessoas: quais } = estado.aparencia ?? {};
  const todas = Array.isArray(estado.pessoas) ? estado.pessoas : [];
  const visiveis = todas.filter(({ falando }) => editando || quais !== 'falando' || falando);
  // Built from everyone, not just the visible, so a person hidden while silent keeps the same row
  // and photo for the next time they talk. Rows of those who left are dropped here.
  pessoas = new Map(todas.map(({ sid }) => [sid, pessoas.get(sid) ?? criarPessoa()]));
  arrumar(
    lista,
    visiveis.flatMap((pessoa) => {
      const comNome = editando || nomes === 'sempre' || (nomes === 'falando' && pessoa.falando);
      return pessoas.get(pessoa.sid)?.pintar(pessoa, comNome) ?? [];
    }),
  );
  document.body.classList.toggle('pequena', avatar === 'pequeno');
  canal.textContent = estado.canal || 'Canal de voz';
  // Must come before lugar.aplicar, which skips a hidden panel and measures the size it has with
  // the new content.
  painel.hidden = !estado.emVoz || (visiveis.length === 0 && !editando);
  lugar.aplicar();
}

/** As teclas de um atalho, como estão no teclado. */
const teclas = (atalho: string): (Node | string)[] =>
  paraTexto(atalho)
    .split(' + ')
    .flatMap((tecla, n) => [n > 0 ? ' + ' : '', el('kbd', {}, tecla)]);

ponte?.aoEstado((novo) => {
  // An empty message keeps the last state and just redraws it.
  estado = novo ?? estado;
  desenhar();
});
ponte?.aoModo(({ editando: agora, atalho }) => {
  editando = agora;
  document.body.classList.toggle('destravada', editando);
  dica.replaceChildren('Arraste o painel de voz para onde quiser. ', ...teclas(atalho), ' volta para o jogo.');
  // Locking can happen in mid-drag; this ends the drag and saves where the panel got to.
  if (!editando) lugar.soltar();
  desenhar();
});
ponte?.aoNotificacao(({ titulo, corpo }) => mostrarRecado({ titulo, corpo: [corpo] }));
ponte?.aoBoasVindas(({ atalho }) =>
  mostrarRecado({
    icone: '🎮',
    titulo: 'Sobreposição do Quorbel',
    corpo: ['Pressione ', ...teclas(atalho), ' para destravar.'],
    duraMs: 6000,
  }),
);

const concluir = () => ponte?.concluir();
achar('.barra button').addEventListener('click', concluir);
window.addEventListener('keydown', ({ key }) => {
  if (editando && key === 'Escape') concluir();
});
