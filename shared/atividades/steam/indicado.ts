/** O número de uma conta de pessoa na Steam. */
export const STEAM_ID = /^7656119\d{10}$/;
const VANITY = /^[A-Za-z0-9_-]{2,32}$/;
const LINK = /steamcommunity\.com\/(profiles|id)\/([^/?#\s]+)/i;

/** Quem a pessoa disse que é: pelo número, ou pelo nome que escolheu na Steam. */
export type Indicado = { steamId: string } | { nome: string };

/** Lê o que foi colado, um link do perfil ou só o fim dele. */
export function interpretar(colado: string): Indicado | null {
  let texto = colado.trim();
  const [, tipo, parte] = LINK.exec(texto) ?? [];
  if (tipo && parte) {
    try {
      texto = decodeURIComponent(parte);
    } catch {
      return null;
    }
    if (tipo.toLowerCase() === 'profiles') return STEAM_ID.test(texto) ? { steamId: texto } : null;
  }
  if (STEAM_ID.test(texto)) return { steamId: texto };
  return VANITY.test(texto) ? { nome: texto } : null;
}
