import { type Log, mensagemDe } from '../../shared/log.ts';
import { ler } from '../../shared/protocolo/campos.ts';
import { falha } from '../../shared/protocolo/resultado.ts';
import { type NomeDePedido, type Pedido, pedidos, type Respostas } from '../../shared/protocolo/tempo-real.ts';
import type { Turnos } from '../../shared/turnos.ts';
import type { Conexao } from './conexoes.ts';
import type { Limites } from './limites.ts';

type Promessa<T> = T | Promise<T>;
type Devolvido<Nome extends NomeDePedido> = Promessa<Nome extends keyof Respostas ? Respostas[Nome] : void>;
/** `depois` guarda o que quem pediu não precisa esperar. */
type Tratador<Nome extends NomeDePedido> = (
  conexao: Conexao,
  pedido: Pedido<Nome>,
  depois: (tarefa: () => unknown) => void,
) => Devolvido<Nome>;

/** Passam às centenas quando uma chamada se monta, só entre quem está nela, e têm o limite deles. */
const SINAIS = new Set(['signal', 'voz:sinal']);

function respostaPara(recebidos: readonly unknown[]): (resposta: unknown) => void {
  const ultimo = recebidos.at(-1);
  return typeof ultimo === 'function' ? (resposta) => ultimo(resposta) : () => {};
}

/** Por onde passa tudo o que chega em tempo real: o que der errado, agora ou depois, vira log e resposta. */
export function criarFunil(log: Log, limites: Limites, turnos: Turnos) {
  const registrar = (onde: string, erro: unknown) =>
    log('error', 'erro não tratado no tempo real', { onde, err: mensagemDe(erro) });

  /** Um passo que falha fica no log, e os passos seguintes acontecem. */
  function tentar(onde: string, fazer: () => unknown): void {
    try {
      const feito = fazer();
      if (feito instanceof Promise) feito.catch((erro) => registrar(onde, erro));
    } catch (erro) {
      registrar(onde, erro);
    }
  }

  /** Cada tratador existe uma vez só, e não uma por conexão: são milhares de conexões paradas. */
  const tratadores = new Map<string, (conexao: Conexao, recebidos: readonly unknown[]) => void>();

  function ouvir<Nome extends NomeDePedido>(evento: Nome, tratar: Tratador<Nome>): void {
    tratadores.set(evento, (conexao, recebidos) => {
      const responder = respostaPara(recebidos);
      const posteriores: (() => unknown)[] = [];
      const terminar = (resposta: unknown) => {
        if (resposta !== undefined) responder(resposta);
        for (const tarefa of posteriores) tentar(evento, tarefa);
      };
      const recusar = (erro: unknown) => {
        registrar(evento, erro);
        responder(falha('Erro interno.'));
      };
      try {
        const pedido = ler(pedidos[evento], recebidos[0]) as Pedido<Nome>;
        const resposta = tratar(conexao, pedido, (tarefa) => posteriores.push(tarefa));
        // Sem esperar o que já está pronto: os avisos de um pedido não se misturam com os do seguinte.
        if (resposta instanceof Promise) resposta.then(terminar).catch(recusar);
        else terminar(resposta);
      } catch (erro) {
        recusar(erro);
      }
    });
  }

  function escutar(conexao: Conexao): void {
    const { id } = conexao.data.conta;
    conexao.onAny((evento: string, ...recebidos: unknown[]) => {
      const tratar = () => {
        // A que caiu enquanto esperava a vez deixaria de pé algo que ninguém mais tira.
        if (conexao.connected) tratadores.get(evento)?.(conexao, recebidos);
      };
      if (SINAIS.has(evento)) tratar();
      else if (limites.temFicha('evento', conexao)) turnos.naHora(id, tratar);
      else if (limites.temFicha('recusa', conexao)) respostaPara(recebidos)(falha('Calma aí.'));
      // Responder a quem continua assim mesmo já seria parar por ele.
      else conexao.conn.close(true);
    });
  }

  return { ouvir, escutar, tentar };
}

export type Funil = ReturnType<typeof criarFunil>;
