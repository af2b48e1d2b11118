import { randomBytes } from 'node:crypto';
import type { Configuracao } from '../../shared/config.ts';
import { buildIceServers } from '../../shared/ice.ts';
import type { ConfiguracaoIce } from './webrtc.ts';

/** Por onde cada conexão do bot passa. Cada uma é um usuário do TURN, com os limites dele só para ela. */
export function iceDoBot({ ice, musica }: Pick<Configuracao, 'ice' | 'musica'>): ConfiguracaoIce {
  const { iceServers } = buildIceServers({ ...ice, name: `bot-musica-${randomBytes(4).toString('hex')}` });
  const temTurn = iceServers.some(({ username }) => username);
  return { iceServers, ...(temTurn && musica.soRelay && { iceTransportPolicy: 'relay' }) };
}
