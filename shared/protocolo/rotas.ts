import type { Lido } from './campos.ts';
import { amigos } from './rotas/amigos.ts';
import { anexos } from './rotas/anexos.ts';
import { atividades } from './rotas/atividades.ts';
import { auth } from './rotas/auth.ts';
import { canais } from './rotas/canais.ts';
import { cargos } from './rotas/cargos.ts';
import { comunidade } from './rotas/comunidade.ts';
import { conta } from './rotas/conta.ts';
import { convites } from './rotas/convites.ts';
import { doacoes } from './rotas/doacoes.ts';
import { eventos } from './rotas/eventos.ts';
import { feedback } from './rotas/feedback.ts';
import { figurinhas } from './rotas/figurinhas.ts';
import { imagens } from './rotas/imagens.ts';
import { loja } from './rotas/loja.ts';
import { mensagens } from './rotas/mensagens.ts';
import { musica } from './rotas/musica.ts';
import { perfil } from './rotas/perfil.ts';
import { previas } from './rotas/previas.ts';
import { push } from './rotas/push.ts';
import { salas } from './rotas/salas.ts';
import { sons } from './rotas/sons.ts';

export type * from './rotas/amigos.ts';
export type * from './rotas/anexos.ts';
export type * from './rotas/atividades.ts';
export type * from './rotas/comunidade.ts';
export type * from './rotas/convites.ts';
export type * from './rotas/doacoes.ts';
export type * from './rotas/eventos.ts';
export type * from './rotas/figurinhas.ts';
export type * from './rotas/loja.ts';
export type * from './rotas/mensagens.ts';
export type * from './rotas/salas.ts';
export type * from './rotas/sons.ts';

/** Cada rota da API JSON, com o que lê e o que responde. As páginas só importam daqui tipos. */
export const rotas = {
  ...auth,
  ...conta,
  ...perfil,
  ...salas,
  ...convites,
  ...mensagens,
  ...canais,
  ...cargos,
  ...amigos,
  ...anexos,
  ...imagens,
  ...figurinhas,
  ...sons,
  ...musica,
  ...previas,
  ...atividades,
  ...push,
  ...comunidade,
  ...feedback,
  ...doacoes,
  ...loja,
  ...eventos,
};

type Rotas = typeof rotas;
export type NomeDeRota = keyof Rotas;

/** O pedido como o servidor o lê. */
export type PedidoDaRota<Nome extends NomeDeRota> = Lido<Rotas[Nome]['campos']>;

export type RespostaDaRota<Nome extends NomeDeRota> = NonNullable<Rotas[Nome]['resposta']>;
