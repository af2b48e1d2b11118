import { el } from '../shared/client/dom.ts';
import type { Pagina } from '../shared/client/pagina.ts';

const DEPOIS_DE_RECUSADA_MS = 30_000;

/** A conexão, na barra do topo. Um erro da página também se lê nela: aqui ninguém abre o console. */
export function ligarSituacao({ nucleo: { casca, ligacao } }: Pagina, versao: HTMLElement): void {
  const texto = el('span');
  const linha = el('span', { class: 'conexao', id: 'conexao', role: 'status' }, texto, versao);
  casca.topo.firstElementChild?.after(linha);

  function dizer(oQue: string, situacao = ''): void {
    texto.textContent = oQue;
    linha.title = oQue;
    linha.dataset.situacao = situacao;
  }
  dizer('Conectando…');
  ligacao.aoMudar((situacao, recusa) => {
    if (situacao === 'online') dizer('Conectado', situacao);
    else if (recusa) {
      dizer(`Erro: ${recusa}`, 'erro');
      // Sozinha ela não tentaria mais, e o aplicativo fica aberto por semanas.
      setTimeout(ligacao.religar, DEPOIS_DE_RECUSADA_MS);
    }
    // Enquanto as tentativas falham, o que a barra já diz continua certo.
    else if (situacao === 'reconectando…') dizer('Reconectando…', 'offline');
  });
  window.addEventListener('error', ({ message }) => {
    // Um desenho que se mede duas vezes no mesmo quadro não é um erro.
    if (!message.startsWith('ResizeObserver loop')) dizer(`Erro: ${message}`, 'erro');
  });
}
