import { ICONES, svgIcone } from '../icones.ts';
import type { LinhaDaSala } from '../protocolo/registros.ts';
import type { DetalheDaSala } from '../protocolo/rotas.ts';
import { confirmar } from '../ui/index.ts';
import { convidarAmigos, type OpcoesDoConvite } from './convidar.ts';
import { criarMenuDaSala } from './menu.ts';

const MIUDO = { lado: 18, traco: 2 };
const SAIR = svgIcone(
  '<path d="M14 4.5H6.5a2 2 0 0 0-2 2v11a2 2 0 0 0 2 2H14M10 12h10M16.5 8.5 20 12l-3.5 3.5"/>',
  MIUDO,
);
/** A seta do botão que abre o menu da sala. */
export const SETA = svgIcone('<path d="m6 9.5 6 6 6-6"/>', MIUDO);

export interface OpcoesDosAjustes extends OpcoesDoConvite {
  /** O que a página mostra agora. */
  contexto: () => { detalhe: Pick<DetalheDaSala, 'dm' | 'sala' | 'papel'> | null };
  /** Fazem o pedido, mostram a recusa e levam a pessoa para outro lugar se a sala ainda está aberta. */
  sairDaSala: (salaId: string) => Promise<void>;
  excluirSala: (salaId: string) => Promise<void>;
}

/** O que se faz com uma sala a partir do nome dela. Cada diálogo guarda a sala para a qual foi aberto. */
export function criarAjustes(opcoes: OpcoesDosAjustes) {
  const { contexto, sairDaSala, excluirSala } = opcoes;
  const menu = criarMenuDaSala();

  const salaAberta = () => {
    const { detalhe } = contexto();
    return detalhe?.dm ? null : detalhe;
  };

  async function perguntarSair({ id, nome }: LinhaDaSala): Promise<void> {
    const sim = await confirmar({
      titulo: `Sair de "${nome}"?`,
      texto: 'Você só volta com um convite novo.',
      botao: 'Sair da sala',
      perigo: true,
    });
    if (sim) await sairDaSala(id);
  }

  async function perguntarExcluir({ id, nome }: LinhaDaSala): Promise<void> {
    const sim = await confirmar({
      titulo: `Excluir "${nome}"?`,
      texto: 'Isso apaga a sala para todo mundo, com os canais e o chat junto. Não tem como desfazer.',
      botao: 'Excluir sala',
      perigo: true,
    });
    if (sim) await excluirSala(id);
  }

  return {
    /** Abre o menu da sala sob a âncora, ou fecha o que já está aberto. */
    abrirMenu(ancora: HTMLElement): void {
      const detalhe = salaAberta();
      if (menu.aberto() || !detalhe) {
        menu.fechar();
        return;
      }
      const { sala, papel } = detalhe;
      menu.abrir(ancora, [
        [
          {
            texto: 'Convidar pessoas',
            icone: ICONES.convidar,
            classe: 'destaque',
            aoClicar: () => convidarAmigos(sala, opcoes),
          },
        ],
        [
          papel === 'dono'
            ? {
                texto: 'Excluir sala',
                icone: ICONES.lixeira,
                classe: 'perigo',
                aoClicar: () => perguntarExcluir(sala),
              }
            : { texto: 'Sair da sala', icone: SAIR, classe: 'perigo', aoClicar: () => perguntarSair(sala) },
        ],
      ]);
    },
    fecharMenu: menu.fechar,
    abrirConvite(): void {
      const detalhe = salaAberta();
      if (detalhe) convidarAmigos(detalhe.sala, opcoes);
    },
  };
}

export type Ajustes = ReturnType<typeof criarAjustes>;
