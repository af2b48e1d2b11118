import type { Ligacao } from '../nucleo/ligacao.ts';

/** Quem não responde nisto está numa conexão morta, que de outro jeito ainda pareceria viva por 40 s. */
const RESPOSTA_MAX_MS = 3000;
const PACIENCIA_MAX_MS = 24_000;
/** De tanto em tanto se olha: numa página que travou, o relógio toca antes de ela ler a resposta que já chegou. */
const OLHAR_MS = 500;

/** Depois de uma troca de rede, a conexão com o servidor está tão morta quanto a voz, e demora a notar. */
export function criarLinhaMorta(ligacao: Ligacao) {
  let conferindo = false;
  let paciencia = RESPOSTA_MAX_MS;
  let trocadaEm = Number.NEGATIVE_INFINITY;

  return {
    /** A voz de alguém se perdeu: a conexão que já não responde se troca. */
    async conferir(): Promise<void> {
      if (conferindo || !ligacao.conectada()) return;
      conferindo = true;
      let respondeu = false;
      // Entrar em sala nenhuma não muda nada, e tem resposta.
      ligacao.perguntar('sala:entrar', {}, () => {
        respondeu = true;
      });
      let passou = 0;
      let calada = 0;
      let recebidos = ligacao.recebidos();
      while (calada < paciencia && !respondeu) {
        await new Promise((pronto) => setTimeout(pronto, OLHAR_MS));
        passou += OLHAR_MS;
        // O que chega enquanto a resposta demora vem de um servidor ocupado, e não de uma linha morta.
        calada = ligacao.recebidos() === recebidos ? calada + OLHAR_MS : 0;
        recebidos = ligacao.recebidos();
      }
      conferindo = false;
      if (respondeu) {
        if (passou <= RESPOSTA_MAX_MS) paciencia = RESPOSTA_MAX_MS;
      } else if (ligacao.conectada()) {
        // Trocar derruba a chamada inteira: numa máquina ocupada, em que a resposta só demora, ela nunca se refaria.
        paciencia = Math.min(2 * paciencia, PACIENCIA_MAX_MS);
        trocadaEm = Date.now();
        ligacao.religar();
      }
    },
    /** A voz voltou. Logo depois de uma troca, era mesmo a conexão que estava morta, e a próxima não espera mais. */
    voltou(): void {
      if (Date.now() - trocadaEm <= RESPOSTA_MAX_MS) paciencia = RESPOSTA_MAX_MS;
    },
  };
}
