import { ehRegistro, type Registro } from '../protocolo/campos.ts';
import { textoOuNada } from './de-fora.ts';
import { FAMOSOS, type JogoFamoso } from './famosos.ts';

const ROMANOS = new Map(['ii', 'iii', 'iv', 'v', 'vi', 'vii', 'viii', 'ix', 'x'].map((n, i) => [n, String(i + 2)]));
const EDICAO =
  / (?:(?:goty|game of the year|definitive|deluxe|complete|enhanced|ultimate|standard|gold|special|anniversary|remastered|director s cut)(?: edition)?|edition)$/;

/** O nome como se compara: sem acentos, marcas registradas, maiúsculas nem pontuação. */
export const normalizar = (nome: string): string =>
  nome
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')
    .replace(/[™®©]|\((?:tm|r|c)\)/gi, '')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, ' ')
    .trim();

/** O nome de um jogo em quatro formas, da mais exata à mais solta; nenhuma quando não sobra nada dele. */
export function chaves(nome: string): string[] {
  const normal = normalizar(nome);
  if (!normal) return [];
  const comNumeros = normal
    .split(' ')
    .map((palavra) => ROMANOS.get(palavra) ?? palavra)
    .join(' ');
  let semEdicao = comNumeros;
  for (let antes = ''; antes !== semEdicao; ) {
    antes = semEdicao;
    semEdicao = semEdicao.replace(EDICAO, '').trim();
  }
  const juntar = (texto: string) => texto.replaceAll(' ', '');
  return [normal, juntar(normal), juntar(comNumeros), juntar(semEdicao || comNumeros)];
}

/** O jogo de mesmo nome numa resposta da loja. Um nome exato lá embaixo vale mais que um parecido no alto. */
export function itemDaBusca(nome: string, itens: readonly unknown[]): Registro | undefined {
  const candidatos = itens
    .filter(ehRegistro)
    .filter(({ type, name }) => type === 'app' && textoOuNada(name))
    .map((item) => ({ item, formas: chaves(String(item.name)) }));
  for (const [nivel, chave] of chaves(nome).entries()) {
    const achado = candidatos.find(({ formas }) => formas[nivel] === chave);
    if (achado) return achado.item;
  }
  return undefined;
}

export function famoso(nome: string): JogoFamoso | undefined {
  const normal = normalizar(nome);
  // A janela diz também a versão.
  return FAMOSOS.get(/^minecraft( \d+)+$/.test(normal) ? 'minecraft' : normal);
}

export const nomeLimpo = (nome: string): string => nome.replace(/[™®©]/g, ' ').replace(/\s+/g, ' ').trim();
