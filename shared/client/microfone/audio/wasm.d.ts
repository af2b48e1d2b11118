/** A construção entrega estes arquivos como texto em base64. */
declare module '*.wasm' {
  const base64: string;
  export default base64;
}
