/*
 * Shows the privacy dialog: registration data to edit, the switch for recent activity, and the
 * buttons to download the data, read the policy or ask for deletion. Only the registration fields
 * wait for "Salvar dados"; the switch and the download send their own requests. When an answer
 * brings the account back, it goes into pagina.mudar, so the rest of the page follows.
 */
import { textoDaFalha } from '../api.ts';
import { buscarESalvar } from '../baixar.ts';
import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { criarVez, modal } from '../ui/index.ts';
import { camposDoCadastro, paginaDoSite } from './cadastro.ts';
import { pedirExclusao } from './excluir.ts';

const ARQUIVO = 'quorbel-meus-dados.json';
const SEM_DADOS = 'Não consegui baixar seus dados agora.';

/** Desligar apaga no servidor o que já havia: vale na hora, e não com o resto do diálogo. */
function historicoDeJogos({ pedir, tentar, aviso, pagina }: Nucleo, visivel: boolean): HTMLElement {
  const marca = el('input', {
    type: 'checkbox',
    role: 'switch',
    checked: visivel,
    async onchange() {
      // The box has already flipped when change fires, so this is the value wanted, and its
      // opposite is the one to return to.
      const mostrar = marca.checked;
      // Locked until the answer comes, so that a second toggle cannot overtake the first.
      marca.disabled = true;
      const resposta = await tentar(pedir('POST', '/conta/atividade', { visivel: mostrar }));
      marca.disabled = false;
      // Disabling a focused control can leave the focus on body. It returns here only in that
      // case, not if the person has moved to another control.
      if (document.activeElement === document.body) marca.focus();
      if (!resposta) {
        // Turning it off without success gives mostrar false, so the box is checked again. Setting
        // checked from code fires no change event, and no new request goes out.
        marca.checked = !mostrar;
        return;
      }
      pagina.mudar({ eu: resposta.usuario });
      aviso(mostrar ? 'Atividades recentes aparecem no seu perfil.' : 'Atividades recentes escondidas e apagadas.');
    },
  });
  return el(
    'label',
    { class: 'ajuste' },
    el(
      'span',
      { class: 'ajuste-texto' },
      el('b', {}, 'Mostrar atividades recentes no meu perfil'),
      el(
        'small',
        {},
        'Os jogos que você jogou nos últimos 14 dias, para amigos e gente das suas salas. Desligado, o Quorbel não guarda nada e apaga o que já tinha.',
      ),
    ),
    marca,
  );
}

/** O que se guarda da pessoa, e o que a lei lhe deixa fazer com isso. */
export function abrirPrivacidade(nucleo: Nucleo): void {
  const { api, pedir, aviso, pagina, plataforma } = nucleo;
  const { eu } = pagina.estado;
  if (!eu) return;
  const { elemento, erro, conferidos } = camposDoCadastro(plataforma, eu, { comAceite: false });

  const baixar = botao('⬇️ Baixar meus dados', async () => {
    baixar.disabled = true;
    try {
      // The token is read on each click, not when the dialog opens.
      await buscarESalvar(api.dadosUrl, ARQUIVO, { token: plataforma.token(), recusa: () => SEM_DADOS });
      aviso(`Seus dados foram baixados (${ARQUIVO}).`);
    } catch (falha) {
      aviso(textoDaFalha(falha, SEM_DADOS), true);
    }
    // The catch above does not rethrow, so the button comes back after a failure as well as after
    // a success.
    baixar.disabled = false;
    if (document.activeElement === document.body) baixar.focus();
  });
  const conteudo = el(
    'div',
    {},
    el('section', {}, el('h4', {}, 'Seus dados cadastrais'), elemento),
    el('section', {}, el('h4', {}, 'Atividade no perfil'), historicoDeJogos(nucleo, eu.atividadeVisivel)),
    el(
      'section',
      {},
      el('h4', {}, 'Seus direitos (LGPD)'),
      el(
        'div',
        { class: 'perfil-botoes' },
        baixar,
        el(
          'a',
          { class: 'btn btn-fantasma', ...paginaDoSite(plataforma, 'privacidade') },
          '📄 Política de Privacidade',
        ),
        botao('Excluir minha conta', () => pedirExclusao(nucleo), { class: 'btn btn-perigo' }),
      ),
    ),
  );
  const naVez = criarVez(conteudo);
  // Neither outcome closes the dialog: success gives a notice, and a failure is written in the
  // form's own error area, next to the fields to correct.
  const salvar = () =>
    naVez(async () => {
      const dados = conferidos();
      // Without data from conferidos nothing is sent.
      if (!dados) return;
      try {
        const { usuario } = await pedir('POST', '/conta/cadastro', dados);
        pagina.mudar({ eu: usuario });
        aviso('Dados atualizados.');
      } catch (falha) {
        erro.dizer(textoDaFalha(falha));
      }
    });
  modal({
    titulo: '🛡️ Privacidade e dados',
    sub: 'O que o Quorbel guarda sobre você e o que você pode fazer com isso.',
    largo: true,
    conteudo,
    acoes: [
      { texto: 'Fechar', aoClicar: (fechar) => fechar() },
      { texto: 'Salvar dados', classe: 'btn-primario', aoClicar: salvar },
    ],
  });
}
