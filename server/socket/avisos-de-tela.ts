import type { Transmissao } from '../../shared/protocolo/registros.ts';
import type { Base } from './contexto.ts';

/** O que as páginas sabem de quem transmite: o título, a janela e o dono são só de quem vê o canal. */
export function criarAvisosDeTela({ salas, canais, transmissoes, paraSala }: Base) {
  /** Quem vê o mesmo recebe o mesmo pacote. Com `canalId`, só ouve quem vê o canal em que algo mudou. */
  function avisarTransmissoes(salaId: string, canalId: string | null = null): void {
    const todas = transmissoes.daSala(salaId);
    const emUso = new Set([canalId, ...todas.map((transmissao) => transmissao.canalId)].flatMap((id) => id ?? []));
    const impedidos = [...canais.impedidosNaVoz(salaId, emUso, 'ver')];
    const membros = impedidos.length > 0 ? salas.idsDosMembros(salaId) : [];
    const ocultosDe = new Map(
      membros.map((id) => [id, impedidos.flatMap(([canal, quem]) => (quem.has(id) ? canal : [])).join(' ')]),
    );
    for (const chave of new Set(['', ...ocultosDe.values()])) {
      const ocultos = new Set<string | null>(chave.split(' '));
      if (ocultos.has(canalId)) continue;
      const osOutros = [...ocultosDe].flatMap(([id, dela]) => (dela === chave ? [] : id));
      const visiveis = todas.filter((transmissao) => !ocultos.has(transmissao.canalId));
      paraSala(salaId, osOutros).emit('sala:transmissoes', { salaId, transmissoes: visiveis });
    }
  }

  return {
    avisarTransmissoes,
    transmissoesPara: (salaId: string, usuarioId: string): Transmissao[] =>
      transmissoes.daSala(salaId).filter(({ canalId }) => canais.podeVer(canalId ?? '', usuarioId)),
  };
}

export type AvisosDeTela = ReturnType<typeof criarAvisosDeTela>;
