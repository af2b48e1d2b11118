/*
 * Gives each type of feedback its button label and the hint shown in the empty text field.
 */
import type { TipoDeFeedback } from '../../protocolo/comunidade.ts';

export const TIPOS: Record<TipoDeFeedback, { nome: string; dica: string }> = {
  feedback: { nome: '💬 Feedback', dica: 'O que você achou, o que incomoda, o que deu errado…' },
  ideia: { nome: '💡 Ideia', dica: 'Uma função nova, um jeito melhor de fazer alguma coisa…' },
};
