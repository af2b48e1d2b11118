/*
 * Offers the choice of where a transmission's sound comes from: the browser's own capture, an
 * audio input or nothing. What the browser can deliver is worked out once from its user agent, and
 * that decides both the options and the hint below them. `procurar` fills the device list,
 * `mostrar` redraws it around the saved choice, and callers read the result through `valor`.
 */
import { botaoDeIcone } from '../botoes.ts';
import { el } from '../dom.ts';
import { gravarTextoLocal, lerTextoLocal } from '../guardado.ts';
import { DE_NOVO } from './icones.ts';

/**
 * Holds `navegador`, `mudo`, or `disp:` followed by a device name.
 */
const CHAVE_SOM_WEB = 'quorbel.somTransmissao';

/** De onde vem o som de uma transmissão. */
export type EscolhaDeSom =
  { tipo: 'navegador' } | { tipo: 'dispositivo'; deviceId: string; nome: string } | { tipo: 'mudo' };

/** Nomes de entradas de áudio que costumam levar o som do computador, e não uma voz. */
const PARECE_SOM_DO_PC = /cable|vb-audio|voicemeeter|mixagem|stereo mix|est[eé]reo|loopback|monitor of|virtual/i;

/** O que este navegador entrega do som de uma tela inteira e de uma janela. De uma guia, todos estes entregam. */
export function lerSomDoNavegador(agente: string): { tela: boolean; janela: boolean } | null {
  // O nome pode ter algo grudado antes: sem janela, o Chromium se apresenta de outro jeito.
  const versao = Number(agente.match(/Chrome\/(\d+)/)?.[1]);
  // Without a version the number is NaN, which also ends here as null: no sound from the browser
  // at all.
  if (!versao || /Firefox\//.test(agente)) return null;
  const windows = agente.includes('Windows');
  // On Windows, version 140 gives the screen only and 141 adds the window. Elsewhere both are
  // false, yet the object is not null, so the browser option stays for tabs.
  return { tela: windows, janela: windows && versao >= 141 };
}
export const somDoNavegador = lerSomDoNavegador(navigator.userAgent);

type Dispositivo = Extract<EscolhaDeSom, { tipo: 'dispositivo' }>;

/**
 * A refused permission or an absent media API gives an empty list, so `carregar` can always unlock
 * its controls.
 */
async function procurar(pedirPermissao: boolean): Promise<Dispositivo[]> {
  try {
    const entradas = async () =>
      (await navigator.mediaDevices.enumerateDevices()).filter(({ kind }) => kind === 'audioinput');
    let achadas = await entradas();
    // Browsers leave labels blank until audio is permitted. Opening an input unlocks them; its
    // tracks are stopped at once, since only the names are wanted, and the list is read again.
    if (pedirPermissao && achadas.some(({ label }) => !label)) {
      const captura = await navigator.mediaDevices.getUserMedia({ audio: true });
      for (const trilha of captura.getTracks()) trilha.stop();
      achadas = await entradas();
    }
    // `default` and `communications` are aliases that would repeat a real device. An entry without
    // an id would clash with the empty value of the mute option.
    return achadas
      .filter(({ deviceId }) => deviceId && deviceId !== 'default' && deviceId !== 'communications')
      .map(({ deviceId, label }) => ({ tipo: 'dispositivo', deviceId, nome: label }));
  } catch {
    return [];
  }
}

function explicar(escolha: EscolhaDeSom): string {
  if (escolha.tipo === 'dispositivo') {
    return 'Vai o que esse dispositivo captura. Um cabo virtual (VB-Cable) ou a "Mixagem estéreo" levam o som do PC; um microfone levaria a sua voz.';
  }
  if (escolha.tipo === 'mudo') {
    return somDoNavegador
      ? 'A transmissão vai sem som.'
      : 'Este navegador não envia o som da tela. Para transmitir com som, use o Chrome, o Edge ou o Brave — ou instale um cabo de áudio virtual (VB-Cable), mande o som do jogo para ele e escolha-o aqui.';
  }
  // `janela` is tested before `tela` because whenever it is true, `tela` is too.
  if (somDoNavegador?.janela) {
    return 'Escolha a janela do jogo e deixe ligado "Compartilhar áudio": vai só o som dela, sem a call. Com "Tela inteira" vai o som do PC.';
  }
  if (somDoNavegador?.tela) {
    return 'Escolha "Tela inteira" ou uma guia e marque "Compartilhar áudio". Para levar o som de uma janela só, atualize o navegador.';
  }
  return 'Só uma guia do navegador leva som (marque "Compartilhar áudio"). Para o som de um jogo, escolha aqui um dispositivo que capture o som do PC.';
}

/** A lista "Som da transmissão". A escolha fica no aparelho; um dispositivo, pelo nome. */
export function criarEscolhaDeSom(): { elemento: HTMLElement; valor: () => EscolhaDeSom } {
  let dispositivos: Dispositivo[] = [];
  const lista = el('select', { id: 'som-da-tela', 'aria-describedby': 'som-da-tela-dica' });
  const dica = el('small', { id: 'som-da-tela-dica' });
  const titulo = 'Procurar de novo os dispositivos de áudio';
  const procurarDeNovo = botaoDeIcone(titulo, DE_NOVO, () => carregar(true), { class: 'btn btn-fantasma' });

  function valor(): EscolhaDeSom {
    if (lista.value === 'navegador') return { tipo: 'navegador' };
    // The empty value matches no device and so becomes `mudo`, as does an id that has left the
    // list.
    return dispositivos.find(({ deviceId }) => deviceId === lista.value) ?? { tipo: 'mudo' };
  }
  // Order matters: a saved device that is present, then saved silence, then the browser, then an
  // input whose name looks like computer sound. A saved device that is unplugged falls through to
  // the later defaults, but its name stays stored and wins again when it returns.
  function preferida(): string {
    const guardada = lerTextoLocal(CHAVE_SOM_WEB) ?? '';
    // Antes da permissão nenhum dispositivo tem nome, e qualquer um serviria.
    const nome = guardada.startsWith('disp:') ? guardada.slice('disp:'.length) : '';
    const mesmo = nome && dispositivos.find((cada) => cada.nome === nome);
    if (mesmo) return mesmo.deviceId;
    if (guardada === 'mudo') return '';
    if (somDoNavegador) return 'navegador';
    return dispositivos.find((cada) => PARECE_SOM_DO_PC.test(cada.nome))?.deviceId ?? '';
  }
  function mostrar(): void {
    lista.replaceChildren(
      ...(somDoNavegador ? [new Option('🔊 Som da janela, tela ou guia escolhida', 'navegador')] : []),
      ...dispositivos.map(({ deviceId, nome }, i) => new Option(`🎚️ ${nome || `Entrada de áudio ${i + 1}`}`, deviceId)),
      new Option('🔇 Sem som', ''),
    );
    // Must follow the new options, since a select ignores a value it has no option for.
    lista.value = preferida();
    dica.textContent = explicar(valor());
  }
  async function carregar(pedirPermissao = false): Promise<void> {
    lista.disabled = true;
    procurarDeNovo.disabled = true;
    dispositivos = await procurar(pedirPermissao);
    mostrar();
    lista.disabled = false;
    procurarDeNovo.disabled = false;
  }
  // Setting `lista.value` in code fires no `change`, so only a choice made by the person is
  // stored.
  lista.addEventListener('change', () => {
    const escolha = valor();
    gravarTextoLocal(CHAVE_SOM_WEB, escolha.tipo === 'dispositivo' ? `disp:${escolha.nome}` : escolha.tipo);
    dica.textContent = explicar(escolha);
  });
  // Quem não espera pelos dispositivos também transmite com som.
  mostrar();
  // Runs without asking for permission, so opening the list brings up no prompt; only the search
  // button asks.
  carregar();

  return {
    valor,
    elemento: el(
      'div',
      { class: 'campo' },
      el('label', { for: 'som-da-tela' }, 'Som da transmissão'),
      el('div', { class: 'campo-com-botao' }, lista, procurarDeNovo),
      dica,
    ),
  };
}
