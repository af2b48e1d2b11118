/**
 * Do que alguém tem aberto e não lê, o que se corta para que o resto caiba. Sai primeiro o que guarda mais: quem tem um
 * aparelho sem sinal continua nos outros.
 */
export function sobras<Aberto>(
  abertos: readonly Aberto[],
  porLer: (aberto: Aberto) => number,
  cabem: number,
): Aberto[] {
  let soma = 0;
  return abertos
    .map((aberto) => ({ aberto, bytes: porLer(aberto) }))
    .sort((um, outro) => um.bytes - outro.bytes)
    .flatMap(({ aberto, bytes }) => {
      soma += bytes;
      return soma > cabem ? aberto : [];
    });
}
