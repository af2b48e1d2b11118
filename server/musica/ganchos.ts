import type { Participante } from '../../shared/protocolo/registros.ts';
import type { SinalDeVoz } from '../../shared/protocolo/sinais-de-voz.ts';
import type { Anuncios } from '../../shared/protocolo/tempo-real.ts';
import type { ParticipanteDaSala } from '../../shared/voz.ts';

/** Por onde o bot, que não tem conexão, chega às páginas. */
export interface GanchosDoBot {
  /** A quem já estava no canal: cada um espera a oferta do bot. */
  avisarEntrada(jaPresentes: readonly Participante[], bot: Participante): void;
  avisarVoz(canalId: string, salaId: string): void;
  avisarSaidaDaVoz(bot: ParticipanteDaSala): void;
  enviarSinal(de: string, para: string, sinal: SinalDeVoz): void;
  emitirPara<Nome extends 'musica:baixar' | 'musica:cancelar'>(
    socketId: string,
    evento: Nome,
    dados: Anuncios[Nome],
  ): void;
  /** Uma mensagem do bot, que não avisa ninguém de mensagem nova. Sem canal, vai ao primeiro da sala. */
  postar(salaId: string, canalId: string | null, texto: string): void;
  /** O cartão em cima da caixa de texto; sem texto, ele some. */
  carregando(salaId: string, canalId: string | null, texto: string | null): void;
}
