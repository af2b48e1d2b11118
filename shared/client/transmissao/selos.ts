/*
 * Makes two badge builders for a person's row in the voice list, one for live screens and one for
 * cameras. Each reads `estado.transmissoes` when called, gives null if nothing fits, and otherwise
 * draws a button that hands the transmission to `assistir`, or an unclickable image on one's own
 * row.
 */
import type { Transmissao } from '../../protocolo/registros.ts';
import { el } from '../dom.ts';
import { ICONES, icone } from '../icones.ts';
import type { EstadoDaPagina } from '../nucleo/estado.ts';
import type { SeloDeVoz } from '../voz/linhas.ts';

/** Na linha de cada pessoa, o que ela transmite; um clique assiste. */
export function criarSelos({ estado }: EstadoDaPagina, assistir: (transmissao: Transmissao) => void) {
  function selo(camera: boolean, conteudo: () => Node): SeloDeVoz {
    return ({ usuarioId, usuario, canalId }, souEu, aVista) => {
      // The first match wins. A transmission without a channel fits any row, and one already in
      // `aVista` gets no badge.
      const transmissao = estado.transmissoes.find(
        (cada) =>
          cada.usuarioId === usuarioId &&
          (cada.tipo === 'camera') === camera &&
          (!cada.canalId || cada.canalId === canalId) &&
          !aVista?.has(cada.id),
      );
      if (!transmissao) return null;
      const minha = camera ? 'Sua câmera está ligada' : 'Você está transmitindo';
      const dela = camera
        ? `Câmera de ${usuario} — clique para ver`
        : `${usuario} está transmitindo — clique para assistir`;
      const dica = souEu ? minha : dela;
      // O segundo clique de um duplo destacaria a janela que o primeiro abriu.
      const abrir = ({ detail }: MouseEvent) => detail < 2 && assistir(transmissao);
      // Keyboard activation reports a `detail` of 0 and a first click 1, so both pass `abrir`.
      return el(
        souEu ? 'span' : 'button',
        {
          class: [camera ? 'selo-camera' : 'selo-live', souEu && 'meu'].filter(Boolean).join(' '),
          title: dica,
          'aria-label': dica,
          'data-id': `${transmissao.id}-selo`,
          ...(souEu ? { role: 'img' } : { type: 'button', onclick: abrir }),
        },
        conteudo(),
      );
    };
  }
  return {
    aoVivo: selo(false, () => el('span', { class: 'ao-vivo' }, 'AO VIVO')),
    camera: selo(true, () => icone(ICONES.camera)),
  };
}
