import { lembrar } from '../../shared/db/lembrar.ts';
import type { Canal, ParticipanteNaLista, Transmissao } from '../../shared/protocolo/registros.ts';
import type { EuNaSala, MembroDaSala, Presenca } from '../../shared/protocolo/rotas.ts';
import { juntarPorChave, SALA_PEQUENA } from '../juntar.ts';
import { juntarNaSala } from '../sala-cheia.ts';
import { criarEscritaDoDetalhe } from './detalhe.ts';
import type { OpcoesDasRotas } from './opcoes.ts';

type Opcoes = Pick<OpcoesDasRotas, 'salas' | 'canais' | 'cargos' | 'voz' | 'transmissoes' | 'ganchos' | 'log'>;

const MS_POR_MEMBRO = 10;

/** O que se conta de uma sala: a quem pergunta agora, e a todos quando algo muda. */
export function criarAvisos({ salas, canais, cargos, voz, transmissoes, ganchos, log }: Opcoes) {
  /** Para muita gente de uma vez, `ver` é um `verAgora` só. */
  const comPresenca = <Pessoa extends { id: string }>(
    pessoa: Pessoa,
    ver = ganchos.statusVisivel,
  ): Pessoa & Presenca => {
    const status = ver(pessoa.id);
    return { ...pessoa, status, online: status !== 'offline' };
  };

  /** Cada membro com a altura dele, para a tela saber em quem a pessoa pode mexer. */
  const membrosDaSala = lembrar(salas.db, (salaId): MembroDaSala[] => {
    const niveis = cargos.niveisDaSala(salaId);
    return salas.membros.listarMembros(salaId).map((membro) => ({ ...membro, nivel: niveis.get(membro.id) ?? 0 }));
  });

  const euNaSala = (salaId: string, usuarioId: string): EuNaSala => ({
    permissoes: cargos.permissoesDe(salaId, usuarioId),
    nivel: cargos.nivel(salaId, usuarioId),
  });

  function naoLidasDa(
    salaId: string,
    usuarioId: string,
    dela: readonly Canal[] = canais.listarPara(salaId, usuarioId),
  ): Record<string, number> {
    const abertos = dela.filter(({ tipo, bloqueado }) => tipo === 'texto' && !bloqueado);
    return salas.leituras.naoLidas(
      usuarioId,
      abertos.map(({ id }) => id),
    );
  }

  /** Quem está em cada canal de voz que a pessoa vê, e quem olha a tela de alguém. */
  function vozesDaSalaComOlho(
    salaId: string,
    usuarioId: string,
    dela: readonly Canal[] = canais.listarPara(salaId, usuarioId),
  ): Record<string, ParticipanteNaLista[]> {
    const visiveis = new Set(dela.map(({ id }) => id));
    const vozes = Object.entries(voz.daSala(salaId)).filter(([canalId]) => visiveis.has(canalId));
    return Object.fromEntries(
      vozes.map(([canalId, participantes]) => [
        canalId,
        participantes.map((participante) => ({
          ...participante,
          assistindo: transmissoes.estaAssistindo(participante.socketId),
        })),
      ]),
    );
  }

  /** As telas e câmeras dos canais que a pessoa vê. */
  const transmissoesEm = (salaId: string, dela: readonly Canal[]): Transmissao[] =>
    transmissoes.daSala(salaId).filter(({ canalId }) => dela.some(({ id }) => id === canalId));

  /** A quem avisar quando a sala acaba, e os canais de voz que acabam com ela. */
  const alcanceDaSala = (salaId: string) => ({
    membros: salas.idsDosMembros(salaId),
    canais: canais.listar(salaId).flatMap(({ id, tipo }) => (tipo === 'voz' ? [id] : [])),
  });

  /** Uma lista inteira vai a cada pessoa: numa sala cheia, mudanças seguidas parariam o servidor. */
  const intervalo = (salaId: string): number => {
    const quantos = salas.idsDosMembros(salaId).length;
    return quantos > SALA_PEQUENA ? quantos * MS_POR_MEMBRO : 0;
  };

  const contarTodos = juntarPorChave({ onde: 'lista de membros', log, intervalo }, (salaId) =>
    ganchos.aoMudarSala(salaId, 'sala:membros', { membros: membrosDaSala(salaId) }),
  );
  /** Algo que muda a altura de muita gente. Quem o mudou não espera pela vez da sala. */
  function avisarTodosOsMembros(salaId: string, porQuem: string): void {
    if (contarTodos(salaId)) return;
    ganchos.aoUsuario(porQuem, 'sala:membros', { salaId, membros: membrosDaSala(salaId) });
  }

  function mudancas(salaId: string, quem: ReadonlySet<string>) {
    const ver = ganchos.verAgora();
    const membros = membrosDaSala(salaId).filter(({ id }) => quem.has(id));
    const ficaram = new Set(membros.map(({ id }) => id));
    return {
      membros: membros.map((membro) => comPresenca(membro, ver)),
      sairam: [...quem].filter((id) => !ficaram.has(id)),
    };
  }
  /** Quem mudou em cada sala desde a última vez em que ela ouviu. */
  const porContar = new Map<string, Set<string>>();
  const contarMudancas = juntarNaSala({ salas, log }, 'membros que mudaram', (salaId) => {
    const quem = porContar.get(salaId) ?? new Set();
    porContar.delete(salaId);
    ganchos.aoMudarSala(salaId, 'sala:membros-mudaram', mudancas(salaId, quem));
  });
  /** Uma pessoa entrou, saiu, ou aparece de outro jeito. Nem ela nem quem a mudou esperam pela vez da sala. */
  function avisarMembro(salaId: string, quem: string, porQuem = quem): void {
    porContar.set(salaId, (porContar.get(salaId) ?? new Set()).add(quem));
    if (contarMudancas(salaId)) return;
    ganchos.aoUsuario([quem, porQuem], 'sala:membros-mudaram', { salaId, ...mudancas(salaId, new Set([quem])) });
  }
  /** Quem saiu sabe disso pela lista, que já não é dele, e só depois deixa de ouvir a sala. */
  function despedir(salaId: string, usuarioId: string, porQuem?: string): void {
    ganchos.aoUsuario(usuarioId, 'sala:membros', { salaId, membros: [] });
    ganchos.aoSairDaSala(salaId, usuarioId);
    avisarMembro(salaId, usuarioId, porQuem);
  }

  /** O canal que acaba de ser excluído em cada sala, até a lista sem ele sair. */
  const excluidos = new Map<string, string>();
  /** Cada membro recebe só os canais que pode ver; quem vê o mesmo recebe o mesmo pacote. Sem dizer a quem, a todos. */
  function mostrarCanais(salaId: string, aQuem?: readonly string[]): void {
    const excluido = excluidos.get(salaId);
    const categorias = canais.listarCategorias(salaId);
    const quemVe = new Map<Canal[], string[]>();
    for (const [id, lista] of canais.listarParaTodos(salaId)) {
      if (aQuem && !aQuem.includes(id)) continue;
      const ids = quemVe.get(lista);
      if (ids) ids.push(id);
      else quemVe.set(lista, [id]);
    }
    for (const [lista, ids] of quemVe) {
      ganchos.aoUsuario(ids, 'sala:canais', { salaId, canais: lista, categorias, ...(excluido && { excluido }) });
    }
  }
  const contarCanais = juntarPorChave({ onde: 'lista de canais', log, intervalo }, (salaId) => {
    mostrarCanais(salaId);
    excluidos.delete(salaId);
  });
  function avisarCanais(salaId: string, ...interessados: string[]): void {
    if (!contarCanais(salaId)) mostrarCanais(salaId, interessados);
  }
  function avisarCanalExcluido(salaId: string, canalId: string, porQuem: string): void {
    excluidos.set(salaId, canalId);
    avisarCanais(salaId, porQuem);
  }

  /** O que um papel novo abre ou fecha a uma pessoa só. */
  function avisarPapel(salaId: string, usuarioId: string, porQuem: string): void {
    avisarMembro(salaId, usuarioId, porQuem);
    ganchos.aoMudarDireitos(salaId);
    mostrarCanais(salaId, [usuarioId]);
  }

  /** Um cargo muda a altura das pessoas e quem vê e entra em cada canal. Dado ou tirado, só as de `deQuem`. */
  function avisarCargos(salaId: string, porQuem: string, deQuem?: string): void {
    ganchos.aoMudarSala(salaId, 'sala:cargos', { cargos: cargos.listar(salaId) });
    if (deQuem) avisarMembro(salaId, deQuem, porQuem);
    else avisarTodosOsMembros(salaId, porQuem);
    ganchos.aoMudarDireitos(salaId);
    avisarCanais(salaId, porQuem, deQuem ?? porQuem);
  }

  return {
    comPresenca,
    escreverDetalhe: criarEscritaDoDetalhe({ salas, ganchos }, membrosDaSala),
    euNaSala,
    naoLidasDa,
    vozesDaSalaComOlho,
    transmissoesEm,
    alcanceDaSala,
    avisarMembro,
    despedir,
    avisarCanais,
    avisarCanalExcluido,
    avisarPapel,
    avisarCargos,
  };
}

export type AvisosDasRotas = ReturnType<typeof criarAvisos>;
