/*
 * Asks the server for the reasons, then shows a form where one must be chosen before the report
 * can be sent. The chosen reason lives in a local variable set by the radio buttons, and the
 * submit button's disabled state follows it. Only after the server accepts the report does the
 * modal close and the card leave the wall.
 */
import { TEXTOS_DA_COMUNIDADE } from '../../regras/comunidade.ts';
import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import { modal } from '../ui/index.ts';
import type { Cartao, Praca } from './praca.ts';

/** Leva uma publicação à moderação. Quem denunciou deixa de vê-la na hora. */
export async function denunciar(praca: Praca, cartao: Cartao): Promise<void> {
  const { pedir, tentar, aviso } = praca.nucleo;
  const { post } = cartao;
  const resposta = await tentar(pedir('GET', '/comunidade/motivos'));
  if (!resposta) return;

  // Ties the submit button to the form by id, since the button ends up outside the form element.
  const idDoForm = 'denuncia';
  const enviar = botao('Enviar denúncia', null, {
    type: 'submit',
    form: idDoForm,
    class: 'btn btn-perigo',
    disabled: true,
  });
  const detalhe = el('textarea', {
    rows: 2,
    maxlength: TEXTOS_DA_COMUNIDADE.detalheDenuncia,
    placeholder: 'Quer contar mais alguma coisa? (opcional)',
    'aria-label': 'Detalhes da denúncia',
  });
  let motivo: string | null = null;
  const motivos = resposta.motivos.map(({ id, nome }) => {
    const escolher = () => {
      motivo = id;
      enviar.disabled = false;
    };
    return el('label', { class: 'motivo' }, el('input', { type: 'radio', name: 'motivo', onchange: escolher }), nome);
  });
  const form = el(
    'form',
    { class: 'form', id: idDoForm, onsubmit: mandar },
    el('div', { class: 'motivos', role: 'radiogroup', 'aria-label': 'Motivo' }, ...motivos),
    el('span', { class: 'campo' }, detalhe),
    el(
      'p',
      { class: 'dica' },
      'A denúncia é anônima para quem publicou. Em risco imediato a alguém, ligue 190; para denunciar abuso de crianças, Disque 100.',
    ),
  );
  const fechar = modal({
    titulo: 'Denunciar publicação',
    sub: `Por que a publicação de ${post.autor.usuario} deve ser analisada?`,
    conteudo: form,
    acoes: [{ texto: 'Cancelar', aoClicar: () => fechar() }],
  });
  // Has to come after modal, which gives the form its parent; the button joins the modal's own
  // action row.
  form.parentElement?.querySelector('.modal-acoes')?.append(enviar);

  async function mandar(evento: SubmitEvent): Promise<void> {
    evento.preventDefault();
    // The disabled button also marks a request in progress, so a second submit event stops here.
    if (motivo === null || enviar.disabled) return;
    enviar.disabled = true;
    const corpo = { motivo, detalhe: detalhe.value };
    if (!(await tentar(pedir('POST', `/comunidade/posts/${post.id}/denunciar`, corpo)))) {
      // The form stays open with its reason and details, ready to be sent again.
      enviar.disabled = false;
      return;
    }
    fechar();
    praca.tirar(cartao);
    aviso('Denúncia enviada. Obrigado por ajudar a manter a Comunidade segura.');
  }
}
