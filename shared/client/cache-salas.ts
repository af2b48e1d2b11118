import type { Mensagem } from '../protocolo/registros.ts';
import type { DetalheDaSala } from '../protocolo/rotas.ts';
import { apagarLocais, gravarLocal, gravarTextoLocal, lerLocal } from './guardado.ts';
import { apagarRascunhos } from './rascunhos.ts';

const MAX_SALAS = 40;
const MAX_CANAIS = 60;
const MAX_NO_APARELHO = 15;
/** A página de mensagens que o servidor manda quando um canal abre. */
export const MENSAGENS_POR_CANAL = 50;
const PRE_BUSCA_VALE_MS = 30_000;
/** Escrever no aparelho uma sala cheia trava a página: a conversa aparece antes. */
const GRAVAR_DEPOIS_MS = 1000;
const PREFIXO = 'quorbel:cache-salas:';

/** O detalhe sem o que muda a cada segundo e sem nenhuma mensagem: é só isto que pode ficar no aparelho. */
export type CascaDaSala = Omit<DetalheDaSala, 'mensagens' | 'lidaAte'>;

interface SalaGuardada {
  detalhe: CascaDaSala;
  quando: number;
}

interface CanalGuardado {
  mensagens: Mensagem[];
  lidaAte: number | null;
}

export interface TelaGuardada {
  detalhe: CascaDaSala;
  /** Nulas quando a sala só era conhecida do aparelho. */
  mensagens: Mensagem[] | null;
  lidaAte: number | null;
}

/** Um mapa que esquece o que não se usa há mais tempo; ler também é usar. */
function lru<Valor>(maximo: number) {
  const mapa = new Map<string, Valor>();
  const escrever = (chave: string, valor: Valor) => {
    mapa.delete(chave);
    mapa.set(chave, valor);
    for (const antiga of mapa.keys()) {
      if (mapa.size <= maximo) break;
      mapa.delete(antiga);
    }
  };
  return {
    ler(chave: string): Valor | undefined {
      const valor = mapa.get(chave);
      if (valor !== undefined) escrever(chave, valor);
      return valor;
    },
    escrever,
    apagar: (chave: string) => mapa.delete(chave),
    chaves: () => [...mapa.keys()],
    limpar: () => mapa.clear(),
  };
}

function casca(detalhe: DetalheDaSala | CascaDaSala): CascaDaSala {
  const { mensagens: _, lidaAte: __, ...resto } = detalhe as DetalheDaSala;
  return { ...resto, vozes: {}, transmissoes: [] };
}

/** Se duas listas de mensagens desenham a mesma coisa. */
export function mesmasMensagens(uma: Mensagem[] | null, outra: Mensagem[] | null): boolean {
  if (!uma || !outra || uma.length !== outra.length) return false;
  return JSON.stringify(uma) === JSON.stringify(outra);
}

/** Tira do aparelho as salas de todas as contas, e o que se escrevia nelas: quem sai não deixa nada para trás. */
export function apagarTudo(): void {
  limpezas++;
  apagarLocais(PREFIXO);
  apagarRascunhos();
}
let limpezas = 0;

/**
 * O que já se viu de cada sala, para mostrar na hora enquanto o servidor responde. Na memória ficam detalhes e
 * mensagens; no aparelho, só a casca das salas recentes.
 */
export function criarCacheDeSalas({ usuarioId }: { usuarioId: () => string | null | undefined }) {
  const salas = lru<SalaGuardada>(MAX_SALAS);
  const canais = lru<CanalGuardado>(MAX_CANAIS);
  const buscando = new Set<string>();
  const chaveDoCanal = (salaId: string, canalId: string) => `${salaId}|${canalId}`;

  function lerAparelho(): Record<string, SalaGuardada> {
    const conta = usuarioId();
    if (!conta) return {};
    const lido = lerLocal<unknown>(PREFIXO + conta, {});
    return lido && typeof lido === 'object' && !Array.isArray(lido) ? (lido as Record<string, SalaGuardada>) : {};
  }

  function gravarNoAparelho(salaId: string, detalhe?: CascaDaSala): void {
    const conta = usuarioId();
    if (!conta) return;
    const { [salaId]: _, ...outras } = lerAparelho();
    const guardadas = Object.entries(detalhe ? { ...outras, [salaId]: { detalhe, quando: Date.now() } } : outras);
    guardadas.sort(([, uma], [, outra]) => outra.quando - uma.quando);
    const coube = gravarLocal(PREFIXO + conta, Object.fromEntries(guardadas.slice(0, MAX_NO_APARELHO)));
    // Armazenamento cheio: nenhum cache é melhor do que meio cache.
    if (!coube) gravarTextoLocal(PREFIXO + conta, null);
  }

  function guardarCanal(salaId: string, canalId: string, mensagens: Mensagem[], lidaAte: number | null = null): void {
    if (!Array.isArray(mensagens)) return;
    canais.escrever(chaveDoCanal(salaId, canalId), { mensagens: mensagens.slice(-MENSAGENS_POR_CANAL), lidaAte });
  }

  const canal = (salaId: string, canalId: string): CanalGuardado | null =>
    canais.ler(chaveDoCanal(salaId, canalId)) ?? null;

  function guardarSala(salaId: string, detalhe: DetalheDaSala): void {
    const guardada = casca(detalhe);
    salas.escrever(salaId, { detalhe: guardada, quando: Date.now() });
    if (detalhe.canalPadrao && Array.isArray(detalhe.mensagens)) {
      guardarCanal(salaId, detalhe.canalPadrao, detalhe.mensagens, detalhe.lidaAte);
    }
    const antes = limpezas;
    setTimeout(() => {
      // Enquanto isso a sala pode ter acabado, ou a pessoa, saído da conta.
      const atual = salas.ler(salaId);
      if (atual && antes === limpezas) gravarNoAparelho(salaId, atual.detalhe);
    }, GRAVAR_DEPOIS_MS);
  }

  return {
    /** O que dá para mostrar da sala agora mesmo. */
    sala(salaId: string): TelaGuardada | null {
      let guardada = salas.ler(salaId);
      if (!guardada) {
        const noAparelho = lerAparelho();
        const detalhe = Object.hasOwn(noAparelho, salaId) ? noAparelho[salaId]?.detalhe : undefined;
        if (!detalhe) return null;
        guardada = { detalhe, quando: 0 };
        salas.escrever(salaId, guardada);
      }
      const { detalhe } = guardada;
      const doPadrao = detalhe.canalPadrao ? canal(salaId, detalhe.canalPadrao) : null;
      return { detalhe, mensagens: doPadrao?.mensagens ?? null, lidaAte: doPadrao?.lidaAte ?? null };
    },

    guardarSala,

    /** Ao sair de uma sala, guarda a versão da tela, com o que chegou em tempo real. */
    guardarTela(salaId: string, detalhe: DetalheDaSala | CascaDaSala | null): void {
      if (!detalhe) return;
      salas.escrever(salaId, { detalhe: casca(detalhe), quando: salas.ler(salaId)?.quando ?? 0 });
    },

    canal,
    guardarCanal,

    /** A sala acabou para esta conta. */
    esquecer(salaId: string): void {
      salas.apagar(salaId);
      for (const chave of canais.chaves()) if (chave.startsWith(`${salaId}|`)) canais.apagar(chave);
      gravarNoAparelho(salaId);
    },

    /** Busca a sala antes do clique, quando o ponteiro pousa nela. */
    preBuscar(salaId: string, buscar: () => Promise<DetalheDaSala | null>): void {
      if (buscando.has(salaId) || Date.now() - (salas.ler(salaId)?.quando ?? 0) < PRE_BUSCA_VALE_MS) return;
      buscando.add(salaId);
      Promise.resolve()
        .then(buscar)
        .then((detalhe) => detalhe && guardarSala(salaId, detalhe))
        .catch(() => {})
        .finally(() => buscando.delete(salaId));
    },

    limpar(): void {
      salas.limpar();
      canais.limpar();
    },
  };
}

export type CacheDeSalas = ReturnType<typeof criarCacheDeSalas>;
