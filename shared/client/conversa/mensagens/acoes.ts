/*
 * Turns what a person does with a message into a request to the server or a call to the part that
 * handles it. Requests pass through one helper, which gives tentar the failure text and reduces
 * the outcome to true or false. The forwarding dialog and the emoji panel are loaded only when
 * first needed, and nothing opens if loading yields nothing.
 */
import type { Mensagem } from '../../../protocolo/registros.ts';
import type { PedidoEnviado, Respostas } from '../../../protocolo/tempo-real.ts';
import { cortar } from '../../../regras/texto.ts';
import { copiarImagem } from '../../anexos/copiar.ts';
import { baixarAnexo } from '../../baixar.ts';
import type { Nucleo } from '../../nucleo/nucleo.ts';
import { escolher } from '../../reacoes.ts';
import { confirmar, guardarTeclas } from '../../ui/index.ts';
import type { Compositor } from '../escrever/resposta-ou-edicao.ts';

const TRECHO_AO_APAGAR = 80;

export interface OpcoesDasAcoes {
  compositor: Compositor;
  /** Leva até uma mensagem da tela. */
  irPara: (id: number) => void;
}

/**
 * O que se faz com uma mensagem. Nada é desenhado aqui: o resultado chega a todo mundo, e a esta página também,
 * pelo anúncio do servidor.
 */
export function criarAcoesDoChat(nucleo: Nucleo, { compositor, irPara }: OpcoesDasAcoes) {
  const { ligacao, tentar, trazer, pagina, aviso, menu, popover, plataforma } = nucleo;
  // Only null counts as failure, so an empty or undefined answer is still a success. The name ties
  // the data to the type its request expects.
  const emitir = async <Nome extends keyof Respostas>(nome: Nome, dados: PedidoEnviado<Nome>, falha: string) =>
    (await tentar(ligacao.perguntar(nome, dados), falha)) !== null;
  // Renames the fields for the requests: sala_id "a" and id 7 become salaId "a" and mensagemId 7.
  const alvo = ({ sala_id: salaId, id: mensagemId }: Mensagem) => ({ salaId, mensagemId });

  // The empty default object lets apagar(m) be called alone, and then it asks first.
  async function apagar(m: Mensagem, { semPerguntar = false } = {}): Promise<void> {
    if (!semPerguntar) {
      // Without text, an attachment is named instead; with neither, the question carries only the
      // warning.
      const trecho = cortar(m.texto, TRECHO_AO_APAGAR) || (m.anexo_id ? 'o anexo' : '');
      const texto = 'não tem como desfazer. (Dica: Shift + clique apaga sem perguntar.)';
      const sim = await confirmar({
        titulo: 'Apagar esta mensagem?',
        texto: trecho ? `"${trecho}" — ${texto}` : texto,
        botao: 'Apagar',
        perigo: true,
      });
      if (!sim) return;
    }
    await emitir('chat:apagar', alvo(m), 'Não consegui apagar.');
  }

  return {
    euId: pagina.euId,
    // Permissions are functions, not stored values, so each call sees the current room and role.
    podeModerar: () => pagina.posso('gerenciar_mensagens'),
    podeEscrever: pagina.podeEscrever,
    podeFixar: () => pagina.estado.detalhe?.podeFixar ?? false,
    irPara,
    aviso,
    menu,
    responder: compositor.responder,
    editar: compositor.editar,
    apagar,
    async fixar(m: Mensagem, fixar: boolean): Promise<boolean> {
      // The notice appears only on success, and the result goes back to the caller.
      const deu = await emitir('chat:fixar', { ...alvo(m), fixar }, 'Não consegui fixar.');
      if (deu) aviso(fixar ? '📌 Mensagem fixada.' : 'Mensagem desafixada.');
      return deu;
    },
    copiarImagem: (imagem: HTMLImageElement) => copiarImagem(imagem, nucleo),
    baixar: (url: string, nome: string) => tentar(baixarAnexo(url, nome, plataforma.token()), 'Não consegui baixar.'),
    async encaminhar(m: Mensagem): Promise<void> {
      (await guardarTeclas(trazer(import('./encaminhar.ts'))))?.abrirEncaminhar(nucleo, m);
    },
    async escolherEmoji(ancora: HTMLElement, aoEscolher: (emoji: string) => unknown): Promise<void> {
      const modulo = await guardarTeclas(trazer(import('../../emoji/painel.ts')));
      if (!modulo) return;
      const painel = modulo.criarPainelEmoji((emoji) => {
        // Closed before the choice is handed over, so whatever aoEscolher opens is not closed
        // along with the panel.
        popover.fechar();
        aoEscolher(emoji);
      });
      painel.classList.add('emoji-solto');
      // Do menu, a âncora é a mensagem inteira: ao lado dela só há as outras colunas.
      popover.abrir(painel, ancora, { lado: 'acima', alinhar: 'meio' });
    },
    // The key sets apart choices that do not compete: on message 12 each emoji has its own. For
    // votes, option 2 of a multiple-choice poll uses "12 voto 2", while all options of a
    // single-choice one share "12 voto false".
    reagir: (m: Mensagem, emoji: string) =>
      escolher(`${m.id} ${emoji}`, emoji, () => emitir('chat:reagir', { ...alvo(m), emoji }, 'Não consegui reagir.')),
    // De uma resposta só, quem vai a outra e volta quer a primeira.
    votar: (m: Mensagem, opcao: number) =>
      escolher(`${m.id} voto ${m.enquete?.multipla && opcao}`, opcao, () =>
        emitir('chat:votar', { ...alvo(m), opcao }, 'Não consegui votar.'),
      ),
  };
}

export type AcoesDoChat = ReturnType<typeof criarAcoesDoChat>;
