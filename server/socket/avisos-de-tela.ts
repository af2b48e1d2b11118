import type { Transmissao } from '../../shared/protocolo/registros.ts';
import { juntarNaSala } from '../sala-cheia.ts';
import type { Base } from './contexto.ts';

/** O que as páginas sabem de quem transmite: o título, a janela e o dono são só de quem vê o canal. */
export function criarAvisosDeTela(base: Base) {
  const { salas, canais, voz, transmissoes, paraSala, aoUsuario } = base;

  const transmissoesPara = (salaId: string, usuarioId: string): Transmissao[] =>
    transmissoes.daSala(salaId).filter(({ canalId }) => canais.podeVer(canalId ?? '', usuarioId));

  /**
   * Os canais que mudaram desde a última lista de cada sala. Nulo é de todos: quem deixou de ver um ainda mostra o que
   * havia nele.
   */
  const porContar = new Map<string, Set<string | null>>();
  /** Quem vê o mesmo recebe o mesmo pacote, e só ouve quem vê um canal em que algo mudou. */
  const mostrarNaSala = juntarNaSala(base, 'transmissões da sala', (salaId) => {
    const mudaram = [...(porContar.get(salaId) ?? [])];
    porContar.delete(salaId);
    const todas = transmissoes.daSala(salaId);
    const emUso = new Set([...mudaram, ...todas.map((transmissao) => transmissao.canalId)].flatMap((id) => id ?? []));
    const impedidos = [...canais.impedidosNaVoz(salaId, emUso, 'ver')];
    const membros = impedidos.length > 0 ? salas.idsDosMembros(salaId) : [];
    const ocultosDe = new Map(
      membros.map((id) => [id, impedidos.flatMap(([canal, quem]) => (quem.has(id) ? canal : [])).join(' ')]),
    );
    for (const chave of new Set(['', ...ocultosDe.values()])) {
      const ocultos = new Set<string | null>(chave.split(' '));
      if (mudaram.every((canalId) => ocultos.has(canalId))) continue;
      const osOutros = [...ocultosDe].flatMap(([id, dela]) => (dela === chave ? [] : id));
      const visiveis = todas.filter((transmissao) => !ocultos.has(transmissao.canalId));
      paraSala(salaId, osOutros).emit('sala:transmissoes', { salaId, transmissoes: visiveis });
    }
  });

  /** Com `canalId`, é nele que algo mudou, e quem está na chamada dele não espera pela vez da sala. */
  function avisarTransmissoes(salaId: string, canalId: string | null = null): void {
    porContar.set(salaId, (porContar.get(salaId) ?? new Set()).add(canalId));
    if (mostrarNaSala(salaId) || !canalId) return;
    for (const usuarioId of new Set(voz.doCanal(canalId).map((participante) => participante.usuarioId))) {
      aoUsuario(usuarioId, 'sala:transmissoes', { salaId, transmissoes: transmissoesPara(salaId, usuarioId) });
    }
  }

  return { avisarTransmissoes, transmissoesPara };
}

export type AvisosDeTela = ReturnType<typeof criarAvisosDeTela>;
