import { randomBytes } from 'node:crypto';
import { type Banco, transacao } from '../db/banco.ts';
import { gerarCodigo } from '../id.ts';
import { type Log, mensagemDe } from '../log.ts';
import { lancarPontos } from '../loja/pontos.ts';
import { brCode } from '../pix.ts';
import type { DoacaoConfirmada } from '../protocolo/registros.ts';
import { falha, type Resultado } from '../protocolo/resultado.ts';
import type { DoacaoNoPainel, EstadoDaDoacao, MinhaDoacao } from '../protocolo/rotas.ts';
import { centavosDe, DOACOES_POR_VEZ, ESTADOS, MAXIMO, MERCADO_PAGO, nivelDoador, reais } from '../regras/doadores.ts';
import { pontosDaDoacao } from '../regras/pontos.ts';
import { type Pagamento, VALIDADE_MS } from './mercado-pago.ts';
import { MINIMO_CENTAVOS, PlacarDeDoadores } from './placar.ts';

export const LIMITES = {
  minimoCentavos: MINIMO_CENTAVOS,
  maximoCentavos: MAXIMO * 100,
  pendentesPorUsuario: 5,
} as const;
export const INDISPONIVEL = 'As doações estão indisponíveis no momento.';
const MENSAGEM = 'Doacao Quorbel';
/** Os fins de um pagamento que não aconteceu. */
const SEM_PAGAR = new Set<unknown>(['cancelled', 'rejected', 'expired']);
/** O código de uma doação cancelada ainda se paga até o prazo dele, e a notícia disso pode atrasar. */
const DEPOIS_DE_CANCELADA_MS = VALIDADE_MS + 3_600_000;

export interface Doacao extends MinhaDoacao, Pick<DoacaoNoPainel, 'resolvido_por'> {
  usuario_id: string;
  mp_id: string | null;
}

interface Confirmada {
  doacao: Doacao;
  nivelAntes: number;
  nivel: number;
  pontos: number;
}

/** O que um pagamento fez com a doação dele, ou por que não fez nada. */
export type Aplicado =
  | ({ mudou: 'confirmada' } & Confirmada)
  | { mudou: 'cancelada'; doacao: Doacao }
  | { mudou: null; doacao?: Doacao; motivo: string };

interface Opcoes {
  /** De quem recebe: sem a chave, só se doa pelo Mercado Pago. */
  pix: { chave: string; nome: string; cidade: string };
  ehFundador?: (usuarioId: string) => boolean;
  log?: Log;
  now?: () => number;
}

const naoEncontrada = () => falha('Doação não encontrada.');
const jaResolvida = () => falha('Essa doação já foi resolvida.');

const novoTxid = (): string => `QB${gerarCodigo(10)}`;

/**
 * De uma vontade de doar ao agradecimento. Dois processos podem resolver a mesma doação no mesmo instante: quem
 * decide se ela ainda espera é sempre uma transação que já tomou a vez de escrever.
 */
export class Doacoes extends PlacarDeDoadores {
  private readonly opcoes: Opcoes;

  constructor(db: Banco, opcoes: Opcoes) {
    super(db, opcoes);
    this.opcoes = opcoes;
  }

  /** Se a conta abre o painel das doações. */
  ehAdmin(conta: { id: string } | null | undefined): boolean {
    return Boolean(conta?.id) && this.opcoes.ehFundador?.(conta?.id ?? '') === true;
  }

  copiaECola({ centavos, txid }: Pick<Doacao, 'centavos' | 'txid'>): string {
    return brCode({ ...this.opcoes.pix, centavos, txid, mensagem: MENSAGEM });
  }

  /** `pix` é o texto do Pix direto na chave; sem chave configurada, só vale para quem tem outro jeito de pagar. */
  pedir(
    usuarioId: string,
    valor: string | undefined,
    { temOutroPix = false } = {},
  ): Resultado<{ doacao: Doacao; pix: string | null }> {
    const centavos = centavosDe(valor);
    if (Number.isNaN(centavos)) return falha('Digite um valor, por exemplo 10 ou 12,50.');
    if (centavos < LIMITES.minimoCentavos) return falha(`O valor mínimo é ${reais(LIMITES.minimoCentavos)}.`);
    if (centavos > LIMITES.maximoCentavos) {
      return falha(`O valor máximo por doação é ${reais(LIMITES.maximoCentavos)}.`);
    }
    const txid = novoTxid();
    const pix = this.opcoes.pix.chave ? this.copiaECola({ centavos, txid }) : null;
    return transacao(
      this.db,
      () => {
        const pendentes = this.db
          .prepare<{ n: number }>("SELECT count(*) AS n FROM doacoes WHERE usuario_id = ? AND estado = 'pendente'")
          .get(usuarioId);
        if ((pendentes?.n ?? 0) >= LIMITES.pendentesPorUsuario) {
          return falha(
            'Você já tem doações esperando confirmação. Assim que elas forem conferidas, dá para fazer outra.',
          );
        }
        if (!pix && !temOutroPix) return falha(INDISPONIVEL);
        const id = randomBytes(12).toString('base64url');
        this.db
          .prepare('INSERT INTO doacoes (id, usuario_id, centavos, txid, criado_em) VALUES (?, ?, ?, ?, ?)')
          .run(id, usuarioId, centavos, txid, this.now());
        return { ok: true, doacao: this.certa(id), pix };
      },
      { imediata: true },
    );
  }

  minhas(usuarioId: string): MinhaDoacao[] {
    return this.db
      .prepare<MinhaDoacao>(
        `SELECT id, centavos, txid, estado, criado_em, resolvido_em, expira_em FROM doacoes
         WHERE usuario_id = ? ORDER BY criado_em DESC, rowid DESC LIMIT 50`,
      )
      .all(usuarioId);
  }

  /** Quem espera há mais tempo vem primeiro; do que já se resolveu, o mais novo. `depois` continua a partir dessa. */
  listar(estado: string | undefined, depois?: string): DoacaoNoPainel[] {
    const certo: EstadoDaDoacao = estado && Object.hasOwn(ESTADOS, estado) ? (estado as EstadoDaDoacao) : 'pendente';
    const [ordem, adiante] = certo === 'pendente' ? ['ASC', '>'] : ['DESC', '<'];
    const daqui = depois
      ? `AND (d.criado_em, d.rowid) ${adiante} (SELECT criado_em, rowid FROM doacoes WHERE id = ?)`
      : '';
    return this.db
      .prepare<DoacaoNoPainel>(
        `SELECT d.id, d.centavos, d.txid, d.estado, d.criado_em, d.resolvido_em, d.resolvido_por, d.expira_em, d.usuario_id,
           u.usuario, u.codigo, u.email
         FROM doacoes d JOIN usuarios u ON u.id = d.usuario_id
         WHERE d.estado = ? ${daqui}
         ORDER BY d.criado_em ${ordem}, d.rowid ${ordem} LIMIT ${DOACOES_POR_VEZ}`,
      )
      .all(certo, ...(depois ? [depois] : []));
  }

  buscar(id: string): Doacao | null {
    return this.db.prepare<Doacao>('SELECT * FROM doacoes WHERE id = ?').get(id) ?? null;
  }

  private certa(id: string): Doacao {
    const doacao = this.buscar(id);
    if (!doacao) throw new Error('a doação sumiu no meio da operação');
    return doacao;
  }

  /** Faz algo com uma doação que ainda espera, e que ninguém mais resolve enquanto isso. */
  private resolver<Dados extends object>(
    id: string,
    fazer: (doacao: Doacao) => Resultado<Dados>,
    { deQuem, tambemCancelada = false }: { deQuem?: string; tambemCancelada?: boolean } = {},
  ): Resultado<Dados> {
    return transacao(
      this.db,
      () => {
        const doacao = this.buscar(id);
        if (!doacao || (deQuem !== undefined && doacao.usuario_id !== deQuem)) return naoEncontrada();
        const espera = doacao.estado === 'pendente' || (tambemCancelada && doacao.estado === 'cancelada');
        return espera ? fazer(doacao) : jaResolvida();
      },
      { imediata: true },
    );
  }

  private marcar({ id }: Doacao, estado: EstadoDaDoacao, por: string | null, agora: number): Doacao {
    this.db
      .prepare('UPDATE doacoes SET estado = ?, resolvido_em = ?, resolvido_por = ? WHERE id = ?')
      .run(estado, agora, por, id);
    return this.certa(id);
  }

  private creditar(pendente: Doacao, por: string): Confirmada {
    const agora = this.now();
    const doacao = this.marcar(pendente, 'confirmada', por, agora);
    const { id, usuario_id: usuarioId, centavos } = doacao;
    const antes = this.db
      .prepare<{ centavos: number; nivel: number }>(
        'SELECT doador_centavos AS centavos, doador_nivel AS nivel FROM usuarios WHERE id = ?',
      )
      .get(usuarioId);
    const total = (antes?.centavos ?? 0) + centavos;
    const nivel = nivelDoador(total);
    this.db
      .prepare(
        `UPDATE usuarios SET doador_em = ifnull(doador_em, ?), doador_centavos = ?, doador_nivel = ? WHERE id = ?`,
      )
      .run(agora, total, nivel, usuarioId);
    const pontos = pontosDaDoacao(centavos);
    lancarPontos(this.db, usuarioId, pontos, 'doacao', id, agora);
    this.db
      .prepare(
        `INSERT INTO agradecimentos (usuario_id, centavos) VALUES (?, ?)
         ON CONFLICT (usuario_id) DO UPDATE SET centavos = centavos + excluded.centavos`,
      )
      .run(usuarioId, centavos);
    return { doacao, nivelAntes: antes?.nivel ?? 0, nivel, pontos };
  }

  /**
   * O pagamento chegou: o total, o nível e os pontos da pessoa sobem juntos, ou nada muda. Vale também depois de
   * cancelada: o código já estava com a pessoa, e o de um Pix direto na chave nunca vence.
   */
  confirmar(id: string, por: string): Resultado<Confirmada> {
    try {
      return this.resolver(id, (doacao) => ({ ok: true, ...this.creditar(doacao, por) }), { tambemCancelada: true });
    } catch (erro) {
      this.opcoes.log?.('error', 'não consegui confirmar a doação', { id, err: mensagemDe(erro) });
      return falha('Não consegui confirmar agora.');
    }
  }

  /** O que se confirmou sem que a pessoa tenha visto o obrigado, tudo junto. */
  porAgradecer(usuarioId: string): DoacaoConfirmada | null {
    const doado = this.db
      .prepare<{ centavos: number }>('SELECT centavos FROM agradecimentos WHERE usuario_id = ?')
      .get(usuarioId);
    if (!doado) return null;
    const { centavos } = doado;
    const resumo = this.resumo(usuarioId);
    const nivelAntes = nivelDoador(resumo.centavos - centavos);
    return { centavos, nivelAntes, nivel: resumo.nivel, pontos: pontosDaDoacao(centavos), resumo };
  }

  marcarAgradecida(usuarioId: string): void {
    this.db.prepare('DELETE FROM agradecimentos WHERE usuario_id = ?').run(usuarioId);
  }

  cancelar(id: string, por: string): Resultado<{ doacao: Doacao }> {
    return this.resolver(id, (doacao) => ({ ok: true, doacao: this.marcar(doacao, 'cancelada', por, this.now()) }));
  }

  /** A própria pessoa não vai mais pagar. */
  desistir(id: string, usuarioId: string): Resultado {
    return this.resolver(
      id,
      (doacao) => {
        this.marcar(doacao, 'cancelada', null, this.now());
        return { ok: true };
      },
      { deQuem: usuarioId },
    );
  }

  vincularMp(id: string, mpId: string, expiraEm: number): void {
    this.db.prepare('UPDATE doacoes SET mp_id = ?, expira_em = ? WHERE id = ?').run(mpId, expiraEm, id);
  }

  /** As que o Mercado Pago ainda pode resolver; as canceladas por alguém, e não por ele, vêm depois. */
  pendentesMp(): Doacao[] {
    return this.db
      .prepare<Doacao>(
        `SELECT * FROM doacoes
         WHERE mp_id IS NOT NULL AND (estado = 'pendente'
           OR (estado = 'cancelada' AND criado_em > ? AND resolvido_por IS NOT '${MERCADO_PAGO}'))
         ORDER BY estado = 'cancelada', criado_em, rowid LIMIT 100`,
      )
      .all(this.now() - DEPOIS_DE_CANCELADA_MS);
  }

  /** `pagamento` é sempre o que o Mercado Pago respondeu, nunca o que um aviso disse. */
  aplicarPagamento(pagamento: Pagamento): Aplicado {
    const { status } = pagamento;
    const doacao = this.db.prepare<Doacao>('SELECT * FROM doacoes WHERE mp_id = ?').get(String(pagamento.id));
    if (!doacao) return { mudou: null, motivo: 'pagamento sem doação' };
    if (pagamento.external_reference !== doacao.id) return { mudou: null, motivo: 'referência não bate' };
    const acabou = doacao.estado === 'confirmada' || (doacao.estado === 'cancelada' && status !== 'approved');
    if (acabou) return { mudou: null, doacao, motivo: 'já resolvida' };
    const semEfeito = (motivo: string) => ({ mudou: null, doacao: this.buscar(doacao.id) ?? doacao, motivo });
    if (status === 'approved') {
      const pago = Math.round(Number(pagamento.transaction_amount) * 100);
      if (pagamento.currency_id !== 'BRL' || pago !== doacao.centavos) return semEfeito('valor não bate');
      const confirmada = this.confirmar(doacao.id, MERCADO_PAGO);
      return confirmada.ok ? { ...confirmada, mudou: 'confirmada' } : semEfeito(confirmada.erro);
    }
    if (SEM_PAGAR.has(status)) {
      const cancelada = this.cancelar(doacao.id, MERCADO_PAGO);
      return cancelada.ok ? { mudou: 'cancelada', doacao: cancelada.doacao } : semEfeito(cancelada.erro);
    }
    return semEfeito(`ainda ${status}`);
  }
}
