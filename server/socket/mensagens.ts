import type { Mensagem, ResumoDeNotificacao } from '../../shared/protocolo/registros.ts';
import { cortar } from '../../shared/regras/texto.ts';
import type { Base } from './contexto.ts';
import { criarAvisosDePush } from './push.ts';

const TRECHO_MAX = 140;

function trechoDe({ texto, anexo_id: anexo, anexo_nome: nome }: Mensagem): string {
  if (texto) return cortar(texto, TRECHO_MAX);
  return anexo ? `📎 ${nome || 'anexo'}` : '';
}

/** Uma mensagem nova, de onde quer que venha, chega a quem pode lê-la. */
export function criarEntregaDeMensagens(base: Base) {
  const { salas, canais, amigos, aoUsuario, paraOCanal, paraUsuarios } = base;
  const avisarAusentes = criarAvisosDePush(base);

  /** A cada membro que pode entrar no canal, com a sala aberta ou não. */
  function notificarMensagem(salaId: string, mensagem: Mensagem): void {
    const sala = salas.buscar(salaId);
    if (!sala) return;
    const fora = new Set(canais.quemNaoPode(mensagem.canal_id)).add(mensagem.usuario_id);
    const canal = canais.buscar(mensagem.canal_id);
    const aviso: ResumoDeNotificacao = {
      salaId,
      sala: { nome: sala.nome, tipo: sala.tipo, icone: sala.icone },
      canal: canal ? { id: canal.id, nome: canal.nome } : null,
      mensagem: {
        id: mensagem.id,
        usuario_id: mensagem.usuario_id,
        usuario: mensagem.usuario,
        cor: mensagem.cor,
        avatar: mensagem.avatar,
        texto: trechoDe(mensagem),
      },
    };
    const membros = salas.idsDosMembros(salaId).filter((id) => !fora.has(id));
    paraUsuarios(membros).emit('notif:mensagem', aviso);
    avisarAusentes(membros, aviso);
  }

  const mostrarNoCanal = (salaId: string, mensagem: Mensagem): void => {
    paraOCanal(salaId, mensagem.canal_id).emit('chat:mensagem', { salaId, mensagem });
  };

  /** Numa conversa direta, a mensagem a traz de volta à lista das duas pessoas, em todos os aparelhos. */
  function levarAConversa(salaId: string, mensagem: Mensagem): void {
    const eu = mensagem.usuario_id;
    const outro = amigos.outroDaDm(salaId, eu);
    if (!outro) return;
    amigos.reabrirDm(salaId);
    for (const id of [outro, eu]) aoUsuario(id, 'dm:mensagem', { salaId, mensagem });
  }

  return {
    notificarMensagem,
    mostrarNoCanal,
    levarAConversa,
    /** Uma mensagem que não veio de quem está escrevendo agora: criada por uma rota, ou encaminhada. */
    aoNovaMensagem(salaId: string, mensagem: Mensagem): void {
      mostrarNoCanal(salaId, mensagem);
      notificarMensagem(salaId, mensagem);
      levarAConversa(salaId, mensagem);
      // Quem escreve leu até ali, e aqui nenhuma página dele o diria.
      const { usuario_id: autor, canal_id: canalId, id: mensagemId } = mensagem;
      aoUsuario(autor, 'chat:lido', { salaId, canalId, mensagemId });
    },
  };
}

export type EntregaDeMensagens = ReturnType<typeof criarEntregaDeMensagens>;
