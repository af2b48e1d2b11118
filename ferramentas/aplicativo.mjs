import { pathToFileURL } from 'node:url';
import { construirCasca } from './casca.mjs';
import { construirMesa } from './mesa.mjs';

/** O aplicativo inteiro em `dist/`. Páginas e casca falam com o mesmo site, o de `QUORBEL_SITE`. */
export async function construirAplicativo() {
  const site = (process.env.QUORBEL_SITE || 'http://localhost:3000').replace(/\/+$/, '');
  await construirMesa({ site });
  await construirCasca({ site });
  return site;
}

if (process.argv[1] && import.meta.url === pathToFileURL(process.argv[1]).href) await construirAplicativo();
