import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { EventoDoBaixador, MetadadosDaMusica, PedidoDeMusica } from '../desktop/ponte.ts';
import { mensagemDe } from '../shared/log.ts';
import { aceitaMotor, argumentosDeBase, baixar, consultaPermitida, type Programa } from '../shared/yt-dlp.ts';
import { enviar } from './musica/enviar.ts';
import { motorJs } from './musica/motor.ts';
import { criarYtdlpOficial } from './musica/oficial.ts';
import type { BaixadorDeMusica, Log } from './tipos.ts';

/** Inteiro: `quorbel-musica-apps` é do servidor, que pode estar neste mesmo computador. */
const PREFIXO = 'quorbel-musica-app-';

/** O que o yt-dlp diz, e o que se conta a quem pediu. Vale a primeira linha: há erros com as palavras de duas. */
const ERROS: readonly (readonly [RegExp, string])[] = [
  [/age-restricted|confirm your age|inappropriate/i, 'Esse vídeo tem restrição de idade.'],
  [/sign in to confirm|not a bot/i, 'O YouTube pediu para confirmar que não é um robô.'],
  [/does not pass filter/i, 'Não toco transmissões ao vivo nem vídeos com mais de 3 horas.'],
  [/private video/i, 'Esse vídeo é privado.'],
  [/unavailable|not available|removed|terminated/i, 'Esse vídeo não está disponível.'],
];

const mensagemDeErro = (erro: string): string =>
  ERROS.find(([sinal]) => sinal.test(erro))?.[1] ?? 'Não consegui baixar essa música.';

interface Opcoes {
  /** A dos dados do aplicativo. */
  pasta: string;
  /** Um yt-dlp já instalado, no lugar do oficial. */
  binario?: Programa;
  release?: string;
  log: Log;
}

interface Corrida {
  cancelada: boolean;
  matar(): void;
}

const ehValido = ({ pedido, consulta, apiUrl }: PedidoDeMusica): boolean =>
  /^[0-9a-f]{24}$/.test(pedido) && consultaPermitida(consulta) && /^https?:\/\//.test(apiUrl);

/** O que um aplicativo que caiu, ou que está saindo, deixaria para sempre no disco. */
function apagarSobras(): void {
  for (const nome of readdirSync(tmpdir()).filter((nome) => nome.startsWith(PREFIXO))) {
    try {
      rmSync(join(tmpdir(), nome), { recursive: true, force: true });
    } catch {
      // De outra pessoa deste computador, ou ainda em uso.
    }
  }
}

/**
 * Busca músicas pela internet de quem está em casa, a pedido do servidor, e lhe manda o som. Só do YouTube, e só para a
 * API de onde a página veio.
 */
export function criarBaixadorDeMusica({ pasta, binario, release, log }: Opcoes): BaixadorDeMusica {
  const oficial = criarYtdlpOficial({ pasta, release, log });
  const correndo = new Map<string, Corrida>();
  let motor: Promise<string | null> | null = null;
  apagarSobras();

  /** Um yt-dlp velho recusa todo pedido que escolha o motor; o oficial nunca é tão velho. */
  async function escolherMotor(): Promise<string | null> {
    const achado = await motorJs();
    return achado && binario && !(await aceitaMotor(binario)) ? null : achado;
  }

  async function correr(
    { pedido, consulta, apiUrl, token }: PedidoDeMusica,
    corrida: Corrida,
    aoEvento: (evento: EventoDoBaixador) => void,
  ): Promise<void> {
    motor ??= escolherMotor();
    const [programa, comMotor] = await Promise.all([binario || oficial.obter(), motor]);
    if (corrida.cancelada) return;
    const temporaria = mkdtempSync(join(tmpdir(), PREFIXO));
    try {
      let arquivo = '';
      const base = argumentosDeBase({ motor: comMotor, semAvisos: true });
      const { fim, matar } = baixar(
        programa,
        base,
        { consulta, pasta: temporaria, nome: pedido },
        {
          // O yt-dlp de um arquivo só se abre numa pasta destas, e morto no meio não a apaga.
          ambiente: { TMPDIR: temporaria, TMP: temporaria, TEMP: temporaria },
          aoDados(dados) {
            if (!corrida.cancelada) aoEvento({ pedido, tipo: 'dados', dados: dados as MetadadosDaMusica });
          },
          aoArquivo(caminho) {
            arquivo = caminho;
          },
        },
      );
      corrida.matar = matar;
      const { erro, ultima, naoAbriu } = await fim;
      if (corrida.cancelada) return;
      if (arquivo) {
        await enviar(arquivo, { pedido, apiUrl, token });
        aoEvento({ pedido, tipo: 'enviado' });
        return;
      }
      log('música: o yt-dlp falhou', ultima);
      if (naoAbriu && !binario) await oficial.descartar();
      aoEvento({ pedido, tipo: 'erro', erro: mensagemDeErro(erro) });
    } finally {
      // No Windows, o que acabou de morrer ainda segura os arquivos por um instante.
      rm(temporaria, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 }).catch(() => {});
    }
  }

  return {
    baixar(pedido, aoEvento) {
      const falhar = (erro: string) => aoEvento({ pedido: pedido.pedido, tipo: 'erro', erro });
      if (!ehValido(pedido)) {
        falhar('Pedido de música inválido.');
        return;
      }
      const corrida: Corrida = { cancelada: false, matar() {} };
      correndo.set(pedido.pedido, corrida);
      correr(pedido, corrida, aoEvento)
        .catch((erro) => {
          if (!corrida.cancelada) falhar(`O app não conseguiu baixar a música: ${mensagemDe(erro)}`);
        })
        .finally(() => correndo.delete(pedido.pedido));
    },
    cancelar(pedido) {
      const corrida = correndo.get(pedido);
      if (!corrida) return;
      corrida.cancelada = true;
      corrida.matar();
    },
    encerrar() {
      for (const pedido of correndo.keys()) this.cancelar(pedido);
      oficial.encerrar();
      apagarSobras();
    },
  };
}
