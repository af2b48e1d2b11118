/*
 * Builds the form for writing a post, with text, an optional photo and its preview. On submit,
 * publicar locks the form, shrinks the photo with prepararFoto, and has the single-send helper run
 * mandar or procurar. Success clears the form and hands the post to aoPublicar, after which the
 * original photo goes up in the background; failure unlocks the form with its contents intact.
 * foto and publicando are the shared state, and pintar derives the counter and the button from
 * them and the field.
 */
import type { Publicacao } from '../../protocolo/comunidade.ts';
import { TEXTOS_DA_COMUNIDADE } from '../../regras/comunidade.ts';
import { juntarVazias } from '../../regras/texto.ts';
import { textoDaFalha } from '../api.ts';
import { botao, botaoDeIcone } from '../botoes.ts';
import { ligarColarEArrastar } from '../colar-e-soltar.ts';
import { el } from '../dom.ts';
import { enviarMidia } from '../enviar-arquivo.ts';
import { ICONES, icone } from '../icones.ts';
import { ajustarAltura } from '../ui/index.ts';
import { criarEnvioUnico } from './envio-unico.ts';
import { guardarFoco } from './foco.ts';
import type { Praca } from './praca.ts';
import { ESCOLHA_UMA_FOTO, ehFoto, FOTOS_ACEITAS, FotoRecusada, prepararFoto } from './preparar-foto.ts';

const LIMITE = TEXTOS_DA_COMUNIDADE.post;
/** Antes disto ninguém precisa saber que há um limite. */
const CONTAR_DESDE = (LIMITE * 4) / 5;
const ALTURA_MAX = 220;

/**
 * A FotoRecusada already carries the sentence meant for the person; other errors go through
 * textoDaFalha.
 */
const textoDe = (erro: unknown) => (erro instanceof FotoRecusada ? erro.message : textoDaFalha(erro));

/** Onde se escreve uma publicação. O que falhou fica ali, para tentar de novo. */
export function criarPublicar(praca: Praca, aoPublicar: (post: Publicacao) => void) {
  const { plataforma, pagina, pedir, rascunhos, perdas, aviso, avatar } = praca.nucleo;
  let foto: File | null = null;
  let publicando = false;
  const enviarUmaVez = criarEnvioUnico();

  const campo = el('textarea', {
    rows: 1,
    maxlength: LIMITE,
    autocomplete: 'off',
    placeholder: 'Compartilhe algo com a comunidade…',
    'aria-label': 'Nova publicação',
    oninput: pintar,
  });
  const esquecer = rascunhos.acompanhar(campo, 'publicacao');
  // Gives false when no photo is chosen, so there is nothing to warn about.
  perdas.vigiar((ato) => foto !== null && `A foto que você escolheu ainda não foi publicada: ${ato} a descarta.`);
  const imagem = el('img', { alt: 'Foto da publicação' });
  const previa = el(
    'div',
    { class: 'publicar-foto', hidden: true },
    imagem,
    botaoDeIcone('Tirar a foto', ICONES.fechar, () => escolherFoto(null)),
  );
  const escolher = el('input', {
    type: 'file',
    hidden: true,
    accept: FOTOS_ACEITAS,
    onchange() {
      // The file has to be taken out before the value is cleared, because clearing also empties
      // the input's file list.
      const [arquivo] = escolher.files ?? [];
      // O mesmo arquivo pode ser escolhido de novo.
      escolher.value = '';
      if (!arquivo) return;
      if (ehFoto(arquivo)) escolherFoto(arquivo);
      else aviso(ESCOLHA_UMA_FOTO, true);
    },
  });
  const contagem = el('small', { class: 'contagem' });
  const enviar = botao('Publicar', null, { type: 'submit', class: 'btn btn-primario', disabled: true });
  const { eu } = pagina.estado;
  const form = el(
    'form',
    { class: 'cartao publicar', onsubmit: publicar },
    el('div', { class: 'publicar-linha' }, eu && avatar(eu), campo),
    previa,
    el(
      'div',
      { class: 'publicar-barra' },
      escolher,
      botao([icone(ICONES.imagem), 'Foto'], () => escolher.click(), { class: 'publicacao-acao' }),
      contagem,
      enviar,
    ),
  );
  // Of several pasted or dropped files just the first image is used, and it replaces a photo
  // chosen earlier.
  ligarColarEArrastar(form, (arquivos) => {
    const colada = arquivos.find(({ type }) => type.startsWith('image/'));
    if (colada) escolherFoto(colada);
  });

  // The counter uses the raw length, while the button ignores surrounding spaces: a field of
  // blanks counts but cannot be sent without a photo. If LIMITE were 1000, the counter would first
  // show at 801.
  function pintar(): void {
    const { length } = campo.value;
    ajustarAltura(campo, ALTURA_MAX);
    contagem.textContent = length > CONTAR_DESDE ? `${length}/${LIMITE}` : '';
    enviar.disabled = publicando || (campo.value.trim() === '' && !foto);
  }

  function escolherFoto(arquivo: File | null): void {
    // O que está subindo já é outro: trocá-lo agora enganaria.
    if (publicando) return;
    // Frees the old preview while imagem.src still holds its address; after the new one is
    // assigned it could no longer be released.
    if (foto) URL.revokeObjectURL(imagem.src);
    foto = arquivo;
    previa.hidden = foto === null;
    if (foto) imagem.src = URL.createObjectURL(foto);
    else imagem.removeAttribute('src');
    pintar();
  }

  // Locks or frees the whole form. The field becomes read-only rather than disabled, and pintar
  // recalculates the button from publicando.
  function ocupar(sim: boolean): void {
    publicando = sim;
    form.ariaBusy = sim ? 'true' : null;
    campo.readOnly = sim;
    enviar.textContent = sim ? 'Publicando…' : 'Publicar';
    pintar();
  }

  const subir = async (id: number, qual: 'foto' | 'original', blob: Blob) =>
    (
      await enviarMidia<{ post: Publicacao }>(plataforma, {
        caminho: `/comunidade/posts/${id}/${qual}`,
        blob,
        emPartes: true,
      })
    ).post;

  /** A foto como foi escolhida, que é a que se abre. A publicação não espera por ela. */
  async function subirOriginal({ id }: Publicacao, arquivo: File): Promise<void> {
    try {
      // Reaches the cards in view with the same id, so they take in the post as it stands after
      // the original arrived.
      praca.atualizar(await subir(id, 'original', arquivo));
    } catch {
      aviso('A foto foi publicada, mas a versão em resolução máxima não subiu.', true);
    }
  }

  // Creates the post first, because the photo is uploaded under its id. comFoto tells the server
  // whether a photo will follow.
  async function mandar(texto: string, leve: Blob | null): Promise<Publicacao> {
    const { post } = await pedir('POST', '/comunidade/posts', { texto, comFoto: leve !== null });
    if (!leve) return post;
    try {
      return await subir(post.id, 'foto', leve);
    } catch (erro) {
      // Sem a foto ela nunca iria ao ar.
      pedir('DELETE', `/comunidade/posts/${post.id}`).catch(() => {});
      // The deletion is not waited for and its failure is ignored, so the person sees the upload
      // error itself.
      throw erro;
    }
  }

  // Looks among the person's own posts for one matching this submission. It must be newer than
  // depoisDe, equal in text once juntarVazias has been applied, and agree on having a photo, so an
  // older post with the same words is not mistaken for it.
  async function procurar(texto: string, comFoto: boolean, depoisDe: number): Promise<Publicacao | undefined> {
    const { posts } = await pedir('GET', `/comunidade/usuarios/${encodeURIComponent(pagina.euId() ?? '')}/posts`);
    return posts.find(
      (post) => post.id > depoisDe && post.texto === juntarVazias(texto) && (post.imagem !== null) === comFoto,
    );
  }

  async function publicar(evento: SubmitEvent): Promise<void> {
    evento.preventDefault();
    const texto = campo.value.trim();
    // Holds on to the file chosen at submit, since foto is emptied before the original is
    // uploaded.
    const arquivo = foto;
    if (publicando || (texto === '' && !arquivo)) return;
    // Locks before the first wait, so a second submit stops at the check above.
    ocupar(true);
    try {
      const leve = arquivo && (await prepararFoto(arquivo));
      // depoisDe is the highest id in view: cards 12, 40 and 7 give 40, and no cards give 0.
      const post = await enviarUmaVez({
        partes: [texto, arquivo],
        depoisDe: Math.max(0, ...praca.aVista().map((cartao) => cartao.post.id)),
        procurar: (depoisDe) => procurar(texto, arquivo !== null, depoisDe),
        mandar: () => mandar(texto, leve),
      });
      // Has to come before escolherFoto(null), which does nothing while publicando is true and
      // would leave the photo in the form.
      ocupar(false);
      campo.value = '';
      esquecer();
      // Also repaints: assigning campo.value fires no input event, so height, counter and button
      // would otherwise stay stale.
      escolherFoto(null);
      guardarFoco(campo);
      aoPublicar(post);
      // prepararFoto returns a GIF as the very same object, so it is not uploaded twice. For other
      // photos the upload runs unawaited and handles its own failure.
      if (arquivo && leve !== arquivo) subirOriginal(post, arquivo);
    } catch (erro) {
      ocupar(false);
      aviso(textoDe(erro), true);
    }
  }

  // Sets the first height, counter and button state. It must stay below contagem and enviar, which
  // pintar reads.
  pintar();
  const termos = el(
    'p',
    { class: 'publicar-termos' },
    'Ao publicar, você concorda com os ',
    el('a', { href: `${plataforma.servidor}/termos`, target: '_blank', rel: 'noopener' }, 'Termos de Uso'),
    '. Nudez, violência, ódio e conteúdo ilegal são removidos e podem levar ao banimento.',
  );
  return { form, termos };
}
