import { arrumar, el } from '../dom.ts';
import { pintarNome } from '../nomes.ts';
import type { Avatar } from '../nucleo/nucleo.ts';
import { bolinha } from '../presenca.ts';
import type { Cargo, Membro, MusicaOuvindo, StatusDePresenca } from '../protocolo/registros.ts';
import { selos } from '../selos.ts';

export interface GrupoDeMembros<Pessoa> {
  titulo: string;
  cor: string | null;
  membros: Pessoa[];
}

const { compare: porNome } = new Intl.Collator('pt-BR');

/** Quem lidera, cada cargo mostrado à parte, os demais online e quem está fora. Grupo vazio não existe. */
export function agruparMembros<Pessoa extends Pick<Membro, 'id' | 'usuario' | 'papel' | 'cargos'>>(
  membros: readonly Pessoa[],
  cargos: readonly Pick<Cargo, 'id' | 'nome' | 'cor' | 'separar' | 'posicao'>[],
  estaOnline: (id: string) => boolean,
): GrupoDeMembros<Pessoa>[] {
  const novo = (titulo: string, cor: string | null = null): GrupoDeMembros<Pessoa> => ({ titulo, cor, membros: [] });
  const [lider, online, offline] = [novo('Líder'), novo('Online'), novo('Offline')];
  const separados = cargos
    .filter(({ separar }) => separar)
    .sort((um, outro) => outro.posicao - um.posicao)
    .map(({ id, nome, cor }) => ({ id, grupo: novo(nome, cor) }));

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

export interface MembrosNaTela {
  membros: readonly Membro[];
  cargos: readonly Cargo[];
  statusDe: (id: string) => StatusDePresenca;
  /** Quem joga o quê, e quem ouve o quê, pelo id da pessoa. */
  atividades: Readonly<Record<string, string>>;
  ouvindo: Readonly<Record<string, MusicaOuvindo>>;
}

/** O que a pessoa faz agora. Um jogo conta antes de uma música. */
function atividadeDe(jogo: string | undefined, musica: MusicaOuvindo | undefined): HTMLElement | null {
  if (jogo) return el('span', { class: 'membro-atividade' }, `🎮 ${jogo}`);
  if (!musica) return null;
  const faixa = `${musica.titulo} — ${musica.artista}`;
  return el('span', { class: 'membro-atividade', title: `Ouvindo no Spotify: ${faixa}` }, `🎵 ${faixa}`);
}

interface Linha {
  membro: Membro;
  status: StatusDePresenca;
  jogo?: string;
  musica?: MusicaOuvindo;
}

function desenharLinha({ membro, status, jogo, musica }: Linha, avatar: Avatar): HTMLElement {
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
      status !== 'offline' && atividadeDe(jogo, musica),
    ),
  );
}

/** A coluna de membros de uma sala. Numa sala de 500 pessoas, só se refaz a linha de quem mudou. */
export function criarListaDeMembros(lista: HTMLElement, avatar: Avatar) {
  let linhas = new Map<string, { mostra: string; elemento: HTMLElement }>();

  return function desenhar({ membros, cargos, statusDe, atividades, ouvindo }: MembrosNaTela): void {
    const agora: typeof linhas = new Map();
    const linhaDe = (membro: Membro): HTMLElement => {
      const { id } = membro;
      const linha = { membro, status: statusDe(id), jogo: atividades[id], musica: ouvindo[id] };
      const mostra = JSON.stringify(linha);
      const antes = linhas.get(id);
      const pronta = antes?.mostra === mostra ? antes : { mostra, elemento: desenharLinha(linha, avatar) };
      agora.set(id, pronta);
      return pronta.elemento;
    };
    const grupos = agruparMembros(membros, cargos, (id) => statusDe(id) !== 'offline');
    const elementos = grupos.flatMap(({ titulo, membros: doGrupo }) => [
      el('h3', { class: 'grupo' }, `${titulo} — ${doGrupo.length}`),
      ...doGrupo.map(linhaDe),
    ]);
    linhas = agora;
    arrumar(lista, elementos);
  };
}
