import type { Evento } from '../../protocolo/registros.ts';
import { FUNDOS } from '../../regras/fundos.ts';
import { CORES } from './cores.ts';

export type Modelo = Pick<Evento, 'nome' | 'descricao' | 'icone' | 'cor' | 'cor2' | 'enfeite' | 'inicio' | 'fim'>;

const HORA_MS = 3_600_000;
const MINUTO_MS = 60_000;

interface Data {
  mes: number;
  dia: number;
  hora?: number;
}

/** Um dia inteiro a partir desta data, neste ano ou, se já passou, no próximo. No horário deste computador. */
function proxima({ mes, dia, hora = 0 }: Data, agora: number): Pick<Evento, 'inicio' | 'fim'> {
  const ano = new Date(agora).getFullYear();
  const noAno = (qual: number) => new Date(qual, mes - 1, dia, hora).getTime();
  const duracao = 24 * HORA_MS;
  const inicio = noAno(ano) + duracao < agora ? noAno(ano + 1) : noAno(ano);
  return { inicio, fim: inicio + duracao - MINUTO_MS };
}

/** Os eventos prontos, com as datas que têm agora. */
export const MODELOS: readonly { rotulo: string; criar: (agora: number) => Modelo }[] = [
  {
    rotulo: '🎃 Halloween',
    criar: (agora) => ({
      nome: 'Halloween',
      icone: '🎃',
      cor: '#ff7a1a',
      cor2: '#7c3cc8',
      enfeite: '🦇 🎃 🕸️',
      descricao:
        'Noite de Halloween no Quorbel! Fique 1 hora em qualquer canal de voz hoje e ganhe a borda exclusiva do evento.',
      ...proxima({ mes: 10, dia: 31 }, agora),
    }),
  },
  {
    rotulo: '🎄 Natal',
    criar: (agora) => ({
      nome: 'Natal',
      icone: '🎄',
      cor: '#1e9e4a',
      cor2: '#d62b2b',
      enfeite: '❄️ 🎁 ⭐',
      descricao: 'Feliz Natal no Quorbel! Fique 1 hora em qualquer canal de voz hoje e ganhe a borda de Natal.',
      ...proxima({ mes: 12, dia: 25 }, agora),
    }),
  },
  {
    rotulo: '🎆 Ano Novo',
    criar: (agora) => ({
      nome: 'Ano Novo',
      icone: '🎆',
      cor: '#f5c542',
      cor2: '#3d5afe',
      enfeite: '✨ 🥂 🎆',
      descricao: 'Virada no Quorbel! Fique 1 hora em qualquer canal de voz e ganhe a borda de Ano Novo.',
      ...proxima({ mes: 12, dia: 31, hora: 12 }, agora),
    }),
  },
  {
    rotulo: '🎉 Outro',
    criar(agora) {
      const amanha = new Date(agora + 24 * HORA_MS);
      const data = { mes: amanha.getMonth() + 1, dia: amanha.getDate() };
      return { nome: '', icone: '🎉', ...CORES, enfeite: '', descricao: '', ...proxima(data, agora) };
    },
  },
];

/** A festa que vem primeiro, ou a de hoje. */
export function modeloDaVez(agora: number): Modelo {
  const festas = MODELOS.slice(0, -1).map(({ criar }) => criar(agora));
  return festas.reduce((antes, outra) => (outra.inicio < antes.inicio ? outra : antes));
}

/** A borda mais nova feita no painel da loja, que costuma ter sido feita para isto. */
export function premioSugerido(): string {
  const especiais = FUNDOS.filter(({ especial }) => especial);
  return (especiais.findLast(({ personalizado }) => personalizado) ?? especiais[0])?.id ?? '';
}

/** Um momento como um campo de data e hora o escreve, no horário deste computador. */
export function paraCampo(ms: number): string {
  const data = new Date(ms);
  const dois = (valor: number) => String(valor).padStart(2, '0');
  const dia = [data.getFullYear(), dois(data.getMonth() + 1), dois(data.getDate())].join('-');
  return `${dia}T${dois(data.getHours())}:${dois(data.getMinutes())}`;
}
