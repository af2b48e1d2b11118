/*
 * Browser tests that draw one message on a bench page and check what a person sees and may do with
 * it. A shared helper builds the page from a default message and default rights, and each test
 * passes only the fields that differ. The tests then read the page through locators: bar titles
 * and context menu entries for several combinations of rights and content, reaction titles and the
 * role colour, and how a video that cannot be played ends up.
 */
import { expect, type Page, test } from '@playwright/test';
import { abrirBancada } from '../../../../testes/bancada.ts';

/** Desenha uma mensagem da Ana para quem tem estes direitos. */
async function desenhar(page: Page, mensagem: object, direitos: object = {}): Promise<void> {
  // The script runs in the page, so both objects cross over as JSON text and can hold only plain
  // data. They are spread after the defaults, so a passed field wins: `{ eu: 'ana' }` turns the
  // viewer from bia into the author.
  await abrirBancada(
    page,
    `import { el } from './shared/client/dom.ts';
     import { criarBarra } from './shared/client/conversa/mensagens/barra.ts';
     import { criarMensagem } from './shared/client/conversa/mensagens/mensagem.ts';
     import { criarMenuContexto } from './shared/client/ui/index.ts';
     const m = { id: 1, sala_id: 's', canal_id: 'c', usuario_id: 'ana', usuario: 'Ana', cor: '#ff0000', cor_cargo: null,
       avatar: null, fundo: null, doador: 0, texto: 'oi', criado_em: 0, editado_em: null, fixada_em: null,
       encaminhada: false, resposta_id: null, resposta: null, enquete: null, figurinha: null, anexo_id: null, reacoes: [],
       ...${JSON.stringify(mensagem)} };
     const direitos = { eu: 'bia', escreve: true, modera: false, fixa: false, ...${JSON.stringify(direitos)} };
     const feitos = [];
     const anotar = (nome) => (...pedido) => feitos.push([nome, ...pedido.slice(1)]);
     const nucleo = { plataforma: { servidor: '', token: () => null }, pedir: async () => ({ previa: null }) };
     const crescer = (fazer) => fazer();
     const acoes = { euId: () => direitos.eu, podeModerar: () => direitos.modera, podeEscrever: () => direitos.escreve, podeFixar: () => direitos.fixa, menu: criarMenuContexto() };
     for (const nome of ['reagir', 'responder', 'fixar', 'editar', 'apagar', 'irPara', 'aviso', 'encaminhar', 'escolherEmoji', 'votar']) acoes[nome] = anotar(nome);
     document.body.append(criarMensagem(m, false, { avatar: () => el('i'), hora: () => '14:05', acoes, nucleo, crescer, aoEntrar() {} }), criarBarra(m, acoes));
     Object.assign(window, { feitos });`,
    { corpo: '<style>body { padding: 60px }</style>' },
  );
}

test('a barra e o menu oferecem só o que a pessoa pode fazer com a mensagem', async ({ page }) => {
  const [reagir, responder, copiar] = ['Reagir', 'Responder', 'Copiar texto'];
  const [outra, encaminhar] = ['Adicionar reação', 'Encaminhar'];
  // Order matters in both lists. Authorship comes from `eu` matching the message's `usuario_id`,
  // 'ana'. Without the right to write, the author loses replying and editing but keeps deleting.
  const casos = [
    { nome: 'de outra pessoa', barra: [reagir, outra, responder], menu: [outra, responder, encaminhar, copiar] },
    {
      nome: 'quem modera',
      direitos: { modera: true, fixa: true },
      mensagem: { fixada_em: 5 },
      barra: [reagir, outra, responder, 'Desafixar', 'Apagar'],
      menu: [outra, responder, encaminhar, 'Desafixar mensagem', copiar, 'Apagar mensagem'],
    },
    {
      nome: 'a própria, onde já não se escreve',
      direitos: { eu: 'ana', escreve: false },
      barra: [reagir, outra, 'Apagar'],
      menu: [outra, encaminhar, copiar, 'Apagar mensagem'],
    },
    {
      nome: 'a própria',
      direitos: { eu: 'ana' },
      barra: [reagir, outra, responder, 'Editar', 'Apagar'],
      menu: [outra, 'Editar mensagem', responder, encaminhar, copiar, 'Apagar mensagem'],
    },
    {
      nome: 'só um anexo',
      direitos: { eu: 'ana' },
      mensagem: { texto: '', anexo_id: 'a' },
      sobre: '.msg-cab',
      barra: [reagir, outra, responder, 'Editar', 'Apagar'],
      menu: [outra, responder, encaminhar, 'Apagar mensagem'],
    },
    {
      nome: 'uma enquete',
      direitos: { eu: 'ana' },
      mensagem: { enquete: { opcoes: [], terminaEm: 0, multipla: false } },
      barra: [reagir, outra, responder, 'Apagar'],
      menu: [outra, responder, encaminhar, copiar, 'Apagar mensagem'],
    },
    {
      nome: 'um link',
      mensagem: { texto: 'https://a.test/' },
      sobre: 'a',
      barra: [reagir, outra, responder],
      menu: ['Abrir link', 'Copiar link', outra, responder, encaminhar, copiar],
    },
  ];
  // `sobre` is where the right click lands. With empty text the header is used instead of the
  // body, and landing on a link is what puts the two link entries first.
  for (const { nome, mensagem = {}, direitos, sobre = '.msg-corpo', barra, menu } of casos) {
    await desenhar(page, mensagem, direitos);
    // `evaluateAll` does not wait for elements, so the bar must already be drawn when the helper
    // returns.
    const dicas = await page
      .locator('.msg-acao:not(.mais)')
      .evaluateAll((botoes) => botoes.map((botao) => botao.getAttribute('title') ?? ''));
    // Cutting each title at " com", " mensagem" or " (" leaves the bare action, and the set folds
    // repeats: "Reagir com 👍" and "Reagir com 🔥" would both count as one "Reagir".
    expect([...new Set(dicas.map((dica) => dica.replace(/ (com|mensagem|\().*/, '')))], nome).toEqual(barra);
    await page.locator(sobre).first().click({ button: 'right' });
    // Given a list, this demands the same number of entries, in the same order.
    await expect(page.locator('.msg-menu > button'), nome).toHaveText(menu);
  }
});

test('as reações dizem quem reagiu, e o nome vem na cor do cargo', async ({ page }) => {
  const pessoas = ['Ana', 'Bia', 'Caio', 'Duda', 'Enzo', 'Fê', 'Gui', 'Hugo'];
  // Lowercasing makes Bia's id 'bia', the default viewer, which is why her name reads "você"
  // below.
  const usuarios = pessoas.map((usuario) => ({ id: usuario.toLowerCase(), usuario }));
  await desenhar(page, {
    cor_cargo: '#00ff00',
    resposta_id: 9,
    reacoes: [
      { emoji: '👍', usuarios },
      { emoji: '🔥', usuarios: usuarios.slice(2, 3) },
    ],
  });
  const chips = page.locator('.reacao[aria-pressed]');
  // Eight people reacted and six are named, so 8 - 6 leaves "mais 2".
  await expect(chips.first()).toHaveAttribute('title', 'Ana, você, Caio, Duda, Enzo, Fê e mais 2 reagiram com 👍');
  await expect(chips.first()).toHaveClass(/minha/);
  // `slice(2, 3)` keeps only Caio, which exercises the singular verb.
  await expect(chips.last()).toHaveAttribute('title', 'Caio reagiu com 🔥');
  await expect(page.locator('.msg-cab b')).toHaveAttribute('style', /#00ff00/);
  // `resposta_id` is 9 while `resposta` stays null from the defaults: a reply whose original is
  // gone.
  await expect(page.locator('.msg-resposta')).toHaveText('Mensagem original apagada');
});

test('um vídeo que este navegador não toca se baixa como um arquivo', async ({ page }) => {
  // The route has to exist before the message is drawn, or the request could get past it. The body
  // is not video despite its type, so playback fails.
  await page.route('**/api/anexos/*', (rota) => rota.fulfill({ contentType: 'video/mp4', body: 'nada que se toque' }));
  await desenhar(page, { anexo_id: 'f', anexo_nome: 'festa.mp4', anexo_tipo: 'video/mp4', anexo_tamanho: 2048 });
  await expect(page.locator('.anexo-arquivo')).toContainText('festa.mp4');
  // Exactly one child means the file card took the player's place instead of joining it.
  await expect(page.locator('.anexo > *')).toHaveCount(1);
});
