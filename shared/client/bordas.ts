import type { Fundo } from '../regras/fundos.ts';
import { el } from './dom.ts';
import type { Nucleo } from './nucleo/nucleo.ts';
import type { AcaoDoModal } from './ui/index.ts';

/** A foto de alguém com uma borda que ela talvez não tenha. */
export function provar({ avatar }: Pick<Nucleo, 'avatar'>, pessoa: Parameters<Nucleo['avatar']>[0], fundo: string) {
  const prova = avatar({ ...pessoa, fundo });
  // Sem isto, o anúncio de que a pessoa trocou de fundo a vestiria também aqui.
  delete prova.dataset.uid;
  return prova;
}

/** A própria pessoa vestindo uma borda, sobre a luz dela. */
export function criarPalco(nucleo: Nucleo, fundo: Fundo | undefined, cor = fundo?.cor): HTMLElement {
  const { eu } = nucleo.pagina.estado;
  const palco = el('div', { class: 'loja-palco' }, eu && fundo && provar(nucleo, eu, fundo.id));
  if (cor) palco.style.setProperty('--cor', cor);
  return palco;
}

/** O nome de uma borda para quem a ganha. */
export const nomeDePresente = ({ nomePresente, nome }: Fundo): string => nomePresente || nome;

/** Uma borda que acabou de chegar, já na foto da pessoa. */
export const estreia = (nucleo: Nucleo, fundo: Fundo, nome: string, ...textos: (Node | string)[]): HTMLElement =>
  el(
    'div',
    { class: 'estreia' },
    criarPalco(nucleo, fundo),
    el('b', {}, nome),
    ...textos.map((texto) => el('p', {}, texto)),
  );

/** Vestir já a borda que se ganhou, ou deixar para depois. */
export function usarOuDeixar(nucleo: Nucleo, { id }: Fundo, festa: string): AcaoDoModal[] {
  const { pedir, tentar, pagina, aviso } = nucleo;
  let vestindo = false;
  return [
    { texto: 'Depois', aoClicar: (fechar) => fechar() },
    {
      texto: 'Usar agora',
      classe: 'btn-primario',
      async aoClicar(fechar) {
        if (vestindo) return;
        vestindo = true;
        const vestida = await tentar(pedir('POST', '/perfil/fundo', { fundo: id }));
        vestindo = false;
        if (!vestida) return;
        pagina.mudar({ eu: vestida.usuario });
        aviso(`Pronto! Todo mundo já vê a sua borda nova. ${festa}`);
        fechar();
      },
    },
  ];
}
