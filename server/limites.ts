import type { Configuracao } from '../shared/config.ts';
import { TokenBucket } from '../shared/limite.ts';
import { type Resposta, recusar } from './resposta.ts';

const CALMA = 'Calma aí. Tente de novo em instantes.';
export const BUSCAS = 'Muitas buscas seguidas. Espere um instante.';
const ENVIOS = 'Muitos envios seguidos. Espere um pouco.';

/** Cada limite da API: quantos de uma vez, quantos por segundo depois, e o que dizer quando acaba. */
const tabela = ({ limits }: Configuracao) =>
  ({
    escrita: [limits.escritaBurst, limits.escritaPerSec, CALMA],
    login: [limits.loginBurst, limits.loginPerSec, 'Muitas tentativas. Espere um pouco.'],
    // No máximo cem erradas por hora, venham de quantos endereços vierem.
    senha: [40, 60 / 3600, 'Muitas tentativas com esse e-mail. Espere um pouco, ou use "Esqueci minha senha".'],
    // De um aparelho por onde a pessoa já entrou: os erros dos outros não o alcançam, e acertar também conta.
    senhaConhecida: [20, 30 / 3600, 'Muitas tentativas. Espere um pouco.'],
    cadastro: [limits.cadastroBurst, limits.cadastroPerSec, 'Muitas contas criadas desse endereço. Tente mais tarde.'],
    esqueci: [limits.esqueciBurst, limits.esqueciPerSec, 'Muitos pedidos. Espere alguns minutos e tente de novo.'],
    exportar: [3, 0.01, 'Você acabou de baixar seus dados. Tente de novo daqui a pouco.'],
    conviteAmigo: [15, 0.1, 'Muitos convites seguidos. Espere um pouco.'],
    busca: [20, 1, BUSCAS],
    envio: [12, 0.3, ENVIOS],
    upload: [12, 0.3, ENVIOS],
    figurinha: [10, 0.2, ENVIOS],
    som: [6, 0.2, ENVIOS],
    previa: [40, 0.5, 'Calma aí.'],
    capa: [40, 0.5, 'Calma aí.'],
    steam: [20, 0.3, CALMA],
    loja: [6, 0.2, CALMA],
    doacao: [5, 0.02, 'Muitos pedidos de doação seguidos. Espere um pouco.'],
    // As respostas destes dois não levam texto: quem pede é uma máquina.
    avisoDePagamento: [30, 2, ''],
    consultaDePagamento: [6, 0.5, ''],
    post: [5, 0.05, 'Muitas publicações seguidas. Espere um pouco.'],
    interacao: [30, 1, CALMA],
    compartilhar: [8, 0.1, CALMA],
    denuncia: [10, 0.05, CALMA],
    feedback: [3, 0.05, 'Calma aí. Espere um pouco para mandar outro.'],
    midia: [10, 0.3, 'Muitas trocas seguidas. Espere um pouco.'],
  }) as const satisfies Record<string, readonly [number, number, string]>;

type NomeDoLimite = keyof ReturnType<typeof tabela>;

/** Gasta uma ficha da chave; a recusa pronta quando não há mais. */
export type Limite = (chave: string) => Resposta | null;
export type Limites = Record<NomeDoLimite, Limite> & {
  /** Para o que só conta quando dá errado: a ficha se toma antes, ou muitos de uma vez passariam juntos. */
  devolver(nome: NomeDoLimite, chave: string): void;
  varrer(): void;
};

export function criarLimites(config: Configuracao): Limites {
  const baldes = new Map<string, TokenBucket>();
  const limites = Object.entries(tabela(config)).map(([nome, [capacity, refillPerSec, texto]]) => {
    const balde = new TokenBucket({ capacity, refillPerSec });
    baldes.set(nome, balde);
    const limite: Limite = (chave) => (balde.take(chave).allowed ? null : recusar(429, texto));
    return [nome, limite];
  });
  const varrer = () => {
    for (const balde of baldes.values()) balde.sweep();
  };
  const devolver = (nome: NomeDoLimite, chave: string) => baldes.get(nome)?.giveBack(chave);
  return { ...(Object.fromEntries(limites) as Record<NomeDoLimite, Limite>), devolver, varrer };
}
