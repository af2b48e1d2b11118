import { dirname, join } from 'node:path';
import { Amigos } from '../shared/amigos/index.ts';
import { Anexos } from '../shared/anexos/index.ts';
import { Pasta } from '../shared/arquivos.ts';
import { Atividades, type Buscar, Capas, Steam } from '../shared/atividades/index.ts';
import * as bot from '../shared/bot-musica.ts';
import { Comunidade } from '../shared/comunidade/index.ts';
import type { Configuracao } from '../shared/config.ts';
import { Contas } from '../shared/contas/index.ts';
import { criarCorreio } from '../shared/correio/index.ts';
import { CotaDeTexto } from '../shared/cota-de-texto.ts';
import { abrir, escritoEm } from '../shared/db/index.ts';
import { Doacoes } from '../shared/doacoes/index.ts';
import { MercadoPago } from '../shared/doacoes/mercado-pago.ts';
import { ultimaHoraCerta } from '../shared/estatisticas.ts';
import { Eventos } from '../shared/eventos/index.ts';
import { Exclusoes } from '../shared/exclusoes.ts';
import { Feedbacks } from '../shared/feedbacks.ts';
import { Figurinhas } from '../shared/figurinhas.ts';
import * as fundador from '../shared/fundador.ts';
import type { Log } from '../shared/log.ts';
import { Loja } from '../shared/loja/index.ts';
import { Midia } from '../shared/midia.ts';
import { criarBaixar } from '../shared/previas/baixar.ts';
import { Previas } from '../shared/previas/index.ts';
import { Push } from '../shared/push.ts';
import { vigiarPrazos } from '../shared/relogio.ts';
import { Salas } from '../shared/salas/index.ts';
import { Sons } from '../shared/sons.ts';
import { Transmissoes } from '../shared/transmissoes.ts';
import { Voz } from '../shared/voz.ts';
import { procurarNoutroFio } from './busca/index.ts';
import { garantirFotoDoBot } from './musica/foto.ts';
import { montarMusica } from './musica/montar.ts';

/** O que vem de fora do programa, e um teste põe no lugar. */
export interface DeFora {
  buscar?: Buscar;
  agora?: () => number;
}

/** As regras do sistema, um serviço por assunto, sobre o mesmo banco e o mesmo relógio. */
export function montarServicos(config: Configuracao, log: Log, { buscar, agora }: DeFora) {
  const ultimaEscrita = escritoEm(config.dbPath);
  const db = abrir(config.dbPath);
  const relogio = { now: agora };
  const ultimaVez = ultimaHoraCerta(db) ?? ultimaEscrita;
  const prazosValem = vigiarPrazos({ log, agora, dePe: agora, ultimaVez });
  const contas = new Contas(db, { ...relogio, prazosValem });
  const correio = criarCorreio(config.smtp, { log, nodeEnv: config.nodeEnv });
  fundador.configurar({ db, email: config.fundadorEmail });
  fundador.avisarSemConta(log);
  if (!config.contatoEmail) log('warn', 'CONTATO_EMAIL vazio: as páginas legais ficam sem endereço de contato');

  // Um banco em memória só existe para a conexão que o abriu, e o servidor de dentro do aplicativo é de pouca gente.
  const numFioSo = config.dbPath === ':memory:' || 'electron' in process.versions;
  const busca = numFioSo ? null : procurarNoutroFio(config.dbPath);
  // Os arquivos param na reserva, que é dos textos; os longos, só quando ela mesma está no fim.
  const disco = new Pasta(dirname(config.dbPath), 'fora da pasta do banco', config.reservaBytes / 4);
  const cota = new CotaDeTexto(db, { ...relogio, cabe: (bytes) => disco.cabe(bytes) });
  const salas = new Salas(db, { ...relogio, cota, procurar: busca?.procurar });
  const { canais, cargos } = salas;
  const amigos = new Amigos(db, relogio);
  const comunidade = new Comunidade(db, { ...relogio, contas, salas, fotosPorPessoa: config.fotosPorPessoa });
  const feedbacks = new Feedbacks(db, relogio);

  const pasta = (nome: string) => ({ raiz: join(dirname(config.dbPath), nome), reservaBytes: config.reservaBytes });
  const anexos = new Anexos(db, { ...relogio, ...pasta('anexos'), porPessoa: config.arquivosPorPessoa });
  const midia = new Midia(pasta('midia'));
  const figurinhas = new Figurinhas(db, { ...relogio, ...pasta('figurinhas') });
  const sons = new Sons(db, { ...relogio, ...pasta('sons') });
  const exclusoes = new Exclusoes(db, { anexos, figurinhas, sons, midia, log });
  const previas = new Previas({ baixar: criarBaixar({ site: config.publicUrl }) });
  const push = new Push(db, {
    ...relogio,
    pasta: config.dbPath === ':memory:' ? '' : dirname(config.dbPath),
    contato: config.publicUrl || config.pushContato,
    log,
  });
  const atividades = new Atividades(db, relogio);
  const steam = new Steam({ chave: config.steam.apiKey, buscar });
  const doacoes = new Doacoes(db, { ...relogio, pix: config.pix, ehFundador: fundador.eh, log });
  const loja = new Loja(db, { ...relogio, log });
  const eventos = new Eventos(db, relogio);
  const { accessToken, url } = config.mercadoPago;
  // O Mercado Pago só avisa a endereços com https; sem aviso, a conferência de cada minuto confirma sozinha.
  const urlNotificacao = config.publicUrl.startsWith('https://') ? `${config.publicUrl}/api/doacoes/webhook` : '';
  const mercadoPago = accessToken ? new MercadoPago({ accessToken, url, urlNotificacao }) : null;
  garantirFotoDoBot({ dbPath: config.dbPath, contas, midia, log });
  bot.definirAvatar(contas.buscarUsuario(bot.ID)?.avatar);

  // Um bloqueio entre duas pessoas fecha também a chamada e as telas da conversa delas.
  const voz = new Voz({
    canalDoMembro(canalId, usuarioId) {
      const canal = canais.doMembro(canalId, usuarioId);
      return canal && !amigos.dmBloqueada(canal.sala_id) ? canal : null;
    },
  });
  const musica = montarMusica({ config, voz, salas, log });
  const transmissoes = new Transmissoes({
    ehMembro: (salaId, usuarioId) => salas.ehMembro(salaId, usuarioId) && !amigos.dmBloqueada(salaId),
    estaNoCanal: (canalId, socketId) => voz.canalDoSocket(socketId) === canalId,
    gracaMs: config.rooms.hostGraceMs,
    ...relogio,
  });

  return {
    config,
    log,
    db,
    contas,
    salas,
    canais,
    cargos,
    amigos,
    anexos,
    midia,
    figurinhas,
    sons,
    previas,
    atividades,
    capas: new Capas({ buscar }),
    steam,
    push,
    correio,
    exclusoes,
    comunidade,
    feedbacks,
    doacoes,
    /** Sem ele, quem recebe confere cada doação à mão. */
    mercadoPago,
    loja,
    eventos,
    voz,
    /** Nada quando o servidor não tem o bot de música. */
    musica,
    transmissoes,
    /** Se o relógio merece confiança para tirar o que venceu. */
    prazosValem,
    /** Quem fecha o banco por último é quem junta ao arquivo o que ainda está ao lado dele. */
    async fecharBanco(): Promise<void> {
      await busca?.fechar();
      db.close();
    },
  };
}

export type Servicos = ReturnType<typeof montarServicos>;
