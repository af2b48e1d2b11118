/*
 * Asks for the password and deletes the account. The request goes first; only when it succeeds are
 * the local copies wiped and control given to the platform for leaving. A failure keeps the dialog
 * open for another try.
 */
import { textoDaFalha } from '../api.ts';
import { apagarTudo } from '../cache-salas.ts';
import { el } from '../dom.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { criarVez, modal } from '../ui/index.ts';
import { caixaDeErro } from './erro.ts';

/** O fim da conta. A senha é a confirmação; depois dela não há página a que voltar. */
export function pedirExclusao({ pedir, plataforma }: Nucleo): void {
  const erro = caixaDeErro();
  const senha = el('input', { type: 'password', placeholder: 'Sua senha', autocomplete: 'current-password' });
  const conteudo = el(
    'div',
    { class: 'form' },
    el(
      'p',
      { class: 'dica' },
      'Isso apaga para sempre: seu perfil, suas mensagens e arquivos, suas amizades, suas doações e as salas de que você é dono (com tudo dentro). Não tem como desfazer.',
    ),
    erro.elemento,
    el('label', { class: 'campo' }, el('span', {}, 'Confirme com a sua senha'), senha),
  );
  const naVez = criarVez(conteudo);
  const excluir = () =>
    naVez(async () => {
      try {
        // `pedir` is used directly so that the failure can be caught and told inside the dialog,
        // beside the password it concerns.
        await pedir('DELETE', '/conta', { senha: senha.value });
      } catch (falha) {
        erro.dizer(textoDaFalha(falha));
        senha.select();
        return;
      }
      apagarTudo();
      plataforma.aoSair();
    });
  senha.addEventListener('keydown', ({ key, isComposing }) => {
    // An Enter that merely confirms text in an input method must not delete the account.
    if (key === 'Enter' && !isComposing) excluir();
  });
  modal({
    titulo: 'Excluir minha conta?',
    conteudo,
    acoes: [
      { texto: 'Cancelar', aoClicar: (fechar) => fechar() },
      { texto: 'Excluir para sempre', classe: 'btn-perigo', aoClicar: excluir },
    ],
  });
}
