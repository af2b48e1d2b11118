import type { Pagina } from '../shared/client/pagina.ts';
import type { DesktopStream } from './ponte.ts';
import { SERVIDOR, token } from './sessao.ts';

/** O bot de música pede ao aplicativo de quem o chamou que baixe a faixa. A casca a manda pronta ao servidor. */
export function ligarMusica({ nucleo: { ligacao } }: Pagina, { musica }: Partial<DesktopStream>): void {
  if (!musica) return;
  ligacao.aoConectar(() => ligacao.contar('musica:sou-baixador', {}));
  ligacao.ouvir('musica:baixar', ({ pedido, consulta }) => {
    musica.baixar({ pedido, consulta, apiUrl: `${SERVIDOR}/api`, token: token() ?? '' }).catch(() => {});
  });
  ligacao.ouvir('musica:cancelar', ({ pedido }) => {
    musica.cancelar(pedido).catch(() => {});
  });
  musica.aoEvento((evento) => {
    const { pedido } = evento;
    if (evento.tipo === 'dados') ligacao.contar('musica:dados', { pedido, dados: { ...evento.dados } });
    if (evento.tipo === 'erro') ligacao.contar('musica:falhou', { pedido, erro: evento.erro });
  });
}
