declare module '*.wasm' {
  /** Os bytes do módulo, em base64: a construção os põe aqui. */
  const base64: string;
  export default base64;
}

declare module '*?solto' {
  /** O endereço do programa, a partir do código que o importa. */
  const endereco: string;
  export default endereco;
}
