import { enviarMidia, nomeNoCabecalho } from '../enviar-arquivo.ts';
import type { Plataforma } from '../nucleo/plataforma.ts';

/** Os tipos que o servidor aceita. */
export const ACEITA = 'audio/mpeg,audio/ogg,audio/wav,audio/webm,.mp3,.ogg,.wav,.webm';
export const MB = 1024 ** 2;
const LER_MAX_MS = 4000;
/** Um corte nunca sai no segundo exato. */
const FOLGA_S = 0.5;

/** Quantos segundos dura; nada quando o navegador não sabe, como no que ele mesmo grava. */
function duracaoDe(arquivo: File): Promise<number | null> {
  const endereco = URL.createObjectURL(arquivo);
  const som = new Audio();
  return new Promise<number | null>((pronto) => {
    som.preload = 'metadata';
    som.onloadedmetadata = () => pronto(Number.isFinite(som.duration) ? som.duration : null);
    som.onerror = () => pronto(null);
    setTimeout(pronto, LER_MAX_MS, null);
    som.src = endereco;
  }).finally(() => URL.revokeObjectURL(endereco));
}

/** Por que o arquivo não serve, dito antes de o mandar; nada quando serve. */
export async function recusaDe(
  arquivo: File,
  { tamanho, segundos, para = '' }: { tamanho: number; segundos: number; para?: string },
): Promise<string | null> {
  if (arquivo.size > tamanho) {
    return `Arquivo grande demais (máximo ${Math.round(tamanho / MB)} MB). Use um trecho curto.`;
  }
  const duracao = await duracaoDe(arquivo);
  if (duracao === null || duracao <= segundos + FOLGA_S) return null;
  return `O som tem ${Math.round(duracao)} s — o máximo ${para}é ${segundos} s.`;
}

export function enviarSom<Resposta>(
  plataforma: Plataforma,
  caminho: string,
  arquivo: File,
  cabecalhos: Record<string, string> = {},
): Promise<Resposta> {
  const textos = Object.entries(cabecalhos).map(([nome, valor]) => [nome, nomeNoCabecalho(valor)]);
  return enviarMidia<Resposta>(plataforma, {
    caminho,
    blob: arquivo,
    cabecalhos: { 'X-Nome': nomeNoCabecalho(arquivo.name), ...Object.fromEntries(textos) },
    semTexto: 'Falha na comunicação com o servidor.',
  });
}
