import express, { type Request, type Response, Router } from 'express';
import type { Configuracao } from '../../shared/config.ts';
import type { Conta, Contas } from '../../shared/contas/index.ts';
import * as fundador from '../../shared/fundador.ts';
import { type Log, mensagemDe } from '../../shared/log.ts';
import { ler } from '../../shared/protocolo/campos.ts';
import type { LinhaDaSala } from '../../shared/protocolo/registros.ts';
import { type NomeDeRota, type PedidoDaRota, type RespostaDaRota, rotas } from '../../shared/protocolo/rotas.ts';
import type { Salas } from '../../shared/salas/index.ts';
import { criarEmCurso } from '../arquivos/em-curso.ts';
import { donoDoEndereco } from '../endereco.ts';
import type { Limites } from '../limites.ts';
import { Resposta, recusar } from '../resposta.ts';
import { tokenDaRequisicao } from '../sessao.ts';

type Metodo = 'get' | 'post' | 'patch' | 'delete';
type Promessa<T> = T | Promise<T>;

/** Os caminhos que o contrato tem para um método. */
type Caminho<M extends Metodo, Nome = NomeDeRota> = Nome extends `${Uppercase<M>} ${infer C}` ? C : never;
type Rota<M extends Metodo, C extends Caminho<M>> = Extract<NomeDeRota, `${Uppercase<M>} ${C}`>;

/** `salaId` e `alvoId`, de `/salas/:salaId/membros/:alvoId`. */
type Pedacos<C extends string> = C extends `${string}:${infer Nome}/${infer Resto}`
  ? Nome | Pedacos<Resto>
  : C extends `${string}:${infer Nome}`
    ? Nome
    : never;

interface Chegada {
  /** Os pedaços do caminho. */
  de: Record<string, string>;
  ip: string;
  req: Request;
  res: Response;
  /** O que quem pediu não precisa esperar. */
  depois(tarefa: () => unknown): void;
}

interface Pedido<Nome extends NomeDeRota> extends Chegada {
  /** O corpo, ou a pergunta do endereço num GET, com os campos do contrato. */
  dados: PedidoDaRota<Nome>;
  de: Record<Pedacos<Nome>, string>;
}

interface DaConta {
  conta: Conta;
  token: string;
}

interface NaSala extends DaConta {
  sala: LinhaDaSala;
}

/** Confere um pedido antes de a rota começar, e junta a ele o que soube. */
type Porta<Junta extends object> = (pedido: Chegada) => Junta | Resposta;

/** Um objeto responde 200; uma `Resposta` diz o seu status; nada quer dizer que a rota já respondeu. */
type Respondido<Corpo extends object = object, Nada = void> = Corpo | Resposta<Corpo> | Resposta | Nada;

/** Os campos de uma resposta que o contrato não tem. */
type Sobra<Dado, Corpo> =
  Dado extends Respondido<never>
    ? never
    : Dado extends Resposta<infer Dentro>
      ? Sobra<Dentro, Corpo>
      : Exclude<keyof Dado & string, Corpo extends unknown ? keyof Corpo : never>;
/** TypeScript deixaria passar um campo a mais; aqui o erro diz o nome dele, no lugar do caminho. */
type SemSobra<C, Campo extends string> = [Campo] extends [never] ? C : `fora do contrato: ${Campo}`;

/** Quem manda um link escolhe o endereço da imagem dele, e o pedido leva a sessão de quem lê a conversa. */
const PEDE_MIDIA = /^(image|video|audio)$/;

/** Os poucos caminhos que uma conta sem os dados cadastrais ainda usa. */
const LIVRES_SEM_CADASTRO = new Set(['/auth/eu', '/conta/cadastro', '/conta/dados', '/conta']);

/** O corpo destes envios é o arquivo em si, mesmo quando ele é um JSON. */
const CORPO_CRU =
  /^\/(salas\/[^/]+\/anexos|comunidade\/posts\/[^/]+\/(foto|original)|musica\/pedidos\/[^/]+)(\/partes)?\/?$/i;

export const cadastroIncompleto = (conta: Pick<Conta, 'nomeCompleto' | 'nascimento' | 'termosAceitosEm'>): boolean =>
  !conta.nomeCompleto || !conta.nascimento || !conta.termosAceitosEm;

interface Opcoes {
  contas: Contas;
  salas: Salas;
  config: Configuracao;
  limites: Limites;
  log: Log;
}

/** Os pedidos de uma pessoa que ainda estão chegando: os das páginas são curtos, e chegam de uma vez. */
const CORPOS_POR_PESSOA = 50;

const temMarca = (req: Request): boolean => req.get('x-quorbel') === '1';
/** Ninguém está logado, ou a conta acabou no meio do pedido. */
export const semConta = () => recusar(401, 'Faça login para continuar.');
const semMarca = () => recusar(403, 'Requisição inválida.');

export function criarQuadro({ contas, salas, config, limites, log }: Opcoes) {
  const router = Router();
  // Nenhuma página comprime o que manda, e desfazer isso ocupa muito mais memória do que o pedido tem.
  const lerJson = express.json({ limit: 65_536, inflate: false });
  // De quem não entrou só vêm formulários curtos, e um corpo que não acaba de chegar ocupa memória até o prazo.
  const lerJsonDeFora = express.json({ limit: 8192, inflate: false });
  const chegando = criarEmCurso(CORPOS_POR_PESSOA);
  router.use((req, res, seguir) => {
    // Uma leitura não tem corpo, e esperar por um a tiraria da vez de quem pediu.
    const semJson = req.method === 'GET' || (req.method === 'POST' && CORPO_CRU.test(req.path));
    if (semJson) return seguir();
    const dono = contas.sessoes.donoDaSessao(tokenDaRequisicao(req, config));
    if (dono === undefined) return lerJsonDeFora(req, res, seguir);
    const { acabou } = chegando(dono, req);
    return lerJson(req, res, (erro?: unknown) => {
      acabou();
      seguir(erro);
    });
  });

  const avisoBanida = `Esta conta foi banida por violar os Termos de Uso do Quorbel.${
    config.contatoEmail && ` Se acha que foi um engano, escreva para ${config.contatoEmail}.`
  }`;
  /** A recusa pronta de uma conta banida, ou nada. */
  const banida = (conta: Conta): Resposta | null =>
    contas.banimento(conta.id) === 'conta' ? recusar(403, avisoBanida, { codigo: 'banida' }) : null;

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

  const comSessao: Porta<DaConta> = ({ req }) => {
    const token = tokenDaRequisicao(req, config);
    const conta = contas.sessoes.usuarioPorToken(token);
    return conta && token ? { conta, token } : semConta();
  };

  /** Quem é a pessoa do pedido, ou por que ela não passa. */
  const autenticado: Porta<DaConta> = (pedido) => {
    const quem = comSessao(pedido);
    if (quem instanceof Resposta) return quem;
    const recusa = banida(quem.conta);
    if (recusa) return recusa;
    if (cadastroIncompleto(quem.conta) && !LIVRES_SEM_CADASTRO.has(pedido.req.path)) {
      return recusar(403, 'Atualize seus dados cadastrais para continuar.', { codigo: 'cadastro' });
    }
    return quem;
  };

  /** Uma parte de um arquivo não gasta ficha de escrita: são centenas delas. */
  const parte: Porta<DaConta> = (pedido) => {
    const quem = autenticado(pedido);
    return quem instanceof Resposta || temMarca(pedido.req) ? quem : semMarca();
  };

  /** Uma escrita da conta: a marca que só as nossas páginas mandam, e uma ficha. */
  const escrita: Porta<DaConta> = (pedido) => {
    const quem = parte(pedido);
    return quem instanceof Resposta ? quem : (limites.escrita(quem.conta.id) ?? quem);
  };

  /** Para os outros, os painéis de quem fundou o lugar não existem. */
  const fundadora =
    (porta: Porta<DaConta>): Porta<DaConta> =>
    (pedido) => {
      const quem = porta(pedido);
      return quem instanceof Resposta || fundador.eh(quem.conta.id) ? quem : recusar(404, 'Não encontrado.');
    };

  /** A sala do caminho, só para quem participa dela: para os outros ela não existe. */
  const participante =
    (porta: Porta<DaConta>): Porta<NaSala> =>
    (pedido) => {
      const quem = porta(pedido);
      if (quem instanceof Resposta) return quem;
      const { salaId = '' } = pedido.de;
      const sala = salas.ehMembro(salaId, quem.conta.id) && salas.buscar(salaId);
      return sala ? { ...quem, sala } : recusar(404, 'Sala não encontrada.');
    };

  /** As rotas de um método atrás de uma porta. O contrato diz os caminhos, os campos e a resposta. */
  const registrar =
    <M extends Metodo, Junta extends object>(metodo: M, porta: Porta<Junta>) =>
    <C extends Caminho<M>, Dado extends Promessa<Respondido<RespostaDaRota<Rota<M, C>>>>>(
      caminho: SemSobra<C, Sobra<Awaited<Dado>, RespostaDaRota<Rota<M, C>>>>,
      contar: (pedido: Pedido<Rota<M, C>> & Junta) => Dado,
    ): void => {
      const { campos, midia } = rotas[`${metodo.toUpperCase()} ${caminho}` as Rota<M, C>];
      router[metodo](caminho, async (req: Request, res: Response) => {
        if (!midia && PEDE_MIDIA.test(req.get('sec-fetch-dest') ?? '')) return responder(res, semMarca());
        const posteriores: (() => unknown)[] = [];
        const pedido = {
          dados: ler(campos, metodo === 'get' ? req.query : req.body) as PedidoDaRota<Rota<M, C>>,
          de: req.params as Record<string, string>,
          ip: donoDoEndereco(req.ip),
          req,
          res,
          depois: (tarefa: () => unknown) => posteriores.push(tarefa),
        };
        const junta = porta(pedido);
        responder(res, junta instanceof Resposta ? junta : await contar({ ...pedido, ...junta }));
        for (const tarefa of posteriores) depois(tarefa);
      });
    };

  return {
    router,
    banida,
    /** Sem login. */
    aberta: {
      get: registrar('get', () => ({})),
      post: registrar('post', () => ({})),
    },
    /** Sem login, mas só das nossas páginas. */
    nossa: { post: registrar('post', ({ req }) => (temMarca(req) ? {} : semMarca())) },
    /** De quem está logado; o que muda algo pede também a marca de escrita. */
    daConta: {
      get: registrar('get', autenticado),
      post: registrar('post', escrita),
      patch: registrar('patch', escrita),
      delete: registrar('delete', escrita),
      postEmPartes: registrar('post', parte),
      /** Sair não gasta ficha nem pede marca, e vale também para quem foi banido. */
      postParaSair: registrar('post', comSessao),
    },
    doFundador: {
      get: registrar('get', fundadora(autenticado)),
      post: registrar('post', fundadora(escrita)),
      delete: registrar('delete', fundadora(escrita)),
      postEmPartes: registrar('post', fundadora(parte)),
    },
    /** O mesmo, numa sala de que a pessoa participa: o caminho traz `:salaId`. */
    naSala: {
      get: registrar('get', participante(autenticado)),
      post: registrar('post', participante(escrita)),
      patch: registrar('patch', participante(escrita)),
      delete: registrar('delete', participante(escrita)),
      postEmPartes: registrar('post', participante(parte)),
    },
  };
}

export type Quadro = ReturnType<typeof criarQuadro>;
