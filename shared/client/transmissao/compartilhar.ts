import { el } from '../dom.ts';
import { type Aviso, modal } from '../ui/index.ts';
import { capturarTela, completarSom } from './captura.ts';
import { type AjustesDaTela, presetDeQualidade, qualidadeDe, salvar } from './qualidade.ts';
import { criarSeletorQualidade } from './seletor.ts';
import { criarEscolhaDeSom } from './som-da-tela.ts';

/** O que a pessoa escolheu transmitir. */
export interface TelaEscolhida {
  /** O nome do que se mostra, quando a captura não o traz. */
  fonte?: string;
  /** Nada quando ela desistiu na janela do navegador. */
  captura: Promise<MediaStream | null>;
  /** Põe na captura o som escolhido; devolve por que ele falta, quando falta. */
  completarSom: (captura: MediaStream) => Promise<string | null>;
  /** O que se ouve com ela, para a dica do nome. */
  som?: () => string;
  /** Ela está no ar. `trocarSom` põe outro som no lugar do que ela tem; falso quando ela já saiu. */
  aoIrAoAr?: (trocarSom: (trilha: MediaStreamTrack) => Promise<boolean>) => void;
  /** Outra imagem da mesma tela, quando a de agora não chega à qualidade pedida. */
  capturarDeNovo?: (agora: MediaStreamTrack) => Promise<MediaStreamTrack | null>;
  /** Ela saiu do ar, ou nem foi: o que se abriu além da captura se fecha. */
  aoAcabar?: () => void;
}

export interface OpcoesDoDialogo {
  aviso: Aviso;
  /** Entra na voz, se for preciso. Falso quando não deu, e já se disse por quê. */
  entrarNaVoz: () => Promise<boolean>;
  aoEscolher: (tela: TelaEscolhida) => void;
  aoFechar: () => void;
  /** Fecha o diálogo. */
  sinal?: AbortSignal;
}

/** O que se escolhe antes de o navegador perguntar qual tela. */
export function abrirDialogoDaTela(
  ajustes: AjustesDaTela,
  { aviso, aoEscolher, aoFechar, sinal }: Omit<OpcoesDoDialogo, 'entrarNaVoz'>,
): void {
  const som = criarEscolhaDeSom();
  const qualidade = qualidadeDe(ajustes);
  const fechar = modal({
    titulo: 'Compartilhar tela',
    cede: true,
    sub: 'Na próxima janela, escolha a tela, a janela ou a guia.',
    conteudo: el('div', { class: 'form transmitir' }, som.elemento, criarSeletorQualidade(qualidade)),
    acoes: [
      { texto: 'Cancelar', aoClicar: (fechar) => fechar() },
      {
        texto: 'Transmitir ao vivo',
        classe: 'btn-primario',
        aoClicar(fechar) {
          salvar(Object.assign(ajustes, presetDeQualidade(qualidade.altura, qualidade.fps)));
          fechar();
          const escolha = som.valor();
          // Nada se espera antes disto: o navegador só pergunta qual tela dentro do clique.
          const captura = capturarTela(ajustes, escolha, aviso);
          aoEscolher({ captura, completarSom: (capturada) => completarSom(capturada, escolha) });
        },
      },
    ],
    aoFechar,
  });
  sinal?.addEventListener('abort', fechar);
}

export interface DialogoDaTela {
  abrirDialogoDaTela: (ajustes: AjustesDaTela, opcoes: OpcoesDoDialogo) => void;
}
