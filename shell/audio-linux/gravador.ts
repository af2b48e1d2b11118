import { spawn } from 'node:child_process';
import type { Bytes } from '../../desktop/ponte.ts';

/** O gravador não passa ao som de outro, nem ao microfone, quando o dele acaba. */
const PROPRIEDADES = '{ node.dont-fallback = true node.dont-reconnect = true node.name = quorbel-transmissao }';
/** Duas amostras de 16 bits, uma para cada ouvido. */
const QUADRO = 4;

interface Opcoes {
  /** O número do som no PipeWire. */
  serial: number;
  /** Se o gravador daqui precisa da opção que o faz escrever só as amostras. */
  cru: boolean;
  /** Sempre quadros inteiros: com um partido, tudo o que viesse do gravador seguinte seria ruído. */
  aoDados: (dados: Bytes) => void;
  aoFalhar: (erro: Error) => void;
  aoAcabar: () => void;
}

/** Grava um som só, a 48 kHz, até que se chame o que isto devolve. */
export function gravar({ serial, cru, aoDados, aoFalhar, aoAcabar }: Opcoes): () => void {
  const formato = ['--rate', '48000', '--channels', '2', '--format', 's16', '-P', PROPRIEDADES];
  const gravador = spawn('pw-record', ['--target', String(serial), ...formato, ...(cru ? ['--raw'] : []), '-'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  gravador.on('error', aoFalhar);
  gravador.on('close', aoAcabar);
  let resto = Buffer.alloc(0);
  gravador.stdout.on('data', (pedaco: Buffer) => {
    const tudo = Buffer.concat([resto, pedaco]);
    const inteiros = tudo.length - (tudo.length % QUADRO);
    resto = tudo.subarray(inteiros);
    if (inteiros > 0) aoDados(new Uint8Array(tudo.subarray(0, inteiros)));
  });
  return () => void gravador.kill();
}
