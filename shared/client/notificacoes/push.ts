import type { Nucleo } from '../nucleo/nucleo.ts';

/** O que se abre com cada nome do endereço. */
export type Caminhos = Record<string, (valor: string, pergunta: URLSearchParams) => void>;

/** Um navegador sem serviço de entrega pode nunca responder. */
const INSCREVER_MAX_MS = 10_000;
/** Ninguém espera mais que isto para sair da conta. */
const SAIR_MAX_MS = 3000;

/** Falso quando não deu ou quando passou do prazo. */
const tentarAte = (prazoMs: number, fazer: () => Promise<unknown>): Promise<boolean> =>
  Promise.race([
    fazer().then(
      () => true,
      () => false,
    ),
    new Promise<boolean>((desistir) => setTimeout(desistir, prazoMs, false)),
  ]);

/** Como o servidor escreve a chave dele. */
const emBase64 = (bytes: ArrayBuffer | null): string =>
  btoa(String.fromCharCode(...new Uint8Array(bytes ?? new ArrayBuffer(0))))
    .replaceAll('+', '-')
    .replaceAll('/', '_')
    .replace(/=+$/, '');

/** O que faz as mensagens chegarem a este navegador com todas as páginas fechadas. */
export function criarPush({ pedir, plataforma }: Pick<Nucleo, 'pedir' | 'plataforma'>) {
  const { trabalhador } = plataforma;
  const pode = trabalhador !== undefined && 'serviceWorker' in navigator && 'PushManager' in window;
  let inscrito = false;

  async function inscrever(): Promise<void> {
    if (!pode) throw new Error('sem push');
    await navigator.serviceWorker.register(trabalhador);
    const { pushManager } = await navigator.serviceWorker.ready;
    const { chave } = await pedir('GET', '/push/chave');
    const antiga = await pushManager.getSubscription();
    // Uma inscrição feita com as chaves de outro tempo não recebe mais nada.
    const vale = antiga && emBase64(antiga.options.applicationServerKey) === chave;
    if (antiga && !vale) await antiga.unsubscribe();
    const inscricao = vale
      ? antiga
      : await pushManager.subscribe({ userVisibleOnly: true, applicationServerKey: chave });
    await pedir('POST', '/push/inscricao', { inscricao: inscricao.toJSON() });
  }

  async function sair(): Promise<void> {
    const registro = await navigator.serviceWorker.getRegistration();
    const inscricao = await registro?.pushManager.getSubscription();
    if (!inscricao) return;
    // Quem entrar depois neste navegador não pode receber as mensagens desta conta.
    await pedir('DELETE', '/push/inscricao', { endpoint: inscricao.endpoint }).catch(() => {});
    await inscricao.unsubscribe();
  }

  return {
    async registrar(): Promise<void> {
      if (pode) await navigator.serviceWorker.register(trabalhador).catch(() => {});
    },
    /** Se as mensagens passam a chegar também com a página fechada. Uma janela anônima, por exemplo, não as recebe. */
    async inscrever(): Promise<boolean> {
      inscrito = await tentarAte(INSCREVER_MAX_MS, inscrever);
      return inscrito;
    },
    /** O que a última inscrição respondeu. */
    inscrito: () => inscrito,
    async sair(): Promise<void> {
      if (pode) await tentarAte(SAIR_MAX_MS, sair);
    },
    /** A pessoa clicou numa notificação e esta página está aberta: ir por aqui não derruba a chamada em curso. */
    aoAbrir(caminhos: Caminhos): void {
      if (!pode) return;
      navigator.serviceWorker.addEventListener('message', ({ data, ports: [resposta] }) => {
        const pergunta = new URL(data.abrir).searchParams;
        const pedido = [...pergunta].find(([nome]) => caminhos[nome]);
        // O que esta página não sabe abrir fica sem resposta, e o endereço é carregado.
        if (!pedido) return;
        resposta?.postMessage(true);
        const [nome, valor] = pedido;
        caminhos[nome]?.(valor, pergunta);
      });
    },
  };
}
