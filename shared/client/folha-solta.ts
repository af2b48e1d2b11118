import { el } from './dom.ts';

const pedidas = new Map<string, Promise<void>>();

/** Põe na página uma folha de estilo que só vem com a tela que a usa. Uma que não veio pode ser pedida de novo. */
export function carregarFolha(endereco: string): Promise<void> {
  const jaPedida = pedidas.get(endereco);
  if (jaPedida) return jaPedida;
  const pedida = new Promise<void>((pronta, falhar) => {
    const folha = el('link', {
      rel: 'stylesheet',
      href: endereco,
      onload: () => pronta(),
      onerror() {
        folha.remove();
        pedidas.delete(endereco);
        falhar(new Error('a folha de estilo não veio'));
      },
    });
    document.head.append(folha);
  });
  pedidas.set(endereco, pedida);
  return pedida;
}
