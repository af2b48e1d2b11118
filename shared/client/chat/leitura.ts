import type { Mensagem } from '../protocolo/registros.ts';

const ENTRE_AVISOS_MS = 1000;

/**
 * Numa conversa agitada cada mensagem que chega já está lida. Um aviso por segundo diz o mesmo, e não gasta o que a
 * pessoa pode pedir ao servidor.
 */
export function juntarLeituras(avisar: (ultima: Mensagem) => void): (ultima: Mensagem) => void {
  let porAvisar: Mensagem | undefined;
  let esperando = false;

  function soltar(): void {
    esperando = porAvisar !== undefined;
    if (!porAvisar) return;
    avisar(porAvisar);
    porAvisar = undefined;
    setTimeout(soltar, ENTRE_AVISOS_MS);
  }

  return (ultima) => {
    if (porAvisar && porAvisar.canal_id !== ultima.canal_id) avisar(porAvisar);
    porAvisar = ultima;
    if (!esperando) soltar();
  };
}
