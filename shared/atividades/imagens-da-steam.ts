const CDN = 'https://cdn.cloudflare.steamstatic.com/steam/apps';
const MIDIA = 'https://media.steampowered.com/steamcommunity/public/images/apps';

/** A imagem larga da loja. */
export const arteDaSteam = (appid: number): string => `${CDN}/${appid}/header.jpg`;
/** A capa em pé da biblioteca; nem todo jogo tem uma. */
export const capaDaSteam = (appid: number): string => `${CDN}/${appid}/library_600x900.jpg`;
export const iconeDaSteam = (appid: number, marca: string): string =>
  `${MIDIA}/${appid}/${encodeURIComponent(marca)}.jpg`;
