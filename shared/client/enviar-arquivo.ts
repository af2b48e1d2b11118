import { ErroApi } from './api.ts';
import type { Plataforma } from './nucleo/plataforma.ts';

/** Um proxy comum recusa corpos de 1 MB; o que passa disto vai em pedaços deste tamanho. */
const PARTE = 524_288;
/** Sem mais nada subir nem resposta, a linha emudeceu. Numa muito lenta, o último pedaço ainda leva um bom tempo. */
const SILENCIO_MAX_MS = 60_000;
/** Com a linha de pé, quantas vezes um mesmo pedaço pode falhar, e quantas o servidor pode esquecer o envio. */
const TENTATIVAS = 10;
const RECOMECOS = 3;

/** A pessoa desistiu do envio: não é preciso contar a ela. */
export class EnvioCancelado extends Error {
  readonly cancelado = true;

  constructor() {
    super('Envio cancelado.');
  }
}

export interface Acompanhamento {
  /** De 0 a 1. */
  aoProgresso?: (fracao: number) => void;
  sinal?: AbortSignal;
  /** A linha caiu: o envio espera por isto e continua de onde estava. Sem isto, ele termina ali. */
  esperarLinha?: () => Promise<unknown>;
}

type Servidor = Pick<Plataforma, 'servidor' | 'token'>;

interface Corpo extends Acompanhamento {
  dados: Blob;
  tipo: string;
  cabecalhos?: Record<string, string>;
  /** O que dizer quando o servidor não diz nada. */
  semTexto: string;
}

/** Manda um corpo cru. Só por aqui o navegador conta quanto já subiu. */
function mandar<Resposta>({ servidor, token }: Servidor, caminho: string, corpo: Corpo): Promise<Resposta> {
  const { dados, tipo, cabecalhos = {}, semTexto, aoProgresso, sinal } = corpo;
  return new Promise((pronto, falhar) => {
    if (sinal?.aborted) return falhar(new EnvioCancelado());
    const pedido = new XMLHttpRequest();
    const cancelar = () => pedido.abort();
    const semLinha = () => falhar(new ErroApi('Falha ao enviar o arquivo. Confira a conexão.', 0, null));
    let silencio = 0;
    function ouvirLinha(): void {
      clearTimeout(silencio);
      silencio = window.setTimeout(() => {
        semLinha();
        cancelar();
      }, SILENCIO_MAX_MS);
    }
    const terminar = (fazer: () => void) => () => {
      clearTimeout(silencio);
      sinal?.removeEventListener('abort', cancelar);
      fazer();
    };
    pedido.open('POST', `${servidor}/api${caminho}`);
    pedido.responseType = 'json';
    const meu = token();
    const todos = {
      'X-Quorbel': '1',
      'Content-Type': tipo,
      ...(meu && { Authorization: `Bearer ${meu}` }),
      ...cabecalhos,
    };
    for (const [nome, valor] of Object.entries(todos)) pedido.setRequestHeader(nome, valor);
    pedido.upload.onprogress = ({ loaded, total }) => {
      ouvirLinha();
      if (total > 0) aoProgresso?.(loaded / total);
    };
    pedido.onabort = terminar(() => falhar(new EnvioCancelado()));
    pedido.onerror = terminar(semLinha);
    pedido.onload = terminar(() => {
      const { status, response: resposta } = pedido;
      const grande = 'O servidor recusou o arquivo por ser grande demais (limite do proxy, não do Quorbel).';
      const texto = resposta?.erro || (status === 413 ? grande : semTexto);
      const aceito = status >= 200 && status < 300;
      // Aceito, mas com a resposta cortada no meio: como se a linha tivesse caído.
      if (aceito && !resposta) semLinha();
      else if (aceito) pronto(resposta);
      else falhar(new ErroApi(texto, status, resposta));
    });
    sinal?.addEventListener('abort', cancelar);
    ouvirLinha();
    pedido.send(dados);
  });
}

const comStatus = (erro: unknown, ...status: number[]) => erro instanceof ErroApi && status.includes(erro.status);

/** Manda de novo, quando a linha volta, o que se perdeu com ela ou com um servidor que reiniciava. */
async function mandarInsistindo<Resposta>(servidor: Servidor, caminho: string, corpo: Corpo): Promise<Resposta> {
  const { dados, esperarLinha, cabecalhos } = corpo;
  for (let tentativa = 1; ; tentativa++) {
    const repetida = tentativa > 1 && { 'X-Repetida': '1' };
    try {
      return await mandar<Resposta>(servidor, caminho, { ...corpo, cabecalhos: { ...cabecalhos, ...repetida } });
    } catch (erro) {
      if (!esperarLinha || tentativa === TENTATIVAS || !comStatus(erro, 0, 502, 503, 504)) throw erro;
      // Um arquivo que saiu do disco falha do mesmo jeito, e não volta.
      await dados.slice(0, 1).arrayBuffer();
      await esperarLinha();
    }
  }
}

/** Em pedaços, um depois do outro. O servidor dá um nome ao envio no primeiro, e o último responde pelo todo. */
async function mandarEmPartes<Resposta>(
  servidor: Servidor,
  caminho: string,
  corpo: Corpo,
  recomecos = RECOMECOS,
): Promise<Resposta> {
  const { dados, cabecalhos, aoProgresso, esperarLinha } = corpo;
  let envio = '';
  for (let posicao = 0; ; posicao += PARTE) {
    const ultima = posicao + PARTE >= dados.size;
    const parte = {
      ...corpo,
      dados: dados.slice(posicao, posicao + PARTE),
      cabecalhos: {
        ...cabecalhos,
        'X-Posicao': String(posicao),
        ...(envio && { 'X-Envio': envio }),
        ...(ultima && { 'X-Final': '1' }),
      },
      aoProgresso: (fracao: number) =>
        aoProgresso?.((posicao + fracao * Math.min(PARTE, dados.size - posicao)) / dados.size),
    };
    try {
      const resposta = await mandarInsistindo<{ envio: string }>(servidor, `${caminho}/partes`, parte);
      if (ultima) return resposta as Resposta;
      envio = resposta.envio;
    } catch (erro) {
      // Depois de uma queda longa ou de uma troca de versão o servidor já não tem o começo. O arquivo ainda está aqui.
      const esquecido = envio !== '' && comStatus(erro, 404, 409);
      if (!esquecido || !esperarLinha || recomecos === 0) throw erro;
      return mandarEmPartes(servidor, caminho, corpo, recomecos - 1);
    }
  }
}

const MEIO_EMOJI = /[\ud800-\udbff](?![\udc00-\udfff])|(?<![\ud800-\udbff])[\udc00-\udfff]/g;

/** Um nome como um cabeçalho o leva, que não aceita acentos. Meio emoji, de um nome cortado, não se codifica. */
export const nomeNoCabecalho = (nome: string): string => encodeURIComponent(nome.replace(MEIO_EMOJI, ''));

interface Midia extends Acompanhamento {
  caminho: string;
  blob: Blob;
  /** A rota também o recebe aos pedaços. */
  emPartes?: boolean;
  cabecalhos?: Record<string, string>;
  semTexto?: string;
}

let aCaminho = 0;
/** Se algum arquivo desta página ainda sobe. */
export const subindo = (): boolean => aCaminho > 0;

/** Manda uma imagem, um som ou qualquer outro arquivo a uma rota que recebe o arquivo em si. */
export async function enviarMidia<Resposta>(
  servidor: Servidor,
  { caminho, blob, emPartes = false, semTexto = 'Falha ao enviar a imagem.', ...resto }: Midia,
): Promise<Resposta> {
  const enviar = emPartes && blob.size > PARTE ? mandarEmPartes : mandarInsistindo;
  const tipo = blob.type || 'application/octet-stream';
  aCaminho++;
  try {
    return await enviar<Resposta>(servidor, caminho, { dados: blob, tipo, semTexto, ...resto });
  } finally {
    aCaminho--;
  }
}
