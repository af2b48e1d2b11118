import folha from '../../public/css/recompensas.css?solto';
import { carregarFolha } from './folha-solta.ts';
import type { Nucleo } from './nucleo/nucleo.ts';

/** Uma tela de doações, recompensas, eventos ou presentes, com a folha que é de todas; sem ela o texto ainda se lê. */
export async function comFolha<Tela>(tela: Promise<Tela>): Promise<Tela> {
  const estilo = carregarFolha(new URL(folha, import.meta.url).href).catch(() => {});
  const [trazida] = await Promise.all([tela, estilo]);
  return trazida;
}

/** O que um botão faz para abrir uma tela que só vem com o clique. */
export function abridor<Tela>(
  { tentar, pagina }: Pick<Nucleo, 'tentar' | 'pagina'>,
  buscar: () => Promise<Tela>,
  abrir: (tela: Tela) => void,
): () => Promise<void> {
  let abrindo = false;
  return async () => {
    // Numa rede lenta a tela demora, e quem clica de novo não quer duas.
    if (abrindo) return;
    abrindo = true;
    const tela = await tentar(comFolha(buscar()));
    abrindo = false;
    if (tela && pagina.estado.eu) abrir(tela as Tela);
  };
}
