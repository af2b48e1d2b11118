export { ajustarAltura } from './altura.ts';
export { busca } from './busca.ts';
export { abrirCamada, abrirCaminho, camadaAberta, cederTambem, estaPorCima } from './camadas.ts';
export { escrevendo } from './campo.ts';
export { segurarCliqueDuplo } from './clique-duplo.ts';
export { comoBotao, comTeclado } from './como-botao.ts';
export { copiarTexto } from './copiar.ts';
export { escVaiAoInicio } from './escape.ts';
export { anunciar, criarFila } from './fila.ts';
export { guardarTeclas } from './guardar-teclas.ts';
export { type Alvo, colocar, type OndeFica } from './lugar.ts';
export { criarMenuContexto, type GrupoDeMenu, type ItemDeMenu, type MenuDeContexto } from './menu.ts';
export {
  type AcaoDoModal,
  type Confirmar,
  campoTexto,
  confirmar,
  type Modal,
  modal,
  type OpcoesDeConfirmar,
  type OpcoesDoModal,
} from './modal.ts';
export { entrar, ligarControlesFlutuantes, semMovimento } from './movimento.ts';
export { aoPedirMenu, soToca } from './pedir-menu.ts';
export { criarPopover, type Popover, posicionarAncorado, vigiarSaida } from './popover.ts';
export { coberta, escreveuHaMs, vigiarEscrita } from './sossego.ts';
export { type Aviso, criarTorradas } from './torradas.ts';
export { marcarUm, segmentos } from './um-de-varios.ts';
export { criarVez } from './vez.ts';
