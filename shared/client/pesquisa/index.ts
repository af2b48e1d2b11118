import type { Conversa } from '../conversa/index.ts';
import { el } from '../dom.ts';
import { ICONES, icone } from '../icones.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';

/** Os botões de ver as fixadas e de procurar mensagens. O Ctrl+F procura aqui, e não só no que está na tela. */
export function ligarPesquisa(nucleo: Nucleo, conversa: Conversa): void {
  const { casca, tentar } = nucleo;
  let buscaAberta = false;

  async function procurar(): Promise<void> {
    if (buscaAberta) return;
    buscaAberta = true;
    const aoFechar = () => {
      buscaAberta = false;
    };
    const busca = await tentar(import('./busca.ts'));
    if (busca) busca.abrirBusca(nucleo, conversa, aoFechar);
    else aoFechar();
  }
  const verFixadas = async () => (await tentar(import('./fixadas.ts')))?.abrirFixadas(nucleo, conversa);

  const botao = (dica: string, desenho: string, aoClicar: () => void) =>
    el(
      'button',
      { type: 'button', class: 'btn-icone', title: dica, 'aria-label': dica, onclick: aoClicar },
      icone(desenho),
    );
  casca.cabecalho.append(
    botao('Mensagens fixadas', ICONES.fixar, verFixadas),
    botao('Buscar mensagens (Ctrl+F)', ICONES.lupa, procurar),
  );
  document.addEventListener('keydown', (evento) => {
    const { key, ctrlKey, metaKey, altKey, shiftKey } = evento;
    if (key.toLowerCase() !== 'f' || ctrlKey === metaKey || altKey || shiftKey) return;
    evento.preventDefault();
    procurar();
  });
}
