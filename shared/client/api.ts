import { apagarTudo } from './cache-salas.ts';
import type { Canal, ContaPropria, LinhaDaSala, Papel } from './protocolo/registros.ts';
import type {
  Convite,
  DetalheDaSala,
  EuNaSala,
  PreviaDoConvite,
  SalaNaTrilha,
  TrechoDaConversa,
  VozDasSalas,
} from './protocolo/rotas.ts';

/** Uma recusa da API: a mensagem é o texto do servidor, pronto para mostrar. */
export class ErroApi extends Error {
  readonly status: number;
  readonly corpo: Record<string, unknown> | null;

  constructor(mensagem: string, status: number, corpo: Record<string, unknown> | null) {
    super(mensagem);
    this.status = status;
    this.corpo = corpo;
  }
}

/** O que mostrar de um pedido que falhou. Sem resposta nenhuma, o texto do navegador viria em inglês. */
export const textoDaFalha = (falha: unknown, semResposta = 'Não consegui falar com o servidor.'): string =>
  falha instanceof ErroApi ? falha.message : semResposta;

/** Numa linha que emudeceu, um pedido esperaria para sempre. */
const LEITURA_MAX_MS = 30_000;

type Metodo = 'GET' | 'POST' | 'PATCH' | 'DELETE';

/** Onde está o servidor, quem pede, e o que fazer quando ele não reconhece mais a sessão. */
export interface OpcoesDaApi {
  /** Sem barra no fim. */
  servidor: string;
  /** Nada quando o cookie da sessão vai sozinho. */
  token?: () => string | null;
  aoPerderSessao?: () => void;
}

/** Um pedido à API, com o caminho depois de `/api`. Uma recusa vira `ErroApi`. */
export type Pedir = <T>(metodo: Metodo, caminho: string, corpo?: unknown) => Promise<T>;

const criarPedir =
  ({ servidor, token = () => null, aoPerderSessao }: OpcoesDaApi): Pedir =>
  async (metodo, caminho, corpo) => {
    const headers: Record<string, string> = {};
    const meu = token();
    if (meu) headers.Authorization = `Bearer ${meu}`;
    // Outros sites não conseguem mandar esta marca; sem ela o servidor não muda nada.
    if (metodo !== 'GET') headers['X-Quorbel'] = '1';
    if (corpo !== undefined) headers['Content-Type'] = 'application/json';
    const resposta = await fetch(`${servidor}/api${caminho}`, {
      method: metodo,
      headers,
      body: corpo === undefined ? undefined : JSON.stringify(corpo),
      credentials: 'same-origin',
      signal: metodo === 'GET' ? AbortSignal.timeout(LEITURA_MAX_MS) : null,
    });
    const dados = await resposta.json().catch(() => null);
    if (resposta.status === 401) aoPerderSessao?.();
    if (!resposta.ok) throw new ErroApi(dados?.erro || `Erro ${resposta.status}`, resposta.status, dados);
    return dados;
  };

const id = encodeURIComponent;

/** A API JSON, com um nome para cada pedido que as páginas fazem. */
export function criarApi(opcoes: OpcoesDaApi) {
  const pedir = criarPedir(opcoes);
  const get = <T>(caminho: string) => pedir<T>('GET', caminho);
  const post = <T>(caminho: string, corpo?: unknown) => pedir<T>('POST', caminho, corpo);
  const patch = <T>(caminho: string, corpo: unknown) => pedir<T>('PATCH', caminho, corpo);
  const del = <T>(caminho: string, corpo?: unknown) => pedir<T>('DELETE', caminho, corpo);
  const raiz = `${opcoes.servidor}/api`;

  return {
    pedir,
    get,
    post,
    patch,
    del,

    async cadastrar(dados: object): Promise<ContaPropria> {
      return (await post<{ usuario: ContaPropria }>('/auth/cadastrar', dados)).usuario;
    },
    async entrar(email: string, senha: string): Promise<ContaPropria> {
      return (await post<{ usuario: ContaPropria }>('/auth/entrar', { email, senha })).usuario;
    },
    /** As salas guardadas saem do aparelho mesmo que o servidor não responda. */
    async sair(): Promise<void> {
      try {
        await post('/auth/sair');
      } finally {
        apagarTudo();
      }
    },
    esqueciSenha: (email: string) => post<{ ok: true; mensagem: string }>('/auth/esqueci', { email }),
    async conferirLinkSenha(token: string): Promise<boolean> {
      return (await post<{ valido: boolean }>('/auth/redefinir/conferir', { token })).valido;
    },
    async redefinirSenha(token: string, senha: string): Promise<ContaPropria> {
      return (await post<{ usuario: ContaPropria }>('/auth/redefinir', { token, senha })).usuario;
    },
    /** A própria conta, ou nada sem sessão. */
    async eu(): Promise<ContaPropria | null> {
      try {
        return (await get<{ usuario: ContaPropria }>('/auth/eu')).usuario;
      } catch (erro) {
        if (erro instanceof ErroApi && erro.status === 401) return null;
        throw erro;
      }
    },

    listarSalas: async () => (await get<{ salas: SalaNaTrilha[] }>('/salas')).salas,
    criarSala: async (nome: string) => (await post<{ sala: LinhaDaSala }>('/salas', { nome })).sala,
    abrirSala: (salaId: string) => get<DetalheDaSala>(`/salas/${id(salaId)}`),
    renomearSala: (salaId: string, nome: string) => patch(`/salas/${id(salaId)}`, { nome }),
    excluirSala: (salaId: string) => del(`/salas/${id(salaId)}`),
    sairDaSala: (salaId: string) => post(`/salas/${id(salaId)}/sair`),
    removerIconeSala: (salaId: string) => del(`/salas/${id(salaId)}/icone`),
    removerMembro: (salaId: string, alvoId: string) => del(`/salas/${id(salaId)}/membros/${id(alvoId)}`),
    definirPapel: (salaId: string, alvoId: string, papel: Papel) =>
      post(`/salas/${id(salaId)}/membros/${id(alvoId)}/papel`, { papel }),

    criarConvite: async (salaId: string) =>
      (await post<{ convite: Convite }>(`/salas/${id(salaId)}/convites`, {})).convite,
    verConvite: async (codigo: string) => (await get<{ convite: PreviaDoConvite }>(`/convites/${id(codigo)}`)).convite,
    aceitarConvite: (codigo: string) => post<{ sala: LinhaDaSala; jaEra: boolean }>(`/convites/${id(codigo)}/aceitar`),

    listarCanais: (salaId: string) => get<{ canais: Canal[] }>(`/salas/${id(salaId)}/canais`),
    criarCanal: async (salaId: string, nome: string, tipo: Canal['tipo']) =>
      (await post<{ canal: Canal }>(`/salas/${id(salaId)}/canais`, { nome, tipo })).canal,
    renomearCanal: (canalId: string, nome: string) => patch(`/canais/${id(canalId)}`, { nome }),
    excluirCanal: (canalId: string) => del(`/canais/${id(canalId)}`),
    ordenarCanais: (salaId: string, ordem: readonly string[]) => post(`/salas/${id(salaId)}/canais/ordem`, { ordem }),
    /** Uma página mais antiga de um canal. */
    async mensagens(salaId: string, antesDe?: number, canal?: string) {
      const pergunta = new URLSearchParams();
      if (antesDe !== undefined) pergunta.set('antesDe', String(antesDe));
      if (canal) pergunta.set('canal', canal);
      const busca = pergunta.size > 0 ? `?${pergunta}` : '';
      return (await get<TrechoDaConversa>(`/salas/${id(salaId)}/mensagens${busca}`)).mensagens;
    },
    canal: (salaId: string, canalId: string) =>
      get<TrechoDaConversa>(`/salas/${id(salaId)}/mensagens?canal=${id(canalId)}`),
    /** O trecho de um canal em volta de uma mensagem antiga. */
    aoRedor: (salaId: string, canalId: string, mensagemId: number) =>
      get<TrechoDaConversa>(`/salas/${id(salaId)}/mensagens?canal=${id(canalId)}&aoRedor=${mensagemId}`),
    silenciarSala: (salaId: string, silenciada: boolean) => post(`/salas/${id(salaId)}/silenciar`, { silenciada }),
    vozDasSalas: async () => (await get<{ salas: VozDasSalas }>('/voz/salas')).salas,
    euNaSala: (salaId: string) => get<EuNaSala>(`/salas/${id(salaId)}/eu`),

    removerAvatar: () => del('/perfil/avatar'),
    removerCapa: () => del('/perfil/capa'),
    avatarUrl: (usuarioId: string) => `${raiz}/avatares/${id(usuarioId)}`,
    capaUrl: (usuarioId: string) => `${raiz}/capas/${id(usuarioId)}`,
    salaIconeUrl: (salaId: string) => `${raiz}/salas/${id(salaId)}/icone`,
  };
}

export type QuorbelApi = ReturnType<typeof criarApi>;
