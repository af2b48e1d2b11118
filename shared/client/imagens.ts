import { el } from './dom.ts';

const cacheImagens = new Map<string, string>();
const baixandoImagens = new Map<string, Promise<string>>();

/** O último endereço pedido em cada elemento: um mais lento, já trocado, não pode chegar por cima dele. */
const pedidas = new WeakMap<Element, string>();
/** O que se baixou para um elemento só ocupa memória enquanto ele existe. */
const largar = new FinalizationRegistry<string>((local) => URL.revokeObjectURL(local));

async function baixarComToken(endereco: string, token: string): Promise<string> {
  const resposta = await fetch(endereco, { headers: { Authorization: `Bearer ${token}` } });
  if (!resposta.ok) throw new Error(`HTTP ${resposta.status}`);
  return URL.createObjectURL(await resposta.blob());
}

/** Um download serve a todos os elementos que pedem a mesma imagem, agora e até a página fechar. */
function baixarParaTodos(endereco: string, token: string): Promise<string> {
  const emCurso = baixandoImagens.get(endereco);
  if (emCurso) return emCurso;
  const download = baixarComToken(endereco, token)
    .then((local) => {
      cacheImagens.set(endereco, local);
      return local;
    })
    .finally(() => baixandoImagens.delete(endereco));
  baixandoImagens.set(endereco, download);
  return download;
}

/**
 * Põe num elemento uma mídia que só é servida a quem entrou. O cookie da sessão vai sozinho com o pedido; um token
 * não tem como ir, e a mídia é baixada antes. `cache` a guarda até a página fechar.
 */
export function srcAutenticado(
  elemento: HTMLImageElement | HTMLMediaElement,
  url: string,
  token?: string,
  { cache = false } = {},
): void {
  pedidas.set(elemento, url);
  const guardada = cache ? cacheImagens.get(url) : undefined;
  if (!token || guardada) {
    elemento.src = guardada ?? url;
    return;
  }
  const aindaEsta = () => pedidas.get(elemento) === url;
  (cache ? baixarParaTodos : baixarComToken)(url, token).then(
    (local) => {
      if (!cache) largar.register(elemento, local);
      if (aindaEsta()) elemento.src = local;
    },
    () => {
      if (aindaEsta()) elemento.dispatchEvent(new Event('error'));
    },
  );
}

/** Quantas vezes uma imagem se estica sem virar um borrão. */
const ESTICA = 1.5;

/** O lugar de uma imagem é marcado antes de ela chegar. A que é bem menor fica nele do tamanho que tem. */
export function semEsticar(imagem: HTMLImageElement): void {
  imagem.addEventListener('load', () => {
    const { clientWidth, naturalWidth, clientHeight, naturalHeight } = imagem;
    const vezes = Math.max(clientWidth / naturalWidth, clientHeight / naturalHeight);
    imagem.classList.toggle('pequena', vezes > ESTICA);
  });
}

/** O lugar de uma imagem que ainda vem; `tamanho` é o de uma figurinha. */
export function comEsqueleto(imagem: HTMLImageElement, tamanho = ''): HTMLElement {
  semEsticar(imagem);
  const lugar = el('div', { class: `midia-esqueleto carregando${tamanho && ` ${tamanho}`}` }, imagem);
  for (const fim of ['load', 'error']) {
    imagem.addEventListener(fim, () => lugar.classList.remove('carregando'), { once: true });
  }
  return lugar;
}
