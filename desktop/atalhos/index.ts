import type { AcaoDeAtalho, DesktopStream, MapaDeAtalhos, ResultadoDosAtalhos } from '../ponte.ts';
import { carregar, salvar } from './mapa.ts';
import { conhecerTeclado, paraTexto } from './teclas.ts';

type Erros = ResultadoDosAtalhos['erros'];

/** Os atalhos deste computador. A página os guarda e manda sempre todos; quem os toma do sistema é a casca. */
export function criarAtalhos({ atalhos }: Partial<DesktopStream>) {
  let mapa = carregar();
  conhecerTeclado();

  /** O que a casca recusou. Uma que não responde não recusou nada. */
  async function errosDe(resposta: Promise<ResultadoDosAtalhos> | undefined): Promise<Erros> {
    try {
      return (await resposta)?.erros ?? {};
    } catch (erro) {
      // biome-ignore lint/suspicious/noConsole: a casca escreve no registro dela o que a página diz aqui.
      console.warn('[atalhos] a casca não respondeu:', erro);
      return {};
    }
  }
  const aplicarAtalhos = () => errosDe(atalhos?.aplicar(mapa));

  return {
    mapa: (): MapaDeAtalhos => mapa,
    aplicarAtalhos,
    salvar(novo: MapaDeAtalhos): Promise<Erros> {
      mapa = salvar(novo);
      return aplicarAtalhos();
    },
    /** Enquanto se grava uma combinação, as que já valem precisam chegar à página. */
    pausar: (pausado: boolean) => errosDe(atalhos?.pausar(pausado)),
    comAtalho(texto: string, acao: AcaoDeAtalho): string {
      const atalho = mapa[acao];
      return atalho ? `${texto} (${paraTexto(atalho)})` : texto;
    },
  };
}

export type Atalhos = ReturnType<typeof criarAtalhos>;
