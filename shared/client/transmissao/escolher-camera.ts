/*
 * Shows a dialog with a live preview of the selected camera and resolves to its device id once the
 * dialog closes. The preview stream belongs to this code alone: changing camera or closing the
 * dialog stops its tracks, so the caller receives an id and opens its own capture.
 */
import { el } from '../dom.ts';
import { type Aviso, modal, soToca } from '../ui/index.ts';
import { cameraGuardada, capturarCamera, guardarCamera, listarCameras, textoDoErro } from './cameras.ts';
import { pararTrilhas } from './no-ar.ts';

/**
 * Qual câmera, com a imagem dela antes de alguém ver. Nada quando a pessoa desiste, ou o sinal fecha o diálogo; vazio é a
 * do sistema.
 */
export async function escolherCamera(
  aviso: Aviso,
  sinal: AbortSignal,
  textoBotao = 'Ligar câmera',
): Promise<string | null> {
  const cameras = await listarCameras();
  if (cameras.length === 0) {
    aviso('Nenhuma câmera encontrada neste aparelho.', true);
    return null;
  }
  if (sinal.aborted) return null;
  const previa = el('video', { class: 'camera-previa', autoplay: true, playsinline: true });
  previa.muted = true;
  const situacao = el('p', { class: 'camera-previa-status', role: 'status' });
  const lista = el('select', { onchange: () => abrirPrevia() });
  const conteudo = el(
    'div',
    { class: 'camera-escolha' },
    el('div', { class: 'camera-quadro' }, previa, situacao),
    el('label', { class: 'campo camera-dispositivo' }, 'Câmera', lista),
  );

  let captura: MediaStream | null = null;
  /** Cada escolha abre a sua imagem; só a última fica. */
  let vez = 0;

  function encher(achadas: readonly MediaDeviceInfo[], escolhida: string): void {
    // Browsers leave labels empty until permission is granted, so the first unnamed camera reads
    // "Câmera 1".
    lista.replaceChildren(...achadas.map(({ deviceId, label }, i) => new Option(label || `Câmera ${i + 1}`, deviceId)));
    // A select given a value it has no option for goes blank, so a remembered camera that is now
    // unplugged is ignored.
    if (achadas.some(({ deviceId }) => deviceId === escolhida)) lista.value = escolhida;
  }
  function soltar(): void {
    // Moving the counter also cancels an opening still in flight: it started with 1, finds 2 and
    // gives up.
    vez++;
    pararTrilhas(captura);
    captura = null;
    previa.srcObject = null;
  }
  async function abrirPrevia(): Promise<void> {
    soltar();
    const esta = vez;
    situacao.textContent = 'Abrindo a câmera…';
    situacao.hidden = false;
    try {
      const aberta = await capturarCamera(lista.value);
      // This stream arrived after another choice or after closing. Nothing else holds it, so
      // without this stop the camera would stay on.
      if (esta !== vez) {
        pararTrilhas(aberta);
        return;
      }
      captura = aberta;
      previa.srcObject = aberta;
      situacao.hidden = true;
    } catch (erro) {
      if (esta === vez) situacao.textContent = textoDoErro(erro);
      return;
    }
    // Com a permissão dada, as câmeras têm nome.
    const comNomes = await listarCameras();
    const emUso = captura.getVideoTracks()[0]?.getSettings().deviceId ?? '';
    if (esta === vez) encher(comNomes, lista.value || emUso);
  }

  encher(cameras, cameraGuardada());
  return new Promise((responder) => {
    // Only the confirm button changes this, so cancelling and aborting both answer null through
    // aoFechar.
    let escolhida: string | null = null;
    const fechar = modal({
      titulo: 'Câmera',
      cede: true,
      sub: `Quem está no seu canal de voz vai ver você.${soToca() ? ' Para trocar depois, segure o botão da câmera.' : ''}`,
      conteudo,
      acoes: [
        { texto: 'Cancelar', aoClicar: (fechar) => fechar() },
        {
          texto: textoBotao,
          classe: 'btn-primario',
          aoClicar(fechar) {
            escolhida = lista.value;
            guardarCamera(escolhida);
            fechar();
          },
        },
      ],
      aoFechar() {
        soltar();
        responder(escolhida);
      },
    });
    // No await separates this from the aborted check above, so an abort cannot slip between them
    // unheard.
    sinal.addEventListener('abort', fechar);
    abrirPrevia();
  });
}
