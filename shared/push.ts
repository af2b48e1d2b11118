import { chmodSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import {
  generateRequestDetails,
  generateVAPIDKeys,
  getVapidHeaders,
  type PushSubscription,
  type VapidKeys,
} from 'web-push';
import { type Banco, transacao } from './db/banco.ts';
import { type Log, mensagemDe } from './log.ts';
import { pedirGuardado, type Rede } from './previas/conexao.ts';
import { urlPermitida } from './previas/enderecos.ts';
import { ehRegistro } from './protocolo/campos.ts';
import { falha, type Resultado } from './protocolo/resultado.ts';
import { criarVez } from './vez.ts';

const MAX_POR_CONTA = 20;
const PRAZO_MS = 10_000;
const VALE_SEGUNDOS = 3600;

/** O que o navegador de quem está fora mostra. Os de mesma `tag` tomam o lugar um do outro. */
export interface AvisoPush {
  titulo: string;
  corpo: string;
  /** Aonde leva o clique. */
  url: string;
  tag?: string;
}

interface Inscricao {
  endpoint: string;
  p256dh: string;
  auth: string;
}

interface OpcoesDoPush {
  /** A pasta das chaves; sem ela, valem só até reiniciar. */
  pasta: string;
  /** `mailto:` ou `https:` de quem cuida do servidor: os serviços de entrega pedem. */
  contato: string;
  log: Log;
  rede?: Rede;
  now?: () => number;
}

const texto = (valor: unknown): string => (typeof valor === 'string' ? valor : '');

function lerInscricao(inscricao: unknown): Inscricao | null {
  if (!ehRegistro(inscricao) || !ehRegistro(inscricao.keys)) return null;
  const endpoint = texto(inscricao.endpoint);
  const [p256dh, auth] = [texto(inscricao.keys.p256dh), texto(inscricao.keys.auth)];
  const endereco = /^https:\/\/[^/\s]+\/\S+$/.test(endpoint) && endpoint.length <= 1000 && URL.canParse(endpoint);
  const chaves = p256dh && p256dh.length <= 200 && auth && auth.length <= 100;
  return endereco && chaves && urlPermitida(new URL(endpoint)) ? { endpoint, p256dh, auth } : null;
}

/** As notificações que chegam ao navegador de quem não tem nenhuma página aberta. */
export class Push {
  private readonly db: Banco;
  private readonly opcoes: OpcoesDoPush;
  private readonly now: () => number;
  private readonly chaves: VapidKeys | null;
  private readonly proximaVez = criarVez();

  constructor(db: Banco, opcoes: OpcoesDoPush) {
    this.db = db;
    this.opcoes = opcoes;
    this.now = opcoes.now ?? Date.now;
    this.chaves = this.conferidas(this.guardadas());
  }

  get ativo(): boolean {
    return this.chaves !== null;
  }

  chavePublica(): string {
    return this.chaves?.publicKey ?? '';
  }

  /** O par deste servidor. Outro par encerraria todas as inscrições: só nasce um novo se não há mesmo um guardado. */
  private guardadas(): VapidKeys {
    const { pasta, log } = this.opcoes;
    if (!pasta) return generateVAPIDKeys();
    const arquivo = join(pasta, 'vapid.json');
    try {
      const { publicKey, privateKey } = JSON.parse(readFileSync(arquivo, 'utf8')) ?? {};
      if (publicKey && privateKey) return { publicKey, privateKey };
    } catch (erro) {
      const ausente = (erro as NodeJS.ErrnoException).code === 'ENOENT';
      if (!ausente && !(erro instanceof SyntaxError)) {
        log('warn', 'não consegui ler as chaves de push (outras valem até reiniciar)', { erro: mensagemDe(erro) });
        return generateVAPIDKeys();
      }
    }
    const novas = generateVAPIDKeys();
    try {
      mkdirSync(pasta, { recursive: true });
      writeFileSync(arquivo, JSON.stringify(novas), { mode: 0o600 });
      // O modo da escrita só vale para um arquivo que nasce com ela.
      chmodSync(arquivo, 0o600);
    } catch (erro) {
      log('warn', 'não consegui guardar as chaves de push (valem só até reiniciar)', { erro: mensagemDe(erro) });
    }
    return novas;
  }

  private conferidas(chaves: VapidKeys): VapidKeys | null {
    const { contato, log } = this.opcoes;
    if (!URL.canParse(contato) || !['https:', 'mailto:'].includes(new URL(contato).protocol)) {
      log('warn', 'push desligado: ele pede PUBLIC_URL em https ou, sem PUBLIC_URL, PUSH_CONTATO');
      return null;
    }
    try {
      getVapidHeaders('https://a.test', contato, chaves.publicKey, chaves.privateKey, 'aes128gcm');
      return chaves;
    } catch (erro) {
      log('warn', 'push desligado: chaves VAPID inválidas', { erro: mensagemDe(erro) });
      return null;
    }
  }

  /** Guarda a inscrição de um navegador. Quem entra nele com outra conta a leva consigo. */
  inscrever(usuarioId: string, inscricao: unknown): Resultado {
    const lida = lerInscricao(inscricao);
    if (!lida) return falha('Inscrição inválida.');
    const { endpoint, p256dh, auth } = lida;
    transacao(this.db, () => {
      this.db
        .prepare(
          `INSERT INTO push_inscricoes (endpoint, usuario_id, p256dh, auth, criado_em) VALUES (?, ?, ?, ?, ?)
           ON CONFLICT (endpoint) DO UPDATE
           SET usuario_id = excluded.usuario_id, p256dh = excluded.p256dh, auth = excluded.auth`,
        )
        .run(endpoint, usuarioId, p256dh, auth, this.now());
      // Cada mensagem a quem está fora faz um pedido por inscrição.
      this.db
        .prepare(
          `DELETE FROM push_inscricoes WHERE usuario_id = ? AND endpoint <> ? AND endpoint NOT IN (
             SELECT endpoint FROM push_inscricoes WHERE usuario_id = ? AND endpoint <> ?
             ORDER BY criado_em DESC, rowid DESC LIMIT ?)`,
        )
        .run(usuarioId, endpoint, usuarioId, endpoint, MAX_POR_CONTA - 1);
    });
    return { ok: true };
  }

  remover(usuarioId: string, endpoint: string | undefined): Resultado {
    this.db.prepare('DELETE FROM push_inscricoes WHERE endpoint = ? AND usuario_id = ?').run(endpoint ?? '', usuarioId);
    return { ok: true };
  }

  /** Quem tem ao menos um navegador inscrito. */
  inscritos(): string[] {
    const linhas = this.db.prepare<{ id: string }>('SELECT DISTINCT usuario_id AS id FROM push_inscricoes').all();
    return linhas.map(({ id }) => id);
  }

  /** Manda o aviso a todos os navegadores da pessoa e diz quantos o aceitaram. Nunca falha. */
  async enviar(usuarioId: string, aviso: AvisoPush): Promise<number> {
    const { chaves } = this;
    if (!chaves) return 0;
    const dela = this.db
      .prepare<{ endpoint: string }>('SELECT endpoint FROM push_inscricoes WHERE usuario_id = ?')
      .all(usuarioId);
    const aceitos = await Promise.all(dela.map(({ endpoint }) => this.entregar(usuarioId, endpoint, aviso, chaves)));
    return aceitos.filter(Boolean).length;
  }

  private async entregar(usuarioId: string, endpoint: string, aviso: AvisoPush, chaves: VapidKeys): Promise<boolean> {
    // Fechar um aviso leva milésimos de segundo, e uma sala cheia são centenas: entre um e outro, os demais são atendidos.
    await this.proximaVez();
    let status: number | undefined;
    try {
      // Até chegar a vez, o navegador pode ter passado a ser de outra pessoa, ou de ninguém.
      const inscricao = this.db
        .prepare<Inscricao>('SELECT endpoint, p256dh, auth FROM push_inscricoes WHERE endpoint = ? AND usuario_id = ?')
        .get(endpoint, usuarioId);
      if (!inscricao) return false;
      const { p256dh, auth } = inscricao;
      status = await this.mandar({ endpoint, keys: { p256dh, auth } }, aviso, chaves);
      if (status >= 200 && status < 300) return true;
      if (status === 404 || status === 410) {
        this.db.prepare('DELETE FROM push_inscricoes WHERE endpoint = ?').run(endpoint);
        return false;
      }
    } catch {
      // O motivo pode trazer o endereço, que é um segredo do navegador.
    }
    this.opcoes.log('warn', 'push falhou', { status });
    return false;
  }

  private async mandar(inscricao: PushSubscription, aviso: AvisoPush, chaves: VapidKeys): Promise<number> {
    const { headers, body } = generateRequestDetails(inscricao, JSON.stringify(aviso), {
      vapidDetails: { subject: this.opcoes.contato, ...chaves },
      TTL: VALE_SEGUNDOS,
      urgency: 'high',
    });
    const resposta = await pedirGuardado(
      new URL(inscricao.endpoint),
      { metodo: 'POST', cabecalhos: headers, corpo: body, sinal: AbortSignal.timeout(PRAZO_MS) },
      this.opcoes.rede,
    );
    // O status já diz tudo.
    resposta.destroy();
    return resposta.statusCode ?? 0;
  }
}
