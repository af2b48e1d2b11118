/*
 * Opens the dialog that forwards one message: it fetches the possible destinations, lets the
 * person search and tick them, and sends the choice in a single 'chat:encaminhar' request. The set
 * marcados holds keys made by chaveDe and is what the ticks, the button and the request are read
 * from, so the list can be redrawn at each search without losing a choice. pintarBotao has to run
 * after a change to marcados or enviando, because the button does not follow them by itself.
 */
import type { Mensagem } from '../../../protocolo/registros.ts';
import type { DestinoDeEncaminhamento } from '../../../protocolo/rotas.ts';
import { cortar, dobrar } from '../../../regras/texto.ts';
import { el } from '../../dom.ts';
import type { Nucleo } from '../../nucleo/nucleo.ts';
import { busca, guardarTeclas, modal } from '../../ui/index.ts';

const MAX = 5;
const MAX_NA_LISTA = 80;
const TRECHO = 140;
const COMENTARIO_MAX = 2000;

/** O que distingue um destino de outro: o canal, a conversa, ou o amigo com quem ainda não há conversa. */
function chaveDe(destino: DestinoDeEncaminhamento): string {
  // A channel destination also carries a salaId, so canalId is tested first; the other way round,
  // two channels of one room would share a key and be ticked together.
  if ('canalId' in destino) return destino.canalId;
  return 'salaId' in destino ? destino.salaId : `u:${destino.usuarioId}`;
}

function enderecoDe(destino: DestinoDeEncaminhamento) {
  if ('usuarioId' in destino) return { usuarioId: destino.usuarioId };
  return { salaId: destino.salaId, canalId: 'canalId' in destino ? destino.canalId : null };
}

/** Numa linha lenta, quem acha que não clicou clica de novo: vale o último pedido, e abre um diálogo só. */
let pedida: Mensagem | null = null;

/** O diálogo que manda uma cópia da mensagem para canais, conversas e amigos. */
export async function abrirEncaminhar({ pedir, ligacao, tentar, aviso, avatar }: Nucleo, m: Mensagem): Promise<void> {
  pedida = m;
  const vindos = tentar(pedir('GET', '/encaminhar/destinos'), 'Não consegui carregar os destinos.');
  const lidos = await guardarTeclas(vindos);
  // An older answer finds another message in pedida and stops here. After two clicks on the same
  // message, the first answer sets pedida to null, so the second one stops too.
  if (!lidos || pedida !== m) return;
  pedida = null;
  const { destinos } = lidos;
  const marcados = new Set<string>();

  function desenharDestino(destino: DestinoDeEncaminhamento): HTMLElement {
    const chave = chaveDe(destino);
    const caixa = el('input', { type: 'checkbox', checked: marcados.has(chave), onchange: alternar });
    const linha = el(
      'label',
      { class: 'pessoa encaminhar-item' },
      destino.tipo === 'dm'
        ? avatar(destino.pessoa, 'avatar avatar-p')
        : el('span', { class: 'encaminhar-canal', 'aria-hidden': 'true' }, '#'),
      el(
        'span',
        { class: 'pessoa-texto encaminhar-textos' },
        el('span', { class: 'pessoa-nome' }, el('b', {}, destino.nome)),
        destino.tipo === 'canal' && el('small', {}, destino.sala),
      ),
      caixa,
    );
    linha.classList.toggle('marcado', caixa.checked);

    function alternar(): void {
      // The box has already changed when this runs, but marcados has not: with 5 marked, ticking a
      // sixth finds size 5 and is undone, while unticking still works.
      if (caixa.checked && marcados.size >= MAX) {
        caixa.checked = false;
        aviso(`Dá para encaminhar para até ${MAX} lugares de uma vez.`, true);
        return;
      }
      if (caixa.checked) marcados.add(chave);
      else marcados.delete(chave);
      linha.classList.toggle('marcado', caixa.checked);
      pintarBotao();
    }
    return linha;
  }

  const lista = el('div', { class: 'encaminhar-lista' });
  function mostrar(procurado: string): void {
    const termo = dobrar(procurado);
    const tem = (texto: string) => dobrar(texto).includes(termo);
    const achados = destinos.filter((destino) => tem(destino.nome) || (destino.tipo === 'canal' && tem(destino.sala)));
    const nenhum = destinos.length > 0 ? 'Nada com esse nome.' : 'Você ainda não tem para onde encaminhar.';
    lista.replaceChildren(
      ...(achados.length > 0
        ? achados.slice(0, MAX_NA_LISTA).map(desenharDestino)
        : [el('p', { class: 'encaminhar-vazio', role: 'status' }, nenhum)]),
    );
  }

  const comentario = el('input', {
    class: 'encaminhar-comentario',
    placeholder: 'Adicione uma mensagem (opcional)',
    'aria-label': 'Adicione uma mensagem (opcional)',
    maxlength: COMENTARIO_MAX,
    // An Enter that only confirms a composed character does not send. Going through click() keeps
    // the button's rule, since a disabled button ignores it, and botao is already set by the time
    // a key arrives.
    onkeydown: ({ key, isComposing }: KeyboardEvent) => key === 'Enter' && !isComposing && botao?.click(),
  });
  const trecho = cortar(m.texto, TRECHO) || `📎 ${m.anexo_nome ?? 'arquivo'}`;
  const conteudo = el(
    'div',
    { class: 'encaminhar' },
    el('div', { class: 'encaminhar-previa' }, el('b', {}, m.usuario), ` ${trecho}`),
    busca('Buscar canal, conversa ou amigo', mostrar),
    lista,
    el('span', { class: 'campo' }, comentario),
  );
  mostrar('');

  let enviando = false;
  async function enviar(): Promise<void> {
    // Set before the wait, so the button is disabled while the request is out and a second click
    // cannot send another copy.
    enviando = true;
    pintarBotao();
    // The filter runs over destinos, not over the rows on screen, so a ticked destination hidden
    // by the current search is still sent.
    const resposta = await ligacao.perguntar('chat:encaminhar', {
      salaId: m.sala_id,
      mensagemId: m.id,
      destinos: destinos.filter((destino) => marcados.has(chaveDe(destino))).map(enderecoDe),
      comentario: comentario.value,
    });
    enviando = false;
    pintarBotao();
    // A failure leaves the dialog open with its ticks and comment. With 'caiu' the outcome is
    // unknown, so the warning asks the person to check before trying again.
    if (!resposta.ok) {
      const talvez = 'A conexão caiu e a mensagem pode ter ido. Confira antes de enviar de novo.';
      aviso('caiu' in resposta ? talvez : resposta.erro || 'Não consegui encaminhar.', true);
      return;
    }
    fechar();
    const { enviadas, erros } = resposta;
    aviso(enviadas > 1 ? `Mensagem encaminhada para ${enviadas} lugares.` : 'Mensagem encaminhada.');
    if (erros[0]) aviso(`Alguns destinos não receberam: ${erros[0]}`, true);
  }

  const fechar = modal({
    titulo: 'Encaminhar para',
    sub: 'A mensagem chega com a marca "Encaminhada".',
    conteudo,
    acoes: [
      { texto: 'Cancelar', aoClicar: () => fechar() },
      { texto: 'Enviar', classe: 'btn-primario', aoClicar: enviar },
    ],
  });
  // The button is looked up from the parent of conteudo, so this must come after modal has put
  // conteudo in the dialog.
  const botao = conteudo.parentElement?.querySelector<HTMLButtonElement>('.modal-acoes .btn-primario');
  function pintarBotao(): void {
    if (!botao) return;
    botao.disabled = enviando || marcados.size === 0;
    botao.textContent = marcados.size > 1 ? `Enviar (${marcados.size})` : 'Enviar';
  }
  pintarBotao();
}
