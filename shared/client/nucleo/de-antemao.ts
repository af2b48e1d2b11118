import { el } from '../dom.ts';

/** Até aqui a linha é da conversa que se abre. */
const ESPERA_MS = 5000;

const folga = () =>
  new Promise<unknown>((pronto) =>
    'requestIdleCallback' in window ? requestIdleCallback(pronto) : setTimeout(pronto),
  );

/**
 * O código do que só se abre com um clique, uma peça por vez e sem rodar nenhuma: o primeiro clique não espera pela
 * linha, nem precisa dela. O servidor diz na página que peças são.
 */
export async function trazerDeAntemao(): Promise<void> {
  const pecas = document.querySelector<HTMLMetaElement>('meta[name=pecas]')?.content.split(' ') ?? [];
  await new Promise((pronto) => setTimeout(pronto, ESPERA_MS));
  for (const href of pecas) {
    await folga();
    const veio = await new Promise<boolean>((pronto) => {
      const fim = { onload: () => pronto(true), onerror: () => pronto(false) };
      document.head.append(el('link', { rel: 'modulepreload', fetchpriority: 'low', href, ...fim }));
    });
    // Numa linha que caiu, as outras também não viriam: cada uma vem com o clique dela.
    if (!veio) return;
  }
}
