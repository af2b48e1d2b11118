import { criarApi } from '../../shared/client/api.ts';
import { gravarTextoLocal } from '../../shared/client/guardado.ts';

/**
 * A raiz da aplicação, sem barra no fim: vazia na raiz do endereço, ou o prefixo do proxy. Todas as páginas
 * moram nela, e o servidor ajusta a base das que respondem mais fundo.
 */
export const BASE = new URL('.', document.baseURI).pathname.replace(/\/$/, '');

/** A API como uma página do navegador a pede: o cookie da sessão vai sozinho. */
export const quorbelApi = criarApi({ servidor: BASE });

// Uma versão antiga guardava o token da sessão no navegador. O cookie basta, e nenhum código da página o lê.
gravarTextoLocal('quorbel.token', null);
