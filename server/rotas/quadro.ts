import express, { type NextFunction, type Request, type Response, Router } from 'express';
import { type Lido, ler, type Tabela } from '../../shared/client/protocolo/campos.ts';
import type { LinhaDaSala } from '../../shared/client/protocolo/registros.ts';
import type { Configuracao } from '../../shared/config.ts';
import type { Conta, Contas } from '../../shared/contas/index.ts';
import { type Log, mensagemDe } from '../../shared/log.ts';
import type { Salas } from '../../shared/salas/index.ts';
import type { Limites } from './limites.ts';
import { Resposta, recusar } from './resposta.ts';
import { tokenDaRequisicao } from './sessao.ts';

type Metodo = 'get' | 'post' | 'patch' | 'delete';
type Promessa<T> = T | Promise<T>;
/** Um objeto responde 200; uma `Resposta` diz o seu status; nada quer dizer que a rota já respondeu. */
type Respondido = Resposta | object | undefined;

export interface Pedido<T extends Tabela = Tabela> {
  /** O corpo, ou a pergunta do endereço num GET, lido pela tabela da rota. */
  dados: Lido<T>;
  /** Os pedaços do caminho. */
  de: Record<string, string>;
  ip: string;
  req: Request;
  res: Response;
  /** O que quem pediu não precisa esperar. */
  depois(tarefa: () => unknown): void;
}

export interface PedidoDaConta<T extends Tabela = Tabela> extends Pedido<T> {
  conta: Conta;
  token: string;
}

export interface PedidoNaSala<T extends Tabela = Tabela> extends PedidoDaConta<T> {
  sala: LinhaDaSala;
}

/** O que cada porta já conferiu quando a rota começa. */
interface Portas<T extends Tabela> {
  aberta: Pedido<T>;
  conta: PedidoDaConta<T>;
  sala: PedidoNaSala<T>;
}

/** Os poucos caminhos que uma conta sem os dados cadastrais ainda usa. */
const LIVRES_SEM_CADASTRO = new Set(['/auth/eu', '/auth/sair', '/conta/cadastro', '/conta/dados', '/conta']);

/** O corpo destes envios é o arquivo em si, mesmo quando ele é um JSON. */
const CORPO_CRU = /^\/salas\/[^/]+\/anexos(\/partes)?\/?$/i;

export const cadastroIncompleto = (conta: Pick<Conta, 'nomeCompleto' | 'nascimento' | 'termosAceitosEm'>): boolean =>
  !conta.nomeCompleto || !conta.nascimento || !conta.termosAceitosEm;

/** Quem pode banir uma conta do serviço inteiro; sem ninguém, não há banidos. */
export interface Banimentos {
  banimento(usuarioId: string): string | null | undefined;
}

interface Opcoes {
  contas: Contas;
  salas: Salas;
  comunidade?: Banimentos | null;
  config: Configuracao;
  limites: Limites;
  log: Log;
}

const temMarca = (req: Request): boolean => req.get('x-quorbel') === '1';
/** Ninguém está logado, ou a conta acabou no meio do pedido. */
export const semConta = () => recusar(401, 'Faça login para continuar.');
const semMarca = () => recusar(403, 'Requisição inválida.');

export function criarQuadro({ contas, salas, comunidade, config, limites, log }: Opcoes) {
  const router = Router();
  const lerJson = express.json({ limit: 65_536 });
  router.use((req, res, seguir) =>
    req.method === 'POST' && CORPO_CRU.test(req.path) ? seguir() : lerJson(req, res, seguir),
  );

  const avisoBanida = `Esta conta foi banida por violar os Termos de Uso do Quorbel.${
    config.contatoEmail && ` Se acha que foi um engano, escreva para ${config.contatoEmail}.`
  }`;
  /** A recusa pronta de uma conta banida, ou nada. */
  const banida = (conta: Conta): Resposta | null =>
    comunidade?.banimento(conta.id) === 'conta' ? recusar(403, avisoBanida, { codigo: 'banida' }) : null;

  function depois(tarefa: () => unknown): void {
    Promise.resolve()
      .then(tarefa)
      .catch((falha) => log('error', 'falha depois da resposta', { err: mensagemDe(falha) }));
  }

  function responder(res: Response, respondido: Respondido): void {
    if (respondido === undefined) return;
    if (respondido instanceof Resposta) res.status(respondido.status).json(respondido.corpo);
    else res.json(respondido);
  }

  /** Um pedido com os campos lidos; a resposta é o que a função devolver, agora ou depois. */
  function atender<T extends Tabela, P extends Pedido<T>>(
    metodo: Metodo,
    tabela: T,
    completar: (pedido: Pedido<T>) => P | Resposta,
    contar: (pedido: P) => Promessa<Respondido>,
  ) {
    return async (req: Request, res: Response, _seguir: NextFunction): Promise<void> => {
      const posteriores: (() => unknown)[] = [];
      const pedido = completar({
        dados: ler(tabela, metodo === 'get' ? req.query : req.body),
        de: req.params as Record<string, string>,
        ip: req.ip ?? 'desconhecido',
        req,
        res,
        depois: (tarefa) => posteriores.push(tarefa),
      });
      responder(res, pedido instanceof Resposta ? pedido : await contar(pedido));
      for (const tarefa of posteriores) depois(tarefa);
    };
  }

  /** Quem é a pessoa do pedido, ou por que ela não passa. */
  function autenticado<T extends Tabela>(pedido: Pedido<T>): PedidoDaConta<T> | Resposta {
    const token = tokenDaRequisicao(pedido.req);
    const conta = contas.usuarioPorToken(token);
    if (!conta || !token) return semConta();
    const recusa = banida(conta);
    if (recusa) return recusa;
    if (cadastroIncompleto(conta) && !LIVRES_SEM_CADASTRO.has(pedido.req.path)) {
      return recusar(403, 'Atualize seus dados cadastrais para continuar.', { codigo: 'cadastro' });
    }
    return { ...pedido, conta, token };
  }

  /** Uma parte de um arquivo não gasta ficha de escrita: são centenas delas. */
  function parte<P extends PedidoDaConta>(pedido: P | Resposta): P | Resposta {
    return pedido instanceof Resposta || temMarca(pedido.req) ? pedido : semMarca();
  }

  /** Uma escrita da conta: a marca que só as nossas páginas mandam, e uma ficha. */
  function escrita<P extends PedidoDaConta>(pedido: P | Resposta): P | Resposta {
    const marcado = parte(pedido);
    return marcado instanceof Resposta ? marcado : (limites.escrita(marcado.conta.id) ?? marcado);
  }

  /** A sala do caminho, só para quem participa dela: para os outros ela não existe. */
  function participante<T extends Tabela>(pedido: PedidoDaConta<T> | Resposta): PedidoNaSala<T> | Resposta {
    if (pedido instanceof Resposta) return pedido;
    const { salaId = '' } = pedido.de;
    const sala = salas.ehMembro(salaId, pedido.conta.id) && salas.buscar(salaId);
    return sala ? { ...pedido, sala } : recusar(404, 'Sala não encontrada.');
  }

  const registrar =
    <Porta extends keyof Portas<Tabela>>(
      metodo: Metodo,
      preparar: <T extends Tabela>(pedido: Pedido<T>) => Portas<T>[Porta] | Resposta,
    ) =>
    <T extends Tabela>(
      caminho: string,
      tabela: T,
      contar: (pedido: Portas<T>[Porta]) => Promessa<Respondido>,
    ): void => {
      router[metodo](caminho, atender(metodo, tabela, preparar, contar));
    };
  const protegido = <T extends Tabela>(pedido: Pedido<T>) => escrita(autenticado(pedido));
  const doMembro = <T extends Tabela>(pedido: Pedido<T>) => participante(autenticado(pedido));
  const doMembroProtegido = <T extends Tabela>(pedido: Pedido<T>) => participante(protegido(pedido));

  return {
    router,
    banida,
    /** Sem login. */
    aberta: {
      get: registrar<'aberta'>('get', (pedido) => pedido),
      post: registrar<'aberta'>('post', (pedido) => pedido),
    },
    /** Sem login, mas só das nossas páginas. */
    nossa: { post: registrar<'aberta'>('post', (pedido) => (temMarca(pedido.req) ? pedido : semMarca())) },
    /** De quem está logado; o que muda algo pede também a marca de escrita. */
    daConta: {
      get: registrar<'conta'>('get', autenticado),
      post: registrar<'conta'>('post', protegido),
      patch: registrar<'conta'>('patch', protegido),
      delete: registrar<'conta'>('delete', protegido),
      postEmPartes: registrar<'conta'>('post', (pedido) => parte(autenticado(pedido))),
      /** Sair não gasta ficha nem pede marca. */
      postSemMarca: registrar<'conta'>('post', autenticado),
    },
    /** O mesmo, numa sala de que a pessoa participa: o caminho traz `:salaId`. */
    naSala: {
      get: registrar<'sala'>('get', doMembro),
      post: registrar<'sala'>('post', doMembroProtegido),
      patch: registrar<'sala'>('patch', doMembroProtegido),
      delete: registrar<'sala'>('delete', doMembroProtegido),
      postEmPartes: registrar<'sala'>('post', (pedido) => participante(parte(autenticado(pedido)))),
    },
  };
}

export type Quadro = ReturnType<typeof criarQuadro>;
