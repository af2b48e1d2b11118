/** O que interessa de uma tecla apertada. */
export type Tecla = Pick<KeyboardEvent, 'code' | 'key' | 'ctrlKey' | 'altKey' | 'shiftKey' | 'metaKey'>;

/** Teclas físicas com o nome que a casca lhes dá. Letras, números e F1 a F24 têm regra, e não linha. */
const TECLAS: Readonly<Record<string, string>> = {
  Space: 'Space',
  Enter: 'Return',
  NumpadEnter: 'Return',
  Tab: 'Tab',
  Backspace: 'Backspace',
  Delete: 'Delete',
  Insert: 'Insert',
  Home: 'Home',
  End: 'End',
  PageUp: 'PageUp',
  PageDown: 'PageDown',
  ArrowUp: 'Up',
  ArrowDown: 'Down',
  ArrowLeft: 'Left',
  ArrowRight: 'Right',
  Minus: '-',
  Equal: '=',
  Backslash: '\\',
  Semicolon: ';',
  Quote: "'",
  Backquote: '`',
  Comma: ',',
  Period: '.',
  Slash: '/',
  NumpadAdd: 'numadd',
  NumpadSubtract: 'numsub',
  NumpadMultiply: 'nummult',
  NumpadDivide: 'numdiv',
  NumpadDecimal: 'numdec',
  PrintScreen: 'PrintScreen',
  ScrollLock: 'Scrolllock',
  Pause: 'Pause',
  BracketLeft: '[',
  BracketRight: ']',
};
const SO_MODIFICADOR = /^(Control|Shift|Alt|Meta|OS)(Left|Right)?$/;
const DE_FUNCAO = 'F([1-9]|1[0-9]|2[0-4])';
/** As que não fazem falta a quem escreve: só elas podem ser um atalho sem mais nenhuma. */
const SOZINHAS = new RegExp(
  `^(${DE_FUNCAO}|Insert|Home|End|PageUp|PageDown|Pause|Scrolllock|num[0-9]|num(add|sub|mult|div|dec))$`,
);
/** Estas também não escrevem nada, mas quem escreve precisa delas: o Shift já basta. */
const COM_SHIFT = /^(Up|Down|Left|Right|Tab|Backspace|Delete|PrintScreen)$/;
const MODIFICADORES = ['Ctrl', 'Alt', 'Shift', 'Super'];
const NOMES = new Set(Object.values(TECLAS));

/** Se, tomada de todos os programas, a combinação deixa a pessoa escrever: com Shift sai a letra maiúscula. */
const deixaEscrever = (nome: string, modificadores: readonly string[]): boolean =>
  SOZINHAS.test(nome) ||
  modificadores.some((qual) => qual !== 'Shift') ||
  (modificadores.length > 0 && COM_SHIFT.test(nome));

declare global {
  interface Navigator {
    /** Só em alguns navegadores; o do aplicativo tem. */
    keyboard?: { getLayoutMap(): Promise<ReadonlyMap<string, string>> };
  }
}
/** Os sinais como o teclado da pessoa os escreve: a tecla que a casca chama de ";" é o Ç do brasileiro. */
let noTeclado = new Map<string, string>();

export async function conhecerTeclado(): Promise<void> {
  const escreve = await navigator.keyboard?.getLayoutMap().catch(() => null);
  noTeclado = new Map(
    Object.entries(TECLAS).flatMap(([code, nome]) => {
      const sinal = escreve?.get(code);
      return sinal ? [[nome, sinal.toUpperCase()]] : [];
    }),
  );
}

/** A posição no teclado decide, qualquer que seja o idioma dele; o que ela escreve só serve a uma posição sem nome. */
export function teclaDoEvento({ code, key }: Tecla): string | null {
  if (SO_MODIFICADOR.test(code) || SO_MODIFICADOR.test(key)) return null;
  const nome = Object.hasOwn(TECLAS, code) ? TECLAS[code] : undefined;
  if (nome) return nome;
  if (new RegExp(`^${DE_FUNCAO}$`).test(code)) return code;
  const [, onde, qual = ''] = /^(Key|Digit|Numpad)([A-Z0-9])$/.exec(code) ?? [];
  if (onde) return onde === 'Numpad' ? `num${qual}` : qual;
  return /^[a-z0-9]$/i.test(key) ? key.toUpperCase() : null;
}

function modificadoresDe({ ctrlKey, altKey, shiftKey, metaKey }: Tecla): string[] {
  const segurados = [ctrlKey, altKey, shiftKey, metaKey];
  return MODIFICADORES.filter((_, lugar) => segurados[lugar]);
}

/** A combinação como `Ctrl+Shift+M`; nada enquanto ela não serve de atalho. */
export function aceleradorDoEvento(tecla: Tecla): string | null {
  const nome = teclaDoEvento(tecla);
  const modificadores = modificadoresDe(tecla);
  return nome && deixaEscrever(nome, modificadores) ? [...modificadores, nome].join('+') : null;
}

/** Por que esta tecla não virou atalho; nada quando ainda falta apertar outra. */
export function motivoRecusa(tecla: Tecla): string | null {
  if (SO_MODIFICADOR.test(tecla.code) || SO_MODIFICADOR.test(tecla.key)) return null;
  const nome = teclaDoEvento(tecla);
  if (!nome) return 'Essa tecla não pode ser usada como atalho. Tente outra.';
  if (aceleradorDoEvento(tecla)) return null;
  const modificadores = modificadoresDe(tecla);
  const qual = `"${paraTexto([...modificadores, nome].join('+'))}"${modificadores.length > 0 ? '' : ' sozinha'}`;
  return `${qual} travaria essa tecla no computador inteiro (você não conseguiria digitá-la). Use junto com Ctrl ou Alt — ou uma tecla como F1–F12, Insert, Home, Page Up ou o teclado numérico.`;
}

export const paraTexto = (acelerador: string): string =>
  acelerador
    .split('+')
    .map((parte) => (parte === 'Super' ? 'Win' : (noTeclado.get(parte) ?? parte)))
    .join(' + ');

/** Se um atalho guardado ainda vale: a casca recusaria um que ela não entende. */
export function valido(acelerador: unknown): acelerador is string {
  if (typeof acelerador !== 'string') return false;
  const partes = acelerador.split('+');
  const tecla = partes.pop() ?? '';
  const existe = NOMES.has(tecla) || /^[A-Z0-9]$/.test(tecla) || SOZINHAS.test(tecla);
  return existe && partes.every((parte) => MODIFICADORES.includes(parte)) && deixaEscrever(tecla, partes);
}
