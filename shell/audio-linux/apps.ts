import type { AppComSom } from '../../desktop/ponte.ts';

/** Um objeto do PipeWire, como o pw-dump o escreve: um texto que parece número chega como número. */
interface Objeto {
  id: number;
  info?: { props?: Record<string, unknown> } | null;
}

/**
 * Os objetos que existem. Quando algo muda enquanto o pw-dump lê, ele escreve outra lista logo depois da
 * primeira, com o que mudou; o que acabou vem sem `info`.
 */
function objetosDoPwDump(texto: string): Iterable<Objeto> {
  const objetos = new Map<number, Objeto>();
  for (const lista of texto.split(/(?<=^\])\n(?=\[)/m)) {
    for (const objeto of JSON.parse(lista) as Objeto[]) objetos.set(objeto.id, objeto);
  }
  return objetos.values();
}

/** Os programas que tocam agora. Os processos em `proprios` são deste aplicativo, que nunca se ouve. */
export function appsDoPwDump(texto: string, proprios: readonly number[] = []): AppComSom[] {
  const apps = new Map<string, AppComSom>();
  for (const { id, info } of objetosDoPwDump(texto)) {
    const props = info?.props ?? {};
    if (props['media.class'] !== 'Stream/Output/Audio') continue;
    const pid = Number(props['application.process.id']) || 0;
    const nome = String(
      props['application.name'] || props['application.process.binary'] || props['node.name'] || 'App',
    );
    if ((pid && proprios.includes(pid)) || /quorbel/i.test(nome)) continue;
    const chave = pid ? `pid:${pid}` : `nome:${nome}`;
    const app = apps.get(chave) ?? { chave, nome, pid, serials: [] };
    app.serials.push(Number(props['object.serial']) || id);
    apps.set(chave, app);
  }
  return [...apps.values()];
}
