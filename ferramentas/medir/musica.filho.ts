/*
 * Runs one of three supporting roles, chosen by the first argument, so that their work stays out
 * of the parent's process. One receives WebRTC audio and reports packets, one writes chat messages
 * and times them, and one plays music in rooms of its own. All of them talk to the parent through
 * process messages and exit when it disconnects.
 */
import { PeerConnection, type Track } from 'node-datachannel';
import type { SinalDeVoz } from '../../shared/protocolo/sinais-de-voz.ts';
import { abrirSocket } from '../../testes/tempo-real.ts';
import { abrirSalas } from './musica.salas.ts';

/** O que está em volta do servidor medido: quem ouve a música, quem escreve no chat, e uma música que não é dele. */
export interface Escrita {
  porta: number;
  token: string;
  salaId: string;
}

function ouvir(): void {
  const pessoas = new Map<string, PeerConnection>();
  const trilhas: Track[] = [];
  let pacotes = 0;
  // A person's connection is born with the first signal that names them. Every reply carries the
  // same id, so the parent can tell whose it is.
  function chegar(de: string): PeerConnection {
    const pc = new PeerConnection(de, { iceServers: [], bindAddress: '127.0.0.1' });
    const dizer = (sinal: SinalDeVoz) => process.send?.({ de, sinal });
    pc.onTrack((trilha) => {
      // Kept in a list so the tracks stay referenced while their packets are being counted.
      trilhas.push(trilha);
      trilha.onMessage(() => pacotes++);
    });
    pc.onLocalDescription((sdp) => dizer({ tipo: 'resposta', sdp: { type: 'answer', sdp } }));
    pc.onLocalCandidate((candidate, sdpMid) => dizer({ tipo: 'ice', candidate: { candidate, sdpMid } }));
    pessoas.set(de, pc);
    return pc;
  }
  process.on('message', ({ de, sinal }: { de: string; sinal: SinalDeVoz }) => {
    const pc = pessoas.get(de) ?? chegar(de);
    if (sinal.tipo === 'oferta') pc.setRemoteDescription(sinal.sdp.sdp ?? '', 'offer');
    if (sinal.tipo === 'ice') pc.addRemoteCandidate(sinal.candidate.candidate ?? '', sinal.candidate.sdpMid ?? '0');
  });
  // Sends a plain number each second and starts again from zero, so each report covers only the
  // time since the last one. Signals travel as objects, which lets the parent tell them apart.
  setInterval(() => {
    process.send?.(pacotes);
    pacotes = 0;
  }, 1000);
}

/** Escreve sem parar enquanto lhe pedem, e responde quanto demorou cada mensagem. */
async function escrever({ porta, token, salaId }: Escrita): Promise<void> {
  const socket = abrirSocket(`http://127.0.0.1:${porta}`, { token });
  await new Promise<void>((pronto) => socket.once('connect', pronto));
  await socket.emitWithAck('sala:entrar', { salaId });
  process.on('message', async (ms: number) => {
    const demoras: number[] = [];
    // One message at a time: the next leaves only after the acknowledgement and a 5 ms pause. The
    // deadline is checked between messages, so the last one may finish a little after it.
    for (const ate = performance.now() + ms; performance.now() < ate; ) {
      const saiu = performance.now();
      await socket.emitWithAck('chat:enviar', { salaId, texto: 'bom dia' });
      demoras.push(performance.now() - saiu);
      await new Promise((pronto) => setTimeout(pronto, 5));
    }
    process.send?.(demoras);
  });
  process.send?.('pronto');
}

async function tocar(): Promise<void> {
  const salas = await abrirSalas();
  process.on('message', async (fazer: 'tocar' | 'parar') => {
    await salas[fazer]();
    process.send?.('pronto');
  });
  // Registered before the exit handler at the end, so the rooms are closed first.
  process.on('disconnect', salas.fechar);
  process.send?.('pronto');
}

const [, , papel] = process.argv;
if (papel === 'ouvintes') ouvir();
else if (papel === 'chat') process.once('message', escrever);
else await tocar();
process.on('disconnect', () => process.exit());
