import type { LookupAddress } from 'node:dns';
import { Resolver as ServidorDeNomes } from 'node:dns/promises';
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

export type Resolver = (host: string, pronto: (falha: Error | null, achados: LookupAddress[]) => void) => void;

const PRAZO_DO_NOME_MS = 3000;

/**
 * Pergunta direto ao servidor de nomes. O resolvedor do sistema atende dois nomes de cada vez, no processo inteiro: uns
 * quantos que nunca respondem, escritos por qualquer um, parariam também as doações e os e-mails.
 */
async function perguntar(host: string, servidores?: readonly string[]): Promise<LookupAddress[]> {
  const nomes = new ServidorDeNomes({ timeout: PRAZO_DO_NOME_MS / 3, tries: 2 });
  if (servidores) nomes.setServers(servidores);
  const prazo = setTimeout(() => nomes.cancel(), PRAZO_DO_NOME_MS);
  const [v4, v6] = await Promise.allSettled([nomes.resolve4(host), nomes.resolve6(host)]);
  clearTimeout(prazo);
  // Muitos nomes só têm endereços de um dos tipos.
  if (v4.status === 'rejected' && v6.status === 'rejected') throw v4.reason;
  const achados = (respondido: PromiseSettledResult<string[]>, family: 4 | 6) =>
    respondido.status === 'fulfilled' ? respondido.value.map((address) => ({ address, family })) : [];
  return [...achados(v4, 4), ...achados(v6, 6)];
}

/** Um aviso a uma sala cheia procura centenas de vezes o mesmo nome: enquanto ele não vem, a pergunta é uma só. */
export function criarResolver(servidores?: readonly string[]): Resolver {
  const perguntados = new Map<string, Promise<LookupAddress[]>>();
  return (host, pronto) => {
    let pergunta = perguntados.get(host);
    if (!pergunta) {
      pergunta = perguntar(host, servidores).finally(() => perguntados.delete(host));
      perguntados.set(host, pergunta);
    }
    pergunta.then(
      (achados) => pronto(null, achados),
      (falha) => pronto(falha, []),
    );
  };
}

/**
 * A busca de nomes das conexões que vão a endereços dados por alguém. Um nome que também responde com um endereço
 * interno é recusado inteiro, e a conexão só conhece o endereço conferido.
 */
export const criarLookupSeguro =
  (resolver = criarResolver()) =>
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
