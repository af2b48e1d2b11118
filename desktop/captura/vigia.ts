import { anotarFalha } from '../../shared/client/transmissao/falhas.ts';
import type { DesktopStream, ProgramaEmTelaCheia } from '../ponte.ts';
import { pidEmTelaCheia } from './fontes.ts';

const CADA_MS = 2500;
const POR_MS = 60_000;

/**
 * Quem escolhe a tela saiu do jogo para isso: durante o primeiro minuto ele ainda pode voltar a ocupá-la. `trocar` passa
 * para o som dele; falso espera a próxima vez. Devolve como parar.
 */
export function iniciarVigia(
  ponte: Partial<DesktopStream>,
  tela: string,
  trocar: (jogo: Pick<ProgramaEmTelaCheia, 'pid' | 'title'>) => Promise<boolean>,
): () => void {
  const comeco = performance.now();
  let ocupada = false;

  async function olhar(): Promise<void> {
    if (ocupada) return;
    if (performance.now() - comeco > POR_MS) return parar();
    ocupada = true;
    try {
      const jogo = await pidEmTelaCheia(ponte, tela);
      if (jogo.pid && (await trocar(jogo))) parar();
    } catch (erro) {
      anotarFalha('o som do jogo não entrou', erro);
    } finally {
      ocupada = false;
    }
  }
  const relogio = setInterval(olhar, CADA_MS);
  const parar = () => clearInterval(relogio);
  return parar;
}
