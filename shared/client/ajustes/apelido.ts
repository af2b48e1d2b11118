/*
 * Opens the form that changes how one member is named in a single room, with a live preview of the
 * result. The text input holds the state: `pintar` derives the previewed name, the remaining count
 * and the reset button's visibility from it, and saving sends its current value.
 */
import type { MembroDaSala } from '../../protocolo/rotas.ts';
import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import { pintarNome } from '../nomes.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { campoTexto } from '../ui/index.ts';
import { abrirFormulario } from './formulario.ts';

/**
 * Matches `LIMITES.apelido` on the server, but is written separately, so both must change
 * together.
 */
const APELIDO_MAX = 32;

/** Como alguém se chama numa sala só. Vazio, volta o nome da conta. */
export function abrirApelido(nucleo: Nucleo, salaId: string, membro: MembroDaSala): void {
  const { pedir, tentar, aviso, avatar, pagina } = nucleo;
  const { id, nome_conta: conta, apelido, cor_cargo: cor } = membro;
  const souEu = id === pagina.euId();
  const nome = el('b');
  if (cor) pintarNome(nome, cor);
  const { campo, input } = campoTexto('Apelido', apelido ?? '', conta, APELIDO_MAX);
  const restam = el('small', { class: 'contagem' });
  function voltarAoDaConta(): void {
    input.value = '';
    // Assigning `value` from code fires no `input` event, so the preview must be repainted by
    // hand.
    pintar();
    input.focus();
  }
  const redefinir = botao('Redefinir apelido', voltarAoDaConta, { class: 'btn-link' });
  function pintar(): void {
    // Text made only of spaces previews as the account name.
    nome.textContent = input.value.trim() || conta;
    restam.textContent = String(APELIDO_MAX - input.value.length);
    redefinir.hidden = input.value === '';
  }
  input.addEventListener('input', pintar);
  pintar();
  abrirFormulario({
    titulo: souEu ? 'Editar meu perfil na sala' : 'Alterar apelido',
    sub: souEu ? 'Como você aparece para quem está nesta sala.' : `Como ${conta} aparece nesta sala.`,
    campos: [
      el(
        'div',
        { class: 'cartao pessoa' },
        avatar(membro),
        el('span', { class: 'pessoa-texto' }, el('span', { class: 'pessoa-nome' }, nome), el('small', {}, conta)),
      ),
      el('div', { class: 'campo-e-conta' }, campo, redefinir, restam),
      el('p', { class: 'dica' }, 'O apelido vale só nesta sala. Em branco, volta a aparecer o nome da conta.'),
    ],
    botao: 'Salvar',
    async aoSalvar() {
      const pedido = pedir('POST', `/salas/${salaId}/membros/${id}/apelido`, { apelido: input.value });
      // A failed request returns false, so the success notice is shown only after the server
      // accepted.
      if (!(await tentar(pedido))) return false;
      aviso('Apelido salvo.');
      return true;
    },
  });
}
