interface Envio<Chegado> {
  /** O que se escreveu: dois envios com as mesmas partes são o mesmo. */
  partes: readonly unknown[];
  /** O maior id à vista: o que este envio deixar tem um maior. */
  depoisDe: number;
  procurar: (depoisDe: number) => Promise<Chegado | undefined>;
  mandar: () => Promise<Chegado>;
}

/** Um envio que falhou pode ter chegado, só sem resposta: quem manda o mesmo de novo procura por ele antes. */
export function criarEnvioUnico() {
  let falhou: Pick<Envio<unknown>, 'partes' | 'depoisDe'> | null = null;

  return async <Chegado>({ partes, depoisDe, procurar, mandar }: Envio<Chegado>): Promise<Chegado> => {
    const antes = falhou;
    const deNovo = antes !== null && partes.every((parte, n) => parte === antes.partes[n]);
    if (!deNovo) falhou = { partes, depoisDe };
    const feito = (deNovo ? await procurar(antes.depoisDe) : undefined) ?? (await mandar());
    falhou = null;
    return feito;
  };
}
