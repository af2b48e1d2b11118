import { textoDaFalha } from '../api.ts';
import { botaoDeIcone } from '../botoes.ts';
import { el } from '../dom.ts';
import { EnvioCancelado } from '../enviar-arquivo.ts';
import { ICONES } from '../icones.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { enviarAnexo, guardarPreviaLocal } from './enviar.ts';
import { bytesLegiveis } from './mostrar.ts';

const DE_NOVO_MS = 2000;

interface Pendente {
  arquivo: File;
  cartao: HTMLElement;
  cancelar: AbortController;
  /** O arquivo já no servidor; nada enquanto ele sobe. */
  anexoId: string | null;
}

export interface AnexoLevado {
  id: string;
  /** A mensagem não foi, e o arquivo volta a esperar. O que já sumiu do servidor sobe de novo. */
  devolver: (como: { sumiu: boolean }) => void;
}

function figura(arquivo: File): HTMLElement {
  if (!arquivo.type.startsWith('image/')) {
    return el('span', { class: 'anexo-pendente-figura' }, arquivo.type.startsWith('video/') ? '🎬' : '📎');
  }
  const endereco = URL.createObjectURL(arquivo);
  const largar = () => URL.revokeObjectURL(endereco);
  return el('img', { class: 'anexo-pendente-figura', alt: '', src: endereco, onload: largar, onerror: largar });
}

/**
 * O arquivo que vai com a próxima mensagem. Cada sala tem o seu: em outra ele some da vista, o envio continua, e de
 * volta ele está ali.
 */
export function criarAnexoPendente(
  { plataforma, pagina, ligacao, aviso }: Nucleo,
  { antesDe, focar }: { antesDe: HTMLElement; focar: () => void },
) {
  const pendentes = new Map<string, Pendente>();
  const lugar = el('div', { class: 'anexo-lugar' });
  antesDe.before(lugar);
  const doLugar = () => pendentes.get(pagina.salaAtual() ?? '');
  const mostrar = () => lugar.replaceChildren(...[doLugar()?.cartao].filter((cartao) => cartao !== undefined));
  pagina.observarJa(['detalhe'], mostrar);

  function tirar(salaId: string): void {
    pendentes.get(salaId)?.cancelar.abort();
    pendentes.delete(salaId);
    mostrar();
  }

  async function preparar(salaId: string, arquivo: File): Promise<void> {
    tirar(salaId);
    const canalId = pagina.canalAtual();
    const tamanho = bytesLegiveis(arquivo.size);
    const situacao = el('small', { role: 'status' }, `enviando… ${tamanho}`);
    const barra = el('i');
    const cartao = el(
      'div',
      { class: 'anexo-pendente enviando' },
      figura(arquivo),
      el(
        'span',
        { class: 'anexo-pendente-texto' },
        el('b', {}, arquivo.name),
        situacao,
        el('div', { class: 'trilho' }, barra),
      ),
      botaoDeIcone('Remover', ICONES.fechar, () => tirar(salaId)),
    );
    const cancelar = new AbortController();
    const pendente: Pendente = { arquivo, cartao, cancelar, anexoId: null };
    pendentes.set(salaId, pendente);
    mostrar();
    const aindaVale = () => pendentes.get(salaId) === pendente;
    try {
      const anexo = await enviarAnexo(plataforma, salaId, arquivo, {
        sinal: cancelar.signal,
        aoProgresso(fracao) {
          const porcento = `${Math.floor(fracao * 100)}%`;
          situacao.textContent = `enviando… ${porcento} de ${tamanho}`;
          barra.style.width = porcento;
        },
        async esperarLinha() {
          situacao.textContent = 'sem conexão · o envio continua quando ela voltar';
          do await new Promise((passou) => setTimeout(passou, DE_NOVO_MS));
          while (!ligacao.conectada() && !cancelar.signal.aborted);
        },
      });
      if (!aindaVale()) return;
      pendente.anexoId = anexo.id;
      guardarPreviaLocal(anexo.id, arquivo);
      cartao.classList.remove('enviando');
      barra.style.width = '100%';
      situacao.textContent = `pronto · ${bytesLegiveis(anexo.tamanho)} · fica 30 dias no servidor`;
      // Noutro canal, um Enter a caminho publicaria ali o que se escolheu para este.
      if (cartao.isConnected && canalId === pagina.canalAtual()) focar();
    } catch (erro) {
      if (erro instanceof EnvioCancelado || !aindaVale()) return;
      aviso(textoDaFalha(erro), true);
      tirar(salaId);
    }
  }

  return {
    /** O que se escolheu, colou ou soltou. Vai um por mensagem. */
    receber(arquivos: readonly File[]): void {
      const [primeiro] = arquivos;
      const salaId = pagina.salaAtual();
      if (arquivos.length > 1) aviso('Um arquivo por vez — enviei o primeiro.');
      if (!primeiro) return;
      if (salaId) preparar(salaId, primeiro);
      else aviso('Abra uma conversa para enviar o arquivo.', true);
    },
    enviando: () => doLugar()?.anexoId === null,
    pronto: () => Boolean(doLugar()?.anexoId),
    /** O arquivo pronto da sala aberta, que a partir daqui é da mensagem que o leva. */
    levar(): AnexoLevado | null {
      const salaId = pagina.salaAtual() ?? '';
      const pendente = pendentes.get(salaId);
      if (!pendente?.anexoId) return null;
      tirar(salaId);
      return {
        id: pendente.anexoId,
        devolver({ sumiu }) {
          // Outro já pode esperar no lugar dele.
          if (pendentes.has(salaId)) return;
          if (sumiu) return void preparar(salaId, pendente.arquivo);
          pendentes.set(salaId, pendente);
          mostrar();
        },
      };
    },
  };
}

export type AnexoPendente = ReturnType<typeof criarAnexoPendente>;
