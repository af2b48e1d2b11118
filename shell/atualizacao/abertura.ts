import { readFileSync, writeFileSync } from 'node:fs';
import { mensagemDe, pilhaDe } from '../../shared/log.ts';
import { tentar } from '../tentar.ts';
import type { Log, Updater } from '../tipos.ts';
import type { Componente } from './componente.ts';
import type { JanelaAtualizando } from './janela.ts';

const TIMEOUT_VERIFICACAO_MS = 6000;
const TIMEOUT_DOWNLOAD_MS = 240_000;
/** O tempo de a pessoa ler que o aplicativo fecha e volta. */
const ANTES_DE_INSTALAR_MS = 600;

interface Opcoes {
  componente: Componente;
  janela: JanelaAtualizando;
  janelaPrincipal: () => object | null;
  /** Onde fica a versão que a última abertura tentou instalar. */
  tentada: string;
  log: Log;
}

/** Uma versão nova que chega logo entra antes da janela principal. A espera tem fim, e o aplicativo abre de todo jeito. */
export function atualizarNaAbertura({ componente, janela, janelaPrincipal, tentada, log }: Opcoes) {
  return new Promise<Awaited<ReturnType<Updater['verificarNoInicio']>>>((responder) => {
    let decidido = false;
    let prazo: NodeJS.Timeout | undefined;

    function decidir(): void {
      decidido = true;
      clearTimeout(prazo);
      for (const parar of ouvintes) parar();
    }
    function abrir(...porque: unknown[]): void {
      if (decidido) return;
      decidir();
      janela.fechar();
      if (porque.length > 0) log(...porque);
      responder('em-dia');
    }
    function esperar(ms: number, porque: string): void {
      clearTimeout(prazo);
      prazo = setTimeout(abrir, ms, porque);
    }
    /** Quem clicou de novo no ícone já está dentro, talvez numa chamada: a versão entra quando sair. */
    function jaAbriu(versao: string): boolean {
      if (!janelaPrincipal()) return false;
      log('updater: versão', versao, 'baixada — instala ao fechar');
      janela.fechar();
      responder('em-dia');
      return true;
    }
    function instalar(versao: string): void {
      if (jaAbriu(versao)) return;
      try {
        // Antes de tudo: um instalador que falha não pode fechar o aplicativo a cada vez que ele abre.
        writeFileSync(tentada, versao);
        if (componente.instalar()) {
          responder('atualizando');
          return;
        }
      } catch (erro) {
        log('updater: não consegui instalar:', pilhaDe(erro));
      }
      janela.fechar();
      responder('em-dia');
    }

    const ouvintes = [
      componente.ouvir('update-not-available', () => abrir()),
      componente.ouvir('update-available', ({ version }) => {
        if (tentar(() => readFileSync(tentada, 'utf8'), '') === version) {
          abrir('updater: a versão', version, 'não se instalou da última vez — abrindo o app');
          return;
        }
        log('updater: baixando', version);
        janela.abrir(version);
        esperar(TIMEOUT_DOWNLOAD_MS, 'updater: download demorou demais — abrindo o app; instala ao fechar');
      }),
      componente.ouvir('download-progress', (progresso) => janela.avisar('aoProgresso', progresso)),
      componente.ouvir('update-downloaded', ({ version }) => {
        decidir();
        if (jaAbriu(version)) return;
        log('updater: versão', version, 'baixada — instalando');
        janela.instalar();
        setTimeout(instalar, ANTES_DE_INSTALAR_MS, version);
      }),
      componente.ouvir('error', (erro) => falhar(erro)),
    ];
    const falhar = (erro: unknown) => abrir('updater: verificação de abertura falhou:', mensagemDe(erro));

    esperar(TIMEOUT_VERIFICACAO_MS, 'updater: servidor não respondeu a tempo — abrindo o app');
    componente.procurar().then((achado) => achado || abrir(), falhar);
  });
}
