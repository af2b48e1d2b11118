/*
 * Builds one compact row per emoji, gathers the rows by group and writes them as JSON, replacing
 * the previous dados.json. Each group filters and orders the imported data, and each row joins the
 * emoji, its label, its words without repeats, its skin tones and its version. The file is written
 * only once all the text is ready.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import dados from 'emojibase-data/pt/data.json' with { type: 'json' };
import { emojiComum } from '../shared/client/emoji/grupos.ts';
import { dobrar } from '../shared/regras/texto.ts';

interface Emoji {
  emoji: string;
  label: string;
  tags?: string[];
  version: number;
  group?: number;
  order?: number;
  skins?: { emoji: string; tone: number | number[] }[];
}

/** Faz de novo o catálogo do seletor de emoji: `npx tsx ferramentas/emojis.ts`, depois de atualizar `emojibase-data`. */
const GRUPOS: readonly [nome: string, icone: string, numero: number][] = [
  ['Rostos', '😀', 0],
  ['Pessoas', '👋', 1],
  ['Natureza', '🐻', 3],
  ['Comida', '🍔', 4],
  ['Atividades', '⚽', 6],
  ['Lugares', '🚗', 5],
  ['Objetos', '💡', 7],
  ['Símbolos', '❤️', 8],
  ['Bandeiras', '🏁', 9],
];

/** Um tom para cada escolha da pessoa: num casal, os dois com o mesmo. */
function tonsDe({ skins = [] }: Emoji): string {
  // A pair with different tones carries an array and drops out: of 25 skins, 20 with arrays, 5
  // remain. Any other count gives an empty string.
  const iguais = skins.filter(({ tone }) => typeof tone === 'number');
  return iguais.length === 5 ? iguais.map(({ emoji }) => emojiComum(emoji)).join(' ') : '';
}

const linhaDe = (emoji: Emoji) => {
  const { emoji: e, label, tags = [], version } = emoji;
  const palavras = new Set([label, ...tags].flatMap((texto) => dobrar(texto).split(/\s+/)));
  return [emojiComum(e), label, [...palavras].join(' '), tonsDe(emoji), version];
};

const grupos = GRUPOS.map(([nome, icone, numero]) => {
  // filter returns a new array, so sort leaves the imported data in its own order.
  const itens = (dados as unknown as Emoji[])
    .filter(({ group }) => group === numero)
    .sort((um, outro) => (um.order ?? 0) - (outro.order ?? 0))
    .map((emoji) => `        ${JSON.stringify(linhaDe(emoji))}`);
  return `    {\n      "nome": ${JSON.stringify(nome)},\n      "icone": ${JSON.stringify(icone)},\n      "itens": [\n${itens.join(',\n')}\n      ]\n    }`;
});
const arquivo = join(import.meta.dirname, '..', 'shared', 'client', 'emoji', 'dados.json');
writeFileSync(arquivo, `{\n  "grupos": [\n${grupos.join(',\n')}\n  ]\n}\n`);
