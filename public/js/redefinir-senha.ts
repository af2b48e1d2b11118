/*
 * Sets a new password from the link sent by e-mail. The token is read by `link-da-senha.ts` as it
 * loads; `conferir` asks the server about it and shows the form only if it is still good. After a
 * successful save the token is forgotten and the page moves on to the app.
 */
import { textoDaFalha } from '../../shared/client/api.ts';
import { porId } from '../../shared/client/dom.ts';
import { calar, dizerCerto, recusar } from '../../shared/client/login/recados.ts';
import { BASE, quorbelApi } from './api.ts';
import { esquecerToken, token } from './link-da-senha.ts';

const LEVAR_MS = 1800;

const [titulo, subtitulo] = [porId('titulo'), porId('subtitulo')];
const formulario = porId('formulario', HTMLFormElement);
const [senha, confirmacao] = [porId('senha', HTMLInputElement), porId('confirmacao', HTMLInputElement)];
const enviar = porId('enviar', HTMLButtonElement);
const mostrar = porId('mostrar', HTMLButtonElement);

/**
 * Also forgets the token, so a reload does not try the dead link again.
 */
function linkInvalido(): void {
  esquecerToken();
  formulario.hidden = true;
  titulo.textContent = 'Link expirado';
  subtitulo.textContent =
    'Este link já foi usado ou passou do prazo de 1 hora. Peça um novo e use o e-mail mais recente.';
  porId('pedir-novo').hidden = false;
}

async function conferir(): Promise<void> {
  if (!token) {
    // Reuses the same closed state, then replaces its texts, so the call has to come first.
    linkInvalido();
    titulo.textContent = 'Link incompleto';
    subtitulo.textContent = 'Abra o link direto do e-mail, sem cortar nenhuma parte. Se não der, peça um novo.';
    return;
  }
  try {
    if (!(await quorbelApi.conferirLinkSenha(token))) return linkInvalido();
    subtitulo.textContent = 'Escolha uma senha que você não usa em outro lugar.';
    formulario.hidden = false;
    senha.focus();
  } catch (erro) {
    // The token is kept here: the check itself failed, and a reload can repeat it.
    subtitulo.textContent = 'Não foi possível conferir o link.';
    recusar(textoDaFalha(erro));
  }
}

mostrar.addEventListener('click', () => {
  // The state being switched to, applied to both fields so they do not differ.
  const visivel = senha.type === 'password';
  for (const campo of [senha, confirmacao]) campo.type = visivel ? 'text' : 'password';
  mostrar.textContent = visivel ? 'Ocultar' : 'Mostrar';
  mostrar.setAttribute('aria-label', `${mostrar.textContent} senha`);
});

formulario.addEventListener('submit', async (evento) => {
  evento.preventDefault();
  calar();
  if (senha.value.length < 8) return recusar('A senha precisa ter pelo menos 8 caracteres.', senha);
  if (senha.value !== confirmacao.value) return recusar('As duas senhas não são iguais.', confirmacao);
  enviar.disabled = true;
  enviar.textContent = 'Salvando…';
  try {
    await quorbelApi.redefinirSenha(token ?? '', senha.value);
  } catch (erro) {
    enviar.disabled = false;
    enviar.textContent = 'Salvar nova senha';
    const texto = textoDaFalha(erro);
    // The server's wording decides: a message saying the link expired or was used closes the form,
    // while others leave it open for another try.
    return /expirou|já foi usado/i.test(texto) ? linkInvalido() : recusar(texto);
  }
  esquecerToken();
  formulario.hidden = true;
  titulo.textContent = 'Senha nova salva';
  subtitulo.textContent = 'Por segurança, você saiu de todos os outros aparelhos.';
  dizerCerto('Tudo certo! Levando você para as suas salas…');
  setTimeout(() => location.replace(`${BASE}/app`), LEVAR_MS);
});

conferir();
