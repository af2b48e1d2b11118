const CHAVE = 'quorbel.redefinir';

/** O segredo sai do endereço antes de qualquer outra coisa; a aba o guarda só para sobreviver a um recarregar. */
function lerToken(): string | null {
  const doLink = new URLSearchParams(location.hash.slice(1)).get('token');
  if (doLink) history.replaceState(null, '', location.pathname + location.search);
  try {
    if (doLink) sessionStorage.setItem(CHAVE, doLink);
    return doLink || sessionStorage.getItem(CHAVE);
  } catch {
    return doLink;
  }
}

export const token = lerToken();

export function esquecerToken(): void {
  try {
    sessionStorage.removeItem(CHAVE);
  } catch {
    // Sem armazenamento não ficou nada guardado.
  }
}

// Colar outro link na mesma aba só muda o fim do endereço, e o navegador não recarrega por isso.
addEventListener('hashchange', () => location.reload());
