import type { EstadoDaSalaAberta } from '../../protocolo/tempo-real.ts';
import type { CascaDaSala } from '../cache-salas.ts';
import type { Estado } from '../nucleo/estado.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { soarTransmissoes } from './som-das-transmissoes.ts';

/** Quem está numa sala e o que faz. */
type QuemEsta = Pick<Estado, 'presencas' | 'atividades' | 'ouvindo' | 'transmissoes'>;

/** O mapa com o que esta pessoa faz agora, ou sem ela. */
function com<T>(mapa: Readonly<Record<string, T>>, usuarioId: string, valor: T | null): Record<string, T> {
  const { [usuarioId]: _, ...outros } = mapa;
  return valor === null ? outros : { ...outros, [usuarioId]: valor };
}

/**
 * Quem está na sala em que a página entrou, como o servidor conta. Ele começa a contar antes de ela ir para a tela.
 */
export function ligarPresenca({ pagina, ligacao }: Nucleo) {
  const { estado, salaAtual } = pagina;
  let sabido: { salaId: string; quem: QuemEsta } | null = null;

  function mudou(salaId: string, mudar: (antes: QuemEsta) => Partial<QuemEsta>): void {
    const daqui = salaId === salaAtual();
    const antes = sabido?.salaId === salaId ? sabido.quem : daqui ? estado : null;
    if (!antes) return;
    const campos = mudar(antes);
    if (sabido?.salaId === salaId) sabido.quem = { ...sabido.quem, ...campos };
    if (daqui) pagina.mudar(campos);
  }

  ligacao.ouvir('sala:presenca', ({ salaId, presencas }) => mudou(salaId, () => ({ presencas })));
  ligacao.ouvir('sala:atividade', ({ salaId, usuarioId, jogo }) =>
    mudou(salaId, ({ atividades }) => ({ atividades: com(atividades, usuarioId, jogo) })),
  );
  ligacao.ouvir('sala:ouvindo', ({ salaId, usuarioId, musica }) =>
    mudou(salaId, ({ ouvindo }) => ({ ouvindo: com(ouvindo, usuarioId, musica) })),
  );
  ligacao.ouvir('sala:transmissoes', ({ salaId, transmissoes }) =>
    mudou(salaId, (antes) => {
      if (!pagina.estaMuda(salaId)) soarTransmissoes(antes.transmissoes, transmissoes, pagina.euId());
      return { transmissoes };
    }),
  );
  // Quem acaba de virar membro vem com o status: dos que ainda não conhece, a página não ouve o resto. Dos outros ela já
  // sabe, e o servidor que conta a mudança pode não ser o deles.
  ligacao.ouvir('sala:membros-mudaram', ({ salaId, membros, sairam }) =>
    mudou(salaId, ({ presencas }) => {
      const ficam = Object.entries(presencas).filter(([id]) => !sairam.includes(id));
      return { presencas: Object.fromEntries([...membros.map(({ id, status }) => [id, status]), ...ficam]) };
    }),
  );
  // O aviso é de uma pessoa, e não de uma sala: vale na que está na tela e na que ainda vem.
  ligacao.ouvir('amigos:presenca', ({ usuarioId, status }) => {
    for (const salaId of new Set([salaAtual(), sabido?.salaId])) {
      if (!salaId) continue;
      mudou(salaId, ({ presencas }) =>
        usuarioId in presencas ? { presencas: { ...presencas, [usuarioId]: status } } : {},
      );
    }
  });

  return {
    /** A resposta de quem pediu para entrar. */
    entrou(salaId: string, { presencas, atividades, ouvindo, transmissoes }: EstadoDaSalaAberta): void {
      sabido = { salaId, quem: { presencas, atividades, ouvindo, transmissoes } };
      if (salaId === salaAtual()) pagina.mudar(sabido.quem);
    },
    /** O que mostrar de uma sala que vai para a tela. Sem notícia ainda, vale o que o detalhe dizia de cada pessoa. */
    em({ sala, membros, transmissoes }: CascaDaSala): QuemEsta {
      if (sabido?.salaId === sala.id) return sabido.quem;
      const presencas = Object.fromEntries(membros.map(({ id, status }) => [id, status]));
      return { presencas, atividades: {}, ouvindo: {}, transmissoes };
    },
    /** Fora das salas, a página não sabe o que as pessoas fazem. */
    ninguem: { presencas: {}, atividades: {}, ouvindo: {} } satisfies Partial<QuemEsta>,
    saiu(): void {
      sabido = null;
    },
  };
}

export type PresencaNaSala = ReturnType<typeof ligarPresenca>;
