import { textoDaFalha } from '../api.ts';
import { botaoDeIcone } from '../botoes.ts';
import { el } from '../dom.ts';
import { EnvioCancelado } from '../enviar-arquivo.ts';
import { ICONES } from '../icones.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { enviarAnexo, guardarPreviaLocal } from './enviar.ts';
import { bytesLegiveis } from './mostrar.ts';

const DE_NOVO_MS = 2000;

/** Um arquivo escolhido para uma mensagem. Ele sobe onde quer que espere por ela, à vista ou não. */
export interface Pendente {
  /** O arquivo já no servidor; nada enquanto ele sobe. */
  id: string | null;
  cartao: HTMLElement;
  /** Falso quando a pessoa o tirou, ou quando ele não subiu. */
  vale: () => boolean;
  tirar: () => void;
  /** De novo, quando ele sumiu do servidor antes de a mensagem ir. */
  subir: () => Promise<void>;
}

function figura(arquivo: File): HTMLElement {
  if (!arquivo.type.startsWith('image/')) {
    return el('span', { class: 'anexo-pendente-figura' }, arquivo.type.startsWith('video/') ? '🎬' : '📎');
  }
  const endereco = URL.createObjectURL(arquivo);
  const largar = () => URL.revokeObjectURL(endereco);
  return el('img', { class: 'anexo-pendente-figura', alt: '', src: endereco, onload: largar, onerror: largar });
}

/** O arquivo que vai com a mensagem da caixa. */
export function criarAnexoPendente(
  { plataforma, pagina, ligacao, aviso }: Nucleo,
  { antesDe, focar }: { antesDe: HTMLElement; focar: () => void },
) {
  let atual: Pendente | null = null;
  const lugar = el('div', { class: 'anexo-lugar' });
  antesDe.before(lugar);

  function por(pendente: Pendente | null): void {
    atual = pendente?.vale() ? pendente : null;
    lugar.replaceChildren(...(atual ? [atual.cartao] : []));
  }

  function criarPendente(salaId: string, canalId: string, arquivo: File): Pendente {
    const tamanho = bytesLegiveis(arquivo.size);
    const situacao = el('small', { role: 'status' });
    const barra = el('i');
    const cancelar = new AbortController();
    const { signal: sinal } = cancelar;
    function tirar(): void {
      cancelar.abort();
      if (atual === pendente) por(null);
    }
    const cartao = el(
      'div',
      { class: 'anexo-pendente' },
      figura(arquivo),
      el(
        'span',
        { class: 'anexo-pendente-texto' },
        el('b', {}, arquivo.name),
        situacao,
        el('div', { class: 'trilho' }, barra),
      ),
      botaoDeIcone('Remover', ICONES.fechar, tirar),
    );

    async function subir(): Promise<void> {
      pendente.id = null;
      cartao.classList.add('enviando');
      situacao.textContent = `enviando… ${tamanho}`;
      barra.style.width = '0';
      try {
        const anexo = await enviarAnexo(plataforma, salaId, arquivo, {
          sinal,
          aoProgresso(fracao) {
            const porcento = `${Math.floor(fracao * 100)}%`;
            situacao.textContent = `enviando… ${porcento} de ${tamanho}`;
            barra.style.width = porcento;
          },
          async esperarLinha() {
            situacao.textContent = 'sem conexão · o envio continua quando ela voltar';
            do await new Promise((passou) => setTimeout(passou, DE_NOVO_MS));
            while (!ligacao.conectada() && !sinal.aborted);
          },
        });
        if (sinal.aborted) return;
        pendente.id = anexo.id;
        guardarPreviaLocal(anexo.id, arquivo);
        cartao.classList.remove('enviando');
        barra.style.width = '100%';
        situacao.textContent = `pronto · ${bytesLegiveis(anexo.tamanho)} · fica 30 dias no servidor`;
        // Noutro canal, um Enter a caminho publicaria ali o que se escolheu para este.
        if (atual === pendente && canalId === pagina.canalAtual()) focar();
      } catch (erro) {
        if (erro instanceof EnvioCancelado || sinal.aborted) return;
        aviso(textoDaFalha(erro), true);
        tirar();
      }
    }
    const pendente: Pendente = { id: null, cartao, vale: () => !sinal.aborted, tirar, subir };
    return pendente;
  }

  return {
    /** O que se escolheu, colou ou soltou. Vai um por mensagem. */
    receber(arquivos: readonly File[]): void {
      const [primeiro] = arquivos;
      const [salaId, canalId] = [pagina.salaAtual(), pagina.canalAtual()];
      if (!primeiro) return;
      if (!salaId || !canalId) aviso('Abra uma conversa para enviar o arquivo.', true);
      // Uma imagem colada sem querer jogaria fora um envio de meia hora.
      else if (atual) aviso('Um arquivo por vez: envie ou remova antes o que já está aqui.', true);
      else {
        if (arquivos.length > 1) aviso('Um arquivo por vez — fiquei com o primeiro.');
        const pendente = criarPendente(salaId, canalId, primeiro);
        por(pendente);
        pendente.subir();
      }
    },
    atual: () => atual,
    por,
  };
}

export type AnexoPendente = ReturnType<typeof criarAnexoPendente>;
