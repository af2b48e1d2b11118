/*
 * Opens the dialog for editing the profile's biography, with a live count under the text. Saving
 * sends the text as typed, puts the returned user into the page's state and closes the dialog; on
 * failure it stays open with the text intact.
 */
import { el } from '../dom.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { criarVez, modal } from '../ui/index.ts';

const BIO_MAX = 190;

/** O "Sobre mim" do cartão de perfil. */
export function abrirBiografia({ pedir, tentar, aviso, pagina }: Nucleo): void {
  const texto = el('textarea', {
    rows: 5,
    maxlength: BIO_MAX,
    placeholder: 'Conte um pouco sobre você: o que joga, o que curte, de onde é…',
    oninput: contar,
  });
  texto.value = pagina.estado.eu?.bio ?? '';
  const contagem = el('small', { class: 'contagem' });
  function contar(): void {
    // Spreading counts code points, so 👏 is 1 here, where `length` would give 2.
    const quantos = [...texto.value].length;
    contagem.textContent = `${quantos}/${BIO_MAX}`;
    contagem.classList.toggle('cheia', quantos >= BIO_MAX);
  }
  contar();
  const conteudo = el(
    'div',
    { class: 'campo-e-conta' },
    el('label', { class: 'campo' }, el('span', {}, 'Sobre mim'), texto),
    contagem,
  );
  const naVez = criarVez(conteudo);
  const salvar = () =>
    naVez(async () => {
      const resposta = await tentar(pedir('POST', '/perfil/bio', { bio: texto.value }));
      if (!resposta) return;
      pagina.mudar({ eu: resposta.usuario });
      // Judged by what the server kept: an empty biography counts as erased.
      aviso(resposta.usuario.bio ? 'Biografia salva.' : 'Biografia apagada.');
      fechar();
    });
  const fechar = modal({
    titulo: 'Biografia',
    sub: 'Aparece no seu cartão de perfil, para quem clicar no seu nome.',
    conteudo,
    acoes: [
      { texto: 'Cancelar', aoClicar: () => fechar() },
      { texto: 'Salvar', classe: 'btn-primario', aoClicar: salvar },
    ],
  });
  texto.focus();
}
