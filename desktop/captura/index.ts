import type { DialogoDaTela } from '../../shared/client/transmissao/compartilhar.ts';
import type { DesktopStream } from '../ponte.ts';
import { criarAudioIsolado } from './audio-isolado.ts';
import { type Fonte, listarFontes } from './fontes.ts';
import { abrirSeletor } from './seletor.ts';
import { transmitir } from './transmitir.ts';

/** Escolhe e captura uma tela ou janela deste computador. */
export function criarDialogoDaTela(ponte: Partial<DesktopStream>): DialogoDaTela {
  const isolado = criarAudioIsolado(ponte);
  /** No Wayland quem mostra as telas é o sistema, mas há os que não o fazem. */
  let peloSistema = ponte.plataforma?.wayland === true;

  return {
    abrirDialogoDaTela(ajustes, { aviso, entrarNaVoz, aoEscolher, aoFechar, sinal }) {
      if (!ponte.listSources) {
        aviso('Abra pelo app do Quorbel para transmitir.', true);
        aoFechar();
        return;
      }

      /** A que a pessoa escolheu na janela do sistema; nada quando ela desistiu, ou quando a janela não veio. */
      async function escolherPeloSistema(): Promise<Fonte | null> {
        const [fonte = null, ...outras] = await listarFontes(ponte, ['screen', 'window'], false);
        if (outras.length === 0) return fonte;
        peloSistema = false;
        aviso('O sistema não abriu o seletor de tela: escolha a tela ou a janela por aqui.');
        return null;
      }
      function perguntar(): void {
        abrirSeletor(ponte, {
          ajustes,
          peloSistema,
          sinal,
          aoDesistir: aoFechar,
          async aoEscolher({ fonte: marcada, somLinux }) {
            const fonte = marcada ?? (await escolherPeloSistema());
            if (!marcada && !peloSistema && !sinal?.aborted) return perguntar();
            aoFechar();
            if (fonte) aoEscolher(transmitir(ponte, fonte, { ajustes, somLinux, isolado, aviso, entrarNaVoz }));
          },
        });
      }
      perguntar();
    },
  };
}
