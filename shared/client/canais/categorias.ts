import type { Canal, Categoria } from '../../protocolo/registros.ts';
import { botao } from '../botoes.ts';
import { el, refazer } from '../dom.ts';
import { gravarLocal, lerLocal } from '../guardado.ts';
import { ICONES, icone, svgIcone } from '../icones.ts';

/** As categorias recolhidas neste aparelho, de todas as salas. */
const CHAVE = 'quorbel.categorias.fechadas';

function lerFechadas(): Set<string> {
  const guardadas = lerLocal<unknown>(CHAVE, []);
  return new Set(Array.isArray(guardadas) ? guardadas : []);
}

function alternar(id: string): void {
  const fechadas = lerFechadas();
  if (!fechadas.delete(id)) fechadas.add(id);
  gravarLocal(CHAVE, [...fechadas]);
}

export interface OpcoesDasCategorias {
  /** As listas dos canais sem categoria, cada uma logo depois do seu título. */
  textoEl: HTMLElement;
  /** Sem esta lista, os canais de voz não aparecem. */
  vozEl?: HTMLElement;
  canais: readonly Canal[];
  categorias: readonly Categoria[];
  /** O canal de texto aberto e o de voz em que a pessoa está: aparecem até numa categoria recolhida. */
  ativo: (canal: Canal) => boolean;
  aoRedesenhar: () => void;
  /** Os botões de quem pode mexer numa categoria, ao lado do nome dela. */
  botoesDe?: (categoria: Categoria) => readonly HTMLElement[];
}

/** Desenha as categorias depois das listas e diz onde entra cada canal; `null` é em lugar nenhum. */
export function prepararCategorias(opcoes: OpcoesDasCategorias): (canal: Canal) => HTMLElement | null {
  const { textoEl, vozEl, canais, categorias, ativo, aoRedesenhar, botoesDe } = opcoes;
  const fechadas = lerFechadas();

  function desenharTitulo(categoria: Categoria): HTMLElement {
    const { id, nome } = categoria;
    const aberta = !fechadas.has(id);
    const aoClicar = () => {
      alternar(id);
      aoRedesenhar();
    };
    const titulo = botao([icone(ICONES.seta), nome], aoClicar, {
      class: 'grupo categoria',
      title: aberta ? 'Recolher' : 'Mostrar',
      'aria-expanded': String(aberta),
      'data-id': id,
    });
    const botoes = botoesDe?.(categoria) ?? [];
    return botoes.length > 0 ? el('div', { class: 'com-opcoes' }, titulo, ...botoes) : titulo;
  }

  const corpos = new Map<string | null, HTMLElement>();
  const partes: HTMLElement[] = [];
  for (const categoria of categorias) {
    const corpo = el('div', { class: 'categoria-canais' });
    corpos.set(categoria.id, corpo);
    partes.push(desenharTitulo(categoria), corpo);
  }
  const ultimaLista = vozEl ?? textoEl;
  let area = ultimaLista.nextElementSibling;
  if (!area?.matches('.categorias')) {
    area = el('div', { class: 'categorias' });
    ultimaLista.after(area);
  }
  refazer(area, partes);

  // Um título sem canal embaixo some, mas só quando há categorias para explicar aonde eles foram.
  const listas = { texto: textoEl, voz: vozEl };
  for (const tipo of ['texto', 'voz'] as const) {
    const temSolto = canais.some(
      (canal) => canal.tipo === tipo && canal.topico_de === null && !corpos.has(canal.categoria_id),
    );
    const titulo = listas[tipo]?.previousElementSibling;
    if (titulo instanceof HTMLElement) titulo.hidden = categorias.length > 0 && !temSolto;
  }

  return (canal) => {
    const corpo = corpos.get(canal.categoria_id);
    const solta = listas[canal.tipo];
    if (!corpo || !solta) return solta ?? null;
    return fechadas.has(canal.categoria_id ?? '') && !ativo(canal) ? null : corpo;
  };
}

const MIUDO = { lado: 14, traco: 2 };
const CADEADO = svgIcone('<rect x="5" y="11" width="14" height="9" rx="2"/><path d="M8 11V8a4 4 0 0 1 8 0v3"/>', MIUDO);
const MEGAFONE = svgIcone(
  '<path d="M4 10v4h3l6 4V6L7 10z"/><path d="M16.5 9.5a4 4 0 0 1 0 5M19 7a7.5 7.5 0 0 1 0 10"/>',
  MIUDO,
);

const marca = (desenho: string, dica: string): HTMLElement =>
  el('span', { class: 'canal-marca', role: 'img', title: dica, 'aria-label': dica }, icone(desenho));

/** Mostra na linha de um canal quem pode vê-lo, entrar e escrever. */
export function marcarCanal(linha: HTMLElement, canal: Canal): void {
  const { bloqueado, privado, restrito, somenteLeitura, podeEscrever } = canal;
  if (bloqueado) {
    linha.classList.add('bloqueado');
    linha.title = 'Você não tem acesso a este canal';
  }
  if (bloqueado) linha.append(marca(CADEADO, 'Trancado: você não tem acesso'));
  else if (privado) linha.append(marca(CADEADO, 'Canal privado'));
  else if (restrito) linha.append(marca(CADEADO, 'Só alguns cargos entram'));
  if (somenteLeitura && !bloqueado) {
    const dica = podeEscrever ? 'Só alguns cargos escrevem (você pode)' : 'Só alguns cargos escrevem aqui';
    linha.append(marca(MEGAFONE, dica));
  }
}
