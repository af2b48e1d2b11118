import type { NativeImage, Notification, NotificationConstructorOptions, nativeImage } from 'electron';
import type { AlvoDaConversa, PedidoDeNotificacao } from '../../desktop/ponte.ts';
import { APP_NAME } from '../janela.ts';

const TITULO_MAX = 120;
const CORPO_MAX = 240;
const ICONE_MAX = 400_000;
/** Quantas de um aplicativo o Windows guarda na central de notificações. */
const NA_CENTRAL = 20;

interface Opcoes {
  Notification: {
    new (opcoes: NotificationConstructorOptions): Pick<Notification, 'on' | 'show'>;
    isSupported(): boolean;
  };
  nativeImage: Pick<typeof nativeImage, 'createFromDataURL'>;
  icone: string;
  aoClicar: (alvo: AlvoDaConversa | null) => void;
}

/** Os avisos do sistema. O som é da página, que sabe quando tocá-lo. */
export function criarNotificacoes({ Notification, nativeImage, icone, aoClicar }: Opcoes) {
  /** Sem ninguém que a guarde, uma notificação perde quem ouve o clique. */
  const abertas = new Set<unknown>();
  /** Saíram da tela sozinhas, e na central ainda se clica nelas. */
  let perdidas: unknown[] = [];

  function lerIcone(dado: unknown): NativeImage | string {
    if (typeof dado !== 'string' || !dado.startsWith('data:image/png;base64,') || dado.length >= ICONE_MAX)
      return icone;
    const imagem = nativeImage.createFromDataURL(dado);
    return imagem.isEmpty() ? icone : imagem;
  }

  /** Falso quando o sistema não tem avisos. */
  return (pedido: Partial<PedidoDeNotificacao>): boolean => {
    if (!Notification.isSupported()) return false;
    const aviso = new Notification({
      title: String(pedido.titulo || APP_NAME).slice(0, TITULO_MAX),
      body: String(pedido.corpo ?? '').slice(0, CORPO_MAX),
      icon: lerIcone(pedido.icone),
      silent: true,
    });
    const soltar = () => abertas.delete(aviso);
    aviso.on('close', ({ reason }) => {
      soltar();
      if (reason === 'timedOut') perdidas = [aviso, ...perdidas].slice(0, NA_CENTRAL);
    });
    aviso.on('failed', soltar);
    aviso.on('click', () => {
      soltar();
      aoClicar(pedido.alvo ?? null);
    });
    abertas.add(aviso);
    aviso.show();
    return true;
  };
}
