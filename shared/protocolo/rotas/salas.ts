import { texto, verdadeiro } from '../campos.ts';
import type {
  Canal,
  Cargo,
  Categoria,
  LinhaDaSala,
  Membro,
  Mensagem,
  Papel,
  ParticipanteNaLista,
  Sala,
  Transmissao,
} from '../registros.ts';
import type { PessoaComPresenca, Presenca, Relacao } from './amigos.ts';
import { type Feito, le, responde } from './rota.ts';

/** Um membro com a altura dele na hierarquia da sala. */
export type MembroDaSala = Membro & { nivel: number };

/** Uma sala na trilha. */
export interface SalaNaTrilha extends Sala {
  /** Canal → mensagens não lidas, só os que têm alguma; cada conta para em 100. */
  naoLidas: Record<string, number>;
  transmissoes: number;
  emVoz: number;
}

export type PosicaoNoRanking = Pick<
  Membro,
  'id' | 'usuario' | 'codigo' | 'cor' | 'avatar' | 'fundo' | 'xp' | 'vozSegundos' | 'doador' | 'fundador' | 'bot'
>;

export interface EuNaSala {
  permissoes: number;
  nivel: number;
}

/** Tudo o que a tela de uma sala precisa, numa resposta. */
export interface DetalheDaSala {
  marca: string;
  dm: { outro: PessoaComPresenca; relacao: Relacao; bloqueada: boolean } | null;
  sala: LinhaDaSala;
  papel: Papel;
  botMusica: boolean;
  podeFixar: boolean;
  membros: (MembroDaSala & Presenca)[];
  canais: Canal[];
  categorias: Categoria[];
  cargos: Cargo[];
  eu: EuNaSala;
  canalPadrao: string | null;
  lidaAte: number | null;
  mensagens: Mensagem[];
  vozes: Record<string, ParticipanteNaLista[]>;
  transmissoes: Transmissao[];
}

/** Quem está num canal de voz, para quem só olha de fora. */
export interface ParticipanteNaVoz {
  usuarioId: string;
  usuario: string;
  cor: string;
  avatar: string | null;
  mudo: boolean;
  surdo: boolean;
  aoVivo: boolean;
}

/** Sala → canais de voz com alguém. Salas sem ninguém na voz não aparecem. */
export type VozDasSalas = Record<string, { canalId: string; nome: string; participantes: ParticipanteNaVoz[] }[]>;

export const salas = {
  'GET /salas': responde<{ salas: SalaNaTrilha[]; marca: string }>(),
  'POST /salas': le({ nome: texto }).responde<{ sala: LinhaDaSala }>(),
  'GET /voz/salas': responde<{ salas: VozDasSalas }>(),

  'GET /salas/:salaId': responde<DetalheDaSala>(),
  'PATCH /salas/:salaId': le({ nome: texto }).responde<{ sala: LinhaDaSala }>(),
  'DELETE /salas/:salaId': responde<Feito>(),
  'POST /salas/:salaId/silenciar': le({ silenciada: verdadeiro }).responde<Feito>(),
  'GET /salas/:salaId/eu': responde<EuNaSala>(),
  'GET /salas/:salaId/ranking': responde<{ ranking: PosicaoNoRanking[] }>(),

  'GET /salas/:salaId/membros': responde<{ membros: Membro[] }>(),
  'DELETE /salas/:salaId/membros/:alvoId': responde<{ ok: true; saiuSozinho: boolean }>(),
  'POST /salas/:salaId/membros/:alvoId/papel': le({ papel: texto }).responde<Feito>(),
  'POST /salas/:salaId/sair': responde<Feito>(),

  'POST /salas/:salaId/bot-musica': responde<{ ok: true; ativo: boolean }>(),
  'DELETE /salas/:salaId/bot-musica': responde<{ ok: true; ativo: boolean }>(),
};
