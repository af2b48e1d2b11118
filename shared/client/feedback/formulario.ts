/*
 * Builds the dialog that sends feedback or an idea, and posts it to the server. The chosen type,
 * the text field and a sending flag live in the closure, so each opening starts a fresh set.
 * Picking a type only changes the hints; the text stays as it was. Cancelling and a successful
 * send both go through largar, which drops the draft and closes, while a failed send keeps the
 * dialog and its text.
 */
import type { TipoDeFeedback } from '../../protocolo/comunidade.ts';
import { TEXTO_DO_FEEDBACK } from '../../regras/comunidade.ts';
import { el } from '../dom.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { modal, segmentos } from '../ui/index.ts';
import { TIPOS } from './tipos.ts';

const { minimo, maximo } = TEXTO_DO_FEEDBACK;

/** Manda um feedback ou uma ideia a quem faz o Quorbel. */
export function abrirFormulario({ pedir, tentar, aviso, pagina, rascunhos }: Nucleo): void {
  let tipo: TipoDeFeedback = 'feedback';
  let enviando = false;
  const campo = el('textarea', { rows: 6, maxlength: maximo, autocomplete: 'off', oninput: contar });
  // Um clique do lado de fora não joga nada fora: o que se escrevia está aqui quando se abre de novo.
  const esquecer = rascunhos.acompanhar(campo, 'feedback');
  const contagem = el('small', { class: 'contagem' });
  const escrito = () => campo.value.trim();
  function contar(): void {
    // Counts the trimmed text, the same one that is sent: "  oi " shows 2.
    contagem.textContent = `${escrito().length}/${maximo}`;
  }
  function escolher(outro: TipoDeFeedback): void {
    tipo = outro;
    campo.placeholder = TIPOS[tipo].dica;
    campo.ariaLabel = tipo === 'ideia' ? 'Sua ideia' : 'Seu feedback';
    campo.focus();
  }
  const tipos = segmentos<TipoDeFeedback>(
    'O que você manda',
    [
      ['feedback', TIPOS.feedback.nome],
      ['ideia', TIPOS.ideia.nome],
    ],
    escolher,
  );
  // No typing has happened yet, so the first count is made by hand, draft included.
  contar();

  async function enviar(): Promise<void> {
    const texto = escrito();
    if (enviando) return;
    if (texto.length < minimo) {
      aviso(`Escreva pelo menos ${minimo} letras.`, true);
      campo.focus();
      return;
    }
    enviando = true;
    // Locks the text while the request is out, so what is on screen is what was sent.
    campo.readOnly = true;
    const foi = await tentar(pedir('POST', '/feedbacks', { tipo, texto }));
    enviando = false;
    campo.readOnly = false;
    if (!foi) return;
    largar();
    aviso('Recebido! Obrigado por ajudar a melhorar o Quorbel. 💜');
  }

  const jaEParceiro =
    pagina.estado.eu?.parceiro && el('p', { class: 'dica' }, 'Você já é 🤝 Feedback Parceiro. Obrigado por ajudar!');
  const fechar = modal({
    titulo: 'Feedback e ideias',
    sub: 'Conte o que você acha do Quorbel ou mande uma ideia. Só o criador do Quorbel lê. Se a sua opinião ajudar, você ganha a tag 🤝 Feedback Parceiro ao lado do nome.',
    conteudo: el('div', { class: 'form' }, tipos.faixa, el('span', { class: 'campo' }, campo), contagem, jaEParceiro),
    acoes: [
      { texto: 'Cancelar', aoClicar: largar },
      { texto: 'Enviar', classe: 'btn-primario', aoClicar: enviar },
    ],
  });
  function largar(): void {
    esquecer();
    fechar();
  }
  // Nothing has filled in the hint and label yet, and focus only takes once the field is in the
  // page.
  tipos.escolher(tipo);
}
