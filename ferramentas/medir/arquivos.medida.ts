/*
 * Measures what a 200 MB attachment costs the server while a conversation goes on. Each round
 * uploads the file and downloads it again, while a loop sends messages and samples the server's
 * memory. The first measurement returns the peak above a baseline and stores the longest message
 * wait; the second only hands out those stored waits, so it has to come after.
 */
import { readFileSync } from 'node:fs';
import { request } from 'node:http';
import { Readable } from 'node:stream';
import { setTimeout as esperar } from 'node:timers/promises';
import { subirServidor } from '../../testes/servidor.ts';
import { abrirSocket } from '../../testes/tempo-real.ts';
import { medir } from './quadro.ts';

const MB = 1024 ** 2;
const TAMANHO = 200 * MB;

const servidor = await subirServidor({ CHAT_BURST: '100000', EVENTOS_BURST: '100000' });

/** Um pedido que não guarda nada do arquivo deste lado; a resposta é o texto dela, ou quantos bytes vieram. */
function pedir(metodo: string, caminho: string, corpo: Readable, cabecalhos: Record<string, string | number>) {
  return new Promise<{ texto: string; bytes: number }>((pronto, falhar) => {
    const pedido = request(`${servidor.url}/api${caminho}`, {
      method: metodo,
      headers: { 'X-Quorbel': '1', ...cabecalhos },
    });
    pedido.on('error', falhar);
    pedido.on('response', async (resposta) => {
      // Only JSON is kept as text. Other bodies are counted and dropped, so a large download does
      // not pile up in this process.
      const json = resposta.headers['content-type']?.includes('json');
      let texto = '';
      let bytes = 0;
      for await (const parte of resposta) {
        if (json) texto += parte;
        bytes += parte.length;
      }
      // Checked after the body is read, so the error can carry the server's JSON answer.
      if ((resposta.statusCode ?? 500) >= 400)
        falhar(new Error(`${metodo} ${caminho}: ${resposta.statusCode} ${texto}`));
      else pronto({ texto, bytes });
    });
    corpo.pipe(pedido);
  });
}

async function pedirJson(caminho: string, corpo: object, token = '') {
  const cabecalhos = { 'Content-Type': 'application/json', Authorization: `Bearer ${token}` };
  const { texto } = await pedir('POST', caminho, Readable.from([JSON.stringify(corpo)]), cabecalhos);
  return JSON.parse(texto);
}

const { token } = await pedirJson('/auth/cadastrar', {
  usuario: 'Ana',
  email: 'ana@x.test',
  senha: 'segredo bom',
  nomeCompleto: 'Ana Lima',
  nascimento: '1995-03-10',
  aceite: true,
});
const { sala } = await pedirJson('/salas', { nome: 'Arquivos' }, token);
const socket = abrirSocket(servidor.url, { token });
await socket.emitWithAck('sala:entrar', { salaId: sala.id });

async function irEVoltar(tamanho: number): Promise<void> {
  // The same 64 KiB block is repeated by reference: 200 MB is 3200 entries but one buffer. The
  // size must be a multiple of 64 KiB, or the body would not match Content-Length.
  const parte = Buffer.alloc(64 * 1024, 7);
  const arquivo = Readable.from(Array.from({ length: tamanho / parte.length }, () => parte));
  const autorizacao = { Authorization: `Bearer ${token}` };
  const enviado = await pedir('POST', `/salas/${sala.id}/anexos`, arquivo, {
    ...autorizacao,
    'Content-Length': tamanho,
  });
  const { anexo } = JSON.parse(enviado.texto);
  const { bytes } = await pedir('GET', `/anexos/${anexo.id}`, Readable.from([]), autorizacao);
  if (bytes !== tamanho) throw new Error(`voltaram ${bytes} bytes de ${tamanho}`);
}

/** O que o servidor ocupa de verdade, sem as páginas do banco que o sistema empresta. */
const memoria = (): number =>
  Number(/RssAnon:\s+(\d+)/.exec(readFileSync(`/proc/${servidor.processo.pid}/status`, 'utf8'))?.[1]) / 1024;

const esperas: number[] = [];
// A small trip first, so what the server allocates for its first transfer is already in the
// baseline.
await irEVoltar(MB);
const parado = memoria();

await medir({
  nome: 'arquivos: memória a mais com um anexo de 200 MB indo e voltando',
  teto: 50,
  unidade: ' MB',
  async rodada() {
    let indo = true;
    let pico = 0;
    let espera = 0;
    // Starts before the transfer and runs beside it. Memory is sampled once per answered message,
    // so a slow answer also spaces out the samples.
    const conversa = (async () => {
      while (indo) {
        const comeco = performance.now();
        const { ok } = await socket.emitWithAck('chat:enviar', { salaId: sala.id, texto: 'bom dia' });
        if (!ok) throw new Error('a conversa parou');
        espera = Math.max(espera, performance.now() - comeco);
        pico = Math.max(pico, memoria());
        await esperar(10);
      }
    })();
    // The flag drops even if the transfer fails; otherwise the loop would go on sending forever.
    await irEVoltar(TAMANHO).finally(() => {
      indo = false;
    });
    // Waits for the last message to be answered, and passes on an error from the loop.
    await conversa;
    esperas.push(espera);
    return pico - parado;
  },
});
await medir({
  nome: 'arquivos: maior espera de uma mensagem enquanto isso',
  teto: 100,
  unidade: ' ms',
  // Takes one wait per round, oldest first, and gives NaN once none are left.
  rodada: () => esperas.shift() ?? Number.NaN,
});

socket.close();
await servidor.parar();
