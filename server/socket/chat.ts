import { falha, type Resultado } from '../../shared/client/protocolo/resultado.ts';
import { type Conexao, nomeDaSala } from './conexoes.ts';
import type { Base } from './contexto.ts';
import { ligarEncaminhamento } from './encaminhar.ts';
import type { Limites } from './limites.ts';
import type { EntregaDeMensagens } from './mensagens.ts';

/** As páginas mostram "digitando" por 3 s. */
const DIGITANDO_INTERVALO_MS = 2000;
const DIGITANDO_CANAIS_MAX = 50;

export type ContextoDoChat = Base & EntregaDeMensagens & { limites: Limites };

/** Escrever, e tudo o que se faz com uma mensagem. */
export function criarChat(contexto: ContextoDoChat) {
  const { salas, canais, amigos, limites, agora, ouvir, aoUsuario, paraOCanal } = contexto;
  const { notificarMensagem, mostrarNoCanal, levarAConversa } = contexto;

  /** Estar com a sala aberta não basta: a pessoa pode ter saído dela no meio do caminho. */
  const podeNaSala = (conexao: Conexao, salaId: string): boolean =>
    conexao.rooms.has(nomeDaSala(salaId)) && salas.ehMembro(salaId, conexao.data.conta.id);

  /** A mensagem que não existe passa: quem responde por ela é o serviço. */
  function mensagemAcessivel(salaId: string, mensagemId: number, usuarioId: string): boolean {
    const canalId = salas.mensagemDaSala(salaId, mensagemId)?.canal_id;
    return !canalId || (canais?.podeAcessar(canalId, usuarioId) ?? true);
  }

  function ligarChat(conexao: Conexao): void {
    const { conta } = conexao.data;

    /** O que toda mudança numa mensagem confere antes do serviço, nesta ordem. */
    function alcancar(
      { salaId, mensagemId }: { salaId: string; mensagemId: number },
      balde: 'chat' | 'reacao',
      devagar: string,
    ): Resultado {
      if (!podeNaSala(conexao, salaId)) return falha('Sala não encontrada.');
      if (!limites.temFicha(balde, conexao.id)) return falha(devagar);
      return mensagemAcessivel(salaId, mensagemId, conta.id) ? { ok: true } : falha('Mensagem não encontrada.');
    }

    ouvir(conexao, 'chat:enviar', (pedido, depois) => {
      const { salaId, texto, anexoId, canalId, respostaId, enquete, figurinhaId } = pedido;
      if (!podeNaSala(conexao, salaId)) return falha('Sala não encontrada.');
      if (!limites.temFicha('chat', conexao.id)) return falha('Devagar com as mensagens.');
      if (amigos?.dmBloqueada(salaId)) {
        return falha('Sua mensagem não pôde ser entregue: vocês não podem conversar agora.');
      }
      const enviada = salas.enviarMensagem(salaId, conta.id, texto, anexoId, canalId, respostaId, {
        enquete,
        figurinhaId,
      });
      if (!enviada.ok) return enviada;
      const { mensagem } = enviada;
      mostrarNoCanal(salaId, mensagem);
      levarAConversa(salaId, mensagem);
      // A demora que se sente ao apertar Enter acaba aqui.
      depois(() => notificarMensagem(salaId, mensagem));
      return { ok: true, mensagem };
    });

    ouvir(conexao, 'dm:enviar', ({ usuarioId, texto }) => {
      if (!amigos) return falha('Mensagens diretas indisponíveis.');
      if (!limites.temFicha('chat', conexao.id)) return falha('Devagar com as mensagens.');
      const conversa = amigos.abrirDm(conta.id, usuarioId);
      if (!conversa.ok) return conversa;
      const { salaId } = conversa;
      if (amigos.dmBloqueada(salaId)) return falha('Não é possível conversar com essa pessoa.');
      const enviada = salas.enviarMensagem(salaId, conta.id, texto);
      if (!enviada.ok) return enviada;
      contexto.aoNovaMensagem(salaId, enviada.mensagem);
      return { ok: true, salaId, mensagem: enviada.mensagem };
    });

    // A leitura pode chegar antes de a sala acabar de abrir, então só a participação conta.
    ouvir(conexao, 'chat:lido', ({ salaId, canalId, mensagemId }) => {
      if (!canalId || !salas.ehMembro(salaId, conta.id)) return;
      const lida = salas.marcarLida(salaId, conta.id, canalId, mensagemId);
      if (lida.ok) aoUsuario(conta.id, 'chat:lido', { salaId, canalId });
    });

    ouvir(conexao, 'chat:editar', (pedido) => {
      const alcance = alcancar(pedido, 'chat', 'Devagar com as mensagens.');
      if (!alcance.ok) return alcance;
      const { salaId, mensagemId, texto } = pedido;
      const editada = salas.editarMensagem(salaId, conta.id, mensagemId, texto);
      if (!editada.ok) return editada;
      const { mensagem, mudou } = editada;
      if (mudou) paraOCanal(salaId, mensagem.canal_id).emit('chat:editada', { salaId, mensagem });
      return { ok: true, mensagem };
    });

    ouvir(conexao, 'chat:apagar', (pedido) => {
      const alcance = alcancar(pedido, 'chat', 'Devagar com as mensagens.');
      if (!alcance.ok) return alcance;
      const { salaId, mensagemId } = pedido;
      const apagada = salas.apagarMensagem(salaId, conta.id, mensagemId);
      if (!apagada.ok) return apagada;
      const canalId = apagada.mensagem.canal_id;
      paraOCanal(salaId, canalId).emit('chat:apagada', { salaId, canalId, mensagemId });
      return { ok: true };
    });

    ouvir(conexao, 'chat:fixar', (pedido) => {
      const alcance = alcancar(pedido, 'chat', 'Devagar.');
      if (!alcance.ok) return alcance;
      const { salaId, mensagemId, fixar } = pedido;
      const fixada = salas.fixar(salaId, conta.id, mensagemId, fixar);
      if (!fixada.ok) return fixada;
      const { mensagem } = fixada;
      paraOCanal(salaId, mensagem.canal_id).emit('chat:editada', { salaId, mensagem });
      return { ok: true, mensagem };
    });

    ouvir(conexao, 'chat:votar', (pedido) => {
      const alcance = alcancar(pedido, 'reacao', 'Calma aí com os votos.');
      if (!alcance.ok) return alcance;
      const { salaId, mensagemId, opcao } = pedido;
      const votada = salas.votar(salaId, conta.id, mensagemId, opcao);
      if (!votada.ok) return votada;
      const { mensagem } = votada;
      paraOCanal(salaId, mensagem.canal_id).emit('chat:editada', { salaId, mensagem });
      return { ok: true };
    });

    ouvir(conexao, 'chat:reagir', (pedido) => {
      const alcance = alcancar(pedido, 'reacao', 'Calma aí com as reações.');
      if (!alcance.ok) return alcance;
      const { salaId, mensagemId, emoji } = pedido;
      const reagida = salas.reagir(salaId, conta.id, mensagemId, emoji);
      if (!reagida.ok) return reagida;
      const { mensagem, reacoes } = reagida;
      const canalId = mensagem.canal_id;
      paraOCanal(salaId, canalId).emit('chat:reacoes', { salaId, canalId, mensagemId, reacoes });
      return { ok: true, reacoes };
    });

    const avisados = new Map<string, number>();
    ouvir(conexao, 'chat:digitando', ({ salaId, canalId = null }) => {
      const chave = canalId ?? salaId;
      if (agora() - (avisados.get(chave) ?? Number.NEGATIVE_INFINITY) < DIGITANDO_INTERVALO_MS) return;
      if (!podeNaSala(conexao, salaId)) return;
      if (avisados.size > DIGITANDO_CANAIS_MAX) avisados.clear();
      avisados.set(chave, agora());
      if (canalId && canais && !canais.podeAcessar(canalId, conta.id)) return;
      const usuario = { id: conta.id, usuario: conta.usuario };
      paraOCanal(salaId, canalId, { menos: conexao.id }).emit('chat:digitando', { salaId, canalId, usuario });
    });

    ligarEncaminhamento(conexao, { ...contexto, mensagemAcessivel });
  }

  return { podeNaSala, ligarChat };
}
