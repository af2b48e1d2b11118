/*
 * Puts together the friends' part of the page: lists, actions, panel, side conversations and
 * bubbles, and places them in the page's shell. The lists come first, because the other parts take
 * from them the wait for fresh friendships or the removal of a closed conversation. After that,
 * observers keep the friends button up to date. What goes back to the caller is the way to open a
 * conversation with someone and the friendship actions.
 */
import { botaoDeIcone } from '../botoes.ts';
import type { Conversa } from '../conversa/index.ts';
import { el } from '../dom.ts';
import { ICONES, icone } from '../icones.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import type { AbrirPerfil } from '../perfil/index.ts';
import { criarAcoes } from './acoes.ts';
import { criarConversas } from './conversas.ts';
import { ligarListas } from './listas.ts';
import { criarPainel } from './painel.ts';

export interface OpcoesDosAmigos {
  conversa: Pick<Conversa, 'abrirSala' | 'mostrarInicio' | 'lendo' | 'lerDeNovo' | 'aoLer'>;
  abrirPerfil: AbrirPerfil;
  /** Liga para um amigo. */
  chamar?: (usuarioId: string) => void;
  adicionarSala: (evento: MouseEvent) => void;
}

/** As pessoas de quem usa a página: os amigos no Início, e as conversas diretas ao lado e na trilha. */
export function ligarAmigos(nucleo: Nucleo, { conversa, abrirPerfil, chamar, adicionarSala }: OpcoesDosAmigos) {
  const { pedir, tentar, pagina, casca, ligacao, aviso } = nucleo;
  const { estado } = pagina;
  const listas = ligarListas(nucleo, conversa);

  /** Abre na tela a conversa com alguém, e diz que sala é; nada quando não deu. */
  async function abrirDmCom(usuarioId: string): Promise<string | null> {
    // The caller gives a person, not a room, so the server has to say which conversation it is.
    const resposta = await tentar(pedir('POST', '/dms', { usuarioId }));
    if (!resposta) return null;
    const { dm } = resposta;
    // Goes into the lists before it is opened, so a conversation that is new to the page is
    // already there when its room is requested.
    listas.acrescentar(dm);
    // Na tela, mas com outra sala já pedida, ela daria lugar a essa.
    if (dm.salaId === pagina.salaAtual() && dm.salaId === estado.pedida) return dm.salaId;
    // The id is returned only when the room did open, so a caller that gets one can count on the
    // conversation being on screen.
    return (await conversa.abrirSala(dm.salaId)) ? dm.salaId : null;
  }

  const { amizadesEmDia } = listas;
  const acoes = criarAcoes(nucleo, listas);
  const { painel, abrirAba } = criarPainel(nucleo, {
    acoes,
    abrirDmCom,
    abrirPerfil,
    chamar,
    amizadesEmDia,
    adicionarSala,
  });
  const conversas = criarConversas(nucleo, { conversa, abrirPerfil, listas });

  // Hidden until there are requests to count; the observer below fills it.
  const pedidos = el('span', { class: 'contador', hidden: true });
  const aosAmigos = el(
    'button',
    { type: 'button', class: 'linha', id: 'btn-amigos', onclick: () => conversa.mostrarInicio() },
    el('span', { class: 'canal-simbolo', 'aria-hidden': 'true' }, icone(ICONES.amigos)),
    'Amigos',
    pedidos,
  );
  // Goes to the start before choosing the tab, because the tab belongs to the panel shown there,
  // and closes the drawer that could be covering it.
  const novaMensagem = () => {
    conversa.mostrarInicio();
    abrirAba('todos');
    casca.fecharGaveta();
  };
  casca.inicio.append(painel);
  casca.bolhas.prepend(conversas.bolhas);
  casca.corpoDaLateral.append(
    el(
      'nav',
      { 'data-modos': 'inicio dm', 'aria-label': 'Conversas' },
      aosAmigos,
      el('h2', { class: 'grupo' }, 'Mensagens diretas', botaoDeIcone('Nova mensagem', ICONES.novo, novaMensagem)),
      conversas.lista,
    ),
  );

  pagina.observar(['amizades', 'detalhe', 'abaDoInicio'], () => {
    // Friendships not loaded yet count as zero, so the counter stays hidden rather than showing a
    // wrong number.
    const quantos = estado.amizades?.recebidos.length ?? 0;
    pedidos.hidden = quantos === 0;
    pedidos.textContent = String(quantos);
    // Both are needed: `abaDoInicio` can still say "amigos" while a room is open, and the button
    // must not look current then.
    const aqui = pagina.modo() === 'inicio' && estado.abaDoInicio === 'amigos';
    aosAmigos.classList.toggle('ativa', aqui);
    aosAmigos.ariaCurrent = aqui ? 'true' : null;
  });
  ligacao.ouvir('dm:transmissao', ({ salaId, de }) => {
    // Whoever already has that conversation on screen needs no notice.
    if (salaId !== pagina.salaAtual()) aviso(`${de.usuario} começou a transmitir na conversa de vocês.`);
  });

  return { abrirDmCom, acoes };
}

export type AmigosDaPagina = ReturnType<typeof ligarAmigos>;
