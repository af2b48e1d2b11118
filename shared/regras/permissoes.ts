/** As permissões dos cargos, na ordem em que o editor as mostra. Cada uma é um bit do conjunto guardado. */
export const LISTA = [
  {
    chave: 'administrador',
    bit: 1,
    nome: 'Administrador',
    descricao: 'Pode tudo o que as outras permissões dão. Cuidado ao dar esta.',
  },
  {
    chave: 'gerenciar_canais',
    bit: 2,
    nome: 'Gerenciar canais',
    descricao: 'Criar, renomear, organizar em categorias e excluir canais de texto e de voz.',
  },
  {
    chave: 'gerenciar_cargos',
    bit: 4,
    nome: 'Gerenciar cargos',
    descricao: 'Criar e editar cargos abaixo do seu e dar ou tirar esses cargos das pessoas.',
  },
  {
    chave: 'gerenciar_apelidos',
    bit: 16,
    nome: 'Alterar apelidos',
    descricao: 'Mudar o apelido de quem está abaixo de você na sala.',
  },
  {
    chave: 'mover_membros',
    bit: 32,
    nome: 'Mover membros',
    descricao: 'Arrastar pessoas de um canal de voz para outro e desconectá-las da voz.',
  },
  {
    chave: 'gerenciar_mensagens',
    bit: 64,
    nome: 'Gerenciar mensagens',
    descricao: 'Apagar mensagens dos outros e fixar mensagens.',
  },
  { chave: 'expulsar', bit: 8, nome: 'Expulsar membros', descricao: 'Remover da sala quem está abaixo de você.' },
] as const;

export type Permissao = (typeof LISTA)[number]['chave'];

export const BIT = Object.fromEntries(LISTA.map(({ chave, bit }) => [chave, bit])) as Record<Permissao, number>;

export const TODAS: number = LISTA.reduce((bits, { bit }) => bits | bit, 0);

/** Um objeto não é conjunto nenhum, e o JSON de fora pode trazer um que faça `Number` lançar. */
const emBits = (valor: unknown): number => (typeof valor === 'object' ? 0 : Number(valor) | 0);

/** Se o conjunto dá a permissão. Quem é administrador tem todas. */
export function tem(bits: unknown, chave: Permissao): boolean {
  const conjunto = emBits(bits);
  if (conjunto & BIT.administrador) return true;
  return Object.hasOwn(BIT, chave) && (conjunto & BIT[chave]) !== 0;
}

/** Só os bits que existem, do que quer que venha de fora. */
export const limpar = (bits: unknown): number => emBits(bits) & TODAS;
