/*
 * Assembles the profile card and opens it in the popover beside its anchor. The person is resolved
 * first from the page state, with the caller's partial view as fallback, and that record then
 * feeds the header, badges, buttons and message field. Relation, voice presence and role are read
 * from the state at opening time and decide which controls exist. Buttons close the popover before
 * they act, so their handlers work from values captured when the card was built.
 */
import { nivelDe, tituloDe } from '../../regras/niveis.ts';
import { painelDoMembro } from '../ajustes/painel.ts';
import type { AcoesDeAmizade } from '../amigos/acoes.ts';
import { relacaoCom, tagDe } from '../amigos/relacao.ts';
import { pintarCapa } from '../avatares.ts';
import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import { abrirFoto } from '../foto-grande.ts';
import { ICONES, ICONES_PERFIL, icone } from '../icones.ts';
import { barra } from '../niveis/barra.ts';
import { selo } from '../niveis/selo.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { bolinha } from '../presenca.ts';
import { selos } from '../selos.ts';
import { comoBotao } from '../ui/index.ts';
import { criarControleDeVolume, type OpcoesDoVolume } from '../voz/volume.ts';
import { colunaDeAtividades } from './atividades.ts';
import { campoDeMensagem } from './mensagem.ts';
import { acharPessoa, type PessoaDoCartao } from './pessoa.ts';

export interface OpcoesDoPerfil {
  /**
   * A truthy result means that the conversation opened; aoConversar depends on it.
   */
  abrirDmCom: (usuarioId: string) => Promise<unknown>;
  amizade: Pick<AcoesDeAmizade, 'bloquear' | 'desbloquear'>;
  /** Liga para um amigo. */
  chamar?: (usuarioId: string) => void;
  /** Só o fundador dá presentes, a si também. */
  darPresente?: (pessoa: PessoaDoCartao) => void;
  voz: { volume: OpcoesDoVolume };
}

/**
 * One opening request. The view carries no id because acharPessoa adds usuarioId to it.
 */
interface Pedido {
  usuarioId: string;
  ancora: HTMLElement;
  vista?: Omit<PessoaDoCartao, 'id'>;
  aoConversar?: () => void;
}

/**
 * Label, icon and state of the friendship button for each relation. Entries with parado set are
 * shown disabled, since they report a situation and offer nothing to do.
 */
const AMIZADE = {
  amigo: { texto: 'Já é meu amigo', desenho: ICONES_PERFIL.amigos, parado: true },
  enviado: { texto: 'Pedido enviado', desenho: ICONES_PERFIL.amigo, parado: true },
  recebido: { texto: 'Aceitar amizade', desenho: ICONES_PERFIL.amigo, parado: false },
  nenhuma: { texto: 'Adicionar amigo', desenho: ICONES_PERFIL.amigo, parado: false },
};

/** Como a página vê a presença de alguém: pela sala aberta, pelas listas, ou pela própria escolha. */
function statusDe({ pagina: { estado } }: Nucleo, id: string): string | null {
  // An invisible person sees their own dot as offline, the way the status is meant to look to
  // others.
  if (estado.eu?.id === id) return estado.eu.status === 'invisivel' ? 'offline' : estado.eu.status;
  const amigo = estado.amizades?.amigos.find((pessoa) => pessoa.id === id);
  const naConversa = estado.conversas?.find(({ outro }) => outro.id === id)?.outro;
  // The room's live presence wins, then the friend list, then the conversation list. Null means
  // unknown and is kept apart from offline: cabeca then draws no dot.
  return estado.presencas[id] ?? amigo?.status ?? naConversa?.status ?? null;
}

function cabeca(nucleo: Nucleo, pessoa: PessoaDoCartao, souEu: boolean): HTMLElement[] {
  const { api, avatar, popover } = nucleo;
  const { id, usuario, codigo, avatar: foto, apelido, nome_conta: conta } = pessoa;
  const retrato = avatar(pessoa, 'avatar perfil-foto');
  const status = statusDe(nucleo, id);
  if (status) retrato.append(bolinha(status));
  // Without a photo there is nothing to enlarge, so the portrait does not become a button.
  if (foto) {
    const ampliar = () => {
      popover.fechar();
      // The photo value goes into the query, so a changed photo gets a different address from the
      // one already cached.
      abrirFoto({ url: `${api.avatarUrl(id)}?v=${encodeURIComponent(foto)}`, nome: usuario });
    };
    retrato.classList.add('ampliavel');
    comoBotao(retrato, 'Ver foto', ampliar);
  }
  // Um apelido só vale na sala: com o código ao lado dele, ninguém acharia a pessoa.
  const comCodigo = apelido && conta ? tagDe({ usuario: conta, codigo: codigo ?? null }) : `#${codigo}`;
  return [
    pintarCapa(el('div', { class: 'capa' }), pessoa, api.capaUrl),
    retrato,
    el(
      'div',
      { class: 'perfil-nome' },
      el('b', {}, souEu ? `${usuario} (você)` : usuario),
      Boolean(codigo) && el('span', {}, comCodigo),
    ),
  ];
}

/**
 * Takes xp and bio out and hands the remaining fields to the badges. An xp of 0 still shows a
 * level, because the test is for a number; a missing xp hides the block.
 */
function sobre({ xp, bio, ...pessoa }: PessoaDoCartao): (HTMLElement | false)[] {
  const marcas = selos(pessoa);
  return [
    marcas.length > 0 && el('div', { class: 'perfil-selos' }, ...marcas),
    typeof xp === 'number' &&
      el('div', { class: 'perfil-nivel' }, el('div', {}, selo(xp), tituloDe(nivelDe(xp))), barra(xp)),
    Boolean(bio) && el('div', {}, el('h3', {}, 'Sobre mim'), el('p', { class: 'perfil-bio' }, bio)),
  ];
}

/** O cartão de uma pessoa. Cada abertura faz um novo, que não muda enquanto está aberto. */
export function abrirCartao(nucleo: Nucleo, opcoes: OpcoesDoPerfil, pedido: Pedido): void {
  const { usuarioId, ancora, vista, aoConversar } = pedido;
  const { pagina, popover, pedir, tentar, trazer, aviso } = nucleo;
  const { estado } = pagina;
  const pessoa = acharPessoa(estado, usuarioId, vista);
  // The card's code is loaded on demand, so the anchor may have left the page by now; with nothing
  // to sit beside, no card opens.
  if (!pessoa || !ancora.isConnected) return;
  const souEu = usuarioId === pagina.euId();
  const { usuario } = pessoa;

  // Common shape of the card's buttons. The popover is closed first, so the action starts with the
  // card already gone.
  const acao = (classe: string, desenho: string, texto: string, aoClicar: () => unknown) => {
    const fechar = () => {
      popover.fechar();
      aoClicar();
    };
    return botao([icone(desenho), texto], fechar, { class: `btn ${classe}` });
  };

  async function conversar(): Promise<void> {
    // Whoever covers the page is told to step aside only after the conversation did open; on a
    // falsy result it stays.
    if (await opcoes.abrirDmCom(usuarioId)) aoConversar?.();
  }
  async function pedirAmizade(): Promise<void> {
    // A falsy result ends here without a success notice.
    const resposta = await tentar(pedir('POST', '/amigos/pedidos', { usuarioId }));
    if (!resposta) return;
    // The same request also serves to accept: when the answer says the two are now friends, the
    // notice says so instead of announcing a sent request.
    if (resposta.estado === 'amigos') aviso(`Agora você e ${usuario} são amigos.`);
    else aviso(`Pedido de amizade enviado para ${usuario}.`);
  }

  function comEla(): (HTMLElement | false)[] {
    if (souEu) return [];
    const relacao = relacaoCom(estado, usuarioId);
    // A missing or blocked relation has no entry of its own in AMIZADE and uses "nenhuma".
    const { texto, desenho, parado } = AMIZADE[relacao && relacao !== 'bloqueado' ? relacao : 'nenhuma'];
    const amizade = acao('btn-fantasma', desenho, texto, pedirAmizade);
    amizade.disabled = parado;
    const { chamar } = opcoes;
    return [
      acao('btn-primario', ICONES_PERFIL.conversa, 'Mensagem', conversar),
      relacao === 'amigo' &&
        chamar !== undefined &&
        acao('btn-fantasma', ICONES.telefone, 'Ligar', () => chamar(usuarioId)),
      amizade,
    ];
  }
  // Returns false for oneself and for bots, so neither gets a block button. The label and the
  // action are picked as a pair and cannot drift apart.
  const bloqueio = (): HTMLElement | false => {
    if (souEu || pessoa.bot) return false;
    const { bloquear, desbloquear } = opcoes.amizade;
    const [texto, fazer] =
      relacaoCom(estado, usuarioId) === 'bloqueado'
        ? (['Desbloquear', desbloquear] as const)
        : (['Bloquear', bloquear] as const);
    return acao('btn-fantasma', ICONES_PERFIL.bloquear, texto, () => fazer(pessoa));
  };
  // The Steam profile module is imported on click, so opening a card does not load it.
  const verSteam = async () => (await trazer(import('../steam/perfil.ts')))?.abrirPerfilDaSteam(nucleo, pessoa);
  const { darPresente } = opcoes;
  const botoes = [
    ...comEla(),
    pessoa.steam === true && acao('btn-fantasma', ICONES_PERFIL.steam, 'Ver perfil da Steam', verSteam),
    estado.eu?.fundador === true &&
      darPresente !== undefined &&
      acao('btn-fantasma', ICONES_PERFIL.presente, 'Dar presente', () => darPresente(pessoa)),
    bloqueio(),
  ];

  // Looks through the voice channels in the state for this person; the volume control makes sense
  // only while they are in one, and not for oneself.
  const naVoz = Object.values(estado.vozes).some((pessoas) => pessoas.some((outra) => outra.usuarioId === usuarioId));
  // The absent extras are filtered out here because the length of this list decides whether the
  // wrapper is drawn.
  const extras = [
    naVoz && !souEu && criarControleDeVolume(usuarioId, opcoes.voz.volume),
    painelDoMembro(nucleo, usuarioId),
  ].filter((extra) => extra !== false && extra !== null);

  // The message field may outlive the card it was made for: while a message is on its way, a
  // reopened card gets the same form. Checking for that form inside the open popover therefore
  // works for either card.
  const aoEnviar = () => {
    // Quem já foi fazer outra coisa continua nela. Um cartão aberto de novo tem o mesmo campo.
    if (!popover.aberto()?.contains(mensagem)) return;
    popover.fechar();
    conversar();
  };
  const mensagem = souEu ? null : campoDeMensagem(nucleo, pessoa, aoEnviar);
  const cartao = el(
    'section',
    { class: 'voz-popover perfil', role: 'dialog', 'aria-label': `Perfil de ${usuario}`, tabindex: -1 },
    el(
      'div',
      { class: 'perfil-lado' },
      ...cabeca(nucleo, pessoa, souEu),
      ...sobre(pessoa),
      botoes.some(Boolean) && el('div', { class: 'perfil-botoes' }, ...botoes),
      extras.length > 0 && el('div', { class: 'perfil-extra' }, ...extras),
      mensagem,
    ),
    colunaDeAtividades(nucleo, usuarioId),
  );
  // The card must be in the document before it can take focus, so opening comes first.
  popover.abrir(cartao, ancora);
  // Num telefone, o foco no campo abriria o teclado por cima do cartão.
  const campo = matchMedia('(pointer: coarse)').matches ? null : mensagem?.querySelector<HTMLElement>('input:enabled');
  // A field still sending is disabled and does not match, so focus goes to the card itself, which
  // tabindex -1 makes focusable.
  (campo ?? cartao).focus({ preventScroll: true });
}
