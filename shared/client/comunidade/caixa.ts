import { TEXTOS_DA_COMUNIDADE } from '../../regras/comunidade.ts';
import { el } from '../dom.ts';
import { ICONES, icone } from '../icones.ts';
import type { Comentario, Publicacao } from '../protocolo/comunidade.ts';
import type { Praca } from './praca.ts';

/** A linha em que se comenta, e a faixa que diz a quem se responde. Quem não responde a ninguém não usa a faixa. */
export function caixaDeComentar(
  { nucleo, atualizar }: Praca,
  post: Publicacao,
  aoComentar: (comentario: Comentario) => void,
) {
  const { pedir, tentar } = nucleo;
  let alvo: Comentario | null = null;
  let enviando = false;

  const campo = el('input', {
    autocomplete: 'off',
    maxlength: TEXTOS_DA_COMUNIDADE.comentario,
    placeholder: 'Adicione um comentário…',
    'aria-label': 'Adicionar um comentário',
    oninput: pintar,
  });
  const publicar = el('button', { type: 'submit', class: 'btn-link', disabled: true }, 'Publicar');
  const form = el('form', { class: 'comentar', onsubmit: enviar }, campo, publicar);
  const aQuem = el('b');
  const dica = 'Cancelar a resposta';
  const faixa = el(
    'div',
    { class: 'respondendo', hidden: true },
    el('span', {}, 'Respondendo a ', aQuem),
    el(
      'button',
      { type: 'button', class: 'btn-icone', title: dica, 'aria-label': dica, onclick: () => responder(null) },
      icone(ICONES.fechar),
    ),
  );

  function pintar(): void {
    publicar.disabled = campo.value.trim() === '';
  }

  function responder(comentario: Comentario | null): void {
    if (alvo && campo.value.trim() === `@${alvo.autor.usuario}`) campo.value = '';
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

  async function enviar(evento: SubmitEvent): Promise<void> {
    evento.preventDefault();
    const texto = campo.value.trim();
    if (texto === '' || enviando) return;
    enviando = true;
    form.classList.add('enviando');
    // O que se escrevesse agora seria apagado com o que já foi.
    campo.readOnly = true;
    const resposta = await tentar(
      pedir('POST', `/comunidade/posts/${post.id}/comentarios`, alvo ? { texto, respostaA: alvo.id } : { texto }),
    );
    enviando = false;
    form.classList.remove('enviando');
    campo.readOnly = false;
    if (!resposta) return;
    campo.value = '';
    responder(null);
    atualizar(resposta.post);
    aoComentar(resposta.comentario);
  }

  return { form, campo, faixa, responder };
}
