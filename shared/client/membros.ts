/*
 * Sorts the people of a room into titled groups and rebuilds the member column from them. The
 * drawing step turns the status lookup into an online test, gets back the non-empty groups in
 * display order, and emits a heading with the head count followed by one row per person. No state
 * is kept between calls: rows are built anew from the members, roles and activity maps passed in,
 * so a change shows up when the caller draws again.
 */
import { el, refazer } from './dom.ts';
import { pintarNome } from './nomes.ts';
import { bolinha } from './presenca.ts';
import type { Cargo, Membro, MusicaOuvindo, StatusDePresenca } from './protocolo/registros.ts';
import { selos } from './selos.ts';

export interface GrupoDeMembros<Pessoa> {
  titulo: string;
  cor: string | null;
  membros: Pessoa[];
}

/**
 * Under pt-BR collation an accent does not push a name to the end: Álvaro comes before Bruno.
 */
const { compare: porNome } = new Intl.Collator('pt-BR');

/** Quem lidera, cada cargo mostrado à parte, os demais online e quem está fora. Grupo vazio não existe. */
export function agruparMembros<Pessoa extends Pick<Membro, 'id' | 'usuario' | 'papel' | 'cargos'>>(
  membros: readonly Pessoa[],
  cargos: readonly Pick<Cargo, 'id' | 'nome' | 'cor' | 'separar' | 'posicao'>[],
  estaOnline: (id: string) => boolean,
): GrupoDeMembros<Pessoa>[] {
  const novo = (titulo: string, cor: string | null = null): GrupoDeMembros<Pessoa> => ({ titulo, cor, membros: [] });
  const [lider, online, offline] = [novo('Líder'), novo('Online'), novo('Offline')];
  // filter returns a new array, so the in-place sort leaves the caller's cargos untouched.
  const separados = cargos
    .filter(({ separar }) => separar)
    .sort((um, outro) => outro.posicao - um.posicao)
    .map(({ id, nome, cor }) => ({ id, grupo: novo(nome, cor) }));

  // The order of the tests decides the group. The owner stays in Líder even when offline, and an
  // offline person with a separate role still goes to Offline. Because separados runs from the
  // highest posicao down, someone holding roles at 5 and 1 lands in the one at 5.
  const lugarDe = (membro: Pessoa) => {
    if (membro.papel === 'dono') return lider;
    if (!estaOnline(membro.id)) return offline;
    return separados.find(({ id }) => membro.cargos.includes(id))?.grupo ?? online;
  };
  for (const membro of membros) lugarDe(membro).membros.push(membro);

  const porOrdemDeNome = [...separados.map(({ grupo }) => grupo), online, offline];
  for (const grupo of porOrdemDeNome) grupo.membros.sort((uma, outra) => porNome(uma.usuario, outra.usuario));
  return [lider, ...porOrdemDeNome].filter((grupo) => grupo.membros.length > 0);
}

export interface OpcoesDosMembros<Pessoa extends Membro> {
  el: HTMLElement;
  membros: readonly Pessoa[];
  cargos?: readonly Cargo[];
  statusDe: (id: string) => StatusDePresenca;
  /** Quem joga o quê, e quem ouve o quê, pelo id da pessoa. */
  atividades: Record<string, string>;
  ouvindo?: Record<string, MusicaOuvindo>;
  avatar: (pessoa: Pessoa, classe: string) => HTMLElement;
}

/** O que a pessoa faz agora. Um jogo conta antes de uma música. */
function atividadeDe(jogo: string | undefined, musica: MusicaOuvindo | undefined): HTMLElement | null {
  if (jogo) return el('span', { class: 'membro-atividade' }, `🎮 ${jogo}`);
  if (!musica) return null;
  const faixa = `${musica.titulo} — ${musica.artista}`;
  return el('span', { class: 'membro-atividade', title: `Ouvindo no Spotify: ${faixa}` }, `🎵 ${faixa}`);
}

/** Refaz a coluna de membros de uma sala. */
export function desenharMembros<Pessoa extends Membro>(opcoes: OpcoesDosMembros<Pessoa>): void {
  // Without cargos people fall into the three fixed groups, and without ouvindo nobody shows
  // music.
  const { el: lista, membros, cargos = [], statusDe, atividades, ouvindo = {}, avatar } = opcoes;

  function desenharLinha(membro: Pessoa): HTMLElement {
    const status = statusDe(membro.id);
    const foto = avatar(membro, 'avatar');
    foto.append(bolinha(status));
    const nome = el('span', { class: 'membro-nome', title: membro.usuario }, membro.usuario);
    if (membro.cor_cargo) pintarNome(nome, membro.cor_cargo);
    return el(
      'div',
      { class: status === 'offline' ? 'membro offline' : 'membro', 'data-id': membro.id },
      foto,
      el(
        'span',
        { class: 'membro-texto' },
        el(
          'span',
          { class: 'membro-linha' },
          nome,
          membro.papel === 'dono' && el('span', { title: 'Dono da sala' }, '👑'),
          ...selos(membro),
        ),
        status !== 'offline' && atividadeDe(atividades[membro.id], ouvindo[membro.id]),
      ),
    );
  }

  // Busy and away people count as online here; offline is the one status that moves someone to the
  // last group.
  const grupos = agruparMembros(membros, cargos, (id) => statusDe(id) !== 'offline');
  refazer(
    lista,
    grupos.flatMap(({ titulo, membros: doGrupo }) => [
      el('h2', { class: 'grupo' }, `${titulo} — ${doGrupo.length}`),
      ...doGrupo.map(desenharLinha),
    ]),
  );
}
