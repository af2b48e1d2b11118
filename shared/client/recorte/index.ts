import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import type { Plataforma } from '../nucleo/plataforma.ts';
import { type AcaoDoModal, type Aviso, modal } from '../ui/index.ts';
import { abrirImagem } from './abrir-imagem.ts';
import { criarRecorte, type Recorte } from './editor.ts';
import { criarPrevia, type Formato, type PerfilNaPrevia } from './previa.ts';

export type { PerfilNaPrevia } from './previa.ts';

const SAIDAS = {
  quadrado: { largura: 512, altura: 512 },
  capa: { largura: 1500, altura: 600 },
} as const;

export interface OpcoesDaImagem {
  titulo: string;
  sub: string;
  formato?: Formato;
  /** A imagem de agora; nada quando ainda não há. */
  urlAtual: string | null;
  plataforma: Pick<Plataforma, 'escolherImagem'>;
  aviso: Aviso;
  perfil?: PerfilNaPrevia;
  /** Se deu certo. Quem recusa já disse por quê, e o diálogo continua aberto. */
  aoSalvar: (recorte: Blob) => Promise<boolean>;
  aoRemover?: () => Promise<boolean>;
}

/** Trocar ou remover uma imagem. O recorte se faz aqui: a foto inteira não sai do aparelho. */
export function abrirTrocaDeImagem(opcoes: OpcoesDaImagem): void {
  const { titulo, sub, formato = 'quadrado', urlAtual, plataforma, aviso, perfil, aoSalvar, aoRemover } = opcoes;
  const deCapa = formato === 'capa';
  let aberta: { recorte: Recorte; largar: () => void } | null = null;
  let ocupado = false;
  /** Uma foto grande leva tempo para abrir, e quem já manda salvar espera por ela. */
  let abrindo: Promise<void> | null = null;

  const agora = el('div', { class: deCapa ? 'img-previa img-previa-capa' : 'img-previa' });
  agora.append(urlAtual ? el('img', { alt: 'Imagem atual', src: urlAtual }) : '🖼️');

  const area = el('div', { class: 'recorte-area', hidden: true });
  const arquivo = el('input', {
    type: 'file',
    accept: 'image/png,image/jpeg,image/webp,image/gif',
    'aria-label': 'Arquivo de imagem',
    hidden: true,
    onchange() {
      const [escolhido] = arquivo.files ?? [];
      // O mesmo arquivo pode ser escolhido de novo.
      arquivo.value = '';
      if (escolhido) abrindo = abrir(escolhido);
    },
  });
  async function perguntar(): Promise<void> {
    if (!plataforma.escolherImagem) return arquivo.click();
    const escolhido = await plataforma.escolherImagem();
    if (escolhido) abrindo = abrir(escolhido);
  }
  const escolher = botao('Escolher imagem', perguntar);
  const conteudo = el(
    'div',
    { class: deCapa ? 'img-modal img-modal-capa' : 'img-modal' },
    agora,
    area,
    arquivo,
    escolher,
  );

  async function abrir(escolhido: File): Promise<void> {
    escolher.disabled = true;
    const lida = await abrirImagem(escolhido);
    escolher.disabled = false;
    if (!lida.ok) {
      escolher.focus();
      return aviso(lida.erro, true);
    }
    // Enquanto isso o diálogo pode ter fechado.
    if (!conteudo.isConnected) return lida.largar();
    aberta?.largar();
    const previa = criarPrevia({ formato, perfil });
    const recorte = criarRecorte({
      imagem: lida.imagem,
      saida: SAIDAS[formato],
      redondo: !deCapa,
      aoMudar: () => previa.pintar(recorte),
    });
    aberta = { recorte, largar: lida.largar };
    area.replaceChildren(recorte.elemento, previa.elemento);
    area.hidden = false;
    agora.hidden = true;
    escolher.textContent = 'Escolher outra imagem';
    recorte.focar();
  }

  /** Uma coisa por vez: dois cliques seguidos mandariam a imagem duas vezes. */
  async function fazer(pedido: () => Promise<boolean>, fechar: () => void): Promise<void> {
    if (ocupado) return;
    ocupado = true;
    conteudo.inert = true;
    const feito = await pedido();
    ocupado = false;
    conteudo.inert = false;
    if (feito) fechar();
  }
  async function salvar(): Promise<boolean> {
    await abrindo;
    const blob = await aberta?.recorte.gerarBlob();
    if (blob) return aoSalvar(blob);
    aviso(aberta ? 'Não consegui processar a imagem.' : 'Escolha uma imagem primeiro.', true);
    return false;
  }

  const remover: AcaoDoModal[] =
    urlAtual && aoRemover
      ? [{ texto: 'Remover', classe: 'btn-perigo', aoClicar: (fechar) => fazer(aoRemover, fechar) }]
      : [];
  modal({
    titulo,
    sub,
    conteudo,
    largo: true,
    acoes: [
      { texto: 'Cancelar', aoClicar: (fechar) => fechar() },
      ...remover,
      { texto: 'Salvar', classe: 'btn-primario', aoClicar: (fechar) => fazer(salvar, fechar) },
    ],
    aoFechar: () => aberta?.largar(),
  });
}
