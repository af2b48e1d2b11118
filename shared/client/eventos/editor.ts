/*
 * Builds the dialog for creating or changing an event. Each field starts from the given event, or
 * from the nearest ready-made template when there is none, and two previews are redrawn from the
 * fields: the prize border and the top button. Nothing is sent while the person types. On save the
 * fields are read back into one data object and handed to the caller's function, whose boolean
 * answer decides whether the dialog closes.
 */
import type { Evento } from '../../protocolo/registros.ts';
import type { PedidoDaRota } from '../../protocolo/rotas.ts';
import { especialPorId, FUNDOS } from '../../regras/fundos.ts';
import { criarPalco } from '../bordas.ts';
import { botao } from '../botoes.ts';
import { area, campo, entrada, ladoALado, marca } from '../campos.ts';
import { el } from '../dom.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { criarVez, modal } from '../ui/index.ts';
import { CORES, colorir } from './cores.ts';
import { MODELOS, type Modelo, modeloDaVez, paraCampo, premioSugerido } from './modelos.ts';

/**
 * Partial because the id exists only when editing and a date that cannot be read goes as
 * undefined.
 */
export type DadosDoEvento = Partial<PedidoDaRota<'POST /admin/eventos'>>;

const ICONE = '🎉';

/** Criar um evento, a partir da festa que vem, ou mudar um que existe. */
export function editarEvento(
  nucleo: Nucleo,
  evento: Evento | null,
  salvar: (dados: DadosDoEvento) => Promise<boolean>,
): void {
  // A template carries no goal, prize or on/off state, so a new event gets 60 minutes, the
  // suggested border and starts switched on.
  const inicial = evento ?? { ...modeloDaVez(Date.now()), minutos: 60, premio: premioSugerido(), ativo: true };

  const nome = entrada(inicial.nome, { maxlength: 40, oninput: pintarBotao });
  const descricao = area(inicial.descricao, { rows: 3, maxlength: 300 });
  const inicio = entrada(paraCampo(inicial.inicio), { type: 'datetime-local' });
  const fim = entrada(paraCampo(inicial.fim), { type: 'datetime-local' });
  const minutos = entrada(inicial.minutos, { type: 'number', min: 1, max: 1440 });
  // An event stored without an icon opens with the default one. The colours below fall back to
  // CORES in the same way.
  const icone = entrada(inicial.icone || ICONE, { maxlength: 8, oninput: pintarBotao });
  const enfeite = entrada(inicial.enfeite, { maxlength: 48, placeholder: 'Ex.: ❄️ 🎁 ⭐' });
  const cor = entrada(inicial.cor || CORES.cor, { type: 'color', oninput: pintarBotao });
  const cor2 = entrada(inicial.cor2 || CORES.cor2, { type: 'color', oninput: pintarBotao });
  const ligado = marca('Evento ligado (conta o tempo e mostra o botão do evento no período)', inicial.ativo);
  // Only special borders can be prizes. The ones not on sale stay in the list, with a note,
  // because an event may give a border the shop does not show.
  const premio = el(
    'select',
    { onchange: pintarPremio },
    ...FUNDOS.filter(({ especial }) => especial).map(({ id, nome: borda, aVenda }) =>
      el('option', { value: id }, aVenda === false ? `${borda} (fora da vitrine)` : borda),
    ),
  );
  // Um prêmio que saiu do catálogo não escolhe outro por conta própria.
  premio.value = inicial.premio;

  const lugarDoPalco = el('div', { class: 'loja-palco' });
  // Points at whichever stage is in the form now, starting with an empty placeholder. replaceWith
  // acts on the attached element, so the variable has to move on after each swap.
  let palco = lugarDoPalco;
  function pintarPremio(): void {
    const borda = especialPorId(premio.value);
    // A border with no colour of its own, or a prize missing from the catalogue, is shown in the
    // event's main colour as it stands at that moment.
    const novo = criarPalco(nucleo, borda, borda?.cor || cor.value) as HTMLDivElement;
    palco.replaceWith(novo);
    palco = novo;
  }

  const amostra = el('span', { class: 'topo-acao btn-evento rolando' });
  function pintarBotao(): void {
    const rotulo = el('span', { class: 'rotulo' }, nome.value.trim() || 'Evento');
    // Blank fields are previewed with stand-by values: spaces alone in the name give "Evento", and
    // in the icon give the default emoji.
    amostra.replaceChildren(icone.value.trim() || ICONE, rotulo);
    colorir(amostra, { cor: cor.value, cor2: cor2.value });
  }

  // Overwrites texts, dates, icon and colours, but leaves goal, prize and on/off as they are.
  // Setting value from code fires no input event, so the button preview is repainted by hand.
  function preencher(modelo: Modelo): void {
    nome.value = modelo.nome;
    descricao.value = modelo.descricao;
    inicio.value = paraCampo(modelo.inicio);
    fim.value = paraCampo(modelo.fim);
    icone.value = modelo.icone;
    enfeite.value = modelo.enfeite;
    cor.value = modelo.cor;
    cor2.value = modelo.cor2;
    pintarBotao();
  }
  // Dates are worked out at the click, not when the dialog opens, so a form left open past
  // midnight still gets current ones.
  const modelos = el(
    'div',
    { class: 'evento-modelos' },
    'Começar de um modelo:',
    el(
      'div',
      { class: 'painel-botoes' },
      ...MODELOS.map(({ rotulo, criar }) => botao(rotulo, () => preencher(criar(Date.now())))),
    ),
  );

  /** O que não é uma data vai sem nenhuma, e o servidor diz o que falta. */
  const momento = ({ value }: HTMLInputElement) => {
    // A date and time without a zone is read as local time, the same reading paraCampo writes, so
    // an untouched field gives back the same minute. An empty field gives NaN.
    const ms = new Date(value).getTime();
    return Number.isNaN(ms) ? undefined : ms;
  };
  // Read at the moment of saving. Spreading null adds nothing, so a new event goes without an id,
  // and an emptied goal becomes 0 because Number('') is 0.
  const dados = (): DadosDoEvento => ({
    ...(evento && { id: evento.id }),
    nome: nome.value,
    descricao: descricao.value,
    inicio: momento(inicio),
    fim: momento(fim),
    minutos: Number(minutos.value),
    premio: premio.value,
    ativo: ligado.caixa.checked,
    icone: icone.value.trim(),
    enfeite: enfeite.value,
    cor: cor.value,
    cor2: cor2.value,
  });

  // Templates are offered only for a new event, so a click cannot replace the contents of an
  // existing one.
  const conteudo = el(
    'div',
    { class: 'form' },
    !evento && modelos,
    el(
      'div',
      { class: 'loja-editor' },
      palco,
      el(
        'div',
        { class: 'form' },
        campo('Nome', nome),
        campo('Texto do evento', descricao, 'Aparece para todos ao abrir o evento.'),
        ladoALado(campo('Começa', inicio), campo('Termina', fim, 'No horário do seu computador (Brasília).')),
        campo('Meta (minutos em canal de voz)', minutos, '60 = 1 hora. O tempo só conta dentro do período.'),
        campo(
          'Prêmio',
          premio,
          'Crie a borda no ⚙️ Gerenciar Recompensas (pode deixar fora da vitrine) e escolha aqui.',
        ),
        ladoALado(
          campo('Ícone', icone, 'Um emoji: aparece no botão e nos avisos (🎃, 🎄, 🎆…).'),
          campo('Enfeites', enfeite, 'Emojis no topo da janela do evento. Pode deixar vazio.'),
        ),
        ladoALado(campo('Cor principal', cor), campo('Cor secundária', cor2)),
        el(
          'div',
          { class: 'campo' },
          el('span', {}, 'Como o botão vai aparecer'),
          el('div', { class: 'evento-botao' }, amostra),
        ),
        ligado.linha,
      ),
    ),
  );
  // No change or input event has fired yet, so both previews need a first painting here.
  pintarPremio();
  pintarBotao();
  const vez = criarVez(conteudo);
  modal({
    titulo: evento ? `Editar ${evento.nome}` : 'Novo evento',
    largo: true,
    conteudo,
    acoes: [
      { texto: 'Cancelar', aoClicar: (fechar) => fechar() },
      {
        texto: 'Salvar',
        classe: 'btn-primario',
        async aoClicar(fechar) {
          // The dialog closes only when salvar answers true. After a failure it stays open with
          // everything that was typed.
          if (await vez(() => salvar(dados()))) fechar();
        },
      },
    ],
  });
}
