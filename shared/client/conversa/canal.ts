import type { Canal, Mensagem } from '../../protocolo/registros.ts';
import type { TrechoDaConversa } from '../../protocolo/rotas.ts';
import { textoDaFalha } from '../api.ts';
import { MENSAGENS_POR_CANAL, mesmasMensagens } from '../cache-salas.ts';
import type { Estado } from '../nucleo/estado.ts';
import { insistir } from '../nucleo/insistir.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import type { Diarios } from './diario.ts';
import type { RodapeDoChat } from './escrever/rodape.ts';
import type { Lidos } from './mensagens/lidos.ts';
import type { ControleDoChat } from './mensagens/lista.ts';

export interface PecasDoCanal {
  diarios: Diarios;
  lista: ControleDoChat;
  lidos: Lidos;
  rodape: RodapeDoChat;
}

export const daParaEntrar = (canais: readonly Canal[], canalId: string | null): boolean =>
  canais.some(({ id, tipo, bloqueado }) => id === canalId && tipo === 'texto' && !bloqueado);

/** O canal aberto: as mensagens dele, e o que fica guardado quando a pessoa vai para outro. */
export function criarCanalAberto(
  { api, pagina, ligacao, cache, aviso }: Nucleo,
  { diarios, lista, lidos, rodape }: PecasDoCanal,
) {
  const { salaAtual, canalAtual } = pagina;

  /** Muda na tela só o que o canal tem de diferente agora. `conhecidas` é o que prova que nada falta no meio. */
  function juntar(
    { mensagens, lidaAte }: TrechoDaConversa,
    conhecidas = lista.ultimas(Number.POSITIVE_INFINITY),
  ): void {
    // Num trecho antigo, as recentes esperam.
    if (!conhecidas) return;
    const acima = lista.lendoAcima();
    const ids = new Set(mensagens.map(({ id }) => id));
    const primeira = mensagens[0]?.id ?? 0;
    const antes = conhecidas.findLast(({ id }) => id <= primeira)?.id ?? 0;
    // Uma mais nova pode ter chegado enquanto este trecho vinha, e não prova nada.
    if (antes < primeira && (conhecidas[0]?.id ?? 0) < primeira) {
      if (acima) lista.pararEm(antes);
      else lista.abrir(mensagens, lidaAte);
      return;
    }
    for (const { id } of conhecidas) if (id >= primeira && !ids.has(id)) lista.remover(id);
    for (const m of mensagens) {
      const conhecida = lista.mensagem(m.id);
      if (!conhecida) lista.adicionar(m, { minha: !acima && m.usuario_id === pagina.euId() });
      else if (!mesmasMensagens([conhecida], [m])) lista.atualizar(m);
    }
    lista.conferirLeitura(lidaAte);
  }

  /** `guardado` é o que já se tinha visto do canal; a resposta do servidor ainda vem. */
  function mostrar({ mensagens, lidaAte }: TrechoDaConversa, { comparar = false, guardado = false } = {}): void {
    const novas = mensagens.filter(({ id }) => id > (lidaAte ?? 0));
    // Quem já está no fim, e tem na tela tudo o que há de novo, não volta à barra. A última sozinha pode ter acabado de chegar.
    if (comparar && (lista.lendoAcima() || lista.vendo(novas))) {
      juntar({ mensagens, lidaAte });
      lista.confirmar();
      return;
    }
    const jaEsta = comparar && mesmasMensagens(lista.ultimas(MENSAGENS_POR_CANAL), mensagens);
    if (!jaEsta || novas[0]) lista.abrir(mensagens, lidaAte, guardado);
    else lista.confirmar();
  }

  /** Pede o trecho mais novo de um canal e o mostra, se ele ainda for o aberto. */
  async function carregar(canalId: string): Promise<void> {
    const salaId = salaAtual();
    if (!salaId) return;
    const aindaAberto = () => canalId === canalAtual();
    const diario = diarios.abrir(salaId);
    const linha = ligacao.id();
    try {
      const resposta = await insistir(
        () => api.canal(salaId, canalId),
        aindaAberto,
        () => aviso(textoDaFalha(null), true),
      );
      if (!resposta || !aindaAberto()) return;
      // O que se disse numa queda pode faltar no que já vinha.
      if (linha && linha !== ligacao.id()) return carregar(canalId);
      const { lidaAte } = resposta;
      const atual = { mensagens: diario.atualizar(resposta.mensagens, canalId), lidaAte };
      cache.guardarCanal(salaId, canalId, atual.mensagens, lidaAte);
      lidos.conferir(atual, { salaId, canalId });
      mostrar(atual, { comparar: true });
    } catch (erro) {
      if (!aindaAberto()) return;
      aviso(textoDaFalha(erro), true);
      // O servidor já respondeu: o que ainda chegar se lê como sempre.
      lista.confirmar();
    } finally {
      diario.fechar();
    }
  }

  return {
    mostrar,
    carregar,
    /** Com o canal mudam, de uma vez, os outros campos do estado que vêm junto. */
    abrir(canalId: string | null, junto: Partial<Estado> = {}): void {
      pagina.mudar({ ...junto, canalAtual: canalId });
    },
    /** Até onde a pessoa leu espera por ela. */
    deixar(): void {
      const [salaId, canalId] = [salaAtual(), canalAtual()];
      lista.largarVisita(canalId);
      rodape.limpar();
      if (!salaId || !canalId) return;
      const mensagens = lista.ultimas(MENSAGENS_POR_CANAL);
      if (mensagens) cache.guardarCanal(salaId, canalId, mensagens, lista.lidaAte());
    },
    /**
     * Depois de uma queda, acerta o que está na tela com o que o canal tem agora. `conhecidas` é o que estava nela
     * antes de a página voltar a ouvir a sala: o que chegou desde então não prova que nada falta no meio.
     */
    async acertar(conhecidas: Mensagem[] | null): Promise<void> {
      const [salaId, canalId] = [salaAtual(), canalAtual()];
      if (!salaId || !canalId || lista.noPassado()) return;
      // A queda pegou o canal ainda abrindo: o que falta ao que se guardou dele não se junta como já visto.
      if (!conhecidas || lista.guardada()) return carregar(canalId);
      const aindaAberto = () => canalId === canalAtual();
      const diario = diarios.abrir(salaId);
      const resposta = await insistir(
        () => api.canal(salaId, canalId),
        () => aindaAberto() && ligacao.conectada(),
      ).catch(() => null);
      diario.fechar();
      if (!resposta || !aindaAberto() || !lista.ultimas(1)) return;

      const mensagens = diario.atualizar(resposta.mensagens, canalId);
      lidos.conferir({ ...resposta, mensagens }, { salaId, canalId });
      cache.guardarCanal(salaId, canalId, mensagens, resposta.lidaAte);
      juntar({ mensagens, lidaAte: resposta.lidaAte }, conhecidas);
    },
  };
}

export type CanalAberto = ReturnType<typeof criarCanalAberto>;
