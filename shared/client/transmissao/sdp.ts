import type { AjustesDeCodificacao } from './qualidade.ts';

const CODEC_MIME: Readonly<Record<string, string>> = {
  H264: 'video/h264',
  VP9: 'video/vp9',
  VP8: 'video/vp8',
  AV1: 'video/av1',
};
/** Um piso alto não deixa o navegador recuar quando a rede aperta: os pacotes se juntam no roteador. */
const PISO_MAXIMO_KBPS = 300;

type Codec = Pick<RTCRtpCodec, 'mimeType' | 'sdpFmtpLine'>;

/** Até 3 para as variantes de H.264 que as placas de vídeo codificam. */
export function hwRank({ sdpFmtpLine = '' }: Codec): number {
  const linha = sdpFmtpLine.toLowerCase();
  return (linha.includes('packetization-mode=1') ? 2 : 0) + (/profile-level-id=(42e0|4d40|640c)/.test(linha) ? 1 : 0);
}

/** Os mesmos codificadores, com o pedido na frente. Nenhum sai da lista: a retransmissão também está nela. */
export function orderCodecs<Cada extends Codec>(
  codecs: readonly Cada[],
  { codec = 'auto', hwPreferred = false }: Partial<Pick<AjustesDeCodificacao, 'codec' | 'hwPreferred'>>,
): Cada[] {
  const querido = codec === 'auto' || hwPreferred ? 'H264' : codec;
  const doPedido = ({ mimeType }: Codec) => mimeType.toLowerCase() === CODEC_MIME[querido];
  const pedidos = codecs.filter(doPedido);
  if (hwPreferred) pedidos.sort((um, outro) => hwRank(outro) - hwRank(um));
  return [...pedidos, ...codecs.filter((cada) => !doPedido(cada))];
}

/** Diz à conexão que codificador vem primeiro. Um navegador que recusa a lista fica com a ordem dele. */
export function preferCodec(pc: RTCPeerConnection, ajustes: AjustesDeCodificacao): void {
  const codecs = orderCodecs(RTCRtpSender.getCapabilities('video')?.codecs ?? [], ajustes);
  const mesmo = (um: RTCRtpCodec) => (outro: RTCRtpCodec) =>
    um.mimeType === outro.mimeType && um.sdpFmtpLine === outro.sdpFmtpLine;
  const recebidos = RTCRtpReceiver.getCapabilities('video')?.codecs ?? [];
  // Há navegadores que recusam a lista inteira por um codificador que eles só enviam.
  const listas = [codecs, codecs.filter((cada) => recebidos.some(mesmo(cada)))];
  for (const lugar of pc.getTransceivers()) {
    if (lugar.receiver.track.kind !== 'video') continue;
    for (const lista of listas) {
      try {
        lugar.setCodecPreferences(lista);
        break;
      } catch {
        // A próxima, ou a ordem do navegador.
      }
    }
  }
}

const DO_SOM = ['maxaveragebitrate', 'stereo', 'sprop-stereo', 'cbr', 'useinbandfec', 'usedtx'];

type Parametros = Map<string, string | undefined>;

/** Muda os parâmetros de cada linha `a=fmtp`. */
function mudarParametros(sdp: string, mudar: (parametros: Parametros, formato: string) => void): string {
  return sdp.replace(/^a=fmtp:(\d+) (.*?)(\r?)$/gm, (_, formato: string, texto: string, fim: string) => {
    const pares = texto.split(';').filter((par) => par.trim() !== '');
    const parametros: Parametros = new Map(
      pares.map((par) => {
        const [nome = '', ...valor] = par.trim().split('=');
        return [nome, valor.length > 0 ? valor.join('=') : undefined];
      }),
    );
    mudar(parametros, formato);
    const linha = Array.from(parametros, ([nome, valor]) => (valor === undefined ? nome : `${nome}=${valor}`));
    return `a=fmtp:${formato} ${linha.join(';')}${fim}`;
  });
}

function tirarDoSom(parametros: Parametros): void {
  for (const nome of [...parametros.keys()]) if (DO_SOM.includes(nome.toLowerCase())) parametros.delete(nome);
}

const formatosDeImagem = (sdp: string): Set<string> =>
  new Set([...sdp.matchAll(/^m=video \S+ \S+ (.*?)\r?$/gm)].flatMap(([, formatos = '']) => formatos.split(' ')));
const formatosDeSom = (sdp: string): string[] =>
  [...sdp.matchAll(/^a=rtpmap:(\d+) +opus\//gim)].flatMap(([, formato]) => formato ?? []);

/** O navegador repete numa oferta nova as dicas da anterior, que já não valem. */
export const semDicas = (sdp: string): string =>
  mudarParametros(sdp, (parametros) => {
    for (const nome of [...parametros.keys()]) if (nome.startsWith('x-google-')) parametros.delete(nome);
  });

type PedidosDaOferta = Partial<
  Pick<AjustesDeCodificacao, 'maxBitrate' | 'minBitrate' | 'startBitrate' | 'cbr' | 'audioBitrate' | 'stereo'>
>;

/** A oferta com as taxas da imagem e com o som em estéreo. Uma linha que já tem taxas fica como está. */
export function mungeSdp(sdp: string, pedidos: PedidosDaOferta): string {
  const { cbr = false, stereo = true } = pedidos;
  const maximo = pedidos.maxBitrate || 12_000;
  const minimo = cbr ? maximo : Math.min(pedidos.minBitrate || PISO_MAXIMO_KBPS, PISO_MAXIMO_KBPS);
  const inicio = Math.min(Math.max(pedidos.startBitrate || 5000, minimo), maximo);
  const daImagem = {
    'x-google-start-bitrate': inicio,
    'x-google-min-bitrate': minimo,
    'x-google-max-bitrate': maximo,
  };
  const doSom = {
    maxaveragebitrate: Math.round((pedidos.audioBitrate || 160) * 1000),
    stereo: stereo ? 1 : 0,
    'sprop-stereo': stereo ? 1 : 0,
    useinbandfec: 1,
    usedtx: 0,
    ...(cbr && { cbr: 1 }),
  };

  const [imagem, som] = [formatosDeImagem(sdp), formatosDeSom(sdp)];
  const semLinha = som.filter((formato) => !new RegExp(`^a=fmtp:${formato} `, 'm').test(sdp));
  const completo = semLinha.reduce(
    (texto, formato) =>
      texto.replace(
        new RegExp(`^(a=rtpmap:${formato} .*?)(\\r?\\n)`, 'm'),
        `$1$2a=fmtp:${formato} minptime=10;useinbandfec=1;usedtx=0$2`,
      ),
    sdp,
  );
  return mudarParametros(completo, (parametros, formato) => {
    const deSom = som.includes(formato);
    if (!deSom && (!imagem.has(formato) || parametros.has('x-google-max-bitrate'))) return;
    if (deSom && !semLinha.includes(formato)) tirarDoSom(parametros);
    for (const [nome, valor] of Object.entries(deSom ? doSom : daImagem)) parametros.set(nome, String(valor));
  });
}

/** A voz sem o silêncio: enquanto ninguém fala, quem lê isto quase não manda pacotes. */
export function pedirSemSilencio(sdp: string): string {
  const som = formatosDeSom(sdp);
  return mudarParametros(sdp, (parametros, formato) => {
    if (som.includes(formato)) parametros.set('usedtx', '1');
  });
}

/** A resposta com o que a oferta pediu: é a resposta que o navegador de quem transmite obedece. */
export function copiarDaOferta(resposta: string, oferta: string): string {
  const som = formatosDeSom(oferta);
  const daOferta = new Map<string, Parametros>();
  mudarParametros(oferta, (parametros, formato) => daOferta.set(formato, new Map(parametros)));
  return mudarParametros(resposta, (parametros, formato) => {
    if (som.includes(formato)) tirarDoSom(parametros);
    for (const [nome, valor] of daOferta.get(formato) ?? []) {
      const doSom = som.includes(formato) && DO_SOM.includes(nome.toLowerCase());
      if (doSom || nome.startsWith('x-google-')) parametros.set(nome, valor);
    }
  });
}
