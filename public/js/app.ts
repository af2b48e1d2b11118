import { gravarTextoLocal, lerTextoLocal } from '../../shared/client/guardado.ts';
import { ligarSituacao } from '../../shared/client/nucleo/situacao.ts';
import { ligarPagina, type Plataforma } from '../../shared/client/pagina.ts';
import { saidaPendente } from '../../shared/client/saida.ts';
import { BASE } from './api.ts';

/** A última conversa aberta neste aparelho. */
const ULTIMA = 'quorbel.ultima';

// Abrir uma sala reescreve o endereço: o que veio nele se lê antes de tudo.
const pergunta = new URLSearchParams(location.search);
let indo = false;
let saindo = false;

const plataforma: Plataforma = {
  servidor: BASE,
  token: () => null,
  trabalhador: `${BASE}/sw.js`,
  lugarInicial: () => pergunta.get('sala') || pergunta.get('dm') || lerTextoLocal(ULTIMA),
  pedidoInicial: (nome) => pergunta.get(nome),
  aoMudarDeLugar(salaId, ehDm) {
    const busca = salaId ? `?${ehDm ? 'dm' : 'sala'}=${encodeURIComponent(salaId)}` : '';
    history.replaceState(null, '', `${BASE}/app${busca}`);
    gravarTextoLocal(ULTIMA, salaId);
  },
  lugarAoPerderSala: ([primeira]) => primeira?.id ?? null,
  mostrarNaoLidas(total) {
    document.title = total > 0 ? `(${total > 99 ? '99+' : total}) Quorbel` : 'Quorbel';
  },
  /** Leva ao login, uma vez só, e de lá de volta para cá. */
  aoPerderSessao() {
    if (indo) return;
    indo = true;
    location.replace(`${BASE}/entrar?voltar=${encodeURIComponent(location.pathname + location.search)}`);
  },
  aoSair() {
    // Quem exclui a conta ouve isso também do servidor, e a segunda ida cancelaria a primeira.
    if (saindo) return;
    saindo = true;
    // Um pedido que ainda volta sem sessão não muda mais o caminho.
    indo = true;
    location.replace(`${BASE}/`);
  },
};

// Com uma saída por concluir, nada da conta pode aparecer aqui: a página de entrar a conclui.
if (saidaPendente()) plataforma.aoPerderSessao();
else ligarSituacao(ligarPagina(plataforma).nucleo);
