import {
  type Assinatura,
  extensaoDe,
  GIF,
  JPEG,
  PNG,
  semParametros,
  type TipoDeArquivo,
  temAssinatura,
  WEBP,
} from '../arquivos.ts';

/** O tipo de todo arquivo que não provou ser de outro: só se baixa, nunca se abre na página. */
export const GENERICO = 'application/octet-stream';
const TEXTO = 'text/plain';

const com = (extensao: string, ...comecos: string[]): TipoDeArquivo => ({
  extensao,
  assinaturas: comecos.map((comeco): Assinatura => [[0, comeco]]),
});
const zip = (extensao: string) => com(extensao, 'PK\x03\x04', 'PK\x05\x06');
const documentoAntigo = (extensao: string) => com(extensao, '\xd0\xcf\x11\xe0\xa1\xb1\x1a\xe1');
const filme = (extensao: string): TipoDeArquivo => ({ extensao, assinaturas: [[[4, 'ftyp']]] });
const webm = (extensao: string) => com(extensao, '\x1a\x45\xdf\xa3');
const OFFICE = 'application/vnd.openxmlformats-officedocument';

export const TIPOS: ReadonlyMap<string, TipoDeArquivo> = new Map([
  ['application/pdf', com('pdf', '%PDF')],
  ['application/zip', zip('zip')],
  ['application/vnd.rar', com('rar', 'Rar!\x1a\x07')],
  ['application/x-7z-compressed', com('7z', '7z\xbc\xaf\x27\x1c')],
  [`${OFFICE}.wordprocessingml.document`, zip('docx')],
  [`${OFFICE}.spreadsheetml.sheet`, zip('xlsx')],
  [`${OFFICE}.presentationml.presentation`, zip('pptx')],
  ['application/msword', documentoAntigo('doc')],
  ['application/vnd.ms-excel', documentoAntigo('xls')],
  ['application/vnd.ms-powerpoint', documentoAntigo('ppt')],
  [TEXTO, com('txt')],
  ['image/png', PNG],
  ['image/jpeg', JPEG],
  ['image/gif', GIF],
  ['image/webp', WEBP],
  ['video/mp4', filme('mp4')],
  ['video/webm', webm('webm')],
  ['video/quicktime', filme('mov')],
  ['audio/mpeg', com('mp3', 'ID3', '\xff\xfb', '\xff\xf3')],
  ['audio/ogg', com('ogg', 'OggS')],
  ['audio/webm', webm('weba')],
]);

const APELIDOS = new Map([
  ['application/x-zip-compressed', 'application/zip'],
  ['application/x-rar-compressed', 'application/vnd.rar'],
  ['application/x-rar', 'application/vnd.rar'],
  ['audio/mp3', 'audio/mpeg'],
]);

/** Um áudio sozinho em WebM só se reconhece pelo tipo declarado: a extensão é a mesma dos vídeos. */
const POR_EXTENSAO = new Map([
  ...[...TIPOS].filter(([tipo]) => tipo !== 'audio/webm').map(([tipo, { extensao }]) => [extensao, tipo] as const),
  ['jpeg', 'image/jpeg'] as const,
]);

export function assinaturaConfere(tipo: string, cabeca: Buffer): boolean {
  // Texto não tem assinatura, mas nunca tem um byte zero.
  if (tipo === TEXTO) return cabeca.length > 0 && !cabeca.includes(0);
  return temAssinatura(TIPOS.get(tipo), cabeca);
}

export function normalizarTipo(tipoBruto: unknown): string | undefined {
  const tipo = semParametros(tipoBruto);
  const oficial = APELIDOS.get(tipo) ?? tipo;
  return TIPOS.has(oficial) ? oficial : undefined;
}

/** O tipo que fica guardado: o declarado ou o do nome, o primeiro que os bytes provarem. */
export function resolverTipo(declarado: string | undefined, nome: string, cabeca: Buffer): string {
  const candidatos = [declarado, POR_EXTENSAO.get(extensaoDe(nome))];
  return candidatos.find((tipo) => tipo !== undefined && assinaturaConfere(tipo, cabeca)) ?? GENERICO;
}

export type Categoria = 'gif' | 'imagem' | 'video' | 'audio' | 'arquivo';

/** Como as páginas mostram o arquivo. */
export function categoria(tipo: string): Categoria {
  if (tipo === 'image/gif') return 'gif';
  const familias = { 'image/': 'imagem', 'video/': 'video', 'audio/': 'audio' } as const;
  return Object.entries(familias).find(([comeco]) => tipo.startsWith(comeco))?.[1] ?? 'arquivo';
}
