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

/** O texto só se compara quando o servidor mandou a mesma pessoa de novo. */
const igual = (um: unknown, outro: unknown): boolean => um === outro || JSON.stringify(um) === JSON.stringify(outro);

const mostramOMesmo = (uma: Linha, outra: Linha): boolean =>
  uma.status === outra.status &&
  uma.jogo === outra.jogo &&
  igual(uma.musica, outra.musica) &&
  igual(uma.membro, outra.membro);

function partesDaLinha({ membro, status, jogo, musica }: Linha, avatar: Avatar): HTMLElement[] {
  const foto = avatar(membro, 'avatar');
  foto.append(bolinha(status));
  const nome = el('span', { class: 'membro-nome', title: membro.usuario }, membro.usuario);
  if (membro.cor_cargo) pintarNome(nome, membro.cor_cargo);
  const texto = el(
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
  );
  return [foto, texto];
}

/** Perto assim de aparecer, uma linha já se desenha inteira. */
const PERTO = '600px';

/**
 * A coluna de membros de uma sala. Numa sala de 500 pessoas, só se desenha quem está à vista, e só se refaz quem
 * mudou. Dos outros fica o nome: quem procura por ele na página o acha.
 */
export function criarListaDeMembros(lista: HTMLElement, avatar: Avatar) {
  let linhas = new Map<string, { linha: Linha; elemento: HTMLElement; inteira: boolean }>();
  let ordenados: { de: readonly Membro[]; membros: Membro[] } = { de: [], membros: [] };

  const aVista = new IntersectionObserver(
    (entradas) => {
      for (const { isIntersecting, target } of entradas) {
        const naTela = linhas.get((target as HTMLElement).dataset.id ?? '');
        if (!isIntersecting || naTela?.elemento !== target) continue;
        aVista.unobserve(target);
        naTela.inteira = true;
        target.replaceChildren(...partesDaLinha(naTela.linha, avatar));
      }
    },
    { root: lista.parentElement, rootMargin: PERTO },
  );

  function linhaDe(linha: Linha) {
    const { membro, status } = linha;
    const antes = linhas.get(membro.id);
    if (antes && mostramOMesmo(antes.linha, linha)) return antes;
    const elemento = antes?.elemento ?? el('div', { 'data-id': membro.id });
    elemento.className = status === 'offline' ? 'membro offline' : 'membro';
    const inteira = antes?.inteira ?? false;
    elemento.replaceChildren(...(inteira ? partesDaLinha(linha, avatar) : [membro.usuario]));
    if (!antes) aVista.observe(elemento);
    return { linha, elemento, inteira };
  }

  return function desenhar({ membros, cargos, statusDe, atividades, ouvindo }: MembrosNaTela): void {
    // A presença muda o tempo todo, e os nomes quase nunca: pôr em ordem o que já está nela não custa nada.
    if (ordenados.de !== membros) {
      ordenados = { de: membros, membros: membros.toSorted((um, outro) => porNome(um.usuario, outro.usuario)) };
    }
    const agora: typeof linhas = new Map();
    const grupos = agruparMembros(ordenados.membros, cargos, (id) => statusDe(id) !== 'offline');
    const elementos = grupos.flatMap(({ titulo, membros: doGrupo }) => [
      el('h3', { class: 'grupo' }, `${titulo} — ${doGrupo.length}`),
      ...doGrupo.map((membro) => {
        const { id } = membro;
        const naTela = linhaDe({ membro, status: statusDe(id), jogo: atividades[id], musica: ouvindo[id] });
        agora.set(id, naTela);
        return naTela.elemento;
      }),
    ]);
    for (const [id, { elemento }] of linhas) if (!agora.has(id)) aVista.unobserve(elemento);
    linhas = agora;
    arrumar(lista, elementos);
  };
}
