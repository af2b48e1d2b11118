#!/usr/bin/env node
import { writeFileSync } from 'node:fs';
import { setTimeout as esperar } from 'node:timers/promises';

/**
 * Faz as vezes do yt-dlp nos testes, com os mesmos argumentos: uma linha de dados, uma espera, um arquivo que toca, e o
 * caminho dele. O que se pede diz o que acontece: `600hz` é o tom, `3s` a duração, e uma palavra de FALHAS é o que dá
 * errado. O id da música leva o pedido, e a mesma música pedida pelo link dela volta igual.
 */
const ESPERA_MS = 200;
const TAXA = 48_000;

const ROBO = "Sign in to confirm you're not a bot. Use --cookies-from-browser or --cookies for the authentication.";
/** O que o yt-dlp escreve no erro, sempre com a saída 1. */
const FALHAS = {
  robo: ROBO,
  idade: 'Sign in to confirm your age. This video may be inappropriate for some users.',
  privado: "Private video. Sign in if you've been granted access to this video",
  sumiu: 'Video unavailable. This video has been removed by the uploader',
  direitos: 'Video unavailable. This video contains content from Alguém, who has blocked it on copyright grounds',
};

const argumentos = process.argv.slice(2);
const valorDe = (opcao) => argumentos[argumentos.indexOf(opcao) + 1] ?? '';
const tem = (opcao) => argumentos.includes(opcao);
const pedido = (argumentos.at(-1) ?? '').replace(/^ytsearch1:/, '');
const palavras = pedido.toLowerCase().split(/[^a-z0-9]+/);
const numero = (unidade, padrao) =>
  Number(palavras.find((palavra) => new RegExp(`^\\d+${unidade}$`).test(palavra))?.slice(0, -unidade.length) ?? padrao);
const disse = (palavra) => palavras.includes(palavra);
const escrever = (linha) => process.stdout.write(`${linha}\n`);
const falhar = (texto, status = 1) => {
  process.stderr.write(`${texto}\n`);
  process.exit(status);
};

function musica(texto, duracao) {
  const id = texto
    .replace(/[^\w-]+/g, '-')
    .slice(0, 20)
    .padEnd(6, '_');
  const webpage_url = `https://www.youtube.com/watch?v=${id}`;
  return {
    id,
    title: texto,
    duration: duracao,
    webpage_url,
    uploader: 'Canal de Teste',
    channel: null,
    is_live: false,
  };
}

/** Um WAV com o tom na esquerda e uma quinta acima na direita: um lado só, ou os dois iguais, se percebem. */
function tom(hz, segundos) {
  const quadros = TAXA * segundos;
  const wav = Buffer.alloc(44 + quadros * 4);
  wav.write('RIFF', 0);
  wav.writeUInt32LE(wav.length - 8, 4);
  wav.write('WAVEfmt ', 8);
  wav.writeUInt32LE(16, 16);
  wav.writeUInt16LE(1, 20);
  wav.writeUInt16LE(2, 22);
  wav.writeUInt32LE(TAXA, 24);
  wav.writeUInt32LE(TAXA * 4, 28);
  wav.writeUInt16LE(4, 32);
  wav.writeUInt16LE(16, 34);
  wav.write('data', 36);
  wav.writeUInt32LE(quadros * 4, 40);
  for (let quadro = 0; quadro < quadros; quadro++) {
    const volta = (2 * Math.PI * hz * quadro) / TAXA;
    wav.writeInt16LE(Math.round(10_000 * Math.sin(volta)), 44 + quadro * 4);
    wav.writeInt16LE(Math.round(10_000 * Math.sin(1.5 * volta)), 46 + quadro * 4);
  }
  return wav;
}

if (tem('--help')) {
  escrever('    --js-runtimes RUNTIME[:PATH]    Additional JavaScript runtime to enable');
  process.exit();
}
// Um yt-dlp velho não conhece a opção, e recusa qualquer pedido.
if (disse('velho')) falhar('yt-dlp: error: no such option: --js-runtimes', 2);
if (disse('mudo')) await esperar(600_000);
await esperar(ESPERA_MS);

if (tem('--flat-playlist')) {
  const entries = [1, 2, 3].map((n) => musica(`lista ${n * 300}hz 3s`, 3));
  const sumidas = [{ id: 'sumida1', title: '[Deleted video]' }, null];
  escrever(JSON.stringify({ title: 'Lista de Teste', entries: disse('vazia') ? sumidas : [...entries, ...sumidas] }));
  process.exit();
}

// Ao vivo, comprida demais ou nenhum resultado: o filtro não diz nada, nem na saída nem no erro.
if (disse('nada') || disse('aovivo')) process.exit();
const falha = Object.keys(FALHAS).find(disse);
if (falha) falhar(`ERROR: [youtube] teste: ${FALHAS[falha]}`);
if (disse('vencidos')) process.stderr.write('WARNING: The provided YouTube account cookies are no longer valid.\n');
// O YouTube às vezes só desconfia de quem mostra a conta.
if (disse('cookies') && tem('--cookies')) falhar(`ERROR: [youtube] teste: ${ROBO}`);

const segundos = numero('s', 10);
// Os acentos vão escapados, como na linha de verdade.
const dados = JSON.stringify(musica(pedido.replace(/^https?:.*[?&]v=([\w-]+).*$/, '$1'), segundos));
escrever(dados.replace(/[^ -~]/g, (letra) => `\\u${letra.charCodeAt(0).toString(16).padStart(4, '0')}`));
if (tem('--simulate')) process.exit();
await esperar(disse('lento') ? 20 * ESPERA_MS : ESPERA_MS);
if (disse('cortado')) falhar('ERROR: unable to download video data: HTTP Error 403: Forbidden');
// Grande demais também é uma saída sem erro nenhum: só falta o caminho.
if (disse('grande')) {
  if (disse('canal')) escrever(JSON.stringify(musica('outro vídeo', segundos)));
  process.exit();
}
const arquivo = valorDe('-o').replace('%(ext)s', 'wav');
writeFileSync(arquivo, disse('estragado') ? 'isto não toca' : tom(numero('hz', 440), segundos));
escrever(arquivo);
// O link de um canal traz um vídeo atrás do outro.
if (disse('canal')) {
  escrever(JSON.stringify(musica('outro vídeo', segundos)));
  await esperar(600_000);
}
