import { apagarLocais } from './guardado.ts';

const PREFIXO = 'quorbel.rascunho:';

let apagados = false;

/** Quem sai da conta não deixa nada escrito para trás, nem o que a página ainda guardaria ao se fechar. */
export function apagarRascunhos(): void {
  apagados = true;
  apagarLocais(PREFIXO);
  try {
    for (const chave of Object.keys(sessionStorage)) if (chave.startsWith(PREFIXO)) sessionStorage.removeItem(chave);
  } catch {
    // Sem armazenamento não há o que apagar.
  }
}

type Campo = HTMLInputElement | HTMLTextAreaElement;

interface OpcoesDosRascunhos {
  contaId: () => string | null;
  lugar?: () => Storage;
}

/** O que se escreveu nesta aba e ainda não foi: está aqui depois de recarregar a página, e só para a mesma conta. */
export function criarRascunhos({ contaId, lugar = () => sessionStorage }: OpcoesDosRascunhos) {
  const chaveDe = (nome: string) => `${PREFIXO}${contaId()}:${nome}`;

  function ler<T>(nome: string): T | null {
    try {
      return JSON.parse(lugar().getItem(chaveDe(nome)) ?? 'null');
    } catch {
      return null;
    }
  }

  /** Nada, ou um texto vazio, tira o que havia. Falso quando não deu, e o que se escreveu acaba com a página. */
  function guardar(nome: string, valor: unknown): boolean {
    try {
      if (!valor) lugar().removeItem(chaveDe(nome));
      else if (!apagados) lugar().setItem(chaveDe(nome), JSON.stringify(valor));
      return true;
    } catch {
      return false;
    }
  }

  return {
    ler,
    guardar,
    /** Um campo que se escreve aos poucos. Devolve como esquecê-lo, para quando o texto foi. */
    acompanhar(campo: Campo, nome: string): () => void {
      campo.value = ler<string>(nome) ?? '';
      campo.addEventListener('input', () => guardar(nome, campo.value));
      return () => void guardar(nome, null);
    },
  };
}

export type Rascunhos = ReturnType<typeof criarRascunhos>;
