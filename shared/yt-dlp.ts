/** Os endereços do YouTube. O yt-dlp nunca busca outro a pedido de ninguém. */
export const HOSTS_YOUTUBE: ReadonlySet<string> = new Set([
  'youtube.com',
  'www.youtube.com',
  'm.youtube.com',
  'music.youtube.com',
  'youtu.be',
]);

/** Uma busca que fica com o primeiro resultado. */
export const BUSCA = 'ytsearch1:';
export const BUSCA_MAX = 200;

export const enderecoDoVideo = (id: string): string => `https://www.youtube.com/watch?v=${encodeURIComponent(id)}`;
