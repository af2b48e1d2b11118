/*
 * Opens the dialog where a donor hears, replaces or removes the sound that plays when they join
 * voice; anyone else gets a notice and is handed to `doar`. Changes on the server go through
 * `tentar`; a good answer goes into `eu` by `pagina.mudar`, and `desenhar` then redraws from
 * `estado.eu`. The preview is shared through `previa`, one at a time, and `fechado` keeps a late
 * download from sounding after the dialog is gone.
 */
import type { RespostaDaRota } from '../../protocolo/rotas.ts';
import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { modal } from '../ui/index.ts';
import { ACEITA, enviarSom, MB, recusaDe } from './arquivo.ts';
import { baixarSom } from './reprodutor.ts';
import { ganhoDe, lerVolume } from './volume.ts';

const DURACAO_MAX_S = 5;

/** O som que toca para o canal quando um doador entra na voz: ouvir, trocar, remover. */
export function abrirSomDeEntrada({ plataforma, pagina, pedir, tentar, aviso }: Nucleo, doar: () => void): void {
  // Taken once: later reads of `estado.eu` see a change only if `pagina.mudar` updates this same
  // object.
  const { estado } = pagina;
  if (!estado.eu?.doou) {
    aviso('O som de entrada é exclusivo para doadores. Apoie o Quorbel para liberar.');
    doar();
    return;
  }
  let previa: HTMLAudioElement | null = null;
  let fechado = false;

  // A preview's address is an object URL, which holds its blob in memory until revoked. With no
  // preview, nothing happens.
  function parar(): void {
    previa?.pause();
    if (previa) URL.revokeObjectURL(previa.src);
    previa = null;
  }
  function ouvir(endereco: string): void {
    parar();
    const som = new Audio(endereco);
    // Set before the check on `fechado`, so that `parar` also revokes an address that arrived too
    // late.
    previa = som;
    // Fechado o diálogo, o que ainda vinha já não interessa.
    if (fechado) {
      parar();
      return;
    }
    som.volume = ganhoDe(lerVolume());
    // Pausing a sound that is still starting rejects `play()` too. Only the current preview may
    // complain, not one replaced or closed.
    som.play().catch(() => {
      if (previa === som) aviso('Não consegui tocar esse áudio.', true);
    });
  }
  async function ouvirAtual(): Promise<void> {
    const { id, somEntrada } = estado.eu ?? {};
    if (!id || !somEntrada) return;
    // The value in `v` changes the address along with the sound, so a cached copy of another one
    // isn't reused.
    const caminho = `/sons-entrada/${encodeURIComponent(id)}?v=${encodeURIComponent(somEntrada)}`;
    const endereco = await baixarSom(plataforma, caminho).catch(() => null);
    if (endereco) ouvir(endereco);
    else aviso('Não consegui carregar o seu som de entrada.', true);
  }

  async function remover(): Promise<void> {
    tirar.disabled = true;
    const resposta = await tentar(pedir('DELETE', '/perfil/som-entrada'), 'Não consegui remover.');
    tirar.disabled = false;
    // A failed request leaves the sound, the preview and the dialog as they were.
    if (!resposta) return;
    parar();
    pagina.mudar({ eu: resposta.usuario });
    aviso('Som de entrada removido.');
    desenhar();
  }
  async function trocar(arquivo: File): Promise<void> {
    // Size and duration are checked here, before anything is uploaded.
    const recusa = await recusaDe(arquivo, { tamanho: MB, segundos: DURACAO_MAX_S, para: 'para entrada ' });
    if (recusa) return aviso(recusa, true);
    escolher.disabled = true;
    escolher.textContent = 'Enviando…';
    const resposta = await tentar(
      enviarSom<RespostaDaRota<'POST /perfil/som-entrada'>>(plataforma, '/perfil/som-entrada', arquivo),
      'Não consegui salvar o som.',
    );
    escolher.disabled = false;
    if (resposta) {
      pagina.mudar({ eu: resposta.usuario });
      aviso('Som de entrada salvo. Ele toca quando você entrar num canal de voz.');
      // Plays the picked file itself, without downloading it back; `parar` revokes this address as
      // well.
      ouvir(URL.createObjectURL(arquivo));
    }
    // Runs after a failure too, since it is what takes "Enviando…" off the button.
    desenhar();
  }

  const situacao = el('div', { class: 'entrada-estado' });
  const tocar = botao('▶ Ouvir', ouvirAtual);
  const tirar = botao('Remover', remover, { class: 'btn btn-fantasma entrada-remover' });
  const seletor = el('input', {
    type: 'file',
    hidden: true,
    accept: ACEITA,
    onchange() {
      // The file is taken out first, because clearing the value empties the list.
      const [arquivo] = seletor.files ?? [];
      // O mesmo arquivo pode ser escolhido de novo.
      seletor.value = '';
      if (arquivo) trocar(arquivo);
    },
  });
  const escolher = botao(null, () => seletor.click(), { class: 'btn btn-primario' });
  function desenhar(): void {
    const tem = Boolean(estado.eu?.somEntrada);
    escolher.textContent = tem ? 'Trocar áudio' : 'Escolher áudio';
    if (tem) {
      situacao.replaceChildren(el('p', { class: 'entrada-atual' }, '🔊 Seu som de entrada está ativo.'), tocar, tirar);
    } else {
      situacao.replaceChildren(el('p', { class: 'entrada-vazio' }, 'Você ainda não escolheu um som de entrada.'));
    }
  }
  desenhar();

  const dica = el('span', { class: 'sons-dica' }, `MP3, OGG, WAV ou WEBM · até ${DURACAO_MAX_S} s e 1 MB`);
  const corpo = el(
    'div',
    { class: 'entrada-som' },
    situacao,
    seletor,
    el('div', { class: 'entrada-linha' }, escolher, dica),
  );
  modal({
    titulo: 'Som de entrada',
    sub: 'Toca para todo mundo do canal quando você entra na voz. Use um áudio curto.',
    conteudo: corpo,
    acoes: [{ texto: 'Pronto', classe: 'btn-primario', aoClicar: (fechar) => fechar() }],
    aoFechar() {
      fechado = true;
      parar();
    },
  });
}
