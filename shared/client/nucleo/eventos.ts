/*
 * Turns what the server announces into changes of the page. Three functions subscribe handlers
 * through ligacao, and all of them take the same bundle of pieces. Message changes are first noted
 * in diarios, whatever room they come from, and reach the chat list only when that room is open.
 * Room and presence events write straight into the page state or the open detalhe, so the handlers
 * themselves ask tela for the redraw. Because the open room can change at any moment, it is asked
 * for again when an event arrives, not remembered from the subscription.
 */
import { tem } from '../../regras/permissoes.ts';
import { quorbelApi } from '../api.ts';
import type { Compositor } from '../chat/compositor.ts';
import type { ControleDoChat } from '../chat/lista.ts';
import { apagaram, chegou, mudou, reagiram } from '../chat/mudancas.ts';
import type { RodapeDoChat } from '../chat/rodape.ts';
import type { Trilha } from '../trilha/index.ts';
import type { Aviso } from '../ui/index.ts';
import type { Conversa } from './conversa.ts';
import type { Diarios } from './diario.ts';
import type { EstadoDaPagina } from './estado.ts';
import type { Ligacao } from './ligacao.ts';
import type { Tela } from './tela.ts';

export interface PecasDosEventos {
  pagina: EstadoDaPagina;
  ligacao: Ligacao;
  diarios: Diarios;
  lista: ControleDoChat;
  compositor: Compositor;
  rodape: RodapeDoChat;
  trilha: Trilha;
  tela: Tela;
  conversa: Conversa;
  aviso: Aviso;
  carregarSalas: () => Promise<void>;
  /** A própria pessoa está saindo desta sala, e não precisa que lhe contem. */
  estaSaindo: (salaId: string) => boolean;
}

/** As mensagens do canal aberto, como o servidor as conta. */
export function ouvirChat({ pagina, ligacao, diarios, lista, compositor, rodape }: PecasDosEventos): void {
  const { salaAtual, canalAtual, euId } = pagina;

  ligacao.ouvir('chat:mensagem', ({ salaId, mensagem }) => {
    const { canal_id: canalId, usuario_id: autor } = mensagem;
    // Noted before the room check, so a message for a room that is off the screen is recorded too.
    diarios.anotar(salaId, { mudanca: chegou(mensagem), canalId });
    if (salaId !== salaAtual()) return;
    rodape.parou(autor);
    // While another room is on its way canalAtual() is null, so a message for the room still on
    // screen is noted above but not added to the list.
    if (canalId === canalAtual()) lista.adicionar(mensagem, { minha: autor === euId() });
  });
  ligacao.ouvir('chat:editada', ({ salaId, mensagem }) => {
    diarios.anotar(salaId, { mudanca: mudou(mensagem) });
    if (salaId === salaAtual()) lista.atualizar(mensagem);
  });
  ligacao.ouvir('chat:reacoes', ({ salaId, mensagemId, reacoes }) => {
    diarios.anotar(salaId, { mudanca: reagiram(mensagemId, reacoes) });
    if (salaId === salaAtual()) lista.reagiram(mensagemId, reacoes);
  });
  ligacao.ouvir('chat:apagada', ({ salaId, mensagemId }) => {
    diarios.anotar(salaId, { mudanca: apagaram(mensagemId) });
    if (salaId !== salaAtual()) return;
    compositor.esquecer(mensagemId);
    lista.remover(mensagemId);
  });
  ligacao.ouvir('chat:digitando', rodape.digitando);
  ligacao.ouvir('musica:carregando', rodape.carregando);
}

/** O que muda numa sala: quem está nela, o que cada um pode, os canais, o nome. */
export function ouvirSala(pecas: PecasDosEventos): void {
  const { pagina, ligacao, trilha, tela, conversa, aviso, carregarSalas, estaSaindo } = pecas;
  const { estado, salaAtual, euId } = pagina;

  /** Um cargo novo muda o que a pessoa pode fazer aqui. */
  async function atualizarEu(): Promise<void> {
    // The room is remembered before the request and compared after it: if the person opened
    // another one meanwhile, these permissions would land in the wrong room. A failed request
    // keeps the old ones.
    const { detalhe } = estado;
    if (!detalhe || detalhe.dm) return;
    const eu = await quorbelApi.euNaSala(detalhe.sala.id).catch(() => null);
    if (!eu || estado.detalhe?.sala.id !== detalhe.sala.id) return;
    // podeFixar comes from the same permissions, so both change together. This goes around
    // pagina.mudar and its observers, hence the two draws.
    Object.assign(estado.detalhe, { eu, podeFixar: tem(eu.permissoes, 'gerenciar_mensagens') });
    tela.desenharCanais();
    tela.desenharMembros();
  }

  // These names are heard twice: here for whatever room, open or not, and below for what only the
  // open room shows.
  for (const nome of ['sala:canais', 'sala:membros', 'sala:cargos', 'sala:atualizada'] as const) {
    ligacao.ouvir(nome, ({ salaId }) => conversa.mudouSala(salaId));
  }
  ligacao.ouvir('sala:canais', ({ salaId, canais, categorias, excluido }) => {
    const { detalhe, canalAtual } = estado;
    if (salaId !== salaAtual() || !detalhe) return;
    Object.assign(detalhe, { canais, categorias });
    const aberto = canais.find(({ id }) => id === canalAtual);
    // Leaves a channel that vanished, got blocked or was just deleted. If the list is now a voice
    // channel, a blocked text one and a free text one, the third opens; with no free text channel,
    // none is opened here.
    if (!aberto || aberto.bloqueado || canalAtual === excluido) {
      const outro = canais.find(({ tipo, bloqueado }) => tipo === 'texto' && !bloqueado);
      if (outro) conversa.abrirCanal(outro.id);
    } else tela.desenharCabecalho();
    tela.desenharCanais();
  });
  ligacao.ouvir('sala:membros', ({ salaId, membros }) => {
    const { detalhe } = estado;
    // Someone leaving by choice would also be missing from this list and would get the notice
    // below.
    if (salaId !== salaAtual() || !detalhe || estaSaindo(salaId)) return;
    if (!membros.some(({ id }) => id === euId())) {
      aviso('Você não faz mais parte dessa sala.', true);
      conversa.largarSala();
      return;
    }
    // The list is joined with the presences already known: a person without an entry is 'offline',
    // and any other status counts as online.
    detalhe.membros = membros.map((membro) => {
      const status = pagina.statusDe(membro.id);
      return { ...membro, status, online: status !== 'offline' };
    });
    // Not awaited: members are drawn now with the permissions at hand, and again once the new ones
    // arrive.
    atualizarEu();
    tela.desenharMembros();
  });
  ligacao.ouvir('sala:cargos', ({ salaId, cargos }) => {
    if (salaId !== salaAtual() || !estado.detalhe) return;
    estado.detalhe.cargos = cargos;
    atualizarEu();
  });
  ligacao.ouvir('sala:atualizada', ({ salaId, sala }) => {
    if (salaId === salaAtual() && estado.detalhe && !estado.detalhe.dm) estado.detalhe.sala = sala;
    // Redraws only after the list has loaded; if that fails, the screen stays as it was.
    carregarSalas().then(tela.redesenhar, () => {});
  });
  ligacao.ouvir('sala:excluida', ({ salaId }) => {
    if (estaSaindo(salaId)) return;
    if (salaId === salaAtual()) {
      aviso('Essa sala foi excluída.', true);
      conversa.largarSala();
    } else conversa.esquecerSala(salaId);
  });
  ligacao.ouvir('sala:voz', ({ salaId, emVoz }) => trilha.atualizarVoz(salaId, emVoz));
  ligacao.ouvir('chat:lido', ({ salaId, canalId }) => {
    trilha.lido(salaId, canalId);
    if (salaId === salaAtual()) tela.desenharCanais();
  });
}

/** Quem está por aqui e o que cada um faz. */
export function ouvirPresenca({ pagina, ligacao, tela }: PecasDosEventos): void {
  const { estado, salaAtual } = pagina;
  /** Põe ou tira o que uma pessoa faz; as listas só se refazem uma vez por quadro. */
  function anotar<T>(salaId: string, mapa: Record<string, T>, usuarioId: string, valor: T | null): void {
    // Both maps speak of the open room only, so news from other rooms is dropped.
    if (salaId !== salaAtual()) return;
    if (valor === null) delete mapa[usuarioId];
    else mapa[usuarioId] = valor;
    tela.desenharPessoas();
  }

  ligacao.ouvir('sala:presenca', ({ salaId, presencas }) => {
    if (salaId !== salaAtual()) return;
    estado.presencas = presencas;
    tela.desenharPessoas();
  });
  ligacao.ouvir('amigos:presenca', ({ usuarioId, status }) => {
    // This event names no room: whoever has no entry in the open room's presences is ignored
    // rather than added.
    if (!(usuarioId in estado.presencas)) return;
    estado.presencas[usuarioId] = status;
    tela.desenharPessoas();
  });
  ligacao.ouvir('sala:atividade', ({ salaId, usuarioId, jogo }) => anotar(salaId, estado.atividades, usuarioId, jogo));
  ligacao.ouvir('sala:ouvindo', ({ salaId, usuarioId, musica }) => anotar(salaId, estado.ouvindo, usuarioId, musica));
}
