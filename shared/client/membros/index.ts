/*
 * Mounts the member column of the open room and keeps it current. Live events build a new detalhe
 * and hand it to mudar; the observer then redraws the list and the count from the page state. When
 * an event alters the person's own role, level or cargos, the api is asked again what that person
 * may do, and the answer goes into detalhe the same way. Events for a room other than the open one
 * are dropped.
 */
import type { Cargo } from '../../protocolo/registros.ts';
import type { MembroDaSala } from '../../protocolo/rotas.ts';
import { tem } from '../../regras/permissoes.ts';
import { botaoDeIcone } from '../botoes.ts';
import type { CascaDaSala } from '../cache-salas.ts';
import { aoSoltar, el } from '../dom.ts';
import { ICONES } from '../icones.ts';
import type { Niveis } from '../niveis/index.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import type { AbrirPerfil } from '../perfil/index.ts';
import { criarListaDeMembros } from './lista.ts';
import { juntarMudancas } from './mudancas.ts';
import { ligarSetas } from './setas.ts';

/** Quem participa da sala aberta, na coluna da direita, e o que a própria pessoa pode ali. */
export function ligarMembros(
  { api, pagina, ligacao, casca, menu, avatar }: Nucleo,
  { abrirPerfil, niveis }: { abrirPerfil: AbrirPerfil; niveis: Niveis },
): void {
  const { estado, salaAtual, mudar } = pagina;
  const total = el('span');
  const lista = el('div');
  const abrir = casca.botaoDaGaveta('membros');
  abrir.dataset.modos = 'sala';
  const ranking = botaoDeIcone('Ranking da sala', ICONES.trofeu, () => {
    const salaId = salaAtual();
    if (salaId) niveis.abrirRanking(salaId);
  });
  casca.membros.append(el('div', { class: 'membros-cabeca' }, el('h2', {}, 'Membros ', total), ranking), lista);
  casca.cabecalho.append(abrir);
  ligarSetas(casca.membros, '.membro');
  const desenharLista = criarListaDeMembros(lista, avatar, abrirPerfil);

  pagina.observar(['detalhe', 'presencas', 'atividades', 'ouvindo'], () => {
    const { detalhe, atividades, ouvindo } = estado;
    // A direct conversation has a detalhe too, but its column stays empty and counts 0.
    const membros = detalhe && !detalhe.dm ? detalhe.membros : [];
    total.textContent = `— ${membros.length}`;
    const cargos = detalhe?.cargos ?? [];
    aoSoltar(lista, () => desenharLista({ membros, cargos, statusDe: pagina.statusDe, atividades, ouvindo }));
  });

  // Numbers the requests so that an older answer cannot overwrite a newer one: if a second starts
  // while the first is pending, the counter goes from 1 to 2 and the first answer, still holding
  // 1, is discarded.
  let perguntas = 0;
  /** Um cargo novo muda o que a pessoa pode fazer aqui. */
  async function atualizarEu(): Promise<void> {
    const salaId = salaAtual();
    if (!salaId || pagina.modo() !== 'sala') return;
    const esta = ++perguntas;
    const eu = await api.euNaSala(salaId).catch(() => null);
    if (!eu || !estado.detalhe || salaId !== salaAtual() || esta !== perguntas) return;
    // The mask keeps the bits held before and missing now: 0b110 before and 0b010 after leave
    // 0b100, so the menu closes. Gaining a bit alone leaves it open.
    const { eu: antes } = estado.detalhe;
    // Um menu aberto ainda oferece o que ela perdeu.
    if (antes.permissoes & ~eu.permissoes || eu.nivel < antes.nivel) menu.fechar();
    // Spreads the detalhe read after the await, so member changes that arrived during the request
    // survive.
    mudar({ detalhe: { ...estado.detalhe, eu, podeFixar: tem(eu.permissoes, 'gerenciar_mensagens') } });
  }

  // Numa sala cheia, o que muda para um não faz cada um perguntar o que pode.
  const direitosDe = (membro?: MembroDaSala) => JSON.stringify([membro?.papel, membro?.nivel, membro?.cargos]);
  /** A altura só importa a quem pode alguma coisa. */
  function peloCargo({ membros, eu }: CascaDaSala, cargos: readonly Cargo[]): string {
    const meus = membros.find(({ id }) => id === pagina.euId())?.cargos ?? [];
    const deles = cargos.filter(({ id }) => meus.includes(id));
    // For someone with no permissions the second item is 0 whatever the posicao, so a role of
    // theirs moving from 3 to 4 yields the same pair.
    return JSON.stringify(deles.map(({ permissoes, posicao }) => [permissoes, eu.permissoes && posicao]));
  }
  function trocar(salaId: string, listar: (antes: readonly MembroDaSala[]) => readonly MembroDaSala[]): void {
    const { detalhe } = estado;
    if (salaId !== salaAtual() || !detalhe) return;
    const membros = listar(detalhe.membros);
    const eu = membros.find(({ id }) => id === pagina.euId());
    // A list that lacks the person is ignored whole, and the previous one stays.
    if (!eu) return;
    const comPresenca = membros.map((membro) => {
      const status = pagina.statusDe(membro.id);
      return { ...membro, status, online: status !== 'offline' };
    });
    const antes = detalhe.membros.find(({ id }) => id === eu.id);
    // papel changes at once, while the permissions in eu wait for atualizarEu.
    mudar({ detalhe: { ...detalhe, membros: comPresenca, papel: eu.papel } });
    if (direitosDe(eu) !== direitosDe(antes)) atualizarEu();
  }
  ligacao.ouvir('sala:membros', ({ salaId, membros }) => trocar(salaId, () => membros));
  ligacao.ouvir('sala:membros-mudaram', ({ salaId, ...mudaram }) =>
    trocar(salaId, (antes) => juntarMudancas(antes, mudaram)),
  );
  ligacao.ouvir('sala:cargos', ({ salaId, cargos }) => {
    const { detalhe } = estado;
    if (salaId !== salaAtual() || !detalhe) return;
    mudar({ detalhe: { ...detalhe, cargos } });
    // detalhe still holds the roles from before mudar, so the two strings differ only through
    // cargos.
    if (peloCargo(detalhe, cargos) !== peloCargo(detalhe, detalhe.cargos)) atualizarEu();
  });
}
