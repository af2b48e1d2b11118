import type { Mensagem } from '../../../protocolo/registros.ts';
import type { Ligacao } from '../../nucleo/ligacao.ts';

const ENTRE_AVISOS_MS = 2000;

/**
 * Até onde a pessoa leu, dito ao servidor. Numa conversa agitada cada mensagem que chega já está lida: a primeira sai
 * na hora, e depois uma a cada dois segundos diz o mesmo. O que ainda não saiu espera também pela conexão.
 */
export function criarLeitura({ conectada, contar }: Pick<Ligacao, 'conectada' | 'contar'>) {
  let porContar: Mensagem | null = null;
  /** O canal da última leitura contada, enquanto a próxima dele espera a vez. */
  let espera: { canalId: string; relogio: ReturnType<typeof setTimeout> } | null = null;

  /** Quem deixa o canal, esconde a página ou a fecha não espera a vez. */
  function soltar(): void {
    if (!porContar || !conectada()) return;
    const { sala_id: salaId, canal_id: canalId, id: mensagemId } = porContar;
    porContar = null;
    contar('chat:lido', { salaId, canalId, mensagemId });
    clearTimeout(espera?.relogio);
    const passar = () => {
      espera = null;
      soltar();
    };
    espera = { canalId, relogio: setTimeout(passar, ENTRE_AVISOS_MS) };
  }

  return {
    soltar,
    leu(ultima: Mensagem): void {
      if (porContar && porContar.canal_id !== ultima.canal_id) soltar();
      porContar = ultima;
      if (espera?.canalId !== ultima.canal_id) soltar();
    },
  };
}
