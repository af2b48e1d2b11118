import type { Metodo, Pedir } from '../protocolo/pedir.ts';
import type { ContaPropria } from '../protocolo/registros.ts';
import type { PedidoDaRota, RespostaDaRota } from '../protocolo/rotas.ts';
import { apagarTudo } from './cache-salas.ts';
import { guardarEntrada } from './entrada.ts';
import { guardarSaida, saidaPendente } from './saida.ts';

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
/** Quem sai não fica esperando: sem resposta, a próxima página pede de novo. */
const SAIDA_MAX_MS = 3000;

/** Onde está o servidor, quem pede, e o que fazer quando ele não reconhece mais a sessão. */
export interface OpcoesDaApi {
  /** Sem barra no fim. */
  servidor: string;
  /** Nada quando o cookie da sessão vai sozinho. */
  token?: () => string | null;
  /** O token de quem acaba de entrar, para a página que guarda o seu, e as provas de quem já entrou por ela. */
  guardarToken?: (token: string, provas: string) => void;
  provas?: () => string;
  aoPerderSessao?: () => void;
}

/** De volta a esta página pelo histórico, o navegador responderia com o que guardou, por mais velho que fosse. */
const [chegada] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
const DO_HISTORICO = chegada?.type === 'back_forward' ? 'no-cache' : undefined;

/** Um pedido à API, com o caminho depois de `/api`. Uma recusa vira `ErroApi`. */
const criarPedir =
  ({ servidor, token = () => null, aoPerderSessao }: OpcoesDaApi): Pedir =>
  async (metodo: Metodo, caminho: string, corpo?: unknown, deAgora?: 'no-cache') => {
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
      cache: deAgora ?? DO_HISTORICO,
      signal: metodo === 'GET' ? AbortSignal.timeout(LEITURA_MAX_MS) : null,
    });
    const lido = resposta.json();
    // Uma resposta cortada no meio é como a linha que caiu: ninguém sabe o que ela dizia.
    const dados = await (resposta.ok ? lido : lido.catch(() => null));
    if (resposta.status === 401) aoPerderSessao?.();
    if (!resposta.ok) throw new ErroApi(dados?.erro || `Erro ${resposta.status}`, resposta.status, dados);
    return dados;
  };

const id = encodeURIComponent;

const semSessao = (falha: unknown): boolean => falha instanceof ErroApi && falha.status === 401;

const prazo = (ms: number) => new Promise<never>((_, vencer) => setTimeout(vencer, ms));

/** A API JSON, com um nome para os pedidos que mais de um lugar faz. Os outros recursos chamam `pedir`. */
export function criarApi(opcoes: OpcoesDaApi) {
  const pedir = criarPedir(opcoes);
  const raiz = `${opcoes.servidor}/api`;
  let sessao: string | null = null;

  /** Quem entra agora não é quem tinha saído. */
  function entrou({ usuario, token, provas }: RespostaDaRota<'POST /auth/entrar'>): ContaPropria {
    guardarSaida(null);
    guardarEntrada(usuario.id);
    opcoes.guardarToken?.(token, provas);
    return usuario;
  }

  async function pedirSaida(de?: { sessao: string }): Promise<void> {
    await Promise.race([pedir('POST', '/auth/sair', de), prazo(SAIDA_MAX_MS)]).catch((falha) => {
      if (!semSessao(falha)) throw falha;
    });
    guardarSaida(null);
  }

  return {
    pedir,

    async cadastrar(dados: Omit<PedidoDaRota<'POST /auth/cadastrar'>, 'provas'>): Promise<ContaPropria> {
      return entrou(await pedir('POST', '/auth/cadastrar', { ...dados, provas: opcoes.provas?.() }));
    },
    async entrar(email: string, senha: string): Promise<ContaPropria> {
      return entrou(await pedir('POST', '/auth/entrar', { email, senha, provas: opcoes.provas?.() }));
    },
    /** Mesmo que o servidor não responda, as salas guardadas saem do aparelho e a saída fica por concluir. */
    async sair(): Promise<void> {
      guardarSaida(sessao);
      try {
        await pedirSaida();
      } finally {
        apagarTudo();
      }
    },
    esqueciSenha: (email: string) => pedir('POST', '/auth/esqueci', { email }),
    async conferirLinkSenha(token: string): Promise<boolean> {
      return (await pedir('POST', '/auth/redefinir/conferir', { token })).valido;
    },
    async redefinirSenha(token: string, senha: string): Promise<ContaPropria> {
      return entrou(await pedir('POST', '/auth/redefinir', { token, senha }));
    },
    /** A própria conta, ou nada sem sessão. Uma saída por concluir vai antes, e até ela valer não há ninguém. */
    async eu(): Promise<ContaPropria | null> {
      const saiuDe = saidaPendente();
      try {
        if (saiuDe) await pedirSaida({ sessao: saiuDe });
      } catch {
        opcoes.aoPerderSessao?.();
        return null;
      }
      try {
        const resposta = await pedir('GET', '/auth/eu');
        sessao = resposta.sessao;
        return resposta.usuario;
      } catch (erro) {
        if (semSessao(erro)) return null;
        throw erro;
      }
    },

    listarSalas: () => pedir('GET', '/salas'),
    criarSala: async (nome: string) => (await pedir('POST', '/salas', { nome })).sala,
    abrirSala: (salaId: string) => pedir('GET', `/salas/${id(salaId)}`),
    excluirSala: (salaId: string) => pedir('DELETE', `/salas/${id(salaId)}`),
    sairDaSala: (salaId: string) => pedir('POST', `/salas/${id(salaId)}/sair`),

    verConvite: async (codigo: string) => (await pedir('GET', `/convites/${id(codigo)}`)).convite,
    aceitarConvite: (codigo: string) => pedir('POST', `/convites/${id(codigo)}/aceitar`),

    /** Uma página mais antiga de um canal. */
    async mensagens(salaId: string, antesDe?: number, canal?: string, limite?: number) {
      const pergunta = new URLSearchParams();
      if (antesDe !== undefined) pergunta.set('antesDe', String(antesDe));
      if (canal) pergunta.set('canal', canal);
      if (limite !== undefined) pergunta.set('limite', String(limite));
      const busca = pergunta.size > 0 ? (`?${pergunta}` as const) : '';
      return (await pedir('GET', `/salas/${id(salaId)}/mensagens${busca}`)).mensagens;
    },
    canal: (salaId: string, canalId: string) => pedir('GET', `/salas/${id(salaId)}/mensagens?canal=${id(canalId)}`),
    /** O trecho de um canal em volta de uma mensagem antiga. */
    aoRedor: (salaId: string, canalId: string, mensagemId: number) =>
      pedir('GET', `/salas/${id(salaId)}/mensagens?canal=${id(canalId)}&aoRedor=${mensagemId}`),
    silenciarSala: (salaId: string, silenciada: boolean) =>
      pedir('POST', `/salas/${id(salaId)}/silenciar`, { silenciada }),
    vozDasSalas: async () => (await pedir('GET', '/voz/salas')).salas,
    euNaSala: (salaId: string) => pedir('GET', `/salas/${id(salaId)}/eu`),

    avatarUrl: (usuarioId: string) => `${raiz}/avatares/${id(usuarioId)}`,
    capaUrl: (usuarioId: string) => `${raiz}/capas/${id(usuarioId)}`,
    dadosUrl: `${raiz}/conta/dados`,
    salaIconeUrl: (salaId: string) => `${raiz}/salas/${id(salaId)}/icone`,
  };
}

export type QuorbelApi = ReturnType<typeof criarApi>;
