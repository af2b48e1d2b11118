import { modal, type OpcoesDoModal } from './modal.ts';
import { esperarSossego, ocupada } from './sossego.ts';

/** A folga entre um diálogo que fecha e o próximo. */
const PAUSA_MS = 200;
/** Quem clica antes disto ainda clicava no que estava embaixo. */
const REACAO_MS = 500;

/**
 * Traz o que vai na tela e devolve como mostrá-lo; nada quando já não há o que mostrar. Pode ser pedido mais de uma vez:
 * o que conta como visto só se diz ao mostrar. `aoFechar` chama o seguinte.
 */
type Anuncio = () => Promise<((aoFechar: () => void) => void) | null>;

const esperando: Anuncio[] = [];
let andando = false;

/** O clique que já vinha cairia fora do diálogo, e o fecharia. */
function segurarClique(): void {
  const segurar = (evento: MouseEvent) => {
    if (evento.target instanceof Element && evento.target.matches('.modal-fundo')) evento.stopPropagation();
  };
  document.addEventListener('click', segurar, { capture: true, signal: AbortSignal.timeout(REACAO_MS) });
}

async function andar(): Promise<void> {
  andando = true;
  for (let anuncio = esperando.shift(); anuncio; anuncio = esperando.shift()) {
    let mostrar: Awaited<ReturnType<Anuncio>>;
    do {
      await esperarSossego();
      mostrar = await anuncio().catch(() => null);
      // Numa linha lenta, a pessoa já pode estar escrevendo de novo.
    } while (mostrar && ocupada());
    if (!mostrar) continue;
    segurarClique();
    await new Promise<void>(mostrar).catch(() => {});
    await new Promise((passar) => setTimeout(passar, PAUSA_MS));
  }
  andando = false;
}

/** Tudo o que se abre sem ninguém ter pedido passa por aqui, um de cada vez em toda a página, na ordem em que chega. */
export function anunciar(anuncio: Anuncio): void {
  esperando.push(anuncio);
  if (!andando) andar();
}

interface OpcoesDaFila<Um> {
  /** O diálogo de cada um, ou nada para aquele que não se mostra. */
  preparar: (um: Um) => Promise<OpcoesDoModal | null>;
  /** O último apareceu. Quem fecha a página antes vê todos de novo, e não perde nenhum. */
  aoVerTodos: () => void;
}

/** Anúncios de um mesmo tipo: o que chega duas vezes se mostra uma só. */
export function criarFila<Um>({ preparar, aoVerTodos }: OpcoesDaFila<Um>) {
  const porMostrar = new Set<Um>();
  const recebidos = new Set<string>();
  const marca = (um: Um) => JSON.stringify(um);
  let faltou = false;

  function largar(um: Um): void {
    porMostrar.delete(um);
    if (porMostrar.size === 0 && !faltou) aoVerTodos();
  }

  function por(...novos: Um[]): void {
    for (const um of novos) {
      recebidos.add(marca(um));
      if (porMostrar.has(um)) continue;
      porMostrar.add(um);
      anunciar(async () => {
        if (!porMostrar.has(um)) return null;
        try {
          const dialogo = await preparar(um);
          if (dialogo) {
            return (aoFechar) => {
              modal({ ...dialogo, aoFechar });
              largar(um);
            };
          }
        } catch {
          // O código dele não veio: fica para a próxima vez que a página abrir.
          faltou = true;
        }
        largar(um);
        return null;
      });
    }
  }

  return {
    por,
    /** Os que a conta guardou de quando a pessoa estava fora; o que também chegou ao vivo não se anuncia de novo. */
    porGuardados: (guardados: Um[] = []) => por(...guardados.filter((um) => !recebidos.has(marca(um)))),
    /** Os que ainda esperam não se mostram mais. */
    esvaziar(): void {
      for (const um of porMostrar) largar(um);
    },
  };
}
