import { ANEXO_SUMIU, type Mensagem } from '../../../protocolo/registros.ts';
import { juntarVazias } from '../../../regras/texto.ts';
import { insistir } from '../../nucleo/insistir.ts';
import type { Nucleo } from '../../nucleo/nucleo.ts';
import { enviarNaSala } from '../enviar-na-sala.ts';
import type { Escrita, Escritas } from './escritas.ts';
import type { Modo } from './resposta-ou-edicao.ts';
import { ehComando, pareceComando } from './sugestoes.ts';

interface Enviada {
  salaId: string;
  canalId: string;
  escrita: Escrita;
  /** A última mensagem da própria pessoa na hora do envio: se esta chegou, o id dela é maior. */
  depoisDe: number;
}

export interface PecasDoEnvio {
  formulario: HTMLFormElement;
  escritas: Escritas;
  /** A página está nesta sala para o servidor; antes disso ele recusaria a mensagem. */
  salaPronta: () => Promise<boolean>;
  ultimaMinha: () => Mensagem | null;
}

/** O caminho de um texto da caixa até o servidor. O que não chega volta para a caixa. */
export function criarEnvio(nucleo: Nucleo, { formulario, escritas, salaPronta, ultimaMinha }: PecasDoEnvio) {
  const { api, pagina, ligacao, perdas, aviso, tentar } = nucleo;
  const semNoticia: Enviada[] = [];
  let aCaminho = 0;
  // Numa linha morta a página ainda se diz online, e só ela tem o texto.
  perdas.vigiar(
    (ato) => aCaminho + semNoticia.length > 0 && `Uma mensagem sua ainda não chegou: ${ato} agora pode perdê-la.`,
  );

  /** Uma linha lenta se vê no botão de enviar. */
  function contarACaminho(mais: 1 | -1): void {
    aCaminho += mais;
    formulario.classList.toggle('enviando', aCaminho > 0);
  }

  /** Sem linha o texto nem sai da caixa, e quem escreve continua nele. */
  function semLinha(): boolean {
    const caida = !ligacao.conectada() && !ligacao.abrindo();
    if (caida) aviso('Sem conexão.', true);
    return caida;
  }

  async function salvarEdicao({ alvo }: Modo, texto: string): Promise<void> {
    const mudou = texto !== alvo.texto;
    if (mudou && semLinha()) return;
    escritas.esvaziar();
    if (!mudou) return;
    const { sala_id: salaId, canal_id: canalId, id: mensagemId } = alvo;
    await ligacao.abrindo();
    const pedido = ligacao.perguntar('chat:editar', { salaId, mensagemId, texto });
    if ((await tentar(pedido, 'Não consegui editar.')) || !texto) return;
    escritas.devolver({ salaId, canalId }, { texto, modo: { tipo: 'edicao', alvo, rascunho: '' }, anexo: null });
  }

  async function enviar(): Promise<void> {
    const { texto: escrito, modo, anexo } = escritas.daCaixa();
    const texto = escrito.trim();
    if (modo?.tipo === 'edicao') return salvarEdicao(modo, texto);
    const [salaId, canalId] = [pagina.salaAtual(), pagina.canalAtual()];
    if (anexo && !anexo.id) return aviso('Espere o arquivo terminar de enviar.');
    if (!salaId || !canalId || !(texto || anexo) || semLinha()) return;
    const depoisDe = ultimaMinha()?.id ?? 0;
    // A mensagem respondida não volta com um texto recusado: ela pode ser o porquê.
    const escrita = { texto, modo: null, anexo };
    escritas.esvaziar();

    // O bot pode procurar uma música por um minuto: isso não é uma linha lenta.
    const mensagem = !pareceComando(texto);
    if (mensagem) contarACaminho(1);
    const pedido = { salaId, canalId, texto, anexoId: anexo?.id ?? undefined, respostaId: modo?.alvo.id };
    const resposta = (await salaPronta())
      ? await enviarNaSala(nucleo, pedido)
      : ({ ok: false, erro: 'Sem conexão.' } as const);
    if (mensagem) contarACaminho(-1);
    if (resposta.ok) return;
    if ('caiu' in resposta) {
      semNoticia.push({ salaId, canalId, escrita, depoisDe });
      return;
    }
    const sumiu = resposta.erro === ANEXO_SUMIU;
    if (sumiu) anexo?.subir();
    aviso(sumiu ? 'O arquivo esperou demais e está subindo de novo.' : resposta.erro || 'Não consegui enviar.', true);
    // Com um arquivo não é um comando, e sem linha o bot nem soube dele.
    escritas.devolver({ salaId, canalId }, { ...escrita, doBot: ehComando(texto) && !anexo && ligacao.conectada() });
  }

  return {
    enviar,
    /** De volta depois de uma queda, a conversa diz quais mensagens chegaram mesmo sem resposta. */
    async conferir(): Promise<void> {
      const achadas = new Set<number>();
      for (const enviada of semNoticia.splice(0)) {
        const { salaId, canalId, depoisDe, escrita } = enviada;
        const resposta = await insistir(() => api.canal(salaId, canalId), ligacao.conectada).catch(() => ({
          mensagens: [],
        }));
        if (!resposta) {
          // Caiu de novo antes de saber.
          semNoticia.push(enviada);
          continue;
        }
        const chegou = resposta.mensagens.find(
          (m) =>
            m.id > depoisDe &&
            m.usuario_id === pagina.euId() &&
            m.texto === juntarVazias(escrita.texto) &&
            m.anexo_id === (escrita.anexo?.id ?? null) &&
            !achadas.has(m.id),
        );
        if (chegou) achadas.add(chegou.id);
        else {
          if (!pareceComando(escrita.texto)) aviso('Não consegui enviar.', true);
          escritas.devolver(enviada, escrita);
        }
      }
    },
  };
}

export type Envio = ReturnType<typeof criarEnvio>;
