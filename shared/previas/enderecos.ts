import { type LookupAddress, lookup } from 'node:dns';
import { isIP } from 'node:net';
import ipaddr from 'ipaddr.js';

/** Sem porta, é a do protocolo. */
const PORTAS = new Set(['', '80', '443', '8080', '8443']);
const NOME_DE_DENTRO = /(^|\.)(local|internal|localhost)$/i;

/** Se um endereço IP não é da internet pública. O que não é um IP conta como interno. */
export function ipPrivado(ip: string): boolean {
  if (!ipaddr.isValid(ip)) return true;
  // Um IPv4 dentro de um IPv6 vale pelo que está dentro.
  const lido = ipaddr.process(ip);
  if (lido.range() !== 'unicast') return true;
  if (lido instanceof ipaddr.IPv4) return lido.match(ipaddr.IPv4.parseCIDR('192.0.0.0/16'));
  // Fora deste bloco não há ninguém, ou há um endereço interno escrito de outro jeito.
  return !(lido as ipaddr.IPv6).match(ipaddr.IPv6.parseCIDR('2000::/3'));
}

/** Se o servidor pode buscar este endereço, que veio de alguém. O nome se confere de novo ao se conectar. */
export function urlPermitida({ protocol, username, password, port, hostname }: URL): boolean {
  if (!/^https?:$/.test(protocol) || username || password || !PORTAS.has(port)) return false;
  const host = hostname.replace(/^\[|\]$/g, '');
  if (isIP(host)) return !ipPrivado(host);
  return host.includes('.') && !NOME_DE_DENTRO.test(host.replace(/\.$/, ''));
}

type AoAchar = (falha: NodeJS.ErrnoException | null, endereco: string | LookupAddress[], familia?: number) => void;

/** O resolvedor do sistema: o arquivo de hosts vale aqui como vale na conexão. */
export type Resolver = (host: string, pronto: (falha: Error | null, achados: LookupAddress[]) => void) => void;
const doSistema: Resolver = (host, pronto) => lookup(host, { all: true }, pronto);

/**
 * A busca de nomes das conexões que vão a endereços dados por alguém. Um nome que também responde com um endereço
 * interno é recusado inteiro, e a conexão só conhece o endereço conferido.
 */
export const criarLookupSeguro =
  (resolver = doSistema) =>
  (host: string, opcoes: { all?: boolean }, pronto: AoAchar): void =>
    resolver(host, (falha, achados) => {
      const [primeiro] = achados ?? [];
      if (falha) pronto(falha, []);
      else if (!primeiro || achados.some(({ address }) => ipPrivado(address))) {
        pronto(Object.assign(new Error('Endereço interno recusado'), { code: 'EINTERNO' }), []);
      } else if (opcoes.all) pronto(null, [primeiro]);
      else pronto(null, primeiro.address, primeiro.family);
    });

export const lookupSeguro = criarLookupSeguro();
