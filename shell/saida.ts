import type { App } from 'electron';
import type { JanelaPrincipal } from './janela.ts';

/** Uma página que não responde não segura o aplicativo aberto. */
const ESPERA_PELA_PAGINA_MS = 60_000;

interface Opcoes {
  app: Pick<App, 'quit'>;
  janela: Pick<JanelaPrincipal, 'pronta' | 'mostrarJanela' | 'avisar'>;
  estado: { saindo: boolean };
}

export type Saida = ReturnType<typeof criarSaida>;

/** Sair de verdade: quem está no meio de uma transmissão é perguntado antes, pela página. */
export function criarSaida({ app, janela, estado }: Opcoes) {
  let espera: NodeJS.Timeout | undefined;

  const ficar = (): void => clearTimeout(espera);

  function sairAgora(): void {
    ficar();
    estado.saindo = true;
    app.quit();
  }

  return {
    sairAgora,
    ficar,
    sairDeVez(): void {
      if (!janela.pronta()) {
        sairAgora();
        return;
      }
      janela.mostrarJanela();
      janela.avisar('saida.aoPedir');
      ficar();
      espera = setTimeout(sairAgora, ESPERA_PELA_PAGINA_MS);
    },
  };
}
