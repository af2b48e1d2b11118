/*
 * Reads a room's history and pinned messages, searches messages and lists where one can be
 * forwarded. The room routes rely on `naSala` having checked membership; the search takes an
 * optional room and so checks it itself. The forwarding list joins channels, open conversations
 * and friends, in that order.
 */
import type { DestinoDeEncaminhamento, TrechoDaConversa } from '../../shared/protocolo/rotas.ts';
import { criarFolego } from '../../shared/vez.ts';
import { BUSCAS } from '../limites.ts';
import { recusar } from '../resposta.ts';
import type { Contexto } from './contexto.ts';

/**
 * Longer text is cut, not refused: a search of 250 characters uses the first 200.
 */
const BUSCA_MAX = 200;

/** Ler o que já foi dito, e os lugares para onde levar uma mensagem. */
export function ligarMensagens({ salas, canais, amigos, quadro, limites, turnos }: Contexto): void {
  const { daConta, naSala } = quadro;

  naSala.get('/salas/:salaId/mensagens', ({ conta, sala, dados }): TrechoDaConversa => {
    const { limite, antesDe, canal: canalId, aoRedor } = dados;
    const mensagens = salas.leituras.historico(sala.id, conta.id, { limite, antesDe, canalId, aoRedor });
    // A marca de leitura só interessa a quem abre o canal.
    const abrindo = canalId !== undefined && antesDe === undefined && aoRedor === undefined;
    // With only `canal` given, the reading mark is returned. Asking for older messages with
    // `antesDe`, or for those around one with `aoRedor`, gives `null`.
    return { mensagens, lidaAte: abrindo ? salas.leituras.leitura(conta.id, canalId) : null };
  });

  naSala.get('/salas/:salaId/fixadas', ({ conta, sala, dados }) => ({
    mensagens: salas.leituras.fixadas(sala.id, conta.id, dados.canal),
    podeFixar: salas.acoes.podeFixar(sala.id, conta.id),
  }));

  daConta.get('/busca', async ({ conta, dados }) => {
    const cheio = limites.busca(conta.id);
    if (cheio) return cheio;
    // Someone outside the room gets "not found", which does not reveal that it exists.
    if (dados.sala && !salas.ehMembro(dados.sala, conta.id)) return recusar(404, 'Sala não encontrada.');
    const q = (dados.q ?? '').slice(0, BUSCA_MAX);
    const resultados = await salas.busca.buscarMensagens(conta.id, { q, salaId: dados.sala });
    // No result object means the search was turned away, hence 429. An empty list is truthy and
    // goes back as a normal answer.
    return resultados ? { resultados } : recusar(429, BUSCAS);
  });

  /** Os canais em que a pessoa escreve, as conversas abertas e, por fim, os amigos sem conversa. */
  daConta.get('/encaminhar/destinos', async ({ conta }) => {
    const deCanais: DestinoDeEncaminhamento[] = [];
    const folego = criarFolego(() => turnos.vez(conta.id));
    for (const { id: salaId, nome: sala, cor, icone } of salas.listarDoUsuario(conta.id)) {
      // Awaited before each room and again before the conversations, so a person in many rooms
      // does not run the whole listing in one go.
      await folego();
      for (const { id: canalId, nome, tipo, bloqueado, podeEscrever } of canais.listarPara(salaId, conta.id)) {
        if (tipo !== 'texto' || bloqueado || !podeEscrever) continue;
        deCanais.push({ tipo: 'canal', salaId, canalId, nome, sala, cor, icone: Boolean(icone) });
      }
    }
    await folego();
    const conversas = amigos.listarDms(conta.id).filter(({ salaId }) => !amigos.dmBloqueada(salaId));
    // Keeps a friend with a listed conversation from appearing twice. Those with one are addressed
    // by `salaId`, the remaining friends by `usuarioId`.
    const comConversa = new Set(conversas.map(({ outro }) => outro.id));
    const semConversa = amigos.listar(conta.id).amigos.filter((amigo) => !comConversa.has(amigo.id));
    return {
      destinos: [
        ...deCanais,
        ...conversas.map(({ salaId, outro }) => ({ tipo: 'dm' as const, salaId, nome: outro.usuario, pessoa: outro })),
        ...semConversa.map((amigo) => ({
          tipo: 'dm' as const,
          usuarioId: amigo.id,
          nome: amigo.usuario,
          pessoa: amigo,
        })),
      ],
    };
  });
}
