import { botaoDeIcone } from '../botoes.ts';
import type { Conversa } from '../conversa/index.ts';
import { ICONES } from '../icones.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { umaPorVez } from '../tela-a-pedido.ts';
import { coberta, guardarTeclas } from '../ui/index.ts';

/** Os botões de ver as fixadas e de procurar mensagens. O Ctrl+F procura aqui, e não só no que está na tela. */
export function ligarPesquisa(nucleo: Nucleo, conversa: Conversa): void {
  const { casca, trazer } = nucleo;
  let buscaAberta = false;

  async function procurar(): Promise<void> {
    if (buscaAberta) return;
    buscaAberta = true;
    const aoFechar = () => {
      buscaAberta = false;
    };
    const busca = await guardarTeclas(trazer(import('./busca.ts')));
    if (busca) busca.abrirBusca(nucleo, conversa, aoFechar);
    else aoFechar();
  }
  const verFixadas = umaPorVez(async () => {
    (await trazer(import('./fixadas.ts')))?.abrirFixadas(nucleo, conversa);
  });

  casca.cabecalho.append(
    botaoDeIcone('Mensagens fixadas', ICONES.fixar, verFixadas),
    botaoDeIcone('Buscar mensagens (Ctrl+F)', ICONES.lupa, procurar),
  );
  document.addEventListener('keydown', (evento) => {
    const { key, ctrlKey, metaKey, altKey, shiftKey } = evento;
    if (key.toLowerCase() !== 'f' || ctrlKey === metaKey || altKey || shiftKey) return;
    evento.preventDefault();
    // Por baixo de uma imagem, a busca tomaria o teclado sem que ninguém a visse.
    if (!coberta()) procurar();
  });
}
