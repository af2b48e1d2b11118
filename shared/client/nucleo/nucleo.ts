import type { Pedir } from '../../protocolo/pedir.ts';
import type { Falha } from '../../protocolo/resultado.ts';
import type { RespostaDaRota } from '../../protocolo/rotas.ts';
import { criarApi, type QuorbelApi, textoDaFalha } from '../api.ts';
import { criarAvatar, type PessoaComFoto } from '../avatares.ts';
import { type CacheDeSalas, criarCacheDeSalas } from '../cache-salas.ts';
import { criarRascunhos, type Rascunhos } from '../rascunhos.ts';
import {
  type Aviso,
  criarMenuContexto,
  criarPopover,
  criarTorradas,
  type MenuDeContexto,
  type Popover,
} from '../ui/index.ts';
import { type Casca, criarCasca } from './casca.ts';
import { criarEstado, type EstadoDaPagina } from './estado.ts';
import { criarLigacao, type Ligacao } from './ligacao.ts';
import { emOrdem } from './ordem-das-salas.ts';
import { criarPerdas, type Perdas } from './perdas.ts';
import type { Plataforma } from './plataforma.ts';

export type Avatar = (pessoa: PessoaComFoto, classe?: string) => HTMLElement;

/** Espera um pedido, pela API ou pela conexão. Uma recusa vira um aviso vermelho, e não há resposta. */
type Tentar = <T>(pedido: Promise<T>, semTexto?: string) => Promise<Exclude<T, Falha> | null>;

/** O que todo recurso recebe. O que um usa do outro vem à parte, pelo nome. */
export interface Nucleo {
  plataforma: Plataforma;
  api: QuorbelApi;
  pedir: Pedir;
  tentar: Tentar;
  /**
   * A tela que vem com o clique que a pede. Nada quando não veio, ou quando a pessoa já foi para outro lugar: a tela se
   * abriria por cima dele, e levaria o que ela digita ali.
   */
  trazer: <Tela>(vinda: Promise<Tela>) => Promise<Tela | null>;
  ligacao: Ligacao;
  pagina: EstadoDaPagina;
  cache: CacheDeSalas;
  rascunhos: Rascunhos;
  casca: Casca;
  /** O que se perde com a página. */
  perdas: Perdas;
  aviso: Aviso;
  menu: MenuDeContexto;
  popover: Popover;
  avatar: Avatar;
  carregarSalas: () => Promise<void>;
  /** Carrega as salas de novo só se a lista que a página tem não é a desta marca. */
  conferirSalas: (marca: string) => Promise<void>;
}

const recusado = (resposta: unknown): resposta is Falha =>
  typeof resposta === 'object' && resposta !== null && 'ok' in resposta && resposta.ok === false;

export function criarTentar(aviso: Aviso): Tentar {
  return async <T>(pedido: Promise<T>, semTexto?: string) => {
    try {
      const resposta = await pedido;
      if (!recusado(resposta)) return resposta as Exclude<T, Falha>;
      aviso(resposta.erro || semTexto || 'Não consegui.', true);
    } catch (erro) {
      aviso(textoDaFalha(erro, semTexto), true);
    }
    return null;
  };
}

export function criarNucleo(daPagina: Plataforma, ligacaoPronta?: Ligacao): Nucleo {
  const perdas = criarPerdas();
  // Sem conta não há o que perguntar: quem escolhesse ficar seguiria no ar sem ela.
  const despedir = (sair: () => void) => () => {
    perdas.largar();
    sair();
  };
  const plataforma: Plataforma = {
    ...daPagina,
    aoPerderSessao: despedir(() => daPagina.aoPerderSessao()),
    aoSair: despedir(() => daPagina.aoSair()),
  };
  const ligacao = ligacaoPronta ?? criarLigacao(plataforma);
  const pagina = criarEstado();
  const api = criarApi(plataforma);
  const casca = criarCasca(pagina);
  const aviso = criarTorradas(casca.torradas);

  let ultimaLista: Promise<RespostaDaRota<'GET /salas'>> | null = null;
  let marcaLida: Promise<string | null> = Promise.resolve(null);
  // Durante uma queda muda também o que a marca não conta: o que se leu noutro aparelho, a foto de alguém.
  ligacao.aoCair(() => {
    marcaLida = Promise.resolve(null);
  });
  async function carregarSalas(): Promise<void> {
    const pedida = api.listarSalas();
    ultimaLista = pedida;
    marcaLida = pedida.then(
      ({ marca }) => marca,
      () => null,
    );
    const { salas } = await pedida;
    // Uma resposta atrasada traria de volta o que já mudou.
    if (pedida === ultimaLista) pagina.mudar({ salas: emOrdem(salas) });
  }
  const tentar = criarTentar(aviso);
  const trazer: Nucleo['trazer'] = async (vinda) => {
    const [{ eu, pedida }, canalId] = [{ ...pagina.estado }, pagina.canalAtual()];
    const tela = (await tentar(vinda)) as Awaited<typeof vinda> | null;
    // A página que ainda se abria, e o canal que ainda vinha, são o mesmo lugar.
    const aqui = eu === null || (pedida === pagina.estado.pedida && [null, pagina.canalAtual()].includes(canalId));
    return aqui ? tela : null;
  };
  async function conferirSalas(marca: string): Promise<void> {
    if ((await marcaLida) !== marca) await carregarSalas();
  }

  return {
    plataforma,
    api,
    pedir: api.pedir,
    tentar,
    trazer,
    ligacao,
    pagina,
    cache: criarCacheDeSalas({ usuarioId: pagina.euId }),
    rascunhos: criarRascunhos({ contaId: pagina.euId, lugar: plataforma.rascunhos }),
    casca,
    perdas,
    aviso,
    menu: criarMenuContexto(),
    popover: criarPopover(),
    avatar: (pessoa, classe) => criarAvatar(pessoa, classe, api.avatarUrl),
    carregarSalas,
    conferirSalas,
  };
}
