import type { Socket } from 'socket.io';
import type { Configuracao } from '../../shared/config.ts';
import type { Conta } from '../../shared/contas/index.ts';
import { mensagemDe } from '../../shared/log.ts';
import { texto } from '../../shared/protocolo/campos.ts';
import { contarNoLog } from '../juntar.ts';
import { podeUsarCookie } from '../origem.ts';
import { cadastroIncompleto } from '../rotas/quadro.ts';
import { tokenDoCookie } from '../sessao.ts';
import type { Base } from './contexto.ts';
import type { OpcoesDoTempoReal } from './opcoes.ts';

type AberturaDaConexao = Pick<Socket['handshake'], 'auth' | 'headers'>;

/** O aplicativo manda o token na abertura da conexão; o navegador, só o cookie. */
export function tokenDoHandshake({ auth, headers }: AberturaDaConexao, config: Configuracao): string | null {
  return auth?.token ? (texto(auth.token) ?? null) : tokenDoCookie(headers.cookie, config);
}

/** De quem é a sessão com que a conexão se abriu, se ela ainda vale. */
export function contaDaConexao(
  { handshake }: Pick<Socket, 'handshake'>,
  { contas, config }: Pick<OpcoesDoTempoReal, 'contas' | 'config'>,
): Conta | undefined {
  const conta = contas.sessoes.usuarioPorToken(tokenDoHandshake(handshake, config));
  return conta && contas.banimento(conta.id) !== 'conta' ? conta : undefined;
}

/** Ninguém é anônimo em tempo real: sem sessão, ou sem os dados cadastrais, a conexão não chega a existir. */
export function guardarAbertura(base: Base): void {
  const { io, config, log, turnos } = base;
  // Atrás de um proxy que troca o `Host`, esta linha diz a quem cuida do servidor por que ninguém entra.
  const recusar = contarNoLog(log, 'warn', 'tempo real recusado a outra origem');
  io.use(async (conexao, seguir) => {
    const { auth, headers } = conexao.handshake;
    try {
      if (!auth.token && !podeUsarCookie(headers, config)) {
        recusar({ origem: headers.origin, host: headers.host });
        return seguir(new Error('Origem não permitida.'));
      }
      const conta = contaDaConexao(conexao, base);
      if (!conta) return seguir(new Error('não autenticado'));
      if (cadastroIncompleto(conta)) {
        return seguir(new Error('Atualize seus dados cadastrais no Quorbel para continuar.'));
      }
      // Abrir uma conexão também custa, e quem abre e fecha sem parar espera como por qualquer outro pedido.
      await turnos.vez(conta.id);
      // Enquanto isso a sessão pode ter acabado, e quem a encerrou não achou esta conexão, que ainda não existe.
      const agora = contaDaConexao(conexao, base);
      if (!agora) return seguir(new Error('não autenticado'));
      const { id, usuario, cor, avatar } = agora;
      conexao.data = { conta: { id, usuario, cor, avatar } };
      return seguir();
    } catch (falha) {
      log('error', 'erro não tratado no tempo real', { onde: 'abertura', err: mensagemDe(falha) });
      return seguir(new Error('Erro interno.'));
    }
  });
}
