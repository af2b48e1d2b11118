import type { Mensagem } from '../../protocolo/registros.ts';
import { PIXELS_MAX } from '../../regras/imagens.ts';
import { textoDaFalha } from '../api.ts';
import { baixarAnexo } from '../baixar.ts';
import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import { comEsqueleto, semBaixar } from '../imagens.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { verMidia } from '../visor/index.ts';
import { previaLocal } from './enviar.ts';

/** O tempo que o servidor guarda um arquivo. */
const VALIDADE_MS = 30 * 24 * 60 * 60 * 1000;
const DIA = new Intl.DateTimeFormat('pt-BR', { day: '2-digit', month: '2-digit', year: 'numeric' });
const KB = 1024;
const EM_MB = new Intl.NumberFormat('pt-BR', { minimumFractionDigits: 1, maximumFractionDigits: 1 });

const ICONES_POR_EXTENSAO: Record<string, string> = {
  ...{ zip: '🗜️', rar: '🗜️', '7z': '🗜️', xls: '📊', xlsx: '📊', ppt: '📽️', pptx: '📽️' },
  ...{ pdf: '📕', doc: '📄', docx: '📄', txt: '📄' },
};

export const iconeDoArquivo = (nome: string): string =>
  ICONES_POR_EXTENSAO[nome.toLowerCase().split('.').at(-1) ?? ''] ?? '📎';

export function bytesLegiveis(bytes: number): string {
  if (bytes < KB) return `${bytes} B`;
  return bytes < KB * KB ? `${Math.round(bytes / KB)} KB` : `${EM_MB.format(bytes / KB / KB)} MB`;
}

export const textoValidade = (criadoEm: number | null | undefined): string =>
  criadoEm ? `disponível até ${DIA.format(criadoEm + VALIDADE_MS)}` : 'fica 30 dias no servidor';

type Trazer = Nucleo['trazer'];

const comMaiuscula = (texto: string) => texto.charAt(0).toUpperCase() + texto.slice(1);

function imagem(m: Mensagem, url: string, token: string | null, trazer: Trazer): HTMLElement {
  const nome = m.anexo_nome || 'imagem';
  const foto = el('img', {
    class: 'anexo-imagem',
    alt: nome,
    title: comMaiuscula(textoValidade(m.criado_em)),
    loading: 'lazy',
    'data-url': url,
    'data-nome': nome,
  });
  foto.src = previaLocal(m.anexo_id ?? '') ?? url;
  const abrir = () =>
    verMidia(trazer, url, m.anexo_tipo ?? '', nome, token, foto.naturalWidth > 0 ? { fonte: foto.src } : undefined);
  return botao(comEsqueleto(foto), abrir, { class: 'anexo-abrir', 'aria-label': `Abrir ${nome}` });
}

function cartao(m: Mensagem, url: string, token: string | null): HTMLElement {
  const nome = m.anexo_nome || 'arquivo';
  const legenda = `${bytesLegiveis(m.anexo_tamanho ?? 0)} · ${textoValidade(m.criado_em)}`;
  const pequeno = el('small', {}, legenda);
  const aoClicar = async (evento: MouseEvent) => {
    // Com o cookie, o próprio link baixa.
    if (!token) return;
    evento.preventDefault();
    pequeno.textContent = 'baixando…';
    pequeno.textContent = await baixarAnexo(url, nome, token).then(
      () => legenda,
      (erro) => textoDaFalha(erro),
    );
  };
  return el(
    'a',
    { class: 'anexo-arquivo', href: `${url}?baixar=1`, download: nome, onclick: aoClicar },
    el('span', { class: 'anexo-icone', 'aria-hidden': 'true' }, iconeDoArquivo(nome)),
    el('span', {}, el('b', {}, nome), pequeno),
  );
}

/** O que ainda muda no anexo depois de desenhado, sem tirar do lugar quem lê. */
type Crescer = (fazer: () => void) => void;

/** Um vídeo ou um som. O que este navegador não sabe tocar se baixa, como qualquer arquivo. */
function tocador(m: Mensagem, url: string, token: string | null, crescer: Crescer): Node[] {
  const comum = {
    controls: true,
    controlslist: semBaixar(token),
    preload: 'metadata',
    'data-url': url,
    'data-nome': m.anexo_nome || 'arquivo',
  };
  const ehVideo = m.anexo_tipo?.startsWith('video/');
  const midia = ehVideo
    ? el('video', { class: 'anexo-video', playsinline: true, ...comum })
    : el('audio', { class: 'anexo-audio', ...comum });
  const validade = el('small', { class: 'anexo-validade' }, comMaiuscula(textoValidade(m.criado_em)));
  const soBaixar = () =>
    crescer(() => {
      midia.remove();
      validade.replaceWith(cartao(m, url, token));
    });
  midia.addEventListener('error', () => {
    // Uma linha que caiu no meio volta, e o vídeo com ela.
    if (midia.error?.code !== MediaError.MEDIA_ERR_NETWORK) soBaixar();
  });
  if (midia instanceof HTMLVideoElement) {
    // Só para mostrar o primeiro quadro de um vídeo imenso, o navegador ocupa meio gigabyte, por leve que seja o arquivo.
    midia.addEventListener('resize', () => {
      if (midia.videoWidth * midia.videoHeight <= PIXELS_MAX.aVista.parada) return;
      midia.removeAttribute('src');
      midia.load();
      soBaixar();
    });
  }
  // Sem pedir um instante dele, o iPhone mostra uma caixa preta no lugar do primeiro quadro.
  midia.src = ehVideo ? `${url}#t=0.001` : url;
  return [midia, validade];
}

function conteudo(m: Mensagem, url: string, token: string | null, trazer: Trazer, crescer: Crescer): Node[] {
  const tipo = m.anexo_tipo ?? '';
  if (m.anexo_expirado) {
    const aviso = 'Expirou — os arquivos ficam 30 dias no servidor.';
    return [
      el(
        'div',
        { class: 'anexo-arquivo anexo-expirado' },
        el('span', { class: 'anexo-icone', 'aria-hidden': 'true' }, '⌛'),
        el('span', {}, el('b', {}, m.anexo_nome || 'arquivo'), el('small', {}, aviso)),
      ),
    ];
  }
  if (tipo.startsWith('image/')) return [imagem(m, url, token, trazer)];
  if (!/^(video|audio)\//.test(tipo)) return [cartao(m, url, token)];
  return tocador(m, url, token, crescer);
}

/** O arquivo de uma mensagem, como ele se mostra melhor; nada quando ela não tem nenhum. */
export function renderAnexo(
  m: Mensagem,
  { plataforma, trazer }: Pick<Nucleo, 'plataforma' | 'trazer'>,
  crescer: Crescer,
): Node | false {
  if (!m.anexo_id) return false;
  const { servidor, token } = plataforma;
  const url = `${servidor}/api/anexos/${encodeURIComponent(m.anexo_id)}`;
  return el('div', { class: 'anexo' }, ...conteudo(m, url, token(), trazer, crescer));
}
