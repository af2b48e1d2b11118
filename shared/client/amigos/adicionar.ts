/*
 * Builds the form that asks for a friendship by name and code, with a card below it that shows the
 * user's own. A submission goes through `aoSubmeter`, which sends one request at a time and paints
 * the answer in the same status line for success and failure. `esperando` and the text in the
 * field together decide whether the button is enabled, so `liberar` has to run after either
 * changes.
 */
import { textoDaFalha } from '../api.ts';
import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { tagDe } from './relacao.ts';

/** O próprio nome e código, para passar a quem ainda não é amigo. O nome de antes já não acharia ninguém. */
function meuCodigo({ estado, observar }: Nucleo['pagina']): HTMLElement | null {
  // Without a code there is no card to show, and the form is built without it.
  if (!estado.eu?.codigo) return null;
  const tag = el('span', {}, tagDe(estado.eu));
  // The observer has no owner to end it: on the first change to `eu` after the card has left the
  // page, it stops itself.
  const parar = observar(['eu'], () => {
    if (!tag.isConnected) parar();
    else if (estado.eu) tag.textContent = tagDe(estado.eu);
  });
  // Copies what `tag` shows at the click, so a name changed in the meantime is copied as it is
  // now. When the clipboard refuses, the button tells the user to copy by keyboard.
  const copiar = botao('Copiar', async () => {
    try {
      await navigator.clipboard.writeText(tag.textContent ?? '');
      copiar.textContent = 'Copiado!';
    } catch {
      copiar.textContent = 'Copie com Ctrl+C';
    }
  });
  const texto = el('small', {}, 'Seu nome e código — passe para os amigos');
  return el('div', { class: 'cartao meu-codigo' }, el('span', {}, texto, tag), copiar);
}

/** O pedido de amizade a quem não está na tela: pelo nome e pelo código. */
export function formularioDeAmizade({ pedir, pagina }: Nucleo, aoPedir: () => unknown): HTMLElement {
  const resposta = el('p', { class: 'adicionar-resposta', role: 'status' });
  // Starts disabled because the field starts empty. It has no click handler: as a submit button it
  // goes through the form's `onsubmit`.
  const enviar = botao('Enviar pedido de amizade', null, { type: 'submit', class: 'btn btn-primario', disabled: true });
  let esperando = false;

  // Uses `formulario` and `entrada`, which are declared further down, so it must not run before
  // the form is built. Called with an empty class it clears the last answer along with its invalid
  // mark.
  const pintar = (classe: 'deu-certo' | 'deu-errado' | '', texto = '') => {
    formulario.className = `adicionar ${classe}`.trim();
    entrada.ariaInvalid = classe === 'deu-errado' ? 'true' : null;
    resposta.textContent = texto;
  };
  const liberar = () => {
    enviar.disabled = esperando || entrada.value.trim() === '';
  };
  const entrada = el('input', {
    placeholder: 'nome#12345',
    maxlength: 40,
    autocomplete: 'off',
    autocapitalize: 'none',
    spellcheck: 'false',
    'aria-label': 'Nome e código do amigo',
    oninput() {
      pintar('');
      liberar();
    },
  });

  async function aoSubmeter(evento: SubmitEvent): Promise<void> {
    evento.preventDefault();
    const alvo = entrada.value.trim();
    // Repeats the button's condition, so that a submission that did not pass through the button
    // cannot start a second request.
    if (!alvo || esperando) return;
    // Has to be read before `liberar` disables the button, since the focus may be gone afterwards.
    const noTeclado = enviar.matches(':focus-visible');
    esperando = true;
    liberar();
    pintar('');
    try {
      const { estado, usuario } = await pedir('POST', '/amigos/pedidos', { alvo });
      // The answer can already be "amigos", in which case there is no pending request to speak of.
      pintar(
        'deu-certo',
        estado === 'amigos'
          ? `Pronto! Você e ${usuario.usuario} agora são amigos.`
          : `Sucesso! Seu pedido de amizade para ${tagDe(usuario)} foi enviado.`,
      );
      // O que a pessoa já escreve para o próximo pedido não se perde.
      if (entrada.value.trim() === alvo) entrada.value = '';
      aoPedir();
    } catch (erro) {
      // The field keeps its text after a failure, so a wrong code can be corrected instead of
      // typed again.
      pintar('deu-errado', textoDaFalha(erro));
    }
    esperando = false;
    liberar();
    // Ao parar, o botão perdeu o foco de quem o apertou pelo teclado.
    if (noTeclado && document.activeElement === document.body) entrada.focus({ preventScroll: true });
  }

  const formulario = el(
    'form',
    { class: 'adicionar', onsubmit: aoSubmeter },
    el(
      'div',
      {},
      el('h2', {}, 'Adicionar amigo'),
      el(
        'p',
        { class: 'dica' },
        'Você pode adicionar amigos com o nome de usuário e o código deles. Por exemplo: maria#12345',
      ),
    ),
    el('div', { class: 'campo-com-botao' }, el('span', { class: 'campo' }, entrada), enviar),
    resposta,
    meuCodigo(pagina),
  );
  return formulario;
}
