import { Agent, get } from 'node:http';
import type { Socket } from 'socket.io-client';
import { abrirSocket } from '../../testes/tempo-real.ts';
import { type Leitura, lerComoPagina, type Pedido, type Pessoa } from './gente.ts';

const VOLTA_MAX_MS = 500;

async function entrar(porta: number, { token, salaId }: Pessoa): Promise<Socket> {
  const socket = abrirSocket(`http://127.0.0.1:${porta}`, { token });
  await new Promise<void>((pronto, falhar) => socket.once('connect', pronto).once('connect_error', falhar));
  const { ok } = await socket.emitWithAck('sala:entrar', { salaId });
  if (!ok) throw new Error('a sala não abriu');
  return socket;
}

/** O que a página faz quando a conexão volta. */
async function voltar(porta: number, pessoa: Pessoa): Promise<void> {
  await new Promise((pronto) => setTimeout(pronto, Math.random() * VOLTA_MAX_MS));
  const agent = new Agent({ keepAlive: true });
  const headers = { authorization: `Bearer ${pessoa.token}`, 'accept-encoding': 'gzip' };
  const buscar = (caminho: string) =>
    new Promise<void>((pronto, falhar) => {
      const pedido = get(`http://127.0.0.1:${porta}/api${caminho}`, { agent, headers }, (resposta) => {
        resposta.resume().once('end', pronto);
        if (resposta.statusCode !== 200) falhar(new Error(`${caminho}: ${resposta.statusCode}`));
      });
      pedido.once('error', falhar);
    });
  await entrar(porta, pessoa);
  const sala = `/salas/${pessoa.salaId}`;
  await Promise.all(['/salas', sala, `${sala}/mensagens`].map(buscar));
  agent.destroy();
}

let leitura: Leitura = { demoras: [], bytes: 0 };
async function ler(porta: number, pessoa: Pessoa): Promise<void> {
  const socket = await entrar(porta, pessoa);
  lerComoPagina(socket);
  socket.on('chat:mensagem', ({ mensagem }) => leitura.demoras.push(Date.now() - Number(mensagem.texto)));
  socket.io.engine.on('packet', ({ data }) => {
    leitura.bytes += data?.length ?? 0;
  });
}

process.on('disconnect', () => process.exit());
process.on('message', async (pedido: Pedido) => {
  if (pedido.fazer === 'contar') {
    process.send?.(leitura);
    leitura = { demoras: [], bytes: 0 };
    return;
  }
  const { porta, pessoas } = pedido;
  await Promise.all(pessoas.map((pessoa) => (pedido.fazer === 'ler' ? ler : voltar)(porta, pessoa)));
  process.send?.('pronto');
});
