import { type Log, mensagemDe, type NivelDeLog } from '../shared/log.ts';
import { cortar } from '../shared/regras/texto.ts';

/** Até aqui um aviso à sala vai a pouca gente, e cada mudança chega na hora. */
export const SALA_PEQUENA = 50;

/**
 * Um aviso que traz sempre a situação inteira não precisa sair a cada mudança: o primeiro sai na hora, e os
 * pedidos seguintes da mesma chave viram um só no fim do intervalo. Com um intervalo de zero, cada um sai na hora.
 * Responde se este já saiu. O que falha fica no log: no fim do intervalo já não há quem ouça a falha.
 */
export function juntarPorChave(
  { onde, log, intervalo }: { onde: string; log: Log; intervalo: number | ((chave: string) => number) },
  fazer: (chave: string) => void,
): (chave: string) => boolean {
  const pendentes = new Map<string, boolean>();
  const abrir = (chave: string): void => {
    try {
      const ms = typeof intervalo === 'number' ? intervalo : intervalo(chave);
      if (ms > 0) {
        pendentes.set(chave, false);
        setTimeout(() => {
          const pedidoDeNovo = pendentes.get(chave);
          pendentes.delete(chave);
          if (pedidoDeNovo) pedir(chave);
        }, ms).unref();
      }
      fazer(chave);
    } catch (erro) {
      log('error', 'aviso não saiu', { onde, chave, err: mensagemDe(erro) });
    }
  };
  const pedir = (chave: string): boolean => {
    const espera = pendentes.has(chave);
    if (espera) pendentes.set(chave, true);
    else abrir(chave);
    return !espera;
  };
  return pedir;
}

const ENTRE_LINHAS_MS = 60_000;
const DE_FORA_MAX = 200;

/**
 * Para o que qualquer um de fora faz o log dizer, quantas vezes e com o texto que quiser: o disco do log é também o do
 * banco. Sai uma linha por minuto, com o último caso, cortado, e quantos foram.
 */
export function contarNoLog(
  log: Log,
  nivel: NivelDeLog,
  msg: string,
): (caso: Record<string, string | undefined>) => void {
  let ultimo: Record<string, string | undefined> = {};
  let vezes = 0;
  const escrever = juntarPorChave({ onde: msg, log, intervalo: ENTRE_LINHAS_MS }, () => {
    const cortado = Object.entries(ultimo).map(([campo, valor]) => [campo, valor && cortar(valor, DE_FORA_MAX)]);
    log(nivel, msg, { ...Object.fromEntries(cortado), vezes });
    vezes = 0;
  });
  return (caso) => {
    ultimo = caso;
    vezes++;
    escrever('');
  };
}
