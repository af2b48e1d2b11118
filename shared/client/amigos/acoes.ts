/*
 * Builds the actions that accept, undo, block and unblock between the user and another person.
 * They all end in `fazer`, which sends the request, announces success and waits for the lists to
 * catch up. A shared set of ids keeps a second action on the same person from starting meanwhile.
 * Removing and blocking ask for confirmation before they get there.
 */
import type { PessoaPublica } from '../../protocolo/registros.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { confirmar } from '../ui/index.ts';

type Alguem = Pick<PessoaPublica, 'id' | 'usuario'>;

interface Opcoes {
  /** Acaba quando as listas mostram o que mudou. */
  amizadesEmDia: () => Promise<unknown>;
}

/** O que se faz com uma amizade, e com quem incomoda. */
export function criarAcoes({ pedir, tentar, aviso }: Nucleo, { amizadesEmDia }: Opcoes) {
  /** Até a lista mostrar a mudança, um segundo clique pediria o que já foi feito. */
  const esperando = new Set<string>();

  // `pedido` is a function so that nothing is sent when the id is already waiting. A second call
  // for that person ends silently, while other people are not held up. After a refusal there is no
  // notice and no wait for the lists, and the id is released for another try.
  async function fazer(id: string, pedido: () => Promise<unknown>, feito?: string): Promise<void> {
    if (esperando.has(id)) return;
    esperando.add(id);
    if (await tentar(pedido())) {
      if (feito) aviso(feito);
      await amizadesEmDia();
    }
    esperando.delete(id);
  }
  // One DELETE serves to refuse a received request, cancel a sent one and end a friendship. Only
  // the last passes a text to announce; the exported `desfazer` takes the person alone.
  const desfazer = ({ id }: PessoaPublica, feito?: string) => fazer(id, () => pedir('DELETE', `/amigos/${id}`), feito);

  return {
    aceitar: ({ id, usuario }: PessoaPublica) =>
      fazer(id, () => pedir('POST', `/amigos/${id}/aceitar`), `Agora você e ${usuario} são amigos.`),
    desfazer: (pessoa: PessoaPublica) => desfazer(pessoa),
    async remover(pessoa: PessoaPublica): Promise<void> {
      const { usuario } = pessoa;
      if (!(await confirmar({ titulo: `Remover ${usuario} dos seus amigos?`, botao: 'Remover', perigo: true }))) return;
      await desfazer(pessoa, `${usuario} saiu da sua lista de amigos.`);
    },
    async bloquear({ id, usuario }: Alguem): Promise<void> {
      const titulo = `Bloquear ${usuario}? Vocês deixam de ser amigos e ${usuario} não consegue mais mandar mensagem, ligar nem transmitir para você.`;
      if (!(await confirmar({ titulo, botao: 'Bloquear', perigo: true }))) return;
      await fazer(id, () => pedir('POST', `/amigos/${id}/bloquear`), `${usuario} foi bloqueado.`);
    },
    desbloquear: ({ id, usuario }: Alguem) =>
      fazer(id, () => pedir('DELETE', `/amigos/${id}/bloqueio`), `${usuario} foi desbloqueado.`),
  };
}

export type AcoesDeAmizade = ReturnType<typeof criarAcoes>;
