import type { AppComSom, DesktopStream } from '../../desktop/ponte.ts';
import type { AudioLinux, Avisar } from '../tipos.ts';

interface Opcoes {
  audioLinux: AudioLinux;
  /** Todos os processos do aplicativo, que nunca ouve a si mesmo. */
  processos: () => number[];
  avisar: Avisar<DesktopStream>;
}

/** O som de um programa só, no Linux. As capturas são da página que as pediu: acabam com ela. */
export function criarCapturas({ audioLinux, processos, avisar }: Opcoes) {
  const andando = new Map<number, () => void>();
  let ultima = 0;

  function parar(captura: number): void {
    andando.get(captura)?.();
    andando.delete(captura);
  }

  return {
    disponivel: () => audioLinux.disponivel(),
    listar: () => audioLinux.listar(processos()),
    iniciar(app?: Partial<AppComSom> | null): number | null {
      if (!app?.chave) return null;
      ultima += 1;
      const id = ultima;
      const alvo = { chave: String(app.chave), nome: String(app.nome ?? ''), pid: Number(app.pid) || 0 };
      const encerrar = audioLinux.iniciar(
        alvo,
        (dados) => andando.has(id) && avisar('audioLinux.aoDados', { id, dados }),
        processos,
      );
      andando.set(id, encerrar);
      return id;
    },
    parar,
    pararTodas: () => [...andando.keys()].forEach(parar),
  };
}
