import type { IncomingMessage } from 'node:http';
import type { Server, Socket } from 'socket.io';
import type { Configuracao } from '../shared/config.ts';
import type { Contas } from '../shared/contas/index.ts';
import { donoDoPedido } from './endereco.ts';
import { tokenDaRequisicao } from './sessao.ts';

/** Depois de uma queda, centenas de pessoas atrás do mesmo endereço voltam juntas. */
const POR_ENDERECO = 600;
/** De quem tem endereços de sobra. Além disso sai a que espera há mais tempo. */
const AO_TODO = 10_000;
/** Uma página diz quem é assim que a conexão se abre. */
const PRAZO_MS = 20_000;

type Ligacao = Socket['conn'];

/**
 * As conexões de quem ainda não disse quem é: qualquer um as abre, e cada uma ocupa memória. Quem mostra que tem conta
 * deixa o lugar na hora.
 */
export function criarDesconhecidos(config: Configuracao, { sessoes }: Pick<Contas, 'sessoes'>) {
  /** De cada conexão por saber de quem é, o que a tira daqui. Da que já disse não fica nada. */
  const porSaber = new Map<Ligacao, () => void>();
  const quantas = new Map<string, number>();

  /** Um navegador já chega com o cookie: mil pessoas atrás do mesmo endereço podem voltar no mesmo instante. */
  const donoDe = (req: IncomingMessage): string =>
    sessoes.donoDaSessao(tokenDaRequisicao(req, config)) ?? donoDoPedido(req, config);

  function somar(dono: string, mais: 1 | -1): void {
    const agora = (quantas.get(dono) ?? 0) + mais;
    if (agora > 0) quantas.set(dono, agora);
    else quantas.delete(dono);
  }

  function receber(ligacao: Ligacao): void {
    const dono = donoDe(ligacao.request);
    somar(dono, 1);
    const recusar = () => ligacao.close(true);
    const prazo = setTimeout(recusar, PRAZO_MS);
    // Dizer quem é cabe numa mensagem só; milhares delas num pedido parariam o servidor.
    let disse = false;
    const ouvir = () => {
      if (disse) recusar();
      disse = true;
    };
    const tirar = () => {
      clearTimeout(prazo);
      ligacao.off('data', ouvir).off('close', tirar);
      if (porSaber.delete(ligacao)) somar(dono, -1);
    };
    ligacao.on('data', ouvir).on('close', tirar);
    porSaber.set(ligacao, tirar);
    const [maisAntiga] = porSaber.keys();
    if (porSaber.size > AO_TODO) maisAntiga?.close(true);
  }

  return {
    cabe: (req: IncomingMessage): boolean => (quantas.get(donoDe(req)) ?? 0) < POR_ENDERECO,
    vigiar(io: Server): void {
      io.engine.on('connection', receber);
      io.on('connection', (conexao) => {
        porSaber.get(conexao.conn)?.();
        // Senão ela ficaria aberta sem ser de ninguém, e sem lugar nenhum ocupado aqui.
        conexao.once('disconnect', (motivo) => conexao.conn.close(motivo === 'client namespace disconnect'));
      });
    },
  };
}
