import { createHash } from 'node:crypto';
import { mkdir, rename, rm, stat, utimes, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { type Rodada, rodar } from '../../shared/yt-dlp.ts';
import type { Log } from '../tipos.ts';

/** De onde vêm o programa e a lista das somas dele. */
const RELEASE = 'https://github.com/yt-dlp/yt-dlp/releases/latest/download/';
const SOMAS = 'SHA2-256SUMS';
const ASSETS: Partial<Record<NodeJS.Platform, string>> = { win32: 'yt-dlp.exe', darwin: 'yt-dlp_macos' };
/** O arquivo deste sistema, lá e aqui. */
const ASSET = ASSETS[process.platform] ?? 'yt-dlp_linux';
const UM_DIA = 86_400_000;

interface Opcoes {
  /** A dos dados do aplicativo. */
  pasta: string;
  release?: string;
  log: Log;
}

/** O yt-dlp oficial, que o aplicativo não traz: vem no primeiro pedido, conferido, e depois se atualiza sozinho. */
export function criarYtdlpOficial({ pasta, release = RELEASE, log }: Opcoes) {
  const arquivo = join(pasta, 'bin', ASSET);
  let preparo: Promise<string> | null = null;
  let atualizacao: Rodada | null = null;

  async function buscar(nome: string): Promise<Buffer> {
    const resposta = await fetch(release + nome);
    if (!resposta.ok) throw new Error(`não consegui baixar ${nome} (${resposta.status})`);
    return Buffer.from(await resposta.arrayBuffer());
  }

  async function instalar(): Promise<void> {
    log('música: baixando o yt-dlp oficial');
    const linhas = (await buscar(SOMAS)).toString('utf8').split('\n');
    const [soma] = linhas.map((linha) => linha.trim().split(/\s+/)).find(([, nome]) => nome === ASSET) ?? [];
    if (!soma) throw new Error('a release do yt-dlp não lista o arquivo deste sistema');
    const programa = await buscar(ASSET);
    if (createHash('sha256').update(programa).digest('hex') !== soma.toLowerCase()) {
      throw new Error('o yt-dlp baixado não confere com a soma oficial');
    }
    await mkdir(dirname(arquivo), { recursive: true });
    await writeFile(`${arquivo}.novo`, programa, { mode: 0o755 });
    await rename(`${arquivo}.novo`, arquivo);
  }

  /** Sem ninguém esperar. A data do arquivo é a da última procura. */
  async function atualizar(): Promise<void> {
    atualizacao = rodar(arquivo, ['-U'], { aoLinha() {} });
    await atualizacao.fim;
    const agora = new Date();
    await utimes(arquivo, agora, agora).catch(() => {});
  }

  async function preparar(): Promise<string> {
    const guardado = await stat(arquivo).catch(() => null);
    if (!guardado) await instalar();
    else if (Date.now() - guardado.mtimeMs > UM_DIA) atualizar();
    return arquivo;
  }

  return {
    /** O caminho dele. Quem pede ao mesmo tempo espera pelo mesmo preparo, e um que falhou se tenta de novo. */
    obter(): Promise<string> {
      preparo ??= preparar().catch((erro) => {
        preparo = null;
        throw erro;
      });
      return preparo;
    },
    /** Ele não abre: o próximo pedido busca outro. */
    async descartar(): Promise<void> {
      preparo = null;
      await rm(arquivo, { force: true }).catch(() => {});
    },
    encerrar: (): void => atualizacao?.matar(),
  };
}
