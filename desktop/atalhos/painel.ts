/*
 * Draws one row per action and records new combinations. The state is in mapa, erros and gravando,
 * and pintar redraws the rows from it, so a change to any of them must be followed by that call. A
 * recording lasts until a valid combination, Esc, another click or the loss of window focus, and
 * aoGravar marks its start and end so the owner can pause the shortcuts meanwhile.
 */
import { el } from '../../shared/client/dom.ts';
import type { AcaoDeAtalho, MapaDeAtalhos, ResultadoDosAtalhos } from '../ponte.ts';
import { ouvirTeclas } from './gravar.ts';
import { ACOES, limpar, repetidos } from './mapa.ts';
import { aceleradorDoEvento, motivoRecusa, paraTexto } from './teclas.ts';

type Erros = ResultadoDosAtalhos['erros'];

interface OpcoesDoPainel {
  atalhos: MapaDeAtalhos;
  /** O mapa inteiro, já limpo. */
  aoMudar: (mapa: MapaDeAtalhos) => void;
  aoGravar: (gravando: boolean) => void;
}

/** Uma linha para cada ação, com a combinação dela. Um clique na combinação grava outra. */
export function criarPainel({ atalhos, aoMudar, aoGravar }: OpcoesDoPainel) {
  let mapa = limpar(atalhos);
  /** O que a casca não aceitou. */
  let erros: Erros = {};
  /** `recusa` é o que a última tecla tinha de errado. */
  let gravando: { id: AcaoDeAtalho; calar: () => void; recusa: string | null } | null = null;

  function parar(): void {
    // Several paths end here, some with nothing being recorded. This check keeps aoGravar(false)
    // to one call per recording.
    if (!gravando) return;
    gravando.calar();
    gravando = null;
    pintar();
    aoGravar(false);
  }

  function mudar(id: AcaoDeAtalho, atalho?: string): void {
    // Without atalho the value is undefined and limpar drops the action: that is how the clear
    // button works.
    mapa = limpar({ ...mapa, [id]: atalho });
    delete erros[id];
    // Must come before aoMudar: ending the recording makes the owner resume the old shortcuts, and
    // the new map has to be the last one sent.
    parar();
    pintar();
    aoMudar(mapa);
  }

  function gravar(id: AcaoDeAtalho): void {
    // Read before parar, which empties gravando. A second click on the same row therefore only
    // cancels.
    const esta = gravando?.id === id;
    parar();
    if (esta) return;
    const calar = ouvirTeclas((tecla) => {
      if (tecla.key === 'Escape') return parar();
      const atalho = aceleradorDoEvento(tecla);
      if (atalho) return mudar(id, atalho);
      // A modifier alone has no reason of its own, so the previous refusal stays visible while the
      // person holds Ctrl for another try.
      if (gravando) gravando.recusa = motivoRecusa(tecla) ?? gravando.recusa;
      pintar();
    }, parar);
    gravando = { id, calar, recusa: null };
    pintar();
    aoGravar(true);
  }

  const linhas = ACOES.map(({ id, rotulo, dica }) => {
    const idDoErro = `erro-atalho-${id}`;
    const tecla = el('button', {
      type: 'button',
      class: 'atalho-tecla',
      'aria-describedby': idDoErro,
      onclick: () => gravar(id),
    });
    const tirar = el(
      'button',
      { type: 'button', class: 'btn-link', 'aria-label': `Limpar: ${rotulo}`, onclick: () => mudar(id) },
      'Limpar',
    );
    const erro = el('p', { class: 'atalho-erro', id: idDoErro, role: 'alert' });
    const texto = el('span', { class: 'ajuste-texto' }, el('b', {}, rotulo), el('small', {}, dica));
    return { id, rotulo, tecla, tirar, erro, linha: el('div', { class: 'ajuste' }, texto, tecla, tirar, erro) };
  });

  function pintar(): void {
    const emDobro = repetidos(mapa);
    for (const { id, rotulo, tecla, tirar, erro } of linhas) {
      const atalho = mapa[id];
      const agora = gravando?.id === id ? gravando : null;
      const grava = agora !== null;
      tecla.textContent = grava ? 'Pressione as teclas…' : atalho ? paraTexto(atalho) : 'sem atalho';
      tecla.ariaLabel = `${rotulo}: ${tecla.textContent}`;
      tecla.classList.toggle('gravando', grava);
      tecla.classList.toggle('vazia', !atalho && !grava);
      tirar.disabled = !atalho;
      const repetido = atalho && emDobro.has(atalho) ? 'Esse atalho está repetido em outra ação.' : '';
      // The refused key comes first, then the shell's error, then the repetition. With F5 on two
      // actions, both rows show the repetition unless something more urgent applies.
      erro.textContent = agora?.recusa ?? erros[id] ?? repetido;
      erro.hidden = erro.textContent === '';
    }
  }
  pintar();

  return {
    el: el('div', { class: 'atalhos' }, ...linhas.map(({ linha }) => linha)),
    /** Só estes valem agora; sem nenhum, todos foram aceitos. */
    mostrarErros(novos: Erros = {}): void {
      // A copy, because mudar deletes entries from it.
      erros = { ...novos };
      pintar();
    },
    destruir: parar,
  };
}
