import { QUADRO } from './fila.ts';

const PAGINA = 65_536;
const MEMORIA_MAX = 2 ** 31;
const BYTES = 4 * QUADRO;
/** O filtro trabalha com amostras de 16 bits. */
const ESCALA = 32_768;

/** Os nomes de uma letra são os da versão 0.2.1 de `@jitsi/rnnoise-wasm`; outra versão pode trocá-los. */
interface Exportados {
  c: WebAssembly.Memory;
  d: () => void;
  f: (modelo: number) => number;
  g: (bytes: number) => number;
  h: (estado: number) => void;
  i: (onde: number) => void;
  j: (estado: number, saida: number, entrada: number) => number;
}

const LETRAS = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/';

/** O fio de áudio não tem `atob`. */
export function lerBase64(texto: string): Uint8Array<ArrayBuffer> {
  const valores = new Uint8Array(128);
  for (let i = 0; i < LETRAS.length; i++) valores[LETRAS.charCodeAt(i)] = i;
  const letras = texto.replace(/=+$/, '');
  const bytes = new Uint8Array(Math.floor((letras.length * 3) / 4));
  const valor = (i: number) => valores[letras.charCodeAt(i)] ?? 0;
  for (let de = 0, para = 0; de < letras.length; de += 4) {
    const grupo = (valor(de) << 18) | (valor(de + 1) << 12) | (valor(de + 2) << 6) | valor(de + 3);
    // Escrever além do fim não faz nada.
    bytes[para++] = grupo >> 16;
    bytes[para++] = grupo >> 8;
    bytes[para++] = grupo;
  }
  return bytes;
}

/** Um filtro de ruído, com a memória dele. Tudo aqui é síncrono: o fio de áudio não espera. */
export function abrirRnnoise(modulo: WebAssembly.Module) {
  const crescer = (pedido: number): number => {
    const tamanho = pedido >>> 0;
    const { byteLength } = memoria.buffer;
    if (tamanho > MEMORIA_MAX) return 0;
    const alvo = Math.min(MEMORIA_MAX, Math.max(tamanho, Math.ceil(byteLength * 1.2)));
    try {
      memoria.grow(Math.ceil((alvo - byteLength) / PAGINA));
      return 1;
    } catch {
      return 0;
    }
  };
  const copiar = (para: number, de: number, quantos: number) => {
    new Uint8Array(memoria.buffer).copyWithin(para, de, de + quantos);
  };
  const { exports } = new WebAssembly.Instance(modulo, { a: { a: crescer, b: copiar } });
  const {
    c: memoria,
    d: iniciar,
    f: criar,
    g: reservar,
    h: destruir,
    i: liberar,
    j: filtrar,
  } = exports as unknown as Exportados;
  iniciar();
  const estado = criar(0);
  const [entrada, saida] = [reservar(BYTES), reservar(BYTES)];
  if (!estado || !entrada || !saida) throw new Error('rnnoise: sem memória');
  // A memória pode crescer no meio de um quadro, e as vistas antigas ficariam vazias.
  const amostras = (onde: number) => new Float32Array(memoria.buffer, onde, QUADRO);

  return {
    /** Escreve o quadro limpo e devolve, de 0 a 1, quanto ele parece fala. */
    limpar(quadro: Float32Array, limpo: Float32Array): number {
      const cru = amostras(entrada);
      for (let i = 0; i < QUADRO; i++) cru[i] = (quadro[i] ?? 0) * ESCALA;
      const fala = filtrar(estado, saida, entrada);
      const pronto = amostras(saida);
      for (let i = 0; i < QUADRO; i++) limpo[i] = (pronto[i] ?? 0) / ESCALA;
      return fala;
    },
    fechar(): void {
      destruir(estado);
      liberar(entrada);
      liberar(saida);
    },
  };
}

export type Rnnoise = ReturnType<typeof abrirRnnoise>;
