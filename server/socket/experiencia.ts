import { mensagemDe } from '../../shared/log.ts';
import { fundosNovos } from '../../shared/regras/fundos.ts';
import { nivelDe, tituloDe, XP_POR_MINUTO } from '../../shared/regras/niveis.ts';
import type { Base } from './contexto.ts';

/** Um relógio atrasado não perde o tempo das pessoas, mas um parado não o inventa. */
const SEGUNDOS_MAX = 120;

/** O tempo em voz vira experiência, e conta para o evento da temporada. */
export function criarExperiencia(base: Base, { aoMudarPerfil }: { aoMudarPerfil: (usuarioId: string) => void }) {
  const { contas, voz, eventos, agora, aoUsuario, log } = base;
  let ultimoTique = agora();

  function distribuirXp(segundos = 60): void {
    const ganho = Math.round((XP_POR_MINUTO * segundos) / 60);
    for (const usuarioId of voz.quemGanhaXp()) {
      const conta = contas.perfil.ganharXp(usuarioId, ganho, segundos);
      if (!conta) continue;
      const { xpAntes, xp, vozSegundos } = conta;
      const antes = nivelDe(xpAntes);
      const nivel = nivelDe(xp);
      aoUsuario(usuarioId, 'perfil:xp', { xp, vozSegundos, nivel });
      if (nivel <= antes) continue;
      const fundos = fundosNovos(antes, nivel).map(({ nome }) => nome);
      aoUsuario(usuarioId, 'nivel:subiu', { nivel, titulo: tituloDe(nivel), fundos });
      aoMudarPerfil(usuarioId);
    }
    contarEvento(segundos);
  }

  /** Aqui conta todo mundo que está em voz, mesmo sozinho ou sem ouvir. */
  function contarEvento(segundos: number): void {
    let contado: ReturnType<typeof eventos.somar>;
    try {
      contado = eventos.somar(voz.quemEstaNaVoz(), segundos);
    } catch (erro) {
      log('warn', 'evento: não consegui somar o tempo', { erro: mensagemDe(erro) });
      return;
    }
    if (!contado) return;
    const { id: eventoId, nome, premio, icone } = contado.evento;
    for (const { usuarioId, segundos: total, concluiu } of contado.atualizados) {
      aoUsuario(usuarioId, 'evento:progresso', { eventoId, segundos: total, concluido: concluiu });
      if (!concluiu) continue;
      log('info', 'evento: prêmio ganho', { evento: eventoId, usuario: usuarioId });
      aoUsuario(usuarioId, 'evento:premio', { evento: nome, premio, icone });
      aoMudarPerfil(usuarioId);
    }
  }

  return {
    distribuirXp,
    /** O tempo que passou de verdade desde a última vez. */
    contarTempo(): void {
      const segundos = Math.round((agora() - ultimoTique) / 1000);
      ultimoTique = agora();
      if (segundos > 0) distribuirXp(Math.min(segundos, SEGUNDOS_MAX));
    },
  };
}
