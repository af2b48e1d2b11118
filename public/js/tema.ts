/*
 * As cores deste aparelho, antes do primeiro desenho: um script comum, que a página espera. Por isso não importa nada,
 * e só repõe o que o tema deixou na raiz da última vez.
 */
try {
  const { dados, estilo } = JSON.parse(localStorage.getItem('quorbel.tema.pintado') ?? '{}');
  Object.assign(document.documentElement.dataset, dados);
  document.documentElement.style.cssText = estilo ?? '';
} catch {
  // Sem armazenamento, o tema vem com o resto da página.
}
