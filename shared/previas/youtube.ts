/*
 * Turns a YouTube link into a preview card in two steps: one function extracts the video id
 * without touching the network, the other takes that id and asks the oEmbed endpoint for title and
 * author. The second doesn't check the id again.
 */
import type { Previa } from '../protocolo/registros.ts';
import type { Baixar } from './baixar.ts';
import { limpar } from './metadados.ts';

const CURTO = 'youtu.be';
const HOSTS = new Set(['youtube.com', 'youtube-nocookie.com']);

/** O vídeo de um link do YouTube, ou nada. */
export function idDoYoutube(endereco: string): string | null {
  if (!URL.canParse(endereco)) return null;
  const { hostname, pathname, searchParams } = new URL(endereco);
  const host = hostname.toLowerCase().replace(/^(www|m|music)\./, '');
  // The path starts with a slash, so the first piece is empty and skipped: `/shorts/ID` gives
  // `primeiro` = `shorts`, `segundo` = `ID`.
  const [, primeiro = '', segundo = ''] = pathname.split('/');
  let id: string | null = null;
  if (host === CURTO) id = primeiro;
  else if (HOSTS.has(host) && pathname === '/watch') id = searchParams.get('v');
  else if (HOSTS.has(host) && /^(shorts|live|embed|v)$/.test(primeiro)) id = segundo;
  return id && /^[\w-]{11}$/.test(id) ? id : null;
}

/** O cartão de um vídeo. Sem resposta do serviço, a miniatura basta; um vídeo que não existe não tem cartão. */
export async function previaDoYoutube(endereco: string, videoId: string, baixar: Baixar): Promise<Previa | null> {
  const cartao: Previa = {
    url: endereco,
    tipo: 'youtube',
    videoId,
    autor: null,
    titulo: null,
    descricao: null,
    imagem: `https://i.ytimg.com/vi/${videoId}/hqdefault.jpg`,
    site: 'YouTube',
    cor: '#ff0000',
    grande: true,
  };
  const video = encodeURIComponent(`https://www.youtube.com/watch?v=${videoId}`);
  const resposta = await baixar(`https://www.youtube.com/oembed?format=json&url=${video}`).catch(() => null);
  if (!resposta) return cartao;
  // Only these two statuses drop the card; others from 400 up, such as 401 or 500, keep the
  // thumbnail card.
  if (resposta.status === 400 || resposta.status === 404) return null;
  if (resposta.status >= 400) return cartao;
  try {
    // Invalid JSON throws here, and so does a body of `null`, which can't be destructured; both
    // fall back to the plain card.
    const { title, author_name: autor } = JSON.parse(resposta.corpo.toString('utf8'));
    return { ...cartao, titulo: limpar(String(title ?? ''), 200), autor: limpar(String(autor ?? ''), 80) };
  } catch {
    return cartao;
  }
}
