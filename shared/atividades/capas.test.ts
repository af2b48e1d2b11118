import { afterEach, beforeEach, expect, test } from 'vitest';
import { type ServicosDeFora, subirServicosDeFora } from '../../testes/de-fora.ts';
import { Capas, capaDaBusca } from './capas.ts';
import { chaves, itemDaBusca } from './nomes.ts';

const LOJA = 'store.steampowered.com/api/storesearch/';
const DEEZER = 'api.deezer.com/search';

let fora: ServicosDeFora;
let capas: Capas;
let agora = 0;
beforeEach(async () => {
  fora = await subirServicosDeFora({});
  agora = 1_700_000_000_000;
  capas = new Capas({ buscar: fora.buscar, now: () => agora, timeoutMs: 1500 });
});
afterEach(() => fora.fechar());

const app = (id: number, name: string) => ({ type: 'app', id, name, tiny_image: `https://x.test/${id}.jpg` });

test('nomes que só diferem na escrita são o mesmo jogo, e o mais exato vence', () => {
  // The last key is the loosest form of a name, with symbols, spacing, numerals and edition
  // suffixes evened out.
  const iguais = [
    ['Pokémon™: Sword (R)', 'pokemon sword'],
    ['CounterStrike2', 'Counter-Strike II'],
    ['Dark Souls III', 'DARK SOULS 3'],
    ['Skyrim', 'Skyrim Special Edition'],
    ['Horizon Complete Edition', 'horizon game of the year edition'],
  ] as const;
  for (const [um, outro] of iguais) expect(chaves(um).at(-1), um).toBe(chaves(outro).at(-1));
  expect(chaves('™ !!')).toEqual([]);
  expect(chaves('Rei X')).not.toEqual(chaves('Rei'));

  // The exact name wins although an edition comes first, and the `sub` entry is skipped despite
  // its exact name. Without item 3, the edition is good enough.
  const itens = [app(1, 'Portal Deluxe Edition'), { ...app(2, 'Portal'), type: 'sub' }, null, app(3, 'Portal')];
  expect(itemDaBusca('portal', itens)?.id).toBe(3);
  expect(itemDaBusca('portal', itens.slice(0, 3))?.id).toBe(1);
  expect(itemDaBusca('porta', itens)).toBeUndefined();
});

test('jogos famosos dispensam a busca; os outros se procuram inteiros e depois separados', async () => {
  const arte = (id: number) => `https://cdn.cloudflare.steamstatic.com/steam/apps/${id}/header.jpg`;
  expect(await capas.jogoInfo('GTA V')).toMatchObject({ url: arte(271590), nome: 'Grand Theft Auto V', alt: null });
  // `nome` is filled in when the official name differs from what was asked, so here it is null.
  expect(await capas.jogoInfo('Grand Theft Auto V')).toMatchObject({ nome: null });
  expect(await capas.jogoInfo(' ™ ')).toBeNull();
  expect(fora.caminhos()).toEqual([]);

  // The id is echoed in the image address, so the assertion shows which id was looked up.
  fora.servicos['itunes.apple.com/lookup'] = (pergunta) => ({
    results: [{ artworkUrl100: `https://x.test/${pergunta.get('id')}.png` }],
  });
  fora.servicos['en.wikipedia.org/api/rest_v1/page/summary/Valorant'] = () => ({
    thumbnail: { source: 'https://x.test/v.png' },
  });
  expect(await capas.jogoInfo('Minecraft 1.20.4')).toEqual({
    url: 'https://x.test/479516143.png',
    capa: null,
    alt: null,
    nome: null,
  });
  expect(await capas.jogoInfo('VALORANT')).toMatchObject({ url: 'https://x.test/v.png' });
  expect([capas.logo('valorant'), capas.logo('GTA V'), capas.logo('Xadrez')]).toEqual([true, false, false]);
  // Discards the requests so far, so the count below covers the store searches alone.
  fora.caminhos();

  // Answers only the separated spelling, so the joined name fails first and a second request is
  // needed.
  fora.servicos[LOJA] = (pergunta) => ({
    items: pergunta.get('term') === 'Vale Das Estrelas 2' ? [app(7, 'Vale das Estrelas™ 2')] : [],
  });
  expect(await capas.jogoInfo('ValeDas_Estrelas2')).toMatchObject({
    url: arte(7),
    alt: 'https://x.test/7.jpg',
    nome: 'Vale das Estrelas 2',
  });
  expect(fora.caminhos()).toEqual([LOJA, LOJA]);
});

test('quem pergunta junto espera junto; o que não se achou se procura de novo em meia hora', async () => {
  let falhar = true;
  fora.servicos[LOJA] = () => (falhar ? 500 : { items: [app(7, 'Xadrez')] });
  // Two spellings asked at the same moment share one request, and a 500 becomes null.
  expect(await Promise.all([capas.jogoInfo('Xadrez'), capas.jogoInfo('xadrez')])).toEqual([null, null]);
  falhar = false;
  // One millisecond short of half an hour, the remembered miss still hides a service that has
  // recovered.
  agora += 30 * 60_000 - 1;
  expect(await capas.jogoInfo('Xadrez')).toBeNull();
  expect(fora.caminhos()).toHaveLength(1);
  agora += 1;
  expect(await capas.jogoInfo('Xadrez')).toMatchObject({ nome: null });
  // A found cover lasts 24 hours, so this lookup adds no request to the one made after the miss
  // expired.
  agora += 24 * 60 * 60_000 - 1;
  await capas.jogoInfo('Xadrez');
  expect(fora.caminhos()).toHaveLength(1);

  // Uma resposta que não termina, ou que não é o que se espera, é não achar.
  for (const resposta of [() => () => {}, () => [], () => ({ items: 'nada' }), () => ({ items: [{ type: 'app' }] })]) {
    // The handler that never finishes is ended by the 1500 ms timeout. The request count in the
    // name keeps earlier cached misses from answering.
    fora.servicos[LOJA] = resposta;
    expect(await capas.jogoInfo(`Jogo ${fora.pedidos.length}`)).toBeNull();
  }
});

test('a capa de uma música é de um disco de quem a canta', async () => {
  const disco = (name: string, cover_medium?: string) => ({ artist: { name }, album: { cover_medium } });
  // The first disc has a cover but the wrong artist, the second the right artist without a cover.
  const itens = [disco('Outro', 'https://x.test/1'), disco('Toquinho'), disco('Toquinho', 'https://x.test/2')];
  expect(capaDaBusca('Toquinho, Vinicius', itens)).toBe('https://x.test/2');
  expect(capaDaBusca('', itens)).toBeNull();
  expect(capaDaBusca('Toq', itens)).toBeNull();
  fora.servicos[DEEZER] = () => ({ data: itens });
  expect(await capas.musica('Toquinho', 'Aquarela - Ao Vivo')).toBe('https://x.test/2');
  // The ` - Ao Vivo` suffix is dropped from the query, since it would narrow the search.
  expect(new URLSearchParams(fora.pedidos[0]?.split('?')[1]).get('q')).toBe('Toquinho Aquarela');
  expect(await capas.musica('Toquinho', '!!')).toBeNull();
});
