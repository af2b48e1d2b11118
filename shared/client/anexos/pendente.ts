import { textoDaFalha } from '../api.ts';
import { el } from '../dom.ts';
import { ICONES, icone } from '../icones.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { EnvioCancelado, enviarAnexo, guardarPreviaLocal } from './enviar.ts';
import { bytesLegiveis } from './mostrar.ts';

interface Pendente {
  cartao: HTMLElement;
  cancelar: AbortController;
  /** O arquivo já no servidor; nada enquanto ele sobe. */
  anexoId: string | null;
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
  { plataforma, pagina, aviso }: Nucleo,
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
    const tamanho = bytesLegiveis(arquivo.size);
    const situacao = el('small', { role: 'status' }, `enviando… ${tamanho}`);
    const barra = el('i');
    const dica = 'Remover';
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
      el(
        'button',
        { type: 'button', class: 'btn-icone', title: dica, 'aria-label': dica, onclick: () => tirar(salaId) },
        icone(ICONES.fechar),
      ),
    );
    const cancelar = new AbortController();
    const pendente: Pendente = { cartao, cancelar, anexoId: null };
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
      });
      if (!aindaVale()) return;
      pendente.anexoId = anexo.id;
      guardarPreviaLocal(anexo.id, arquivo);
      cartao.classList.remove('enviando');
      barra.style.width = '100%';
      situacao.textContent = `pronto · ${bytesLegiveis(anexo.tamanho)} · fica 30 dias no servidor`;
      if (cartao.isConnected) focar();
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
    levar(): string | undefined {
      const anexoId = doLugar()?.anexoId ?? undefined;
      if (anexoId) tirar(pagina.salaAtual() ?? '');
      return anexoId;
    },
  };
}

export type AnexoPendente = ReturnType<typeof criarAnexoPendente>;
