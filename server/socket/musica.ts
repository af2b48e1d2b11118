import * as bot from '../../shared/bot-musica.ts';
import { mensagemDe } from '../../shared/log.ts';
import { falha, type Resultado } from '../../shared/protocolo/resultado.ts';
import type { Pedido } from '../../shared/protocolo/tempo-real.ts';
import { PROBLEMA } from '../musica/index.ts';
import type { AvisosDeVoz } from './avisos-de-voz.ts';
import type { Conexao } from './conexoes.ts';
import type { Base } from './contexto.ts';
import type { EntregaDeMensagens } from './mensagens.ts';

const RESPOSTA_MEDIA = ' '.repeat(500);

interface Partes {
  mensagens: EntregaDeMensagens;
  avisosDeVoz: AvisosDeVoz;
}

/** O bot de música não tem conexão: por aqui ele chega às páginas, e elas a ele. */
export function ligarMusica(base: Base, { mensagens, avisosDeVoz }: Partes) {
  const { musica, salas, log, ouvir, tentar, aConexao, paraOCanal } = base;
  const naoEscreveu = (erro: string) => log('warn', 'bot de música não conseguiu escrever', { erro });

  // O bot fala também por conta própria, fora de qualquer pedido: o que falhasse aqui derrubaria o servidor.
  musica?.ligar({
    avisarEntrada(jaPresentes, { canalId, socketId, usuarioId, usuario, cor, avatar, mudo, surdo }) {
      const participante = { socketId, usuarioId, usuario, cor, avatar, mudo, surdo, bot: true } as const;
      for (const presente of jaPresentes) aConexao(presente.socketId).emit('voz:entrou', { canalId, participante });
    },
    avisarVoz: (...canal) => tentar('bot na voz', () => avisosDeVoz.avisarVoz(...canal)),
    avisarSaidaDaVoz: (saiu) =>
      tentar('bot fora da voz', () => avisosDeVoz.avisarSaidaDaVoz(saiu.canalId, saiu.salaId, [saiu])),
    enviarSinal: (de, para, dados) => aConexao(para).emit('voz:sinal', { de, dados }),
    emitirPara: (socketId, evento, dados) => aConexao(socketId).emit(evento, dados),
    postar(salaId, canalId, texto) {
      try {
        const enviada = salas.mensagens.enviarMensagem(salaId, bot.ID, texto, null, canalId);
        if (enviada.ok) mensagens.mostrarNoCanal(salaId, enviada.mensagem);
        else naoEscreveu(enviada.erro);
      } catch (erro) {
        naoEscreveu(mensagemDe(erro));
      }
    },
    carregando: (salaId, canalId, texto) =>
      tentar('cartão do bot', () => paraOCanal(salaId, canalId).emit('musica:carregando', { salaId, canalId, texto })),
  });

  // O aplicativo de alguém busca músicas pela internet da casa dela.
  ouvir('musica:sou-baixador', ({ id, data }) => musica?.remoto.registrar(id, data.conta.id));
  ouvir('musica:dados', ({ id }, resposta) => musica?.remoto.aoDados(id, resposta));
  ouvir('musica:falhou', ({ id }, resposta) => musica?.remoto.aoFalhar(id, resposta));

  return {
    /** A resposta do bot a um texto, ou nada quando é uma mensagem como as outras. Só um comando espera por ela. */
    comandar(
      { data: { conta } }: Conexao,
      { salaId, canalId, texto, anexoId }: Pedido<'chat:enviar'>,
    ): Promise<Resultado> | Resultado | null {
      if (!musica || !texto || anexoId || !musica.ehComando(texto)) return null;
      // Onde a pessoa não escreve, quem recusa é o próprio canal.
      if (canalId && !salas.mensagens.ondeEscrever(salaId, conta.id, canalId).ok) return null;
      // O que o bot responde também fica guardado, e é por conta de quem pergunta.
      const semCota = salas.cota.recusa(conta.id, RESPOSTA_MEDIA);
      if (semCota) return falha(semCota);
      const falhou = (erro: unknown) => {
        log('error', 'bot de música: comando falhou', { erro: mensagemDe(erro) });
        return falha(PROBLEMA);
      };
      try {
        const resposta = musica.comando({ usuario: conta, salaId, canalId: canalId || null, texto });
        return resposta instanceof Promise ? resposta.catch(falhou) : resposta;
      } catch (erro) {
        return falhou(erro);
      }
    },
  };
}

export type BotNoChat = ReturnType<typeof ligarMusica>;
