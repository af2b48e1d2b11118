/*
 * Builds the comment form of a publication, with its draft, its reply target and its sending. The
 * text goes from the field through enviar and mandar to the server; the fresh post then goes to
 * atualizar and the new comment to aoComentar, which the owner replaces. alvo and enviando are
 * shared by these functions and decide whether the box counts as empty.
 */
import type { Comentario, Publicacao } from '../../protocolo/comunidade.ts';
import { TEXTOS_DA_COMUNIDADE } from '../../regras/comunidade.ts';
import { textoDaFalha } from '../api.ts';
import { botao, botaoDeIcone } from '../botoes.ts';
import { el } from '../dom.ts';
import { ICONES } from '../icones.ts';
import { criarEnvioUnico } from './envio-unico.ts';
import type { Caixa, Praca } from './praca.ts';

/** A linha em que se comenta. `onde` a separa de outra da mesma publicação. */
export function caixaDeComentar({ nucleo, atualizar }: Praca, post: Publicacao, onde: 'folha' | 'cartao'): Caixa {
  const { pedir, pagina, rascunhos, aviso } = nucleo;
  let alvo: Comentario | null = null;
  let enviando = false;
  const enviarUmaVez = criarEnvioUnico();

  const campo = el('input', {
    autocomplete: 'off',
    maxlength: TEXTOS_DA_COMUNIDADE.comentario,
    placeholder: 'Adicione um comentário…',
    'aria-label': 'Adicionar um comentário',
    oninput: pintar,
  });
  const esquecer = rascunhos.acompanhar(campo, `${onde}:${post.id}`);
  const publicar = botao('Publicar', null, { type: 'submit', class: 'btn-link', disabled: true });
  const form = el('form', { class: 'comentar', onsubmit: enviar }, campo, publicar);
  const aQuem = el('b');
  const faixa = el(
    'div',
    { class: 'respondendo', hidden: true },
    el('span', {}, 'Respondendo a ', aQuem),
    botaoDeIcone('Cancelar a resposta', ICONES.fechar, () => responder(null)),
  );

  // Setting campo.value from code fires no input event, so whoever does that must call this
  // afterwards or the button keeps its old state.
  function pintar(): void {
    publicar.disabled = campo.value.trim() === '';
  }

  const soChama = () => alvo !== null && campo.value.trim() === `@${alvo.autor.usuario}`;

  function responder(comentario: Comentario | null): void {
    if (soChama()) campo.value = '';
    alvo = comentario;
    faixa.hidden = alvo === null;
    if (alvo) {
      const { usuario } = alvo.autor;
      aQuem.textContent = usuario;
      if (campo.value.trim() === '') campo.value = `@${usuario} `;
      campo.focus({ preventScroll: true });
      campo.setSelectionRange(campo.value.length, campo.value.length);
    }
    pintar();
  }

  function mandar(texto: string): Promise<{ comentario: Comentario; post: Publicacao }> {
    const caminho = `/comunidade/posts/${post.id}` as const;
    // depoisDe is the highest id in the preview, or 0 without one. With 41 and 44 there, procurar
    // accepts only a comment above 44 with the same text and the person's own id, so an older
    // identical comment is not taken for this one.
    return enviarUmaVez({
      partes: [texto],
      depoisDe: Math.max(0, ...post.previa.map(({ id }) => id)),
      async procurar(depoisDe) {
        const { comentarios } = await pedir('GET', `${caminho}/comentarios`);
        const comentario = comentarios.findLast(
          (um) => um.id > depoisDe && um.texto === texto && um.autor.id === pagina.euId(),
        );
        return comentario && { comentario, ...(await pedir('GET', caminho)) };
      },
      mandar: () => pedir('POST', `${caminho}/comentarios`, alvo ? { texto, respostaA: alvo.id } : { texto }),
    });
  }

  async function enviar(evento: SubmitEvent): Promise<void> {
    evento.preventDefault();
    const texto = campo.value.trim();
    if (texto === '' || enviando) return;
    enviando = true;
    form.classList.add('enviando');
    // O que se escrevesse agora seria apagado com o que já foi.
    campo.readOnly = true;
    try {
      // Nothing is cleared until the server has answered: on failure the text and the reply target
      // stay for another try.
      const { comentario, post: comEle } = await mandar(texto);
      campo.value = '';
      esquecer();
      responder(null);
      atualizar(comEle);
      caixa.aoComentar(comentario);
    } catch (erro) {
      aviso(textoDaFalha(erro), true);
    }
    enviando = false;
    form.classList.remove('enviando');
    campo.readOnly = false;
  }

  const caixa: Caixa = {
    form,
    campo,
    faixa,
    responder,
    // A target also goes when its parent comment is deleted, not just when it is deleted itself.
    apagado({ id }) {
      if (alvo && (alvo.id === id || alvo.pai_id === id)) responder(null);
    },
    vazia: () => !enviando && (campo.value.trim() === '' || soChama()),
    aoComentar() {},
  };
  pintar();
  return caixa;
}
