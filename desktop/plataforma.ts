import type { Plataforma } from '../shared/client/pagina.ts';
import type { DesktopStream } from './ponte.ts';
import { SERVIDOR, token } from './sessao.ts';

/** A página do navegador, respondida pelo computador. O que um aplicativo mais antigo não tem, ela faz sozinha. */
export function criarPlataforma({ notificacoes, ociosoSegundos }: Partial<DesktopStream>) {
  return {
    servidor: SERVIDOR,
    token,
    // O aplicativo abre sempre no Início, e volta a ele quando a sala aberta acaba.
    lugarInicial: () => null,
    lugarAoPerderSala: () => null,
    pedidoInicial: () => null,
    aoMudarDeLugar() {},
    mostrarNaoLidas: (total) => notificacoes?.naoLidas(total),
    ociosoDoSistema: ociosoSegundos,
  } satisfies Partial<Plataforma>;
}
