import type { Request } from 'express';

/** As páginas mandam um arquivo de cada vez, e uma pessoa não tem tantas abertas. */
const POR_PESSOA = 8;

/**
 * O que cada pessoa está mandando. Um envio pela metade ocupa memória enquanto o resto não vem: quem começa mais um do
 * que pode perde o que está calado há mais tempo.
 */
export function criarEmCurso(porPessoa = POR_PESSOA) {
  /** De cada pessoa, o que falou por último fica por último. */
  const emCurso = new Map<string, Set<Request>>();

  return (dono: string, req: Request) => {
    const dela = emCurso.get(dono) ?? new Set();
    emCurso.set(dono, dela);
    const [calado] = dela;
    if (calado && dela.size >= porPessoa) {
      dela.delete(calado);
      calado.destroy();
    }
    dela.add(req);
    return {
      falou(): void {
        if (dela.delete(req)) dela.add(req);
      },
      acabou(): void {
        dela.delete(req);
        if (dela.size === 0 && emCurso.get(dono) === dela) emCurso.delete(dono);
      },
    };
  };
}
