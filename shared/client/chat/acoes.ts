/*
 * Turns what a person does to a message into server requests and composer calls, bundled in one
 * object. Deleting, pinning, reacting and saving an edit go through emitir, which sends the
 * request, shows any refusal and returns whether it was accepted. Replying and starting an edit go
 * straight to the composer, and the permission checks are passed through for the caller to
 * consult, since nothing here tests them.
 */
import { cortar } from '../../regras/texto.ts';
import type { Perguntar } from '../nucleo/ligacao.ts';
import type { Mensagem } from '../protocolo/registros.ts';
import type { PedidoEnviado, Respostas } from '../protocolo/tempo-real.ts';
import { type Aviso, confirmar } from '../ui/index.ts';
import type { Compositor } from './compositor.ts';

const TRECHO_AO_APAGAR = 80;

export interface OpcoesDasAcoes {
  perguntar: Perguntar;
  euId: () => string | null;
  canalAtual: () => string | null;
  podeModerar: () => boolean;
  podeFixar: () => boolean;
  compositor: Compositor;
  aviso: Aviso;
  /** Leva até uma mensagem da tela. */
  irPara: (id: number) => void;
}

/**
 * O que se faz com uma mensagem. Nada é desenhado aqui: o resultado chega a todo mundo, e a esta página também,
 * pelo aviso do servidor. Uma recusa vira um aviso vermelho.
 */
export function criarAcoesDoChat(opcoes: OpcoesDasAcoes) {
  const { perguntar, euId, canalAtual, podeModerar, podeFixar, compositor, aviso, irPara } = opcoes;

  async function emitir<Nome extends keyof Respostas>(
    nome: Nome,
    dados: PedidoEnviado<Nome>,
    falha: string,
  ): Promise<boolean> {
    // The server's own error text wins; falha covers a refusal whose erro is missing or empty.
    const resposta = await perguntar(nome, dados);
    if (!resposta.ok) aviso(resposta.erro || falha, true);
    return resposta.ok;
  }
  const alvo = ({ sala_id: salaId, id: mensagemId }: Mensagem) => ({ salaId, mensagemId });

  async function apagar(m: Mensagem, { semPerguntar = false } = {}): Promise<void> {
    if (!semPerguntar) {
      // With no text to quote, the dialog names the attachment instead, and with neither it drops
      // the quotation and shows only the warning.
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
    euId,
    podeModerar,
    podeFixar,
    irPara,
    aviso,
    responder: compositor.responder,
    editar: compositor.editar,
    apagar,
    async fixar(m: Mensagem, fixar: boolean): Promise<void> {
      const deu = await emitir('chat:fixar', { ...alvo(m), fixar }, 'Não consegui fixar.');
      // Only success is announced here, since emitir has already shown a refusal.
      if (deu) aviso(fixar ? '📌 Mensagem fixada.' : 'Mensagem desafixada.');
    },
    reagir: (m: Mensagem, emoji: string) => emitir('chat:reagir', { ...alvo(m), emoji }, 'Não consegui reagir.'),
    /** Termina a edição em andamento; falso quando não há nenhuma. Recusada, ela volta com o texto dela. */
    async salvarEdicao(texto: string): Promise<boolean> {
      const m = compositor.editando();
      if (!m) return false;
      // The composer is freed before the request goes out, so m has to be read first. Unchanged
      // text then ends the edit without asking the server.
      compositor.cancelar();
      if (texto === m.texto) return true;
      const deu = await emitir('chat:editar', { ...alvo(m), texto }, 'Não consegui editar.');
      // The answer may come late. The refused text is put back only if the same channel is open
      // and no other edit has begun, or it would replace what the person is now doing.
      if (!deu && canalAtual() === m.canal_id && !compositor.editando()) compositor.editar(m, texto);
      return true;
    },
  };
}

export type AcoesDoChat = ReturnType<typeof criarAcoesDoChat>;
