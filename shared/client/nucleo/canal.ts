import { quorbelApi, textoDaFalha } from '../api.ts';
import { type CacheDeSalas, MENSAGENS_POR_CANAL, mesmasMensagens } from '../cache-salas.ts';
import type { Compositor } from '../chat/compositor.ts';
import type { ControleDoChat } from '../chat/lista.ts';
import type { RodapeDoChat } from '../chat/rodape.ts';
import type { Mensagem } from '../protocolo/registros.ts';
import type { PaginaDeMensagens } from '../protocolo/rotas.ts';
import type { Trilha } from '../trilha/index.ts';
import type { Aviso } from '../ui/index.ts';
import type { Diarios } from './diario.ts';
import type { EstadoDaPagina } from './estado.ts';
import { insistir } from './insistir.ts';
import type { Ligacao } from './ligacao.ts';
import type { Rascunhos } from './rascunhos.ts';

export interface PecasDoCanal {
  pagina: EstadoDaPagina;
  ligacao: Ligacao;
  diarios: Diarios;
  cache: CacheDeSalas;
  lista: ControleDoChat;
  compositor: Compositor;
  rodape: RodapeDoChat;
  rascunhos: Rascunhos;
  trilha: Trilha;
  aviso: Aviso;
}

/** O canal aberto: as mensagens dele, e o que fica guardado quando a pessoa vai para outro. */
export function criarCanalAberto(pecas: PecasDoCanal) {
  const { pagina, ligacao, diarios, cache, lista, compositor, rodape, rascunhos, trilha, aviso } = pecas;
  const { estado, salaAtual, canalAtual } = pagina;

  function mostrar({ mensagens, lidaAte }: PaginaDeMensagens, { comparar = false } = {}): void {
    const ultima = mensagens.at(-1)?.id ?? 0;
    const jaEsta = comparar && mesmasMensagens(lista.ultimas(MENSAGENS_POR_CANAL), mensagens);
    if (!jaEsta || (lidaAte ?? 0) < ultima) lista.abrir(mensagens, lidaAte);
  }

  /** Pede a página de um canal e a mostra, se ele ainda for o aberto. */
  async function carregar(canalId: string, { comparar = false } = {}): Promise<void> {
    const salaId = salaAtual();
    if (!salaId) return;
    const diario = diarios.abrir(salaId);
    try {
      const { mensagens, lidaAte } = await quorbelApi.canal(salaId, canalId);
      if (canalId !== canalAtual()) return;
      const atual = { mensagens: diario.atualizar(mensagens, canalId), lidaAte };
      cache.guardarCanal(salaId, canalId, atual.mensagens, lidaAte);
      mostrar(atual, { comparar });
    } catch (erro) {
      if (canalId === canalAtual()) aviso(textoDaFalha(erro), true);
    } finally {
      diario.fechar();
    }
  }

  return {
    mostrar,
    carregar,
    abrir(canalId: string | null): void {
      estado.canalAtual = canalId;
      if (!canalId) return;
      trilha.lido(salaAtual() ?? '', canalId);
      rascunhos.abrir(canalId);
    },
    /** O que está na tela conta como lido, e o que a pessoa escrevia espera por ela. */
    deixar(): void {
      const [salaId, canalId] = [salaAtual(), canalAtual()];
      rodape.limpar();
      compositor.cancelar();
      if (!salaId || !canalId) return;
      rascunhos.guardar(canalId);
      const mensagens = lista.ultimas(MENSAGENS_POR_CANAL);
      if (mensagens) cache.guardarCanal(salaId, canalId, mensagens, mensagens.at(-1)?.id ?? null);
      estado.canalAtual = null;
    },
    /**
     * Depois de uma queda, acerta o que está na tela com o que o canal tem agora. `conhecidas` é o que estava nela
     * antes de a página voltar a ouvir a sala: o que chegou desde então não prova que nada falta no meio.
     */
    async acertar(conhecidas: Mensagem[] | null): Promise<void> {
      const [salaId, canalId] = [salaAtual(), canalAtual()];
      if (!salaId || !canalId || lista.noPassado()) return;
      // A queda pegou o canal ainda abrindo.
      if (!conhecidas) return carregar(canalId);
      const aindaAberto = () => canalId === canalAtual();
      const diario = diarios.abrir(salaId);
      const resposta = await insistir(
        () => quorbelApi.canal(salaId, canalId),
        () => aindaAberto() && ligacao.conectada(),
      ).catch(() => null);
      diario.fechar();
      if (!resposta || !aindaAberto() || !lista.ultimas(1)) return;

      const mensagens = diario.atualizar(resposta.mensagens, canalId);
      const ids = new Set(mensagens.map(({ id }) => id));
      if (ids.size > 0 && !conhecidas.some(({ id }) => ids.has(id))) {
        lista.abrir(mensagens, resposta.lidaAte);
        return;
      }
      const primeira = mensagens[0]?.id ?? 0;
      for (const { id } of conhecidas) if (id >= primeira && !ids.has(id)) lista.remover(id);
      for (const m of mensagens) {
        const conhecida = lista.mensagem(m.id);
        if (!conhecida) lista.adicionar(m, { minha: m.usuario_id === pagina.euId() });
        else if (!mesmasMensagens([conhecida], [m])) lista.atualizar(m);
      }
      lista.conferirLeitura(resposta.lidaAte);
    },
  };
}

export type CanalAberto = ReturnType<typeof criarCanalAberto>;
