import type { Cargo, Membro, MusicaOuvindo, StatusDePresenca } from '../../protocolo/registros.ts';
import { arrumar, el } from '../dom.ts';
import { pintarNome } from '../nomes.ts';
import type { Avatar } from '../nucleo/nucleo.ts';
import type { AbrirPerfil } from '../perfil/index.ts';
import { bolinha } from '../presenca.ts';
import { selos } from '../selos.ts';

export interface GrupoDeMembros<Pessoa> {
  /** O id do cargo: dois podem ter o mesmo nome, e um pode se chamar "Online". */
  id: string;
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
  const novo = (id: string, titulo: string, cor: string | null = null): GrupoDeMembros<Pessoa> => ({
    id,
    titulo,
    cor,
    membros: [],
  });
  const [lider, online, offline] = [novo('lider', 'Líder'), novo('online', 'Online'), novo('offline', 'Offline')];
  const separados = cargos
    .filter(({ separar }) => separar)
    .sort((um, outro) => outro.posicao - um.posicao)
    .map(({ id, nome, cor }) => ({ id, grupo: novo(id, nome, cor) }));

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

function desenharLinha({ membro, status, jogo, musica }: Linha, avatar: Avatar, abrirPerfil: AbrirPerfil): HTMLElement {
  const foto = avatar(membro, 'avatar');
  foto.append(bolinha(status));
  const nome = el('span', { class: 'membro-nome', title: membro.usuario }, membro.usuario);
  if (membro.cor_cargo) pintarNome(nome, membro.cor_cargo);
  const elemento = el(
    'button',
    {
      type: 'button',
      class: status === 'offline' ? 'membro offline' : 'membro',
      'data-id': membro.id,
      tabindex: -1,
      onclick: () => abrirPerfil(membro.id, elemento, membro),
    },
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
  return elemento;
}

/** Uma sala cheia se desenha aos pedaços. */
const PESSOAS_POR_BLOCO = 20;
/** A altura de uma linha, na folha de estilo. */
const LINHA_PX = 44;
/** Perto assim de aparecer, um bloco já se desenha inteiro. */
const PERTO = '300px';

interface Bloco {
  elemento: HTMLElement;
  linhas: readonly Linha[];
  perto: boolean;
}

/**
 * A coluna de membros de uma sala. Numa sala de 500 pessoas, só se desenha quem está à vista, e só se refaz quem
 * mudou. Dos outros fica o nome, no lugar dele: quem o procura na página o acha.
 */
export function criarListaDeMembros(lista: HTMLElement, avatar: Avatar, abrirPerfil: AbrirPerfil) {
  const blocos = new Map<string, Bloco>();
  const desenhadas = new Map<string, { linha: Linha; elemento: HTMLElement }>();
  let ordenados: { de: readonly Membro[]; membros: Membro[] } = { de: [], membros: [] };

  function elementoDe(linha: Linha): HTMLElement {
    const antes = desenhadas.get(linha.membro.id);
    if (antes && mostramOMesmo(antes.linha, linha)) return antes.elemento;
    const elemento = desenharLinha(linha, avatar, abrirPerfil);
    desenhadas.set(linha.membro.id, { linha, elemento });
    return elemento;
  }

  function preencher({ elemento, linhas, perto }: Bloco): void {
    if (perto) {
      // Os nomes que guardavam o lugar.
      if (elemento.classList.replace('so-nomes', 'inteiro')) elemento.textContent = '';
      arrumar(elemento, linhas.map(elementoDe));
      return;
    }
    const nomes = linhas.map(({ membro }) => membro.usuario).join('\n');
    elemento.classList.replace('inteiro', 'so-nomes');
    if (elemento.textContent !== nomes) elemento.textContent = nomes;
  }

  function esquecerQuemSaiu(): void {
    for (const [id, { elemento }] of desenhadas) if (!elemento.isConnected) desenhadas.delete(id);
  }

  const aVista = new IntersectionObserver(
    (entradas) => {
      for (const { isIntersecting, target } of entradas) {
        const bloco = blocos.get((target as HTMLElement).dataset.bloco ?? '');
        // Quem está com o teclado numa linha não a perde por rolar para longe.
        if (bloco?.elemento !== target || target.contains(document.activeElement)) continue;
        bloco.perto = isIntersecting;
        preencher(bloco);
      }
      esquecerQuemSaiu();
    },
    { root: lista.parentElement, rootMargin: PERTO },
  );

  function blocoDe(chave: string, linhas: readonly Linha[]): HTMLElement {
    let bloco = blocos.get(chave);
    if (!bloco) {
      const elemento = el('div', { class: 'membros-bloco so-nomes', 'data-bloco': chave });
      bloco = { elemento, linhas, perto: false };
      blocos.set(chave, bloco);
      aVista.observe(elemento);
    }
    bloco.linhas = linhas;
    bloco.elemento.style.containIntrinsicHeight = `auto ${linhas.length * LINHA_PX}px`;
    preencher(bloco);
    return bloco.elemento;
  }

  return function desenhar({ membros, cargos, statusDe, atividades, ouvindo }: MembrosNaTela): void {
    // A presença muda o tempo todo, e os nomes quase nunca: pôr em ordem o que já está nela não custa nada.
    if (ordenados.de !== membros) {
      ordenados = { de: membros, membros: membros.toSorted((um, outro) => porNome(um.usuario, outro.usuario)) };
    }
    const elementos = agruparMembros(ordenados.membros, cargos, (id) => statusDe(id) !== 'offline').flatMap(
      ({ id: grupo, titulo, membros: doGrupo }) => {
        const linhas = doGrupo.map((membro) => {
          const { id } = membro;
          return { membro, status: statusDe(id), jogo: atividades[id], musica: ouvindo[id] };
        });
        const partes: HTMLElement[] = [el('h3', { class: 'grupo' }, `${titulo} — ${doGrupo.length}`)];
        for (let n = 0; n < linhas.length; n += PESSOAS_POR_BLOCO) {
          partes.push(blocoDe(`${grupo} ${n}`, linhas.slice(n, n + PESSOAS_POR_BLOCO)));
        }
        return partes;
      },
    );
    arrumar(lista, elementos);
    for (const [chave, { elemento }] of blocos) {
      if (elemento.isConnected) continue;
      aVista.unobserve(elemento);
      blocos.delete(chave);
    }
    esquecerQuemSaiu();
  };
}
