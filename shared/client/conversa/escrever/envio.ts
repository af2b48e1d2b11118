import { ANEXO_SUMIU, type Mensagem } from '../../../protocolo/registros.ts';
import { juntarVazias } from '../../../regras/texto.ts';
import type { AnexoLevado, AnexoPendente } from '../../anexos/pendente.ts';
import { insistir } from '../../nucleo/insistir.ts';
import type { Nucleo } from '../../nucleo/nucleo.ts';
import { ajustarAltura } from '../../ui/index.ts';
import type { ConversaAberta } from '../aberta.ts';
import type { AcoesDoChat } from '../mensagens/acoes.ts';
import type { Compositor } from './resposta-ou-edicao.ts';
import { pareceComando } from './sugestoes.ts';

interface TextoEnviado {
  salaId: string;
  canalId: string;
  texto: string;
  anexo: AnexoLevado | null;
  /** A última mensagem da própria pessoa na hora do envio: se esta chegou, o id dela é maior. */
  depoisDe: number;
}

export interface PecasDoEnvio {
  entrada: HTMLTextAreaElement;
  compositor: Compositor;
  acoes: AcoesDoChat;
  anexo: AnexoPendente;
  /** A página está nesta sala para o servidor; antes disso ele recusaria a mensagem. */
  salaPronta: () => Promise<boolean>;
  devolverTexto: ConversaAberta['devolverTexto'];
  ultimaMinha: () => Mensagem | null;
}

/** O caminho de um texto da caixa até o servidor. O que não chega volta para a caixa. */
export function criarEnvio(
  { api, pagina, ligacao, aviso }: Nucleo,
  { entrada, compositor, acoes, anexo, salaPronta, devolverTexto, ultimaMinha }: PecasDoEnvio,
) {
  const semNoticia: TextoEnviado[] = [];
  let aCaminho = 0;

  /** Uma linha lenta se vê no botão de enviar. */
  function contarACaminho(mais: 1 | -1): void {
    aCaminho += mais;
    entrada.form?.classList.toggle('enviando', aCaminho > 0);
  }

  async function enviar(): Promise<void> {
    const texto = entrada.value.trim();
    if (await acoes.salvarEdicao(texto)) return;
    const [salaId, canalId] = [pagina.salaAtual(), pagina.canalAtual()];
    if (anexo.enviando()) return aviso('Espere o arquivo terminar de enviar.');
    if (!salaId || !canalId || !(texto || anexo.pronto())) return;
    if (!ligacao.conectada() && !ligacao.abrindo()) {
      aviso('Sem conexão.', true);
      return;
    }
    const respostaId = compositor.respostaId() ?? undefined;
    const depoisDe = ultimaMinha()?.id ?? 0;
    const levado = anexo.levar();
    entrada.value = '';
    ajustarAltura(entrada);
    compositor.cancelar();

    // O bot pode procurar uma música por um minuto: isso não é uma linha lenta.
    const mensagem = !pareceComando(texto);
    if (mensagem) contarACaminho(1);
    const resposta = (await salaPronta())
      ? await ligacao.perguntar('chat:enviar', { salaId, canalId, texto, anexoId: levado?.id, respostaId })
      : ({ ok: false, erro: 'Sem conexão.' } as const);
    if (mensagem) contarACaminho(-1);
    if (resposta.ok) return;
    if ('caiu' in resposta) {
      semNoticia.push({ salaId, canalId, texto, anexo: levado, depoisDe });
      return;
    }
    const sumiu = resposta.erro === ANEXO_SUMIU;
    aviso(sumiu ? 'O arquivo esperou demais e está subindo de novo.' : resposta.erro || 'Não consegui enviar.', true);
    levado?.devolver({ sumiu });
    devolverTexto({ salaId, canalId, texto });
  }

  return {
    enviar,
    /** De volta depois de uma queda, a conversa diz quais mensagens chegaram mesmo sem resposta. */
    async conferir(): Promise<void> {
      const achadas = new Set<number>();
      // Do último ao primeiro: o que volta entra na caixa antes do que já está nela.
      for (const enviado of semNoticia.splice(0).reverse()) {
        const { salaId, canalId, texto, anexo: levado, depoisDe } = enviado;
        const resposta = await insistir(() => api.canal(salaId, canalId), ligacao.conectada).catch(() => ({
          mensagens: [],
        }));
        if (!resposta) {
          // Caiu de novo antes de saber.
          semNoticia.unshift(enviado);
          continue;
        }
        const chegou = resposta.mensagens.findLast(
          (m) =>
            m.id > depoisDe &&
            m.usuario_id === pagina.euId() &&
            m.texto === juntarVazias(texto) &&
            m.anexo_id === (levado?.id ?? null) &&
            !achadas.has(m.id),
        );
        if (chegou) achadas.add(chegou.id);
        else {
          if (!pareceComando(texto)) aviso('Não consegui enviar.', true);
          levado?.devolver({ sumiu: false });
          devolverTexto(enviado);
        }
      }
    },
  };
}

export type Envio = ReturnType<typeof criarEnvio>;
