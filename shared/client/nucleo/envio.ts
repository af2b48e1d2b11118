import { quorbelApi } from '../api.ts';
import type { AcoesDoChat } from '../chat/acoes.ts';
import { ajustarAltura, type Compositor } from '../chat/compositor.ts';
import type { Aviso } from '../ui/index.ts';
import type { EstadoDaPagina } from './estado.ts';
import type { Ligacao } from './ligacao.ts';

interface TextoEnviado {
  salaId: string;
  canalId: string;
  texto: string;
  /** A última mensagem conhecida na hora do envio: se esta chegou, o id dela é maior. */
  depoisDe: number;
}

export interface OpcoesDoEnvio {
  pagina: EstadoDaPagina;
  entrada: HTMLTextAreaElement;
  compositor: Compositor;
  acoes: AcoesDoChat;
  ligacao: Ligacao;
  /** A página está nesta sala para o servidor; antes disso ele recusaria a mensagem. */
  salaPronta: () => Promise<boolean>;
  ultimaConhecida: () => number;
  aviso: Aviso;
}

/** O caminho de um texto da caixa até o servidor. O que não chega volta para a caixa. */
export function criarEnvio(opcoes: OpcoesDoEnvio) {
  const { pagina, entrada, compositor, acoes, ligacao, salaPronta, ultimaConhecida, aviso } = opcoes;
  const semNoticia: TextoEnviado[] = [];
  /** Canal → o que voltou enquanto outro canal estava aberto. */
  const devolvidos = new Map<string, string>();

  /** O texto volta antes do que foi escrito depois dele. */
  function devolver({ canalId, texto }: TextoEnviado): void {
    if (pagina.canalAtual() !== canalId) {
      const antes = devolvidos.get(canalId);
      devolvidos.set(canalId, antes ? `${antes}\n${texto}` : texto);
      return;
    }
    entrada.value = [texto, entrada.value].filter(Boolean).join('\n');
    ajustarAltura(entrada);
  }

  async function enviar(): Promise<void> {
    const texto = entrada.value.trim();
    if (await acoes.salvarEdicao(texto)) return;
    const [salaId, canalId] = [pagina.salaAtual(), pagina.canalAtual()];
    if (!texto || !salaId || !canalId) return;
    if (!ligacao.conectada()) {
      aviso('Sem conexão.', true);
      return;
    }
    const respostaId = compositor.respostaId() ?? undefined;
    const enviado = { salaId, canalId, texto, depoisDe: ultimaConhecida() };
    entrada.value = '';
    ajustarAltura(entrada);
    compositor.cancelar();

    const resposta = (await salaPronta())
      ? await ligacao.perguntar('chat:enviar', { salaId, canalId, texto, respostaId })
      : ({ ok: false, erro: 'Sem conexão.' } as const);
    if (resposta.ok) return;
    if ('caiu' in resposta) {
      semNoticia.push(enviado);
      return;
    }
    aviso(resposta.erro || 'Não consegui enviar.', true);
    devolver(enviado);
  }

  return {
    enviar,
    /** Um canal abriu: o texto que esperava por ele volta para a caixa. */
    aoAbrirCanal(canalId: string): void {
      const texto = devolvidos.get(canalId);
      devolvidos.delete(canalId);
      if (texto) devolver({ salaId: '', canalId, texto, depoisDe: 0 });
    },
    /** De volta depois de uma queda, a conversa diz quais mensagens chegaram mesmo sem resposta. */
    async conferir(): Promise<void> {
      const achadas = new Set<number>();
      for (const enviado of semNoticia.splice(0)) {
        const { salaId, canalId, texto, depoisDe } = enviado;
        const { mensagens } = await quorbelApi.canal(salaId, canalId).catch(() => ({ mensagens: [] }));
        const chegou = mensagens.find(
          (m) => m.id > depoisDe && m.usuario_id === pagina.euId() && m.texto === texto && !achadas.has(m.id),
        );
        if (chegou) achadas.add(chegou.id);
        else {
          aviso('Não consegui enviar.', true);
          devolver(enviado);
        }
      }
    },
  };
}

export type Envio = ReturnType<typeof criarEnvio>;
