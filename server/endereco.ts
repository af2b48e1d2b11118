import ipaddr from 'ipaddr.js';

/**
 * De quem é um endereço, para contar o que vem dele. Em IPv6 cada casa recebe uma rede /64 inteira, e pode trocar de
 * endereço a cada pedido.
 */
export function donoDoEndereco(ip = ''): string {
  if (!ipaddr.isValid(ip)) return 'desconhecido';
  const endereco = ipaddr.process(ip);
  return endereco instanceof ipaddr.IPv6 ? endereco.parts.slice(0, 4).join(':') : endereco.toString();
}
