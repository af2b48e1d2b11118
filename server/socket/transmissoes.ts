import { falha } from '../../shared/protocolo/resultado.ts';
import { cortar } from '../../shared/regras/texto.ts';
import type { TransmissaoViva } from '../../shared/transmissoes.ts';
import type { ParticipanteDaSala } from '../../shared/voz.ts';
import type { AvisosDeTela } from './avisos-de-tela.ts';
import type { AvisosDeVoz } from './avisos-de-voz.ts';
import { type Conexao, nomeDaSala, type PessoaConectada } from './conexoes.ts';
import type { Base } from './contexto.ts';

/** O log mostra a quem era um sinal recusado, e o que veio no lugar do id pode ser enorme. */
const ID_MAX = 40;

const espectador = ({ id, usuario, cor }: PessoaConectada) => ({ id, usuario, cor });

interface Partes {
  avisosDeVoz: AvisosDeVoz;
  avisosDeTela: AvisosDeTela;
}

/** Telas e câmeras: quem transmite, quem assiste, e os sinais entre os dois. O vídeo não passa por aqui. */
export function ligarTransmissoes(base: Base, { avisosDeVoz, avisosDeTela }: Partes) {
  const { salas, canais, amigos, voz, transmissoes, conexoes, limites, log, receberPassagem } = base;
  const { ouvir, aConexao, aoUsuario } = base;
  const { avisarTransmissoes } = avisosDeTela;

  /** A lista de transmissões e, no canal, a marca de quem está assistindo. */
  function avisarMudanca({ salaId, canalId }: Pick<TransmissaoViva, 'salaId' | 'canalId'>): void {
    avisarTransmissoes(salaId, canalId);
    if (canalId) avisosDeVoz.avisarVoz(canalId, salaId);
  }

  /** Ouvem também os que assistiam antes de uma troca de versão e esperam para religar. */
  function avisarFim({ id, espectadores, aReligar }: TransmissaoViva): void {
    const esperando = [...aReligar].flatMap((usuarioId) => conexoes.da(usuarioId).map((conexao) => conexao.id));
    for (const socketId of new Set([...espectadores.keys(), ...esperando])) {
      aConexao(socketId).emit('stream:encerrada', { id });
    }
  }

  /** Quando é o servidor que encerra, quem transmitia também precisa saber. */
  function avisarFimATodos(transmissao: TransmissaoViva): void {
    const { id, hostSocket } = transmissao;
    if (hostSocket) aConexao(hostSocket).emit('stream:encerrada', { id });
    avisarFim(transmissao);
  }

  function avisarEspectadorSaiu({ id, hostSocket }: TransmissaoViva, socketEspectador: string): void {
    if (hostSocket) aConexao(hostSocket).emit('stream:espectador-saiu', { id, socketEspectador });
  }

  /** Quem deixa um canal de voz deixa também o que transmitia e o que assistia nele. */
  function largarTransmissoes({ socketId, canalId }: ParticipanteDaSala): boolean {
    const encerradas = transmissoes.encerrarAoSairDoCanal(socketId, canalId);
    for (const transmissao of encerradas) avisarFimATodos(transmissao);
    const largadas = transmissoes.pararDeAssistirAoSairDoCanal(socketId, canalId);
    for (const transmissao of largadas) {
      avisarEspectadorSaiu(transmissao, socketId);
      aConexao(socketId).emit('stream:espectador-saiu', { id: transmissao.id, socketEspectador: socketId });
    }
    return encerradas.length + largadas.length > 0;
  }

  /** Pessoas que saíram juntas de um canal. */
  function encerrarTransmissoesDaVoz(...saidos: ParticipanteDaSala[]): void {
    const [uma] = saidos.filter(largarTransmissoes);
    if (uma) avisarMudanca(uma);
  }

  /** O que sobra depois de todos saírem da voz, quando o canal acabou ou a pessoa já não é da sala. */
  function encerrarTodas(quais: Parameters<typeof transmissoes.encerrarTodas>[0]): void {
    for (const transmissao of transmissoes.encerrarTodas(quais)) {
      avisarFimATodos(transmissao);
      avisarMudanca(transmissao);
    }
  }

  /** O transmissor e o espectador montam de novo a ligação entre os dois. */
  function religar(transmissao: TransmissaoViva, socketEspectador: string, quem?: PessoaConectada): void {
    const { id, hostSocket } = transmissao;
    if (!hostSocket) return;
    aConexao(socketEspectador).emit('stream:host-voltou', { id, hostSocket });
    const usuario = quem && { usuario: espectador(quem) };
    aConexao(hostSocket).emit('stream:espectador-entrou', { id, socketEspectador, ...usuario });
  }

  /** Quem assistia antes da troca de versão volta a assistir quando volta ao canal. */
  function religarEspectador(conexao: Conexao, canalId: string): void {
    const { conta } = conexao.data;
    const voltou = transmissoes
      .paraReligar(conta.id, canalId)
      .filter(({ id }) => transmissoes.assistir(id, conexao.id, conta.id).ok);
    for (const transmissao of voltou) religar(transmissao, conexao.id, conta);
    const [primeira] = voltou;
    if (primeira) avisarMudanca(primeira);
  }

  /** Os que já voltaram ao canal antes do transmissor; cada conta, uma vez. Responde se havia alguém. */
  function religarQuemEspera({ id, canalId, aReligar }: TransmissaoViva): boolean {
    const voltaram = voz.doCanal(canalId ?? '').filter(({ usuarioId }) => aReligar.delete(usuarioId));
    for (const { socketId, usuarioId } of voltaram) transmissoes.assistir(id, socketId, usuarioId);
    return voltaram.length > 0;
  }

  /** A conexão caiu: responde as salas cujas listas mudaram. */
  function soltarTransmissoes(socketId: string): string[] {
    const { orfas, saiuDe } = transmissoes.desconectar(socketId);
    const { gracaMs } = transmissoes;
    for (const transmissao of orfas) {
      if (gracaMs <= 0) avisarFim(transmissao);
      else {
        for (const outro of transmissao.espectadores.keys()) {
          aConexao(outro).emit('stream:host-caiu', { id: transmissao.id, gracaMs });
        }
      }
    }
    for (const transmissao of saiuDe) avisarEspectadorSaiu(transmissao, socketId);
    return [...orfas, ...saiuDe].map(({ salaId }) => salaId);
  }

  /** As transmissões cujo dono não voltou a tempo. */
  function encerrarVencidas(): void {
    receberPassagem();
    for (const transmissao of transmissoes.coletar()) {
      avisarFim(transmissao);
      // As listas já estavam sem ela desde a queda; só muda quem ainda aparecia assistindo.
      if (transmissao.espectadores.size > 0) avisarMudanca(transmissao);
      log('info', 'transmissão expirada (host não voltou)', { id: transmissao.id, sala: transmissao.salaId });
    }
  }

  /** Da sala a pessoa é, mas no canal da transmissão já não entra. */
  function perdeuOCanal(id: string, usuarioId: string): boolean {
    const { salaId, canalId } = transmissoes.buscar(id) ?? {};
    return Boolean(canalId && salas.ehMembro(salaId, usuarioId) && !canais.podeAcessar(canalId, usuarioId));
  }

  ouvir('stream:iniciar', (conexao, { salaId, titulo, fonte, tipo }) => {
    const { conta } = conexao.data;
    // A sala pode já não ser a da tela: enquanto o navegador pede licença, a pessoa olha outra.
    if (!salas.ehMembro(salaId, conta.id)) return falha('Sala não encontrada.');
    const participante = voz.participanteDoSocket(conexao.id);
    if (participante?.salaId !== salaId) {
      return falha('Entre num canal de voz para transmitir.', { precisaVoz: true });
    }
    const { canalId } = participante;
    const pedido = { salaId, canalId, usuarioId: conta.id, titulo: titulo || conta.usuario, fonte, tipo };
    const iniciada = transmissoes.iniciar(conexao.id, pedido);
    if (!iniciada.ok) return iniciada;
    const { transmissao } = iniciada;
    const camera = transmissao.tipo === 'camera';
    log('info', camera ? 'câmera ligada' : 'transmissão iniciada', { sala: salaId, por: conta.usuario });
    avisarTransmissoes(salaId, canalId);
    const outro = camera ? undefined : amigos.outroDaDm(salaId, conta.id);
    const pode = outro && limites.podeInterromper('transmitir', conta.id, outro);
    const de = pode && amigos.usuarioPublico(conta.id);
    if (de) aoUsuario(outro, 'dm:transmissao', { salaId, de });
    return { ok: true, transmissao: transmissoes.publica(transmissao), tokenRetomada: transmissao.tokenRetomada };
  });

  ouvir('stream:retomar', (conexao, { id, tokenRetomada }) => {
    const { conta } = conexao.data;
    if (!transmissoes.buscar(id)) receberPassagem();
    // Enquanto a transmissão esperava, as regras do canal podem ter mudado.
    if (perdeuOCanal(id, conta.id)) return falha('Você não tem acesso a esse canal.');
    if (voz.doUsuario(conta.id).some(({ socketId }) => socketId !== conexao.id)) {
      return falha('Você entrou na voz por outro aparelho.');
    }
    const retomada = transmissoes.retomar(id, tokenRetomada, conexao.id, conta.id);
    if (!retomada.ok) return retomada;
    const { transmissao } = retomada;
    conexao.join(nomeDaSala(transmissao.salaId));
    if (religarQuemEspera(transmissao)) avisarMudanca(transmissao);
    else avisarTransmissoes(transmissao.salaId, transmissao.canalId);
    for (const socketId of transmissao.espectadores.keys()) religar(transmissao, socketId);
    return { ok: true, transmissao: transmissoes.publica(transmissao) };
  });

  ouvir('stream:assistir', (conexao, { id }) => {
    const { conta } = conexao.data;
    if (perdeuOCanal(id, conta.id)) return falha('Você não tem acesso a esse canal.');
    const pedida = transmissoes.buscar(id);
    if (pedida && !limites.podeInterromper('assistir', conta.id, pedida.usuarioId)) return falha('Calma aí.');
    // Quem só perdeu o caminho até o transmissor pede de novo, e não está chegando.
    const jaAssistia = pedida?.espectadores.has(conexao.id);
    const assistida = transmissoes.assistir(id, conexao.id, conta.id);
    if (!assistida.ok) return assistida;
    const { transmissao } = assistida;
    const hostSocket = transmissao.hostSocket ?? '';
    const aviso = { id, socketEspectador: conexao.id, ...(!jaAssistia && { usuario: espectador(conta) }) };
    aConexao(hostSocket).emit('stream:espectador-entrou', aviso);
    avisarMudanca(transmissao);
    return { ok: true, transmissao: transmissoes.publica(transmissao), hostSocket };
  });

  ouvir('stream:parar', (conexao, { id }) => {
    const transmissao = transmissoes.pararDeAssistir(id, conexao.id);
    if (!transmissao) return;
    avisarEspectadorSaiu(transmissao, conexao.id);
    avisarMudanca(transmissao);
  });

  ouvir('stream:encerrar', (conexao, { id }) => {
    const transmissao = transmissoes.encerrar(id, conexao.id);
    if (!transmissao) return;
    avisarFim(transmissao);
    avisarMudanca(transmissao);
  });

  ouvir('signal', (conexao, { para, dados }) => {
    const { conta } = conexao.data;
    if (typeof para !== 'string' || !dados || !limites.temFicha('sinal', conexao)) return;
    if (transmissoes.podeSinalizar(conexao.id, para)) {
      if (limites.cabeNaLinha(conexao, para, dados)) aConexao(para).emit('signal', { de: conexao.id, dados });
    } else if (limites.temFicha('sinalRecusado', conexao)) {
      log('warn', 'sinalização bloqueada', { de: conta.usuario, para: cortar(para, ID_MAX) });
    }
  });

  return {
    avisarTransmissoes,
    largarTransmissoes,
    encerrarTransmissoesDaVoz,
    encerrarTodas,
    religarEspectador,
    soltarTransmissoes,
    encerrarVencidas,
  };
}

export type TransmissoesDoTempoReal = ReturnType<typeof ligarTransmissoes>;
