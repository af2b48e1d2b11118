/*
 * Connects the main page's IPC channels to the functions that fulfil them. The channel table gives
 * each name and whether it expects a reply, which decides between `handle` and `on`. Both routes
 * go through the same responder, which checks the sender, runs the function and turns a failure
 * into a fallback value or a rejection.
 */
import type { IpcMain, IpcMainEvent, IpcMainInvokeEvent, WebContents } from 'electron';
import type { DesktopStream, Pedidos } from '../../desktop/ponte.ts';
import { pilhaDe } from '../../shared/log.ts';
import { DA_PRINCIPAL } from '../pontes/canais.ts';
import type { Log } from '../tipos.ts';

type Dados<Pedido> = Pedido extends (...dados: infer Lista) => unknown ? Lista : never;
type Resposta<Pedido> = Pedido extends (...dados: never[]) => infer Volta ? Volta | Awaited<Volta> : never;

/** Quem cumpre cada pedido da página principal. */
export type Atendentes = {
  [Nome in keyof Pedidos<DesktopStream>]: (
    ...dados: Dados<Pedidos<DesktopStream>[Nome]>
  ) => Resposta<Pedidos<DesktopStream>[Nome]>;
};

/** O que a página ouve quando o sistema falha. Os pedidos que faltam aqui são recusados, e ela diz por quê. */
const SE_FALHAR: { [Nome in keyof Atendentes]?: Awaited<ReturnType<Atendentes[Nome]>> } = {
  ociosoSegundos: 0,
  listDisplays: [],
  checkForUpdates: undefined,
  abrirExterno: false,
  instalarAtualizacao: false,
  'atalhos.aplicar': { registrados: {}, erros: {} },
  'atalhos.pausar': { registrados: {}, erros: {} },
  'musica.cancelar': undefined,
  'spotify.atual': { musica: null },
  'jogo.atual': { nome: '' },
  'audioLinux.disponivel': false,
  'audioLinux.listar': [],
  'audioLinux.iniciar': null,
  'audioLinux.parar': undefined,
};

interface Opcoes {
  ipcMain: Pick<IpcMain, 'handle' | 'on'>;
  /** A única que pode pedir: as outras janelas têm as próprias pontes. */
  pagina: () => WebContents | undefined;
  atendentes: Atendentes;
  log: Log;
}

export function atender({ ipcMain, pagina, atendentes, log }: Opcoes): void {
  for (const [nome, temResposta] of Object.entries(DA_PRINCIPAL.pedidos)) {
    const fazer = atendentes[nome as keyof Atendentes] as (...dados: unknown[]) => unknown;

    async function responder(evento: IpcMainEvent | IpcMainInvokeEvent, ...dados: unknown[]): Promise<unknown> {
      // Outside the try on purpose: a foreign sender is rejected and never receives a fallback.
      // While there is no page, `pagina()` is undefined and every sender is refused.
      if (evento.sender !== pagina()) throw new Error(`${nome} não é para esta janela.`);
      try {
        return await fazer(...dados);
      } catch (erro) {
        // Tests for the key, not the value, because undefined is a valid fallback, as in
        // 'checkForUpdates'.
        if (temResposta && !(nome in SE_FALHAR)) throw erro;
        log(`${nome.replace('.', ': ')} falhou:`, pilhaDe(erro));
        return SE_FALHAR[nome as keyof Atendentes];
      }
    }

    // Without a reply nobody awaits the promise, so its rejection is swallowed here instead of
    // surfacing as unhandled.
    if (temResposta) ipcMain.handle(nome, responder);
    else ipcMain.on(nome, (evento, ...dados) => void responder(evento, ...dados).catch(() => {}));
  }
}
