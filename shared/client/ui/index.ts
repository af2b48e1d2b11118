export { escVaiAoInicio } from './escape.ts';
export {
  criarMenuContexto,
  criarPopover,
  type ItemDeMenu,
  type MenuDeContexto,
  type Popover,
  posicionarAncorado,
} from './flutuantes.ts';
export {
  type AcaoDoModal,
  type Confirmar,
  campoTexto,
  confirmar,
  type Modal,
  modal,
  type OpcoesDoModal,
} from './modal.ts';
export { entrar, ligarControlesFlutuantes, semMovimento } from './movimento.ts';
export { darTecladoAoMenu } from './teclado.ts';
export { type Aviso, criarTorradas } from './torradas.ts';
