import { ajustarAltura } from '../../ui/index.ts';

/** O que se escreveu em cada canal e ainda não chegou ao servidor. A caixa de texto é uma só. */
export function criarRascunhos(entrada: HTMLTextAreaElement, canalAtual: () => string | null) {
  const guardados = new Map<string, string>();

  function devolver(canalId: string, texto: string): void {
    const aberto = canalId === canalAtual();
    const depois = aberto ? entrada.value : guardados.get(canalId);
    const junto = [texto, depois].filter(Boolean).join('\n');
    if (!aberto) guardados.set(canalId, junto);
    else if (texto) escrever(junto);
  }

  function escrever(texto: string): void {
    entrada.value = texto;
    ajustarAltura(entrada);
  }

  return {
    /** A pessoa vai para outro canal: o que escrevia para este não pode ir parar lá. */
    guardar(canalId: string): void {
      guardados.set(canalId, entrada.value);
      escrever('');
    },
    abrir(canalId: string): void {
      const texto = guardados.get(canalId) ?? '';
      guardados.delete(canalId);
      devolver(canalId, texto);
    },
    /** O canal de antes sumiu: o que se escrevia para ele passa ao aberto. Falso quando não havia nada. */
    herdar(de: string): boolean {
      const texto = guardados.get(de) ?? '';
      guardados.delete(de);
      devolver(canalAtual() ?? '', texto);
      return texto !== '';
    },
    /** Um texto que não foi volta para a caixa do canal dele, antes do que foi escrito depois. */
    devolver,
  };
}

export type Rascunhos = ReturnType<typeof criarRascunhos>;
