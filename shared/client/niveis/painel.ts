/*
 * Opens a dialog with the person's level, progress and choice of backgrounds, and keeps it in step
 * with the page state until it closes. `desenhar` runs once before the dialog opens and again
 * whenever `eu` or the shop items change. Choosing an option posts it and puts the returned
 * account in the page state; that change, not the click, is what redraws the panel.
 */
import type { ContaPropria } from '../../protocolo/registros.ts';
import { FUNDOS, type Fundo, fundoLiberado } from '../../regras/fundos.ts';
import { duracao, nivelDe, numero, tituloDe, XP_POR_MINUTO } from '../../regras/niveis.ts';
import { el, refazer } from '../dom.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { marcarUm, modal } from '../ui/index.ts';
import { barra } from './barra.ts';
import { selo } from './selo.ts';

/**
 * The null id lets "no background" pass through the same code as the catalogue entries.
 */
type Opcao = Omit<Fundo, 'id'> & { id: string | null };
const SEM_FUNDO: Opcao = { id: null, nome: 'Sem fundo', nivel: 0, descricao: 'Só a sua foto.' };

/** Por que um fundo ainda não é da pessoa: o que aparece embaixo dele, e a dica. */
function tranca({ especial, soDoador, preco, nivel }: Opcao): [estado: string, dica: string] {
  // The order decides which reason is shown: a special one shows its price even if it is also for
  // donors, and the level is the last resort.
  if (especial) return [`🪙 ${numero(preco)}`, `Nas Recompensas por ${numero(preco)} pontos`];
  if (soDoador) return ['💜 Doadores', 'Para quem doou ao Quorbel'];
  return [`🔒 Nível ${nivel}`, `Liberado no nível ${nivel}`];
}

/** O nível da própria pessoa e os fundos animados que ela pode vestir. */
export function abrirPainelDeNivel({ avatar, pedir, tentar, pagina }: Nucleo): void {
  const topo = el('div');
  const grade = el('div', { class: 'escolhas', 'aria-label': 'Fundos animados' });

  async function vestir({ currentTarget }: MouseEvent, fundo: string | null): Promise<void> {
    // Read before the first `await`, because the browser clears `currentTarget` once the event has
    // been dispatched.
    const botao = currentTarget as HTMLButtonElement;
    botao.disabled = true;
    const resposta = await tentar(pedir('POST', '/perfil/fundo', { fundo: fundo ?? undefined }));
    botao.disabled = false;
    // Disabling the button can drop the focus to the body. It is given back only if the person has
    // not moved elsewhere, and before the state change redraws the grid.
    if (document.activeElement === document.body) botao.focus({ preventScroll: true });
    if (resposta) pagina.mudar({ eu: resposta.usuario });
  }

  function opcao(eu: ContaPropria, fundo: Opcao): HTMLButtonElement {
    const emUso = fundo.id === eu.fundo;
    // The null id is tested first, so going without a background is never locked.
    const fechado = fundo.id !== null && !fundoLiberado(fundo.id, eu.xp, eu.doou, eu.especiais);
    const [estado, dica] = fechado ? tranca(fundo) : [emUso ? 'Em uso' : 'Liberado', fundo.descricao];
    const previa = avatar({ ...eu, fundo: fundo.id }, 'avatar fundo-previa');
    // Sem isto, o anúncio do fundo escolhido o vestiria em todas as opções.
    delete previa.dataset.uid;
    const classes = [
      'escolha fundo-opcao',
      fechado && 'trancado',
      fundo.soDoador && 'de-doador',
      fundo.especial && 'de-presente',
    ];
    return el(
      'button',
      {
        type: 'button',
        class: classes.filter(Boolean).join(' '),
        title: dica,
        disabled: fechado,
        'data-id': fundo.id ?? 'nenhum',
        // A click on the one in use stops at `emUso` and sends no request.
        onclick: (evento: MouseEvent) => emUso || vestir(evento, fundo.id),
      },
      previa,
      el('b', {}, fundo.nome),
      el('small', {}, estado),
    );
  }

  let desenhada = '';
  function desenhar(): void {
    const { eu } = pagina.estado;
    if (!eu) return;
    const nivel = nivelDe(eu.xp);
    topo.replaceChildren(
      el(
        'div',
        { class: 'nivel-topo' },
        avatar(eu, 'avatar nivel-avatar'),
        el(
          'div',
          {},
          el('span', {}, el('b', {}, `Nível ${nivel}`), selo(eu.xp, 'grande')),
          el('span', {}, tituloDe(nivel)),
          el('small', {}, `${numero(eu.xp)} XP no total · ${duracao(eu.vozSegundos)} em call`),
        ),
      ),
      barra(eu.xp),
    );
    const especiais = new Set(eu.especiais);
    // Uma borda fora de venda que a pessoa não tem, ela também não pode ter.
    const fundos = FUNDOS.filter(({ id, especial, aVenda }) => !especial || aVenda !== false || especiais.has(id));
    // A cada minuto em voz muda só o XP: refeitas, as bordas animadas piscariam.
    const agora = JSON.stringify([nivel, eu.usuario, eu.cor, eu.avatar, eu.fundo, eu.doou, eu.especiais, fundos]);
    // Going from 1090 to 1100 XP stays in level 4, gives the same string and stops here, with the
    // top already updated. 1500 XP is level 5 and rebuilds the grid.
    if (agora === desenhada) return;
    desenhada = agora;
    const todos = [SEM_FUNDO, ...fundos];
    const opcoes = todos.map((fundo) => opcao(eu, fundo));
    refazer(grade, opcoes);
    marcarUm(grade, opcoes[todos.findIndex(({ id }) => id === eu.fundo)]);
  }

  desenhar();
  const parar = pagina.observar(['eu', 'itensDaLoja'], desenhar);
  modal({
    titulo: 'Seu nível',
    sub: 'Quanto mais tempo em call com a galera, mais longe você chega.',
    largo: true,
    conteudo: el(
      'div',
      {},
      topo,
      el(
        'p',
        { class: 'dica nivel-regra' },
        `Você ganha ${XP_POR_MINUTO} XP por minuto em canal de voz com pelo menos mais uma pessoa. Com o som desligado (surdo) o tempo não conta.`,
      ),
      el('h4', {}, 'Fundos animados'),
      grade,
    ),
    acoes: [{ texto: 'Fechar', aoClicar: (fechar) => fechar() }],
    aoFechar: parar,
  });
}
