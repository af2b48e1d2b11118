import { createHash } from 'node:crypto';
import { EventEmitter } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { type ClientRequest, type IncomingMessage, type RequestOptions, request } from 'node:http';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { deflateRawSync } from 'node:zlib';
import type * as DoRuntime from 'builder-util-runtime';
import type * as DoUpdater from 'electron-updater';
import type { ElectronDeMentira } from './electron.ts';

const exigir = createRequire(import.meta.url);
const { HttpExecutor, configureRequestUrl } = exigir('builder-util-runtime') as typeof DoRuntime;

const resumo = (algoritmo: string, dados: Buffer | string) => createHash(algoritmo).update(dados).digest('base64');

/**
 * Um AppImage que, aberto, anota em `marca` que abriu. Como os de verdade, traz no fim o mapa dos próprios blocos, e só
 * um em cada dez muda de uma versão para outra.
 */
function fazerPacote(versao: string, marca: string) {
  const programa = `#!/bin/sh\necho ${versao} >> "${marca}"\nexit\n`;
  const blocos = [programa, ...Array.from({ length: 29 }, (_, i) => `${i % 10 ? '' : versao}${i} `.repeat(2000))];
  const mapa = deflateRawSync(
    JSON.stringify({
      version: '2',
      files: [
        {
          name: 'file',
          offset: 0,
          checksums: blocos.map((bloco) => resumo('md5', bloco)),
          sizes: blocos.map(({ length }) => length),
        },
      ],
    }),
  );
  const tamanhoDoMapa = Buffer.alloc(4);
  tamanhoDoMapa.writeUInt32BE(mapa.length);
  return { dados: Buffer.concat([Buffer.from(blocos.join('')), mapa, tamanhoDoMapa]), mapa: mapa.length };
}

export interface Computador {
  /** O aplicativo instalado. */
  appImage: string;
  /** As versões que já se abriram nele, uma por linha. */
  marca: string;
}

/** Põe uma versão em `updates/` como quem publica os instaladores, ou com um pacote que não é o do índice. */
export function publicar(pasta: string, versao: string, { marca }: Computador, { trocado = false } = {}): void {
  const { dados, mapa } = fazerPacote(versao, marca);
  const nome = `Quorbel-${versao}.AppImage`;
  const arquivo = { url: nome, sha512: resumo('sha512', dados), size: dados.length, blockMapSize: mapa };
  const campos = Object.entries(arquivo).map((campo) => campo.join(': '));
  mkdirSync(pasta, { recursive: true });
  writeFileSync(join(pasta, nome), trocado ? dados.map((byte, i) => (i === 999 ? byte + 1 : byte)) : dados);
  writeFileSync(
    join(pasta, 'latest-linux.yml'),
    `version: ${versao}\nfiles:\n  - ${campos.join('\n    ')}\npath: ${nome}\n`,
  );
}

/** O aplicativo desta versão, instalado num computador com Linux. */
export function instalar(pasta: string, versao: string): Computador {
  const computador = { appImage: join(pasta, 'Quorbel.AppImage'), marca: join(pasta, 'abertos') };
  writeFileSync(computador.appImage, fazerPacote(versao, computador.marca).dados, { mode: 0o755 });
  return computador;
}

class PeloNode extends HttpExecutor<ClientRequest> {
  createRequest(opcoes: RequestOptions, responder: (resposta: IncomingMessage) => void): ClientRequest {
    return request(opcoes, responder);
  }
  download(url: URL, destination: string, options: DoRuntime.DownloadOptions): Promise<string> {
    const opcoes = { headers: options.headers ?? undefined };
    configureRequestUrl(url, opcoes);
    return options.cancellationToken.createPromise((pronto, falhar, onCancel) => {
      const callback = (erro: Error | null) => (erro ? falhar(erro) : pronto(destination));
      this.doDownload(opcoes, { destination, options, onCancel, callback, responseHandler: null }, 0);
    });
  }
}

/** O `electron-updater` de verdade, que só usa do Electron a rede e os avisos do aplicativo. */
export function criarAtualizador({ app, pasta }: Pick<ElectronDeMentira, 'app' | 'pasta'>): DoUpdater.AppUpdater {
  const electron = exigir.resolve('electron');
  exigir.cache[electron] = { exports: { autoUpdater: new EventEmitter() } } as NodeJS.Module;
  // Pelo nome: a lista inteira do módulo abriria o Electron.
  const { AppImageUpdater } = exigir('electron-updater') as typeof DoUpdater;
  const appUpdateConfigPath = join(pasta, 'app-update.yml');
  writeFileSync(appUpdateConfigPath, 'updaterCacheDirName: quorbel-updater\n');
  const updater = new AppImageUpdater(null, {
    version: app.getVersion(),
    name: 'quorbel',
    isPackaged: true,
    appUpdateConfigPath,
    userDataPath: pasta,
    baseCachePath: join(pasta, 'cache'),
    whenReady: async () => {},
    relaunch() {},
    quit: () => app.quit(),
    onQuit: (fazer: (status: number) => void) => void app.once('quit', (_evento, status) => fazer(status)),
  });
  Object.assign(updater, { httpExecutor: new PeloNode() });
  return updater;
}
