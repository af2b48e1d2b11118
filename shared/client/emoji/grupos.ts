import { dobrar } from '../../regras/texto.ts';
import { podeDesenhar } from './suporte.ts';

export interface ItemDeEmoji {
  /** O emoji sem tom de pele. */
  e: string;
  nome: string;
  busca: string;
  /** As formas com tom, do mais claro ao mais escuro. */
  tons: readonly string[] | null;
}

export interface GrupoDeEmojis {
  nome: string;
  icone: string;
  itens: readonly ItemDeEmoji[];
}

/**
 * Um emoji como todos o escrevem. O sinal que pede o desenho colorido (U+FE0F) sobra no que já é colorido, e com ele a
 * mesma reação contaria como outra.
 */
export const emojiComum = (emoji: string): string => emoji.replace(/(\p{Emoji_Presentation})\uFE0F/gu, '$1');

/** O que o seletor mostra antes de o catálogo inteiro chegar, ou se ele não vier. */
const EMBUTIDOS: readonly (readonly [nome: string, emojis: string])[] = [
  [
    'Rostos',
    '😀 😃 😄 😁 😆 😅 🤣 😂 🙂 🙃 😉 😊 😇 🥰 😍 🤩 😘 😗 😋 😛 😜 🤪 😝 🤑 🤗 🤭 🤫 🤔 🤐 🤨 😐 😑 😶 😏 😒 🙄 😬 😌 😔 😪 🤤 😴 😷 🥳 😎',
  ],
  ['Gestos', '👋 🤚 ✋ 🖖 👌 ✌️ 🤞 🤟 🤘 🤙 👈 👉 👆 👇 👍 👎 ✊ 👊 🤛 🤜 👏 🙌 👐 🤝 🙏 💪'],
  ['Jogo', '🎮 🕹️ 🎲 ♟️ 🎯 🎳 ⚽ 🏀 🏐 🎾 🏓 🥊 🥋 🏆 🥇 🥈 🥉 🏅 🎧 🎤 🖥️ 💻 📱 📺'],
  ['Coisas', '🔥 ✨ ⭐ 🌙 ☀️ ⚡ 💧 🌈 🍕 🍔 🍟 🌮 🍿 🍩 🍫 🍺 ☕ 🎉 🎁 🎈 💡 📌 📎 📚 🔑 💰'],
  ['Símbolos', '❤️ 🧡 💛 💚 💙 💜 🖤 💔 💯 💢 💥 💤 ✅ ❌ ❓ ❗ ⚠️ 🚫 ➕ ➖ ➡️ ⬅️ 🔁 🔔'],
];

export const USADOS_SEMPRE = '😂 😅 😭 🤣 👍 🔥 💀 🙏 ❤️ 🎮 👀 😎 🤝 ✅ ❌ 🎉'.split(' ');

export const GRUPOS_EMBUTIDOS: readonly GrupoDeEmojis[] = EMBUTIDOS.map(([nome, emojis]) => {
  const lista = emojis.split(' ');
  return { nome, icone: lista[0] ?? '', itens: lista.map((e) => ({ e, nome: '', busca: dobrar(nome), tons: null })) };
});

type Linha = [e: string, nome: string, busca: string, tons: string, versao: number];

let todos: Promise<readonly GrupoDeEmojis[]> | null = null;

/** O catálogo inteiro, menos o que esta máquina não sabe desenhar. Sem ele, ficam os embutidos. */
export function carregarGrupos(): Promise<readonly GrupoDeEmojis[]> {
  todos ??= import('./dados.json').then(
    ({ default: { grupos } }) =>
      grupos.map(({ nome, icone, itens }) => ({
        nome,
        icone,
        itens: (itens as Linha[])
          .filter(([e, , , , versao]) => podeDesenhar(e, versao))
          .map(([e, nomeDele, busca, tons]) => ({ e, nome: nomeDele, busca, tons: tons ? tons.split(' ') : null })),
      })),
    () => {
      // A linha caiu no meio: da próxima vez ele pode vir.
      todos = null;
      return GRUPOS_EMBUTIDOS;
    },
  );
  return todos;
}
