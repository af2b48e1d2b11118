/** De onde uma página pode carregar cada coisa. O que não está aqui vem só do próprio servidor. */
const FONTES = {
  'default-src': "'self'",
  // O filtro de ruído é WebAssembly, e sem esta licença ele falha calado.
  'script-src': "'self' 'wasm-unsafe-eval'",
  'style-src-attr': "'unsafe-inline'",
  // Quem conversa mostra imagens de qualquer site.
  'img-src': "'self' data: blob: http: https:",
  'media-src': "'self' blob:",
  // Nem todo navegador entende que o próprio servidor também atende por WebSocket.
  'connect-src': "'self' blob: ws: wss:",
  'object-src': "'none'",
  'base-uri': "'self'",
  'form-action': "'self'",
  'frame-ancestors': "'self'",
};

/** O que um texto malicioso conseguir escrever numa página não roda: programas, só os do próprio servidor. */
export const POLITICA_DAS_PAGINAS = Object.entries(FONTES)
  .map((regra) => regra.join(' '))
  .join('; ');
