import type { IncomingMessage } from 'node:http';
import ipaddr from 'ipaddr.js';
import type { Configuracao } from '../shared/config.ts';

/**
 * De quem é um endereço, para contar o que vem dele. Em IPv6 cada casa recebe uma rede /64 inteira, e pode trocar de
 * endereço a cada pedido.
 */
export function donoDoEndereco(ip = ''): string {
  if (!ipaddr.isValid(ip)) return 'desconhecido';
  const endereco = ipaddr.process(ip);
  return endereco instanceof ipaddr.IPv6 ? endereco.parts.slice(0, 4).join(':') : endereco.toString();
}

/** De quem é um pedido, pelo endereço que o proxy viu: o que vem antes dele no cabeçalho, o próprio cliente escreve. */
export function donoDoPedido(
  { headers, socket }: Pick<IncomingMessage, 'headers' | 'socket'>,
  { trustProxy }: Pick<Configuracao, 'trustProxy'>,
): string {
  const visto = trustProxy
    ? String(headers['x-forwarded-for'] ?? '')
        .split(',')
        .at(-1)
        ?.trim()
    : '';
  return donoDoEndereco(visto || socket.remoteAddress);
}
