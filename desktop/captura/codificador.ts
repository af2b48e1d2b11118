import type { Pagina } from '../../shared/client/pagina.ts';

const ESPERA_MS = 8000;
const DO_PROCESSADOR = /openh264|libvpx|libaom/i;

/** Uma vez por transmissão, com alguém já assistindo: quem joga precisa saber que a imagem disputa o processador. */
export function ligarCodificador({ nucleo: { pagina, aviso }, transmissao: { tela } }: Pagina): void {
  const { estado } = pagina;
  let encoderConferidoEm = '';

  async function conferirEncoder(id: string): Promise<void> {
    if (estado.minhaTransmissao?.id !== id) return;
    const lidas = await tela.estatisticas().catch(() => null);
    if (!lidas) return;
    const { encoder, limitation } = lidas;
    // biome-ignore lint/suspicious/noConsole: só o navegador sabe com que codifica.
    console.info(`[transmissão] codificador: ${encoder}; o que a limita: ${limitation}`);
    if (!DO_PROCESSADOR.test(encoder) && limitation !== 'cpu') return;
    aviso(
      'A transmissão está sendo codificada pelo processador, não pela placa de vídeo — isso pesa no jogo. Atualize o driver da placa ou use 720p a 30 FPS.',
      true,
    );
  }

  // Com o jogo na frente a página não desenha quadro nenhum.
  pagina.observarJa(['minhaTransmissao'], () => {
    const { id, espectadores } = estado.minhaTransmissao ?? { id: '', espectadores: 0 };
    if (espectadores === 0 || id === encoderConferidoEm) return;
    encoderConferidoEm = id;
    setTimeout(conferirEncoder, ESPERA_MS, id);
  });
}
