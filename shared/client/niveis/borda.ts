import { classesFundo, fundoPorId, VARIAVEIS_ARTE } from '../../regras/fundos.ts';
import { gravarLocal, lerLocal } from '../guardado.ts';
import { type Medida, medirArte } from './medida.ts';

const LADO_MEDIDO = 160;
const LADO_PARADA = 640;

interface Analise {
  /** O primeiro quadro de uma arte animada: o estilo não tem como pausar a animação de uma imagem. */
  parada: string | null;
  medida: Medida | null;
}

const analises = new Map<string, Promise<Analise | null>>();
/** O que já se sabe vale na hora: um avatar repintado não pisca na medida padrão. */
const prontas = new Map<string, Analise>();

const naFolha = (endereco: string) => `url(${JSON.stringify(endereco)})`;
const chaveDaMedida = (endereco: string) => `qb-arte-medida2:${endereco}`;

function medidaGuardada(endereco: string): Medida | null {
  const { buraco, recorte, fora } = lerLocal<Partial<Record<keyof Medida, unknown>>>(chaveDaMedida(endereco), {});
  return typeof buraco === 'number' && typeof recorte === 'number' && typeof fora === 'number'
    ? { buraco, recorte, fora }
    : null;
}

function quadro(imagem: ImageBitmap, largura: number, altura: number) {
  const tela = new OffscreenCanvas(largura, altura);
  const pincel = tela.getContext('2d');
  if (!pincel) throw new Error('sem onde desenhar');
  pincel.drawImage(imagem, 0, 0, largura, altura);
  return { tela, pincel };
}

async function analisar(endereco: string): Promise<Analise> {
  const resposta = await fetch(endereco);
  if (!resposta.ok) throw new Error(`HTTP ${resposta.status}`);
  const imagem = await createImageBitmap(await resposta.blob());
  try {
    const { pincel } = quadro(imagem, LADO_MEDIDO, LADO_MEDIDO);
    const medida = medirArte(pincel.getImageData(0, 0, LADO_MEDIDO, LADO_MEDIDO).data, LADO_MEDIDO);
    let parada: string | null = null;
    if (/\.(gif|webp)$/i.test(endereco)) {
      const escala = Math.min(1, LADO_PARADA / Math.max(imagem.width, imagem.height));
      const lado = (inteiro: number) => Math.max(1, Math.round(inteiro * escala));
      const { tela } = quadro(imagem, lado(imagem.width), lado(imagem.height));
      parada = URL.createObjectURL(await tela.convertToBlob({ type: 'image/png' }));
    }
    const analise = { parada, medida };
    prontas.set(endereco, analise);
    // O endereço de um arquivo ainda não enviado não volta a existir.
    if (medida && !endereco.startsWith('blob:')) gravarLocal(chaveDaMedida(endereco), medida);
    return analise;
  } finally {
    imagem.close();
  }
}

function vestir({ style }: HTMLElement, { parada, medida }: Analise): void {
  if (parada) style.setProperty('--dragao-arte-parada', naFolha(parada));
  for (const [parte, valor] of Object.entries(medida ?? {})) style.setProperty(`--arte-${parte}`, String(valor));
}

/** Encaixa a foto de um avatar no buraco da arte que ele veste em `--dragao-arte`. */
export async function ajustarArte(elemento: HTMLElement, endereco: string): Promise<void> {
  const pronta = prontas.get(endereco);
  if (pronta) {
    vestir(elemento, pronta);
    return;
  }
  vestir(elemento, { parada: null, medida: medidaGuardada(endereco) });
  let analise = analises.get(endereco);
  if (!analise) {
    // Uma arte que não se deixa medir fica com o encaixe padrão, e não se tenta de novo.
    analise = analisar(endereco).catch(() => null);
    analises.set(endereco, analise);
  }
  const resultado = await analise;
  // Enquanto isso o avatar pode ter trocado de fundo.
  if (resultado && elemento.style.getPropertyValue('--dragao-arte') === naFolha(endereco)) vestir(elemento, resultado);
}

/** Veste um avatar com um fundo do catálogo; sem fundo, ou com um que não existe, tira o que ele tinha. */
export function aplicarFundo(elemento: HTMLElement, id: string | null): HTMLElement {
  const { classList, style, dataset } = elemento;
  if (id) dataset.fundo = id;
  else delete dataset.fundo;
  if (classList.contains('com-fundo')) {
    classList.remove('com-fundo', ...classesFundo());
    for (const variavel of VARIAVEIS_ARTE) style.removeProperty(variavel);
  }
  const fundo = fundoPorId.get(id ?? '');
  if (!fundo) return elemento;

  classList.add('com-fundo');
  if (!fundo.personalizado) classList.add(`fundo-${fundo.id}`);
  if (fundo.familia) classList.add(`fundo-fam-${fundo.familia}`);
  if (fundo.arte) {
    style.setProperty('--dragao-arte', naFolha(fundo.arte));
    style.setProperty('--dragao-cor', fundo.cor ?? '');
    style.setProperty('--dragao-faisca', fundo.faisca ?? '');
    ajustarArte(elemento, fundo.arte);
  }
  return elemento;
}

/** O catálogo mudou: quem já está na página veste a borda como ela é agora, ou a que só agora se conhece. */
export function revestir(): void {
  for (const elemento of document.querySelectorAll<HTMLElement>('[data-fundo]')) {
    aplicarFundo(elemento, elemento.dataset.fundo ?? null);
  }
}
