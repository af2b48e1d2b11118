import { createSocket } from 'node:dgram';
import { lookup } from 'node:dns/promises';
import { createServer, type Server, type ServerResponse } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { criarBaixar } from './baixar.ts';
import type { Rede } from './conexao.ts';
import { criarLookupSeguro, criarResolver, ipPrivado, urlPermitida } from './enderecos.ts';
import { Previas } from './index.ts';
import { lerMetadados } from './metadados.ts';

const html = (res: ServerResponse, cabeca: string, tipo = 'text/html') => {
  res.setHeader('Content-Type', tipo);
  res.end(cabeca);
};

/** Os sites da internet destes testes. */
const PAGINAS: Record<string, (res: ServerResponse) => void> = {
  'site.test/': (res) => html(res, '<title>Um &amp; dois</title></head><meta property="og:title" content="tarde">'),
  'site.test/latina': (res) => {
    res.setHeader('Content-Type', 'text/html; charset=iso-8859-1');
    // No padrão da web, este nome é o do Windows, que tem aspas aqui.
    res.end(Buffer.from('<title>Ação \x93</title>', 'latin1'));
  },
  'site.test/foto': (res) => {
    res.setHeader('Content-Type', 'image/png');
    res.write('não se baixa');
  },
  'site.test/sem-fim': (res) => {
    res.setHeader('Content-Type', 'text/html');
    res.write('<title>Sem fim</title>');
    const mais = setInterval(() => res.write('<meta '.repeat(8000)), 1);
    res.on('close', () => clearInterval(mais));
  },
  'site.test/lenta': (res) => {
    res.setHeader('Content-Type', 'text/html');
    const mais = setInterval(() => res.write(' '), 20);
    res.on('close', () => clearInterval(mais));
  },
  'site.test/para-dentro': (res) => res.writeHead(302, { Location: 'http://meio.test/' }).end(),
  'site.test/1': (res) => res.writeHead(301, { Location: '/2' }).end(),
  'site.test/2': (res) => res.writeHead(302, { Location: '/3' }).end(),
  'site.test/3': (res) => res.writeHead(307, { Location: '/4' }).end(),
  'site.test/4': (res) => res.writeHead(303, { Location: '//www.site.test/5' }).end(),
  'www.site.test/5': (res) => html(res, '<title>Chegou</title>'),
  'site.test/0': (res) => res.writeHead(302, { Location: '/1' }).end(),
};
const NOMES: Record<string, string[]> = {
  'site.test': ['93.184.216.34'],
  'www.site.test': ['2606:2800:220:1::1'],
  'meio.test': ['93.184.216.34', '10.0.0.5'],
};

let internet: Server;
let pedidos: string[] = [];
let rede: Rede;
beforeAll(async () => {
  internet = createServer((req, res) => {
    const onde = `${req.headers.host}${req.url}`;
    pedidos.push(onde);
    const pagina = PAGINAS[onde];
    if (pagina) pagina(res);
    else res.writeHead(404).end();
  });
  await new Promise<void>((pronto) => internet.listen(0, '127.0.0.1', pronto));
  const { port } = internet.address() as AddressInfo;
  const lookup = criarLookupSeguro((host, pronto) => {
    const achados = (NOMES[host] ?? []).map((address) => ({ address, family: address.includes(':') ? 6 : 4 }));
    setImmediate(pronto, null, achados);
  });
  rede = {
    lookup,
    /** Confere o nome como a conexão de verdade, e vai parar no servidor daqui. */
    conectar: ({ host }) =>
      connect({
        host,
        port,
        lookup: (nome, opcoes, pronto) =>
          lookup(nome, opcoes, (falha) =>
            pronto(falha, opcoes.all ? [{ address: '127.0.0.1', family: 4 }] : '127.0.0.1', 4),
          ),
      }),
  };
});
afterAll(() => {
  internet.closeAllConnections();
  internet.close();
});

test('só endereços da internet pública, nas portas da web, podem ser buscados', () => {
  const casos: [string, boolean][] = [
    ['https://site.test/a?b#c', true],
    ['http://site.test:8080/', true],
    ['http://site.test:22/', false],
    ['ftp://site.test/', false],
    ['http://ana:senha@site.test/', false],
    ['http://servidor/', false],
    ['http://impressora.LOCAL/', false],
    ['http://localhost./', false],
    ['http://8.8.8.8/', true],
    ['http://0x7f.1/', false],
    ['http://[::ffff:10.0.0.1]/', false],
    ['http://[2606:4700::1111]/', true],
  ];
  for (const [endereco, pode] of casos) expect(urlPermitida(new URL(endereco)), endereco).toBe(pode);

  const deDentro = ['0.1.2.3', '10.9.9.9', '100.64.0.1', '127.0.0.2', '169.254.1.1', '172.31.0.1', '192.168.1.1'];
  const reservados = ['192.0.77.1', '198.19.0.1', '224.0.0.1', '255.255.255.255', 'nada'];
  const deSeis = ['::', '::1', 'fd00::1', 'fe80::1', 'fec0::1', 'ff02::1', '64:ff9b::a00:1', '2002:a00:1::', '::a00:1'];
  for (const ip of [...deDentro, ...reservados, ...deSeis]) expect(ipPrivado(ip), ip).toBe(true);
});

test('a guarda vale em cada salto e em cada nome, e nenhuma página prende quem busca', async () => {
  const baixar = criarBaixar(rede);
  const casos: [string, string][] = [
    ['http://site.test/para-dentro', 'Endereço interno recusado'],
    ['http://ninguem.test/', 'Endereço interno recusado'],
    ['http://site.test/0', 'Redirecionamentos demais'],
    ['http://site.test/lenta', 'Tempo esgotado'],
    ['sem esquema', 'Endereço inválido'],
  ];
  for (const [endereco, falha] of casos) {
    await expect(baixar(endereco, { timeoutMs: 300 }), endereco).rejects.toThrow(falha);
  }
  expect(await baixar('http://site.test/1')).toMatchObject({ status: 200, url: 'http://www.site.test/5' });
  const semFim = await baixar('http://site.test/sem-fim');
  expect(semFim.corpo.length).toBeLessThan(1024 * 1024);
  const comeco = performance.now();
  expect(lerMetadados(semFim.corpo.toString(), semFim.url)?.titulo).toBe('Sem fim');
  expect(performance.now() - comeco).toBeLessThan(1000);
});

test('nomes que nunca respondem não param as outras buscas de nomes, e o que responde se confere inteiro', async () => {
  const respostas: Record<string, Partial<Record<1 | 28, string[]>>> = {
    'site.test': { 1: ['5db8d822'], 28: [`26064700${'0'.repeat(23)}1`] },
    'so6.test': { 1: [], 28: [`26064700${'0'.repeat(23)}1`] },
    'meio.test': { 1: ['5db8d822', '0a000005'], 28: [] },
    'meio6.test': { 1: ['5db8d822'], 28: [`fd${'0'.repeat(29)}1`] },
  };
  const perguntas: string[] = [];
  const nomes = createSocket('udp4', (pedido, { port, address }) => {
    const fim = pedido.indexOf(0, 12);
    const host = pedido.toString('latin1', 13, fim).replace(/[^\w]/g, '.');
    const tipo = pedido.readUInt16BE(fim + 1) as 1 | 28;
    const achados = respostas[host]?.[tipo];
    perguntas.push(host);
    if (!achados) return;
    const cabeca = Buffer.from([...pedido.subarray(0, 2), 0x81, 0x80, 0, 1, 0, achados.length, 0, 0, 0, 0]);
    const linhas = achados.map((ip) =>
      Buffer.from(`c00c00${tipo === 1 ? '01' : '1c'}00010000003c00${tipo === 1 ? '04' : '10'}${ip}`, 'hex'),
    );
    nomes.send(Buffer.concat([cabeca, pedido.subarray(12, fim + 5), ...linhas]), port, address);
  });
  await new Promise<void>((pronto) => nomes.bind(0, '127.0.0.1', pronto));
  const procurar = criarLookupSeguro(criarResolver([`127.0.0.1:${nomes.address().port}`]));
  const achar = (host: string) =>
    new Promise((pronto) => procurar(host, {}, (falha, achado) => pronto(falha ? falha.code : achado)));

  const mudos = Array.from({ length: 40 }, (_, n) => achar(`mudo${n}.test`));
  const comeco = performance.now();
  await lookup('localhost');
  expect(await Promise.all(['site', 'so6', 'meio', 'meio6'].map((nome) => achar(`${nome}.test`)))).toEqual([
    '93.184.216.34',
    '2606:4700::1',
    'EINTERNO',
    'EINTERNO',
  ]);
  expect(performance.now() - comeco).toBeLessThan(2000);
  // Um aviso a uma sala cheia procura o mesmo nome por cada pessoa.
  perguntas.length = 0;
  await Promise.all(Array.from({ length: 50 }, () => achar('site.test')));
  expect(perguntas.filter((host) => host === 'site.test')).toHaveLength(2);
  for (const mudo of await Promise.all(mudos)) expect(mudo).toMatch(/^E(TIMEOUT|CANCELLED)$/);
  expect(performance.now() - comeco).toBeLessThan(5000);
  nomes.close();
});

test('quem pede muitas prévias espera pelas próprias, e ninguém por elas', async () => {
  const soltar: (() => void)[] = [];
  const buscadas: string[] = [];
  const previas = new Previas({
    async baixar(url) {
      buscadas.push(url.slice(-1));
      await new Promise<void>((pronto) => soltar.push(pronto));
      return { status: 404, tipo: '', corpo: Buffer.alloc(0), url };
    },
  });
  const pedir = (quem: string, paginas: string) =>
    [...paginas].map((pagina) => previas.de(`http://site.test/${pagina}`, quem));
  const daAna = pedir('ana', '1234567');
  const daBia = pedir('bia', '716');
  await new Promise(setImmediate);
  expect(buscadas.join('')).toBe('123476');
  while (buscadas.length < 7 || soltar.length > 0) {
    soltar.shift()?.();
    await new Promise(setImmediate);
  }
  await Promise.all([...daAna, ...daBia]);
  expect(buscadas.join('')).toBe('1234765');
});

test('o cartão diz o que a página diz de si, uma busca para todos', async () => {
  let agora = 0;
  const previas = new Previas({ baixar: criarBaixar(rede), now: () => agora });
  pedidos = [];
  const [um, outro] = await Promise.all([previas.de('http://site.test/#a'), previas.de('http://site.test/#b')]);
  expect(um).toEqual({
    ...{ url: 'http://site.test/', tipo: 'site', titulo: 'Um & dois', descricao: null, imagem: null },
    ...{ site: 'site.test', cor: null, grande: false },
  });
  expect(outro).toEqual(um);
  agora = 6 * 3_600_000 - 1;
  await previas.de('http://site.test/');
  expect(pedidos).toHaveLength(1);
  agora++;
  await previas.de('http://site.test/');
  expect(pedidos).toHaveLength(2);

  expect(await previas.de('http://site.test/latina')).toMatchObject({ titulo: 'Ação “' });
  expect(await previas.de('http://site.test/foto')).toMatchObject({ tipo: 'imagem', imagem: 'http://site.test/foto' });
  expect(await previas.de('http://site.test/nada')).toBeNull();
  expect(await previas.de('http://10.0.0.1/')).toBeNull();
});

test('cada campo vem da primeira fonte que diz algo, limpo e no tamanho', () => {
  const ler = (cabeca: string) => lerMetadados(cabeca, 'https://a.test/b/c');
  expect(
    ler(`<META NAME=description CONTENT='curta'><meta property="og:title" content="">
      <meta name="twitter:title" content=" de &#0;&#x1F600; &AMP;&nbsp;&desconhecida; "><meta name=theme-color content=#FFF>
      <meta property="og:image" content="../i.png?a=1&amp;b=2"><meta content="400" property="og:image:width">`),
  ).toEqual({
    ...{ titulo: 'de 😀 & &desconhecida;', descricao: 'curta', imagem: 'https://a.test/i.png?a=1&b=2', site: null },
    ...{ cor: '#FFF', grande: true },
  });
  expect(ler(`<title>${'a'.repeat(198)} ${'b'.repeat(50)}</title>`)?.titulo).toBe(`${'a'.repeat(198)}…`);
  // Só com espaços, o título escolhido é nenhum; e uma imagem que não é da web também.
  const vazio = '<meta property="og:title" content="  "><title>outro</title><meta property=og:image content=data:,x>';
  expect(ler(vazio)).toBeNull();
  expect(ler('<meta property=og:title content=a content=b>')?.titulo).toBe('b');
  const nomes = '&Aacute;gua &amp; caf&eacute; &frac12; pre&ccedil;o &ndash; &ldquo;s&oacute;&rdquo; &amp;eacute;';
  const escritos = 'Água & café ½ preço – “só” &eacute;';
  expect(ler(`<title>${nomes}</title>`)?.titulo).toBe(escritos);
  expect(ler(`<meta name=description content="${nomes}">`)?.descricao).toBe(escritos);
});

test('um link de vídeo tem a miniatura mesmo que o serviço não responda', async () => {
  const respostas: Record<string, [number, string]> = {
    dQw4w9WgXcQ: [200, '{"title":"Uma aula","author_name":"Canal"}'],
    aaaaaaaaaaa: [404, ''],
    bbbbbbbbbbb: [403, ''],
  };
  const previas = new Previas({
    async baixar(endereco) {
      const id = new URL(new URL(endereco).searchParams.get('url') ?? '').searchParams.get('v') ?? '';
      const [status, corpo] = respostas[id] ?? [500, ''];
      return { status, tipo: 'application/json', corpo: Buffer.from(corpo), url: endereco };
    },
  });
  const casos = [
    ['https://youtu.be/dQw4w9WgXcQ?t=10', { tipo: 'youtube', titulo: 'Uma aula', autor: 'Canal' }],
    ['https://m.youtube.com/watch?v=bbbbbbbbbbb', { titulo: null, videoId: 'bbbbbbbbbbb' }],
    ['https://www.youtube.com/shorts/ccccccccccc', { videoId: 'ccccccccccc' }],
  ] as const;
  for (const [endereco, cartao] of casos) expect(await previas.de(endereco), endereco).toMatchObject(cartao);
  expect(await previas.de('https://www.youtube.com/embed/aaaaaaaaaaa')).toBeNull();
});
