import { id, naoFalso, numero, texto, verdadeiro } from '../campos.ts';
import type { ContaPropria, ItemDaLoja } from '../registros.ts';
import { type Feito, le, mandaMidia, responde } from './rota.ts';

export interface MovimentoDePontos {
  pontos: number;
  motivo: 'doacao' | 'compra';
  /** A doação, ou o item. */
  ref: string | null;
  criado_em: number;
}

/** Uma borda no painel de quem cuida da loja. */
export interface ItemDoPainelDaLoja {
  id: string;
  nome: string;
  descricao: string;
  cor: string;
  /** `null` num dragão de fábrica. */
  faisca: string | null;
  preco: number;
  aVenda: boolean;
  embutido: boolean;
  /** Quantas contas a têm, de qualquer origem, e quantas a compraram. */
  donos: number;
  vendas: number;
}

interface LojaMudada {
  ok: true;
  itens: ItemDoPainelDaLoja[];
  catalogo: ItemDaLoja[];
}

const item = {
  id: texto,
  nome: texto,
  descricao: texto,
  cor: texto,
  faisca: texto,
  preco: numero,
  aVenda: naoFalso,
  arte: texto,
};

export const loja = {
  'GET /loja/itens': responde<{ itens: ItemDaLoja[] }>(),
  'GET /loja/arte/:arquivo': mandaMidia(),
  'GET /loja/extrato': responde<{ pontos: number; extrato: MovimentoDePontos[] }>(),
  /** `preco` é o que a pessoa viu e aceitou. Uma recusa por falta de pontos diz quantos em `faltam`. */
  'POST /loja/comprar': le({ item: id, usar: verdadeiro, preco: numero }).responde<{
    ok: true;
    usuario: ContaPropria;
  }>(),
  'POST /loja/novidades/vistas': responde<Feito>(),

  'GET /admin/loja': responde<{ itens: ItemDoPainelDaLoja[] }>(),
  /** O corpo destes envios é a imagem em si; `arte` volta ao salvar o item. */
  'POST /admin/loja/arte': responde<{ arte: string }>(),
  'POST /admin/loja/arte/partes': responde<{ envio: string; recebido: number } | { arte: string }>(),
  'POST /admin/loja/itens': le(item).responde<LojaMudada & { id: string }>(),
  'DELETE /admin/loja/itens/:id': responde<LojaMudada>(),

  'POST /admin/presentes': le({ usuarioId: id, fundo: id }).responde<Feito>(),
  'POST /presentes/vistos': responde<Feito>(),
};
