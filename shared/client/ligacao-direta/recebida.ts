import type { PessoaPublica } from '../../protocolo/registros.ts';
import { botaoDeIcone } from '../botoes.ts';
import { el } from '../dom.ts';
import { ICONES } from '../icones.ts';
import type { Avatar } from '../nucleo/nucleo.ts';
import { sons } from '../sons.ts';
import { abrirCamada } from '../ui/index.ts';

const TOQUE_MS = 2600;
const DURACAO_MS = 30_000;
/** Um computador que dormiu tocando acorda muito depois: quem ligou pode já estar chamando de novo. */
const TARDE_MS = 60_000;

interface OpcoesDaRecebida {
  de: PessoaPublica;
  avatar: Avatar;
  aoAceitar: () => void;
  /** `perdida`: ninguém respondeu a tempo. */
  aoRecusar: (perdida: boolean) => void;
}

/** Alguém ligando: cobre tudo e toca até a pessoa responder ou o tempo acabar. Devolve como fechar sem responder. */
export function mostrarChamada({ de, avatar, aoAceitar, aoRecusar }: OpcoesDaRecebida): () => void {
  const fim = Date.now() + DURACAO_MS;
  const vigia = new AbortController();

  const resposta = (dica: string, classe: string, desenho: string, responder: () => void) => {
    const aoClicar = () => {
      fechar();
      responder();
    };
    return botaoDeIcone(dica, desenho, aoClicar, { class: classe });
  };
  const tela = el(
    'dialog',
    {
      class: 'chamada-recebida',
      role: 'alertdialog',
      tabindex: -1,
      'aria-label': `Chamada recebida de ${de.usuario}`,
    },
    el(
      'div',
      { class: 'chamada-caixa' },
      avatar(de, 'avatar'),
      el('b', {}, de.usuario),
      el('p', {}, 'Chamada recebida…'),
      el(
        'div',
        { class: 'chamada-botoes' },
        resposta('Recusar', 'chamada-recusar', ICONES.sairVoz, () => aoRecusar(false)),
        resposta('Aceitar', 'btn-verde', ICONES.telefone, aoAceitar),
      ),
    ),
  );

  function fechar(): void {
    if (vigia.signal.aborted) return;
    vigia.abort();
    clearInterval(toque);
    clearTimeout(limite);
    tirar();
  }
  /** Numa aba ao fundo, ou num computador que dormiu, os relógios atrasam: vale a hora. */
  function conferirPrazo(): boolean {
    if (Date.now() < fim || vigia.signal.aborted) return false;
    fechar();
    if (Date.now() < fim + TARDE_MS) aoRecusar(true);
    return true;
  }

  /** Nenhuma tecla chega à página de baixo: o Esc levaria ao Início, e um atalho abriria algo atrás. */
  function segurarTecla(evento: KeyboardEvent): void {
    evento.stopImmediatePropagation();
    if (evento.key === 'Escape') evento.preventDefault();
  }
  window.addEventListener('keydown', segurarTecla, { capture: true, signal: vigia.signal });
  // O gesto de voltar de um celular também não responde por ninguém.
  tela.addEventListener('cancel', (evento) => evento.preventDefault());
  // Da segunda vez o navegador não pergunta, e o foco iria para "Recusar".
  tela.addEventListener('close', () => {
    if (vigia.signal.aborted) return;
    tela.showModal();
    tela.focus();
  });
  document.addEventListener('visibilitychange', conferirPrazo, { signal: vigia.signal });
  const toque = setInterval(() => conferirPrazo() || sons.toque(), TOQUE_MS);
  const limite = setTimeout(conferirPrazo, DURACAO_MS);

  const tirar = abrirCamada(tela, 'chamada');
  sons.toque();
  return fechar;
}
