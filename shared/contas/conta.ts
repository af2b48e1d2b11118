import type { Banco } from '../db/banco.ts';
import type { Banimento } from '../protocolo/comunidade.ts';
import type { StatusEscolhido } from '../protocolo/registros.ts';

/** Uma conta como os serviços a conhecem. Nunca sai inteira para um cliente: tem e-mail e dados cadastrais. */
export interface Conta {
  id: string;
  email: string;
  usuario: string;
  codigo: string | null;
  cor: string;
  avatar: string | null;
  capa: string | null;
  somEntrada: string | null;
  status: StatusEscolhido;
  xp: number;
  vozSegundos: number;
  fundo: string | null;
  criado_em: number;
  visto_em: number | null;
  doadorEm: number | null;
  doadorTag: number;
  doadorNivel: number;
  doadorCentavos: number;
  nomeCompleto: string | null;
  nascimento: string | null;
  termosAceitosEm: number | null;
  steamId: string | null;
  steamNome: string | null;
  steamMostrar: number;
  parceiroEm: number | null;
  pontos: number;
  bio: string | null;
  atividadeVisivel: number;
}

const SELECIONAR = `
  SELECT id, email, usuario, codigo, cor, avatar, capa, som_entrada AS somEntrada, status, xp,
    voz_segundos AS vozSegundos, fundo, criado_em, visto_em, doador_em AS doadorEm, doador_tag AS doadorTag,
    doador_nivel AS doadorNivel, doador_centavos AS doadorCentavos, nome_completo AS nomeCompleto, nascimento,
    termos_aceitos_em AS termosAceitosEm, steam_id AS steamId, steam_nome AS steamNome, steam_tag AS steamMostrar,
    parceiro_em AS parceiroEm, pontos, bio, atividade_visivel AS atividadeVisivel
  FROM usuarios`;

/** Quem é a pessoa: o que o servidor inteiro pergunta às contas. */
export class ContasBase {
  readonly db: Banco;
  readonly now: () => number;
  /** Se o relógio merece confiança para tirar o que venceu. */
  readonly prazosValem: () => boolean;

  constructor(
    db: Banco,
    { now = Date.now, prazosValem = () => true }: { now?: () => number; prazosValem?: () => boolean } = {},
  ) {
    this.db = db;
    this.now = now;
    this.prazosValem = prazosValem;
  }

  buscarUsuario(id: string): Conta | undefined {
    return this.db.prepare<Conta>(`${SELECIONAR} WHERE id = ?`).get(id);
  }

  /** De onde a conta foi banida: do serviço inteiro ('conta') ou só da comunidade ('comunidade'). */
  banimento(id: string): Banimento | null | undefined {
    return this.db.prepare<{ banido: Banimento | null }>('SELECT banido FROM usuarios WHERE id = ?').get(id)?.banido;
  }

  marcarVisto(id: string): void {
    this.db.prepare('UPDATE usuarios SET visto_em = ? WHERE id = ?').run(this.now(), id);
  }
}
