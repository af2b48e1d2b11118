import { falha } from '../../shared/protocolo/resultado.ts';
import { aCada } from '../../shared/relogio.ts';
import type { GanchosDeTempoReal } from '../ganchos.ts';
import { juntarPorChave } from '../juntar.ts';
import { guardarAbertura } from './abertura.ts';
import { criarAtividades } from './atividades.ts';
import { criarAvisosDeTela } from './avisos-de-tela.ts';
import { criarAvisosDeVoz } from './avisos-de-voz.ts';
import { ligarChat } from './chat.ts';
import { type Conexao, Conexoes, nomeDaSala, quarto } from './conexoes.ts';
import type { Base } from './contexto.ts';
import { criarConferencia } from './direitos.ts';
import { ligarEncaminhamento } from './encaminhar.ts';
import { criarEnvio } from './envio.ts';
import { juntarEscritas } from './escritas.ts';
import { criarExperiencia } from './experiencia.ts';
import { vigiarFilasDeSaida } from './fila-de-saida.ts';
import { criarFunil } from './funil.ts';
import { ligarLigacaoDireta } from './ligacao-direta.ts';
import { criarLimites } from './limites.ts';
import { criarEntregaDeMensagens } from './mensagens.ts';
import { ligarMusica } from './musica.ts';
import type { OpcoesDoTempoReal } from './opcoes.ts';
import { criarPerfilAoVivo } from './perfil.ts';
import { criarPresenca } from './presenca.ts';
import { criarSaida } from './saida.ts';
import { ligarSonsDaSala } from './sons-da-sala.ts';
import { ligarTransmissoes } from './transmissoes.ts';
import { ligarVoz } from './voz.ts';

const COLETA_MS = 15_000;
const EXPERIENCIA_MS = 60_000;
const STEAM_MS = 60_000;
const AVISOS_PERDIDOS_MS = 1000;
/** De uma conta, em todas as páginas e aparelhos dela. */
const CONEXOES_MAX = 30;

/** O lado do servidor da conexão em tempo real: confere quem é, o que pode, e leva a cada um o que mudou. */
export function montarSocket(opcoes: OpcoesDoTempoReal) {
  // Aqui só se medem intervalos: um relógio acertado não cala ninguém.
  const { io, contas, salas, anexos, musica, turnos, config, log, agora = () => performance.now() } = opcoes;
  const conexoes = new Conexoes(io);
  const limites = criarLimites(config, agora);
  const funil = criarFunil(log, limites, turnos);
  const base: Base = { ...opcoes, ...criarEnvio(opcoes), ...funil, conexoes, limites, agora };

  const presenca = criarPresenca(base);
  const atividades = criarAtividades(base, { presenca });
  const mensagens = criarEntregaDeMensagens(base);
  ligarEncaminhamento(base, { mensagens });
  const ligacaoDireta = ligarLigacaoDireta(base);
  const avisosDeVoz = criarAvisosDeVoz(base, { presenca, ligacaoDireta });
  ligarChat(base, { mensagens, botNoChat: ligarMusica(base, { mensagens, avisosDeVoz }) });
  const avisosDeTela = criarAvisosDeTela(base);
  const telas = ligarTransmissoes(base, { avisosDeVoz, avisosDeTela });
  const sonsDaSala = ligarSonsDaSala(base);
  const voz = ligarVoz(base, { presenca, avisosDeVoz, telas, sonsDaSala, ligacaoDireta });
  const conferirDireitos = criarConferencia(base, { avisosDeVoz, voz, telas });
  const saida = criarSaida(base, { presenca, atividades, voz, telas, conferirDireitos });
  const aoMudarPerfil = criarPerfilAoVivo(base);
  const experiencia = criarExperiencia(base, { aoMudarPerfil });

  const { ouvir, escutar, tentar } = base;
  let trocandoDeVersao = false;

  ouvir('sala:entrar', (conexao, { salaId }) => {
    const { id } = conexao.data.conta;
    if (!salas.ehMembro(salaId, id)) return falha('Sala não encontrada.');
    conexao.join(nomeDaSala(salaId));
    const presencas = presenca.presencasDaSala(salaId);
    conexao.emit('sala:presenca', { salaId, ...presencas });
    presenca.avisarPresenca(salaId);
    atividades.mostrarDeNovo(id);
    return {
      ok: true,
      marca: base.marcaDe([salaId]),
      ...presencas,
      transmissoes: avisosDeTela.transmissoesPara(salaId, id),
      atividades: atividades.atividadesDaSala(salaId),
      ouvindo: atividades.ouvindoNaSala(salaId),
    };
  });

  // A voz e as transmissões seguem com outra sala na tela.
  ouvir('sala:sair', (conexao, { salaId }) => {
    conexao.leave(nomeDaSala(salaId));
  });

  /**
   * Depois de uma troca de rede, a conexão antiga da página ainda parece viva por um tempo, e seguraria o lugar
   * dela na voz como se fosse outro aparelho.
   */
  function encerrarAnterior({ id, data, handshake }: Conexao): void {
    const antiga = conexoes.da(data.conta.id).find((outra) => outra.id === handshake.auth.anterior);
    if (antiga && antiga.id !== id) antiga.disconnect(true);
  }

  /**
   * Cada conexão recebe tudo de novo. De quem tem demais sai a mais antiga, menos a que está numa chamada; a página
   * dela volta quando alguém olhar para ela.
   */
  function encerrarSobras({ data }: Conexao): void {
    const dela = conexoes.da(data.conta.id);
    if (dela.length <= CONEXOES_MAX) return;
    const quietas = dela.filter(({ id }) => opcoes.voz.canalDoSocket(id) === null);
    for (const sobra of quietas.slice(0, dela.length - CONEXOES_MAX)) sobra.disconnect(true);
  }

  function receber(conexao: Conexao): void {
    const { id } = conexao.data.conta;
    conexao.join(quarto(id));
    const primeira = conexoes.somar(conexao);
    // Enquanto a conexão se fecha, ainda se sabe que salas ela tinha abertas.
    conexao.on('disconnecting', () => {
      tentar('aplicativo que busca músicas', () => musica?.remoto.remover(conexao.id));
      if (!trocandoDeVersao) saida.aoDesconectar(conexao);
    });
    encerrarAnterior(conexao);
    encerrarSobras(conexao);
    if (primeira) {
      presenca.lembrarStatus(id);
      presenca.avisarPresencaDeTodoJeito(id);
    }
    const marca = base.marcaDe(salas.idsDasSalasDoUsuario(id));
    conexao.emit('servidor:versao', { versao: config.version, gitSha: config.gitSha, marca, conta: id });
    escutar(conexao);
  }

  juntarEscritas(io, tentar);
  vigiarFilasDeSaida(io, conexoes, log);
  guardarAbertura(base);
  io.on('connection', (conexao: Conexao) => {
    try {
      receber(conexao);
    } catch (erro) {
      tentar('entrada', () => {
        throw erro;
      });
      // Pela metade ela não serve; a página tenta de novo.
      conexao.conn.close();
    }
  });

  const coletar = () => {
    tentar('transmissões vencidas', telas.encerrarVencidas);
    tentar('limites', limites.varrer);
    if (!opcoes.prazosValem()) return;
    tentar('sessões expiradas', () => contas.sessoes.limparSessoesExpiradas());
    tentar('anexos órfãos', () => anexos.limparOrfaos());
    tentar('anexos vencidos', () => {
      const quantos = anexos.expirarVencidos();
      if (quantos) log('info', 'anexos expirados (30 dias)', { quantos });
    });
  };
  const relogios = [
    aCada(COLETA_MS, coletar, { log, falha: 'coleta falhou' }),
    aCada(EXPERIENCIA_MS, experiencia.contarTempo, { log, falha: 'experiência falhou' }),
    aCada(STEAM_MS, atividades.conferirSteam, { log, falha: 'steam: "jogando agora" falhou', campo: 'erro' }),
  ];

  /** As duas conexões ao Redis voltam quase juntas. */
  const acertarComAsOutras = juntarPorChave(
    { onde: 'avisos perdidos', log, intervalo: AVISOS_PERDIDOS_MS },
    saida.aoPerderAvisos,
  );

  const ganchos: GanchosDeTempoReal = {
    aoMudarSala: base.aoMudarSala,
    aoMembrosDaSala: base.aoMembrosDaSala,
    aoUsuario: base.aoUsuario,
    aoTodos: base.aoTodos,
    marcaDe: base.marcaDe,
    statusVisivel: presenca.statusVisivel,
    verAgora: presenca.verAgora,
    conectado: (usuarioId) => conexoes.tem(usuarioId),
    aoMudarPerfil,
    aoTrocarStatus: atividades.aoTrocarStatus,
    aoExcluirCanal: saida.aoExcluirCanal,
    aoNovaMensagem: mensagens.aoNovaMensagem,
    aoMudarDireitos: saida.aoMudarDireitos,
    aoSairDaSala: saida.aoSairDaSala,
    aoExcluirSala: saida.aoExcluirSala,
    aoEncerrarConta: saida.aoEncerrarConta,
    aoEncerrarSessao: saida.aoEncerrarSessao,
  };

  return {
    ganchos,
    relogios,
    contarOnline: presenca.contarOnline,
    aoPerderAvisos: () => void acertarComAsOutras(''),
    // Os trabalhos dos relógios, para quem precisa deles agora.
    coletar,
    contarTempo: experiencia.contarTempo,
    conferirSteam: atividades.conferirSteam,
    /** Daqui em diante quem se desliga já está a caminho da versão nova, e ninguém precisa saber. */
    aoTrocarDeVersao(): void {
      trocandoDeVersao = true;
    },
  };
}
