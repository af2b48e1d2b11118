import { gravarTextoLocal, lerTextoLocal } from '../guardado.ts';

export const CHAVE = 'quorbel.cursor';
const DO_SISTEMA = 'sistema';
/** A página já nasce com ela, para o cursor do sistema não piscar enquanto abre. */
const CLASSE = 'cursor-quorbel';

const { classList } = document.documentElement;

/** Na página, e não no aparelho: sem onde guardar, a escolha vale até fechar. */
export const cursorLigado = (): boolean => classList.contains(CLASSE);

export function aplicarCursor(): void {
  classList.toggle(CLASSE, lerTextoLocal(CHAVE) !== DO_SISTEMA);
}

export function alternarCursor(): boolean {
  const ligado = classList.toggle(CLASSE);
  gravarTextoLocal(CHAVE, ligado ? null : DO_SISTEMA);
  return ligado;
}
