interface Balde {
  tokens: number;
  last: number;
}

interface OpcoesDoBalde {
  capacity: number;
  refillPerSec: number;
  ttlMs?: number;
  now?: () => number;
}

/** Somar frações de segundo pode deixar uma chave a um fio do que falta, depois de esperar o tempo certo. */
const TOLERANCIA = 1e-9;

/** Quantas vezes cada chave pode fazer uma coisa: `capacity` de uma vez, e depois `refillPerSec` por segundo. */
export class TokenBucket {
  readonly capacity: number;
  readonly refillPerSec: number;
  readonly ttlMs: number;
  private readonly now: () => number;
  private readonly buckets = new Map<string, Balde>();

  constructor({ capacity, refillPerSec, ttlMs = 600_000, now = Date.now }: OpcoesDoBalde) {
    this.capacity = capacity;
    this.refillPerSec = refillPerSec;
    this.ttlMs = ttlMs;
    this.now = now;
  }

  private cheioAte({ tokens, last }: Balde, agora: number): number {
    const segundos = Math.max(agora - last, 0) / 1000;
    return Math.min(this.capacity, tokens + segundos * this.refillPerSec);
  }

  take(key: string, cost = 1): { allowed: boolean; retryAfterMs: number } {
    const agora = this.now();
    const balde = this.buckets.get(key) ?? { tokens: this.capacity, last: agora };
    balde.tokens = this.cheioAte(balde, agora);
    balde.last = agora;
    this.buckets.set(key, balde);
    if (balde.tokens + TOLERANCIA >= cost) {
      balde.tokens = Math.max(balde.tokens - cost, 0);
      return { allowed: true, retryAfterMs: 0 };
    }
    return { allowed: false, retryAfterMs: Math.ceil(((cost - balde.tokens) / this.refillPerSec) * 1000) };
  }

  /** Devolve uma ficha que se tomou à toa. */
  giveBack(key: string): void {
    const balde = this.buckets.get(key);
    if (balde) balde.tokens = Math.min(balde.tokens + 1, this.capacity);
  }

  /** Esquece as chaves paradas. A que ainda não estaria cheia fica: esquecê-la seria perdoá-la. */
  sweep(): void {
    const agora = this.now();
    for (const [key, balde] of this.buckets) {
      const parada = agora - balde.last > this.ttlMs;
      if (parada && this.cheioAte(balde, agora) >= this.capacity) this.buckets.delete(key);
    }
  }

  get size(): number {
    return this.buckets.size;
  }
}
