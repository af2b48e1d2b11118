/** O que o sistema não responde vale `senao`, e quem perguntou continua. */
export function tentar<Valor>(fazer: () => Valor | undefined, senao: Valor): Valor {
  try {
    return fazer() ?? senao;
  } catch {
    return senao;
  }
}
