import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import type { App } from 'electron';
import type { AlvoDeLink } from '../desktop/ponte.ts';
import { mensagemDe } from '../shared/log.ts';
import type { Log } from './tipos.ts';

export const PROTOCOLO = 'quorbel';

const CODIGO = /^[A-Z0-9]{4,32}$/;
/** Um link guardado para depois de reabrir o aplicativo; mais velho, a pessoa já desistiu dele. */
const GUARDADO_VALE_MS = 10 * 60_000;

export const ehLink = (argumento: unknown): argumento is string =>
  typeof argumento === 'string' && argumento.toLowerCase().startsWith(`${PROTOCOLO}://`);

export const linkDeArgv = (argv: readonly unknown[]): string | undefined => argv.find(ehLink);

/** O único link que o aplicativo entende: `quorbel://convite/CODIGO`. */
export function lerLink(url: string): AlvoDeLink | null {
  try {
    const { protocol, host, pathname } = new URL(url);
    const [tipo, parte = ''] = `${host}${pathname}`.split('/').filter(Boolean);
    const codigo = decodeURIComponent(parte).toUpperCase();
    return protocol === `${PROTOCOLO}:` && tipo === 'convite' && CODIGO.test(codigo) ? { tipo, codigo } : null;
  } catch {
    return null;
  }
}

interface Opcoes {
  app: Pick<App, 'isPackaged' | 'setAsDefaultProtocolClient'>;
  argv: readonly string[];
  ambiente: Readonly<Record<string, string | undefined>>;
  /** Onde um link espera o aplicativo reabrir. */
  arquivo: () => string;
  mostrarJanela: () => void;
  /** Falso enquanto não há página que o receba. */
  entregar: (alvo: AlvoDeLink) => boolean;
  log: Log;
  agora?: () => number;
}

export type Links = ReturnType<typeof criarLinks>;

/** Um convite aberto fora do aplicativo, até chegar à página, uma vez só. */
export function criarLinks(opcoes: Opcoes) {
  const { app, argv, ambiente, arquivo, mostrarJanela, entregar, log, agora = Date.now } = opcoes;
  let linkPendente: AlvoDeLink | null = null;

  function tomarGuardado(): AlvoDeLink | null {
    try {
      const { url, em } = JSON.parse(readFileSync(arquivo(), 'utf8')) as { url: string; em: number };
      rmSync(arquivo());
      return agora() - em < GUARDADO_VALE_MS ? lerLink(url) : null;
    } catch {
      return null;
    }
  }

  function entregarLinkPendente(): void {
    if (linkPendente && entregar(linkPendente)) linkPendente = null;
  }

  return {
    entregarLinkPendente,

    /** O link com que o aplicativo foi aberto, ou o que esperava por esta abertura. */
    lerAbertura(): void {
      const guardado = tomarGuardado();
      const alvo = lerLink(linkDeArgv(argv) ?? '') ?? guardado;
      if (!alvo) return;
      log('link de abertura:', alvo.tipo, alvo.codigo);
      linkPendente = alvo;
    },

    tratarLinkExterno(url: string): void {
      const alvo = lerLink(url);
      if (!alvo) {
        log('link ignorado (formato desconhecido):', url);
        return;
      }
      log('link externo:', alvo.tipo, alvo.codigo);
      linkPendente = alvo;
      mostrarJanela();
      entregarLinkPendente();
    },

    tomarPendente(): AlvoDeLink | null {
      const alvo = linkPendente;
      linkPendente = null;
      return alvo;
    },

    /** O aplicativo vai fechar e reabrir sozinho: o que ainda não chegou à página continua depois. */
    guardarPendente(): void {
      if (!linkPendente) return;
      const url = `${PROTOCOLO}://${linkPendente.tipo}/${linkPendente.codigo}`;
      try {
        mkdirSync(dirname(arquivo()), { recursive: true });
        writeFileSync(arquivo(), JSON.stringify({ url, em: agora() }));
      } catch (erro) {
        log('não consegui guardar o link:', mensagemDe(erro));
      }
    },

    registrarProtocolo(): void {
      if (!app.isPackaged && ambiente.QUORBEL_PROTOCOLO_DEV !== '1') {
        log(`protocolo ${PROTOCOLO}:// não registrado (dev)`);
        return;
      }
      try {
        // Em desenvolvimento o programa é o Electron, e o aplicativo vai como argumento dele.
        const registrado = app.isPackaged
          ? app.setAsDefaultProtocolClient(PROTOCOLO)
          : app.setAsDefaultProtocolClient(PROTOCOLO, process.execPath, argv[1] ? [resolve(argv[1])] : []);
        if (!registrado) throw new Error('o sistema recusou');
        log(`protocolo ${PROTOCOLO}:// registrado`);
      } catch (erro) {
        log(`não consegui registrar o protocolo ${PROTOCOLO}://:`, erro);
      }
    },
  };
}
