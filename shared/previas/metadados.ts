import { Parser } from 'htmlparser2';
import { cortar } from '../regras/texto.ts';

/** O que a página diz de si mesma. */
export interface Metadados {
  titulo: string | null;
  descricao: string | null;
  imagem: string | null;
  site: string | null;
  cor: string | null;
  grande: boolean;
}

const LARGURA_DE_IMAGEM_GRANDE = 400;

/** Um texto de fora numa linha só, com no máximo `max` caracteres. Sem nada escrito, é nada. */
export function limpar(texto: string | null | undefined, max: number): string | null {
  const limpo = (texto ?? '').replace(/\s+/g, ' ').trim();
  return limpo.length > max ? `${cortar(limpo, max - 1).trimEnd()}…` : limpo || null;
}

function urlAbsoluta(valor: string | undefined, base: string): string | null {
  const escrito = (valor ?? '').trim();
  if (!escrito || !URL.canParse(escrito, base)) return null;
  const { protocol, href } = new URL(escrito, base);
  return /^https?:$/.test(protocol) ? href : null;
}

/** A primeira marca de cada nome, e o título da página. Um leitor de verdade não se demora em página nenhuma. */
function lerMarcas(html: string): { marcas: Map<string, string>; titulo: string } {
  const marcas = new Map<string, string>();
  let atributos: Record<string, string> = {};
  let titulo: string | null = null;
  let noTitulo = false;
  const leitor = new Parser({
    onopentagname(nome) {
      atributos = {};
      if (nome === 'title' && titulo === null) {
        noTitulo = true;
        titulo = '';
      }
    },
    onattribute(nome, valor) {
      atributos[nome] = valor;
    },
    onopentag(nome) {
      const { property, name, itemprop, content } = atributos;
      const chave = (property || name || itemprop)?.toLowerCase();
      if (nome === 'meta' && chave && content !== undefined && !marcas.has(chave)) marcas.set(chave, content);
    },
    ontext(texto) {
      if (noTitulo) titulo += texto;
    },
    onclosetag(nome) {
      if (nome === 'title') noTitulo = false;
    },
  });
  // O caractere zero não é nada; o leitor poria no lugar dele a marca do que se estragou no caminho.
  leitor.end(html.replace(/&#x?0+;/gi, ''));
  return { marcas, titulo: titulo ?? '' };
}

/** Lê o cabeçalho de uma página; nada, quando ele não tem o que mostrar. */
export function lerMetadados(html: string, base: string): Metadados | null {
  const fim = html.search(/<\/head\s*>/i);
  const { marcas, titulo: titleDaPagina } = lerMarcas(fim < 0 ? html : html.slice(0, fim));
  const primeira = (...nomes: string[]) => nomes.map((nome) => marcas.get(nome)).find(Boolean);

  const titulo = limpar(primeira('og:title', 'twitter:title') ?? titleDaPagina, 200);
  const descricao = limpar(primeira('og:description', 'twitter:description', 'description'), 350);
  const endereco = primeira('og:image:secure_url', 'og:image', 'og:image:url', 'twitter:image', 'twitter:image:src');
  const imagem = urlAbsoluta(endereco, base);
  if (!titulo && !descricao && !imagem) return null;

  const cor = marcas.get('theme-color') ?? '';
  return {
    titulo,
    descricao,
    imagem,
    site: limpar(marcas.get('og:site_name'), 80),
    cor: /^#([\da-f]{3}|[\da-f]{6})$/i.test(cor) ? cor : null,
    grande:
      marcas.get('twitter:card') === 'summary_large_image' ||
      Number(marcas.get('og:image:width')) >= LARGURA_DE_IMAGEM_GRANDE,
  };
}

const RE_CHARSET = /charset\s*=\s*["']?([\w-]+)/i;
const COMECO_DA_PAGINA = 4096;

/** O texto de uma página na codificação que ela diz ter. Muitos sites brasileiros ainda não usam UTF-8. */
export function decodificar(corpo: Buffer, tipo: string): string {
  const meta = /<meta[^>]*?charset\s*=\s*["']?([\w-]+)/i;
  const nome = RE_CHARSET.exec(tipo)?.[1] ?? meta.exec(corpo.toString('latin1', 0, COMECO_DA_PAGINA))?.[1] ?? 'utf-8';
  try {
    // Como parte de algo maior: de uma vez só, o Node lê windows-1252 como latin1, sem aspas nem travessões.
    return new TextDecoder(nome).decode(corpo, { stream: true });
  } catch {
    // Um nome que o padrão não conhece, ou que não serve para ler.
    return new TextDecoder().decode(corpo);
  }
}
