import folha from '../../public/css/recompensas.css?solto';
import { carregarFolha } from './folha-solta.ts';
import type { Nucleo } from './nucleo/nucleo.ts';

/** Uma tela de doações, recompensas, eventos ou presentes, com a folha que é de todas; sem ela o texto ainda se lê. */
export async function comFolha<Tela>(tela: Promise<Tela>): Promise<Tela> {
  const estilo = carregarFolha(new URL(folha, import.meta.url).href).catch(() => {});
  const [trazida] = await Promise.all([tela, estilo]);
  return trazida;
}

/** Numa rede lenta uma tela demora, e quem clica de novo nisso, ou segura o Enter, não quer duas. */
export function umaPorVez<Pedido extends unknown[]>(
  abrir: (...pedido: Pedido) => Promise<unknown>,
): (...pedido: Pedido) => Promise<void> {
  let abrindo = false;
  return async (...pedido) => {
    if (abrindo) return;
    abrindo = true;
    try {
      await abrir(...pedido);
    } finally {
      abrindo = false;
    }
  };
}

/** O que um botão faz para abrir uma tela que só vem com o clique. */
export function abridor<Tela>(
  { trazer, pagina }: Pick<Nucleo, 'trazer' | 'pagina'>,
  buscar: () => Promise<Tela>,
  abrir: (tela: Tela) => void,
): () => Promise<void> {
  return umaPorVez(async () => {
    const tela = await trazer(comFolha(buscar()));
    if (tela && pagina.estado.eu) abrir(tela as Tela);
  });
}
