import type { Pagina } from '../shared/client/pagina.ts';
import { confirmar } from '../shared/client/ui/index.ts';
import type { DesktopStream } from './ponte.ts';

/** A bandeja pergunta se o aplicativo pode fechar. Sem `pagina`, ninguém transmite nada. */
export function ligarSaida({ saida }: Partial<DesktopStream>, pagina?: Pagina): void {
  if (!saida) return;
  let perguntando = false;

  async function pode(): Promise<boolean> {
    if (!pagina?.nucleo.pagina.estado.minhaTransmissao) return true;
    // Com o palco em tela cheia, a pergunta ficaria atrás dele.
    await document.exitFullscreen().catch(() => {});
    const sim = await confirmar({
      titulo: 'Sair do Quorbel?',
      texto: 'Você está transmitindo: sair encerra a sua transmissão para todo mundo.',
      botao: 'Sair mesmo assim',
      perigo: true,
    });
    if (sim) pagina.transmissao.tela.parar({ silencioso: true });
    return sim;
  }

  saida.aoPedir(async () => {
    // A resposta à pergunta que está na tela serve às duas vezes.
    if (perguntando) return;
    perguntando = true;
    if (await pode()) saida.sair();
    else saida.ficar();
    perguntando = false;
  });
}
