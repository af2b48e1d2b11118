import type { DesktopCapturer, DesktopCapturerSource, NativeImage, Session } from 'electron';
import type { DesktopStream, FonteDeCaptura, TipoDeFonte } from '../../desktop/ponte.ts';
import { APP_NAME } from '../janela.ts';
import { TITULO } from '../sobreposicao/janela.ts';
import type { Log } from '../tipos.ts';

const MINIATURA = { width: 320, height: 180 };
const SEM_MINIATURA = { width: 0, height: 0 };
/** Ninguém quer transmitir as próprias janelas do aplicativo. */
const NOSSAS = [APP_NAME, TITULO];

interface Opcoes {
  desktopCapturer: Pick<DesktopCapturer, 'getSources'>;
  plataforma: NodeJS.Platform;
  log: Log;
}

const emDados = (imagem: NativeImage | null): string | null =>
  imagem && !imagem.isEmpty() ? imagem.toDataURL() : null;

/** As telas e janelas que se podem transmitir. */
export function criarFontes({ desktopCapturer, plataforma, log }: Opcoes): DesktopStream['listSources'] {
  const linux = plataforma === 'linux';
  /** Cada miniatura custa uma captura: quem pede o mesmo ao mesmo tempo espera a mesma lista. */
  const emCurso = new Map<string, Promise<FonteDeCaptura[]>>();

  async function listar(tipos: TipoDeFonte[], miniaturas: boolean): Promise<FonteDeCaptura[]> {
    const fontes = await desktopCapturer.getSources({
      types: tipos,
      thumbnailSize: miniaturas ? MINIATURA : SEM_MINIATURA,
      fetchWindowIcons: miniaturas && tipos.includes('window'),
    });
    // Só no Linux uma fonte sem nome é alguma coisa: quem a escolheu foi o sistema.
    const boas = fontes.filter(({ name }) => (name ? !NOSSAS.includes(name) : linux));
    if (linux) log('fontes', `${tipos.join('+')}:`, boas.length);
    return boas.map((fonte) => descrever(fonte, miniaturas));
  }

  function descrever({ id, name, thumbnail, appIcon }: DesktopCapturerSource, miniaturas: boolean): FonteDeCaptura {
    const isScreen = id.startsWith('screen:');
    return {
      id,
      name: name || (isScreen ? 'Tela' : 'Janela'),
      isScreen,
      thumbnail: miniaturas ? emDados(thumbnail) : null,
      appIcon: miniaturas && !isScreen ? emDados(appIcon) : null,
    };
  }

  return ({ tipos = [], miniaturas = true } = {}) => {
    const pedidos: TipoDeFonte[] = tipos.length > 0 ? tipos : ['window', 'screen'];
    const chave = `${pedidos.toSorted().join()}|${miniaturas ? 1 : 0}`;
    const andando = emCurso.get(chave);
    if (andando) return andando;
    const nova = listar(pedidos, miniaturas).finally(() => emCurso.delete(chave));
    emCurso.set(chave, nova);
    return nova;
  };
}

type Captura = Parameters<NonNullable<Parameters<Session['setDisplayMediaRequestHandler']>[0]>>;

/** O caminho da página ao som do sistema inteiro: a primeira tela, com tudo o que toca. */
export const responderCaptura =
  (desktopCapturer: Pick<DesktopCapturer, 'getSources'>) =>
  async (_pedido: Captura[0], responder: Captura[1]): Promise<void> => {
    const [video] = await desktopCapturer
      .getSources({ types: ['screen'], thumbnailSize: SEM_MINIATURA })
      .catch(() => []);
    responder(video ? { video, audio: 'loopback' } : null);
  };
