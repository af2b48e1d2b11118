import { io as ligarCliente, type Socket } from 'socket.io-client';
import type { DeFora } from '../server/servicos.ts';
import { Contas } from '../shared/contas/index.ts';
import type { Banco } from '../shared/db/banco.ts';
import type { Mensagem } from '../shared/protocolo/registros.ts';
import type { Anuncios, NomeDeAnuncio, NomeDePedido, PedidoEnviado, Resposta } from '../shared/protocolo/tempo-real.ts';
import { Salas } from '../shared/salas/index.ts';
import { subirMontagem } from './montagem.ts';

type Ouvido = { [Nome in NomeDeAnuncio]: [Nome, Anuncios[Nome]] }[NomeDeAnuncio];

/** Uma página ligada ao tempo real, com tudo o que ouviu até agora. */
export class Cliente {
  readonly socket: Socket;
  private ouvidos: Ouvido[] = [];

  constructor(socket: Socket) {
    this.socket = socket;
    socket.onAny((evento, dados) => this.ouvidos.push([evento, dados]));
  }

  get id(): string {
    return this.socket.id ?? '';
  }

  pedir<Nome extends NomeDePedido>(evento: Nome, dados?: PedidoEnviado<Nome>): Promise<Resposta<Nome>> {
    return this.socket.timeout(3000).emitWithAck(evento, dados);
  }

  /** Escreve uma mensagem, que não pode ser recusada. */
  async escrever(dados: PedidoEnviado<'chat:enviar'>): Promise<Mensagem> {
    const enviada = await this.pedir('chat:enviar', dados);
    if (!enviada.ok || !enviada.mensagem) throw new Error(enviada.ok ? 'virou um comando' : enviada.erro);
    return enviada.mensagem;
  }

  /** O que chegou desde a última vez. A resposta a um pedido só vem depois de tudo o que saiu antes dela. */
  async ouviu(): Promise<Ouvido[]> {
    await this.pedir('som:tocar');
    return this.ouvidos.splice(0);
  }

  async ouviuDe<Nome extends NomeDeAnuncio>(evento: Nome): Promise<Anuncios[Nome][]> {
    return (await this.ouviu()).flatMap(([nome, dados]) => (nome === evento ? [dados as Anuncios[Nome]] : []));
  }

  /** Sem `sala:presenca`, que junta várias mudanças e chega quando pode. */
  async nomes(): Promise<string[]> {
    return (await this.ouviu()).flatMap(([nome]) => (nome === 'sala:presenca' ? [] : [nome]));
  }
}

/** Uma conexão que não volta sozinha: cada teste decide quando. */
export const abrirSocket = (url: string, auth: object, extraHeaders: Record<string, string> = {}): Socket =>
  ligarCliente(url, { auth, extraHeaders, transports: ['websocket'], reconnection: false, forceNew: true });

export async function entrar(socket: Socket): Promise<Cliente> {
  const cliente = new Cliente(socket);
  await new Promise<void>((pronto, falhar) => {
    socket.once('connect', pronto);
    socket.once('connect_error', falhar);
  });
  return cliente;
}

/** Uma pessoa com o cadastro completo, que se chama pelo próprio id; responde o token de uma sessão dela. */
export function criarPessoa(db: Banco, id: string): string {
  db.prepare(
    `INSERT OR IGNORE INTO usuarios
       (id, email, usuario, senha_hash, cor, criado_em, nome_completo, nascimento, termos_aceitos_em)
     VALUES (?, ?, ?, '!', '#000000', 0, 'x', '1990-01-01', 1)`,
  ).run(id, `${id}@x.test`, id);
  return new Contas(db).sessoes.criarSessao(id, 'teste').token;
}

/** Uma sala com estas pessoas, que já existem; a primeira é a dona. */
export function criarSala(db: Banco, ...pessoas: string[]) {
  const criada = new Salas(db).criar(pessoas[0] ?? '', { nome: 'Sala' });
  if (!criada.ok) throw new Error(criada.erro);
  const { id } = criada.sala;
  for (const outra of pessoas.slice(1)) {
    db.prepare(`INSERT INTO membros (sala_id, usuario_id, papel, entrou_em) VALUES (?, ?, 'membro', 0)`).run(id, outra);
  }
  const canais = db.prepare<{ id: string }>('SELECT id FROM canais WHERE sala_id = ? ORDER BY tipo').all(id);
  const [texto = '', voz = ''] = canais.map((canal) => canal.id);
  return { id, texto, voz };
}

/** O tempo real do servidor inteiro, com um relógio que só anda quando mandam. Toda pessoa se chama pelo próprio id. */
export async function subirTempoReal(ambiente: Record<string, string> = {}, { buscar }: Pick<DeFora, 'buscar'> = {}) {
  let relogio = Date.now();
  const montagem = await subirMontagem(
    { CHAT_BURST: '1000', EVENTOS_BURST: '100000', MUSICA_ATIVA: '0', ...ambiente },
    { buscar, agora: () => relogio },
  );
  const { db } = montagem;

  const pessoa = (id: string) => criarPessoa(db, id);
  const clientes: Socket[] = [];
  function abrirConexao(auth: object, headers?: Record<string, string>): Socket {
    const socket = abrirSocket(montagem.url, auth, headers);
    clientes.push(socket);
    return socket;
  }

  return {
    ...montagem,
    pessoa,
    abrirConexao,
    avancar(ms: number) {
      relogio += ms;
    },
    ligar: (id: string, auth: object = {}): Promise<Cliente> => entrar(abrirConexao({ token: pessoa(id), ...auth })),
    criarSala(...pessoas: string[]) {
      pessoas.forEach(pessoa);
      return criarSala(db, ...pessoas);
    },
    async fechar() {
      for (const socket of clientes) socket.close();
      await montagem.fechar();
    },
  };
}

export type TempoRealDeTeste = Awaited<ReturnType<typeof subirTempoReal>>;
