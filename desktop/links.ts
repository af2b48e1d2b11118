import type { Pagina } from '../shared/client/pagina.ts';
import type { Aviso } from '../shared/client/ui/index.ts';
import { deixar, ha, pegar } from './passagem.ts';
import type { AlvoDeLink, DesktopStream } from './ponte.ts';
import { SERVIDOR } from './sessao.ts';

/** O site, no navegador da pessoa. */
export async function abrirNoNavegador({ abrirExterno }: Partial<DesktopStream>, aviso: Aviso): Promise<void> {
  const site = `${SERVIDOR}/`;
  if (!(await abrirExterno?.(site).catch(() => false))) aviso(`Abra no navegador: ${site}`);
}

/**
 * Um link do aplicativo traz um convite. O que chega antes da hora fica guardado para ela, que pode ser noutra página:
 * depois do login, ou dos dados que faltavam à conta.
 */
export function ligarLinks({ link }: Partial<DesktopStream>, aoEsperar?: () => void) {
  let aceitar: ((codigo: string) => unknown) | null = null;
  function aoReceber(alvo: AlvoDeLink | null): void {
    if (alvo?.tipo !== 'convite' || !alvo.codigo) return;
    if (aceitar) aceitar(alvo.codigo);
    else {
      deixar('convite', alvo.codigo);
      aoEsperar?.();
    }
  }
  if (ha('convite')) aoEsperar?.();
  link?.aoReceber(aoReceber);
  link?.pendente().then(aoReceber, () => {});
  return {
    /** O Início está na tela: daqui em diante um convite se aceita na hora. */
    aceitarCom({ salas }: Pagina): void {
      if (aceitar) return;
      aceitar = salas.aceitarConvite;
      const guardado = pegar('convite');
      if (guardado) aceitar(guardado);
    },
  };
}
