import type { Banco } from './db/banco.ts';
import * as fundador from './fundador.ts';
import type { PessoaPublica } from './protocolo/registros.ts';

/** As colunas de `usuarios` por trás do que os outros veem de uma pessoa. */
export interface LinhaPublica {
  id: string;
  usuario: string;
  codigo: string | null;
  cor: string;
  avatar: string | null;
  capa: string | null;
  fundo: string | null;
  xp: number | null;
  bio: string | null;
  doador_em: number | null;
  doador_tag: number;
  doador_nivel: number | null;
  steam_id: string | null;
  steam_tag: number;
  parceiro_em: number | null;
}

const COLUNAS = [
  'id',
  'usuario',
  'codigo',
  'cor',
  'avatar',
  'capa',
  'fundo',
  'xp',
  'bio',
  'doador_em',
  'doador_tag',
  'doador_nivel',
  'steam_id',
  'steam_tag',
  'parceiro_em',
] as const satisfies readonly (keyof LinhaPublica)[];

/** As colunas públicas de `usuarios`, com o apelido que a tabela tem na consulta. */
export const colunasPublicas = (tabela: string): string => COLUNAS.map((coluna) => `${tabela}.${coluna}`).join(', ');

/** O nível de doador aparece só para quem escolheu mostrar a tag. */
export const doadorVisivel = (linha: Pick<LinhaPublica, 'doador_tag' | 'doador_nivel'>): number =>
  linha.doador_tag === 1 ? (linha.doador_nivel ?? 0) : 0;

/** A tag da Steam pede a conta ligada e a escolha de mostrá-la. */
export const steamVisivel = (linha: Pick<LinhaPublica, 'steam_id' | 'steam_tag'>): boolean =>
  Boolean(linha.steam_id) && linha.steam_tag === 1;

/** A única forma em que uma conta é mostrada a outra pessoa. */
export const pessoaPublica = (linha: LinhaPublica): PessoaPublica => ({
  id: linha.id,
  usuario: linha.usuario,
  codigo: linha.codigo,
  cor: linha.cor,
  avatar: linha.avatar,
  // A capa é benefício de quem já doou, mesmo que o arquivo continue guardado.
  capa: linha.doador_em ? linha.capa : null,
  fundo: linha.fundo,
  xp: linha.xp ?? 0,
  doador: doadorVisivel(linha),
  fundador: fundador.eh(linha.id),
  steam: Boolean(linha.steam_id),
  steamTag: steamVisivel(linha),
  parceiro: Boolean(linha.parceiro_em),
  bio: linha.bio,
});

export function buscarPessoa(db: Banco, id: string): PessoaPublica | undefined {
  const linha = db.prepare<LinhaPublica>(`SELECT ${colunasPublicas('u')} FROM usuarios u WHERE u.id = ?`).get(id);
  return linha && pessoaPublica(linha);
}
