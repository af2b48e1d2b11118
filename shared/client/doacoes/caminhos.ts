/** Aonde uma doação leva depois. Um que falta não é oferecido. */
export interface Caminhos {
  abrirFundos?: () => void;
  abrirLoja?: () => void;
}
