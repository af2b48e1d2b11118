import { gravarTextoLocal, lerTextoLocal } from '../../shared/client/guardado.ts';
import { ligarPagina } from '../../shared/client/nucleo/index.ts';
import { BASE } from './api.ts';

/** A última conversa aberta neste aparelho. */
const ULTIMA = 'quorbel.ultima';

// Abrir uma sala reescreve o endereço: o que veio nele se lê antes de tudo.
const pergunta = new URLSearchParams(location.search);
let indo = false;

ligarPagina({
  servidor: BASE,
  token: () => null,
  trabalhador: `${BASE}/sw.js`,
  lugarInicial: () => pergunta.get('sala') || pergunta.get('dm') || lerTextoLocal(ULTIMA),
  aoMudarDeLugar(salaId, ehDm) {
    const busca = salaId ? `?${ehDm ? 'dm' : 'sala'}=${encodeURIComponent(salaId)}` : '';
    history.replaceState(null, '', `${BASE}/app${busca}`);
    gravarTextoLocal(ULTIMA, salaId);
  },
  mostrarNaoLidas(total) {
    document.title = total > 0 ? `(${total > 99 ? '99+' : total}) Quorbel` : 'Quorbel';
  },
  /** Leva ao login, uma vez só, e de lá de volta para cá. */
  aoPerderSessao() {
    if (indo) return;
    indo = true;
    location.replace(`${BASE}/entrar?voltar=${encodeURIComponent(location.pathname + location.search)}`);
  },
  aoSair: () => location.replace(`${BASE}/`),
});
