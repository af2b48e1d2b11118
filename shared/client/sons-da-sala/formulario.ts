/*
 * Builds the form that uploads a new sound. What was chosen lives in the elements themselves: the
 * file in the hidden input, the emoji as the text of its button, the name in its field. On submit
 * the file is checked locally, then sent, and the sound the server returns goes to aoAdicionar. A
 * refusal or a failed upload leaves the fields as they were.
 */
import type { Som } from '../../protocolo/registros.ts';
import type { SonsDaSala } from '../../protocolo/rotas.ts';
import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { ACEITA, enviarSom, MB, recusaDe } from './arquivo.ts';

/**
 * recusaDe adds half a second of slack: 10.5 s still passes, 10.6 s is refused.
 */
const DURACAO_MAX_S = 10;
const EMOJI_PADRAO = '🔊';

interface OpcoesDoFormulario {
  caminho: string;
  limites: SonsDaSala['limites'];
  aoAdicionar: (som: Som) => void;
}

/** Pôr um som novo na sala. O que a pessoa preencheu fica até o envio dela dar certo. */
export function criarFormulario(
  { plataforma, aviso, popover, tentar, trazer }: Nucleo,
  { caminho, limites, aoAdicionar }: OpcoesDoFormulario,
): HTMLElement {
  // Null while the emoji panel is closed; the toggle decides by it.
  let painelDeEmoji: HTMLElement | null = null;

  function fecharEmojis(): void {
    painelDeEmoji?.remove();
    painelDeEmoji = null;
    popover.reposicionar();
  }
  /** Dentro do formulário: outro popover fecharia este, e o que se escreveu nele. */
  async function alternarEmojis(): Promise<void> {
    if (painelDeEmoji) return fecharEmojis();
    const modulo = await trazer(import('../emoji/painel.ts'));
    // The import takes time. Meanwhile it may have failed, a second click may have opened the
    // panel, or the form may have left the page.
    if (!modulo || painelDeEmoji || !formulario.isConnected) return;
    painelDeEmoji = modulo.criarPainelEmoji((escolhido) => {
      emoji.textContent = escolhido;
      fecharEmojis();
      emoji.focus();
    });
    painelDeEmoji.classList.add('sons-emoji-painel');
    linhaDoNome.after(painelDeEmoji);
    popover.reposicionar();
    painelDeEmoji.scrollIntoView({ block: 'nearest' });
  }

  const dicaDoEmoji = 'Escolher o emoji do som';
  // The button's text is the chosen emoji, and enviar reads it from here.
  const emoji = botao(EMOJI_PADRAO, alternarEmojis, {
    class: 'sons-emoji-btn',
    title: dicaDoEmoji,
    'aria-label': dicaDoEmoji,
  });
  const nome = el('input', {
    placeholder: 'Nome do som',
    'aria-label': 'Nome do som',
    maxlength: limites.nome,
    required: true,
  });
  const linhaDoNome = el('div', { class: 'sons-form-nome campo' }, emoji, nome);

  const escolher = botao('Escolher áudio', () => seletor.click(), { class: 'btn btn-fantasma sons-escolher' });
  const seletor = el('input', { type: 'file', hidden: true, accept: ACEITA, onchange: mostrarEscolhido });
  function mostrarEscolhido(): void {
    const arquivo = seletor.files?.[0];
    escolher.textContent = arquivo?.name ?? 'Escolher áudio';
    escolher.title = arquivo?.name ?? '';
    // A name already typed is kept. 'porta.velha.mp3' suggests 'porta.velha', losing just the last
    // extension. The cut is needed because maxlength does not limit values set by code.
    if (arquivo && !nome.value.trim()) nome.value = arquivo.name.replace(/\.[^.]*$/, '').slice(0, limites.nome);
  }

  const adicionar = botao('Adicionar', null, { type: 'submit', class: 'btn btn-primario' });
  async function enviar(evento: Event): Promise<void> {
    // Without this the browser would submit the form itself and leave the page.
    evento.preventDefault();
    const arquivo = seletor.files?.[0];
    if (!arquivo) return aviso('Escolha um arquivo de áudio.', true);
    // Disabled until the attempt ends, so a second submit cannot send the same file twice.
    adicionar.disabled = true;
    adicionar.textContent = 'Enviando…';
    const recusa = await recusaDe(arquivo, { tamanho: limites.tamanho, segundos: DURACAO_MAX_S });
    if (recusa) aviso(recusa, true);
    const cabecalhos = { 'X-Nome-Som': nome.value.trim(), 'X-Emoji-Som': emoji.textContent ?? '' };
    // A refused file never reaches the upload: posto becomes false and follows the same path as a
    // failed one.
    const posto = !recusa && (await tentar(enviarSom<{ som: Som }>(plataforma, caminho, arquivo, cabecalhos)));
    adicionar.disabled = false;
    adicionar.textContent = 'Adicionar';
    if (!posto) return;
    aviso('Som adicionado.');
    // Quem já escolheu o próximo enquanto este ia não o perde.
    if (seletor.files?.[0] === arquivo) {
      // reset does not touch the emoji, which is button text, and does not fire change on the file
      // input, so both labels are put back by hand.
      formulario.reset();
      emoji.textContent = EMOJI_PADRAO;
      mostrarEscolhido();
    }
    aoAdicionar(posto.som);
  }

  // An empty name is stopped by the browser through required, before enviar runs; the missing file
  // is checked inside it.
  const formulario = el(
    'form',
    { class: 'sons-form', onsubmit: enviar },
    el('span', { class: 'perfil-rotulo' }, 'Adicionar som'),
    linhaDoNome,
    seletor,
    el('div', { class: 'sons-form-linha' }, escolher, adicionar),
    el(
      'span',
      { class: 'sons-dica' },
      `MP3, OGG, WAV ou WEBM · até ${DURACAO_MAX_S} s e ${Math.round(limites.tamanho / MB)} MB`,
    ),
  );
  return formulario;
}
