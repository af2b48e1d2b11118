import type { Previa } from '../protocolo/registros.ts';
import { criarLugares } from '../vez.ts';
import { type Baixar, criarBaixar } from './baixar.ts';
import { urlPermitida } from './enderecos.ts';
import { decodificar, lerMetadados } from './metadados.ts';
import { idDoYoutube, previaDoYoutube } from './youtube.ts';

const CACHE_MS = 6 * 60 * 60 * 1000;
const CACHE_FALHA_MS = 10 * 60 * 1000;
const MAX_CACHE = 2000;
/** Cada busca pode levar segundos: quem pede muitas espera pelas próprias. */
const POR_PESSOA = 4;

/** Os cartões dos links que as pessoas mandam. Quem lê não é quem busca a página: é o servidor, uma vez para todos. */
export class Previas {
  private readonly baixar: Baixar;
  private readonly now: () => number;
  private readonly cache = new Map<string, { expira: number; valor: Previa | null }>();
  private readonly pendentes = new Map<string, Promise<Previa | null>>();
  private readonly noLugar = criarLugares(POR_PESSOA);

  constructor({ baixar = criarBaixar(), now = Date.now }: { baixar?: Baixar; now?: () => number } = {}) {
    this.baixar = baixar;
    this.now = now;
  }

  /** O cartão de um endereço, ou nada. Nunca falha pelo que há do outro lado. */
  async de(endereco: string, quem = ''): Promise<Previa | null> {
    if (!URL.canParse(endereco)) return null;
    const url = new URL(endereco);
    if (!urlPermitida(url)) return null;
    url.hash = '';
    const chave = url.href;
    return this.conhecida(chave) ?? this.noLugar(() => this.conhecida(chave) ?? this.buscar(chave), quem);
  }

  /** O que já se sabe deste endereço, ou já se busca para alguém. */
  private conhecida(chave: string): Promise<Previa | null> | undefined {
    const guardado = this.cache.get(chave);
    if (guardado && guardado.expira > this.now()) return Promise.resolve(guardado.valor);
    return this.pendentes.get(chave);
  }

  private buscar(chave: string): Promise<Previa | null> {
    const nova = this.gerar(chave)
      .catch(() => null)
      .then((valor) => {
        this.pendentes.delete(chave);
        this.guardar(chave, valor);
        return valor;
      });
    this.pendentes.set(chave, nova);
    return nova;
  }

  private guardar(chave: string, valor: Previa | null): void {
    const [maisAntiga] = this.cache.keys();
    if (this.cache.size >= MAX_CACHE && maisAntiga !== undefined) this.cache.delete(maisAntiga);
    this.cache.set(chave, { expira: this.now() + (valor ? CACHE_MS : CACHE_FALHA_MS), valor });
  }

  private async gerar(endereco: string): Promise<Previa | null> {
    const videoId = idDoYoutube(endereco);
    if (videoId) return previaDoYoutube(endereco, videoId, this.baixar);

    const { status, tipo, corpo, url } = await this.baixar(endereco);
    if (status >= 400) return null;
    const host = new URL(url).hostname.replace(/^www\./, '');
    const vazio = { titulo: null, descricao: null, cor: null };
    if (tipo.startsWith('image/')) {
      return { url: endereco, tipo: 'imagem', ...vazio, imagem: url, site: host, grande: true };
    }
    const lido = lerMetadados(decodificar(corpo, tipo), url);
    return lido && { url: endereco, tipo: 'site', ...lido, site: lido.site ?? host };
  }
}
