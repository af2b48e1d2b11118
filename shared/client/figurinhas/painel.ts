/*
 * Shows a room's stickers in a popover, where a click sends one and a manager can add or delete.
 * The popover opens first with a loading note, then one request brings the list, the limits and
 * whether the person may manage. The list is kept in figurinhas: adding and deleting wait for the
 * server, replace that list and call desenhar, without asking for it all again. A failed load
 * leaves its message in the grid and ends there.
 */
import type { Figurinha } from '../../protocolo/registros.ts';
import type { FigurinhasDaSala } from '../../protocolo/rotas.ts';
import { textoDaFalha } from '../api.ts';
import { botao, botaoDeIcone } from '../botoes.ts';
import { enviarNaSala } from '../conversa/enviar-na-sala.ts';
import { el, refazer } from '../dom.ts';
import { enviarMidia, nomeNoCabecalho } from '../enviar-arquivo.ts';
import { ICONES } from '../icones.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { confirmar } from '../ui/index.ts';

const MB = 1024 * 1024;

/** As figurinhas da sala aberta: um clique manda uma, e quem cuida da sala põe e tira. */
export async function abrirFigurinhas(nucleo: Nucleo, ancora: HTMLElement): Promise<void> {
  const { plataforma, pedir, pagina, popover, tentar, aviso } = nucleo;
  // Room and channel are read once, on opening, so a later click still sends to the place the
  // panel was opened for.
  const salaId = pagina.salaAtual() ?? '';
  const canalId = pagina.canalAtual() ?? undefined;
  const caminho = `/salas/${encodeURIComponent(salaId)}/figurinhas` as const;
  const topo = el('div', { class: 'figurinhas-topo' }, el('b', {}, 'Figurinhas e GIFs da sala'));
  const vazio = (texto: string) => el('p', { class: 'figurinhas-vazio', role: 'status' }, texto);
  const grade = el('div', { class: 'figurinhas-grade' }, vazio('Carregando…'));
  const caixa = el('div', { class: 'voz-popover figurinhas-popover', tabindex: -1 }, topo, grade);
  popover.abrir(caixa, ancora, { lado: 'acima' }).focus();

  let lidas: FigurinhasDaSala;
  try {
    lidas = await pedir('GET', caminho);
  } catch (erro) {
    grade.replaceChildren(vazio(textoDaFalha(erro)));
    return;
  }
  const { podeGerenciar, limites } = lidas;
  let figurinhas = lidas.figurinhas;

  function mandar({ id }: Figurinha): void {
    // Closes at once, before the send has an answer.
    popover.fechar();
    const pedido = enviarNaSala(nucleo, { salaId, canalId, texto: '', figurinhaId: id });
    tentar(pedido, 'Não consegui enviar a figurinha.');
  }

  async function apagar({ id, nome }: Figurinha): Promise<void> {
    const sim = await confirmar({ titulo: `Apagar a figurinha "${nome}"?`, botao: 'Apagar', perigo: true });
    // Saying no in the dialog skips the request, and a failed request leaves the list as it is.
    if (!sim || !(await tentar(pedir('DELETE', `${caminho}/${id}`)))) return;
    figurinhas = figurinhas.filter((outra) => outra.id !== id);
    desenhar();
    // The redraw removes the button that was clicked, so focus goes back to the panel.
    caixa.focus();
  }

  function desenharFigurinha(figurinha: Figurinha): HTMLElement {
    const { id, nome } = figurinha;
    const imagem = el('img', { alt: nome, loading: 'lazy', src: `${plataforma.servidor}/api/figurinhas/${id}` });
    const item = botao(imagem, () => mandar(figurinha), { class: 'figurinha-item', title: nome, 'data-id': id });
    if (!podeGerenciar) return item;
    const tirar = botaoDeIcone('Apagar esta figurinha da sala', ICONES.fechar, () => apagar(figurinha), {
      class: 'figurinha-apagar',
      'aria-label': `Apagar a figurinha ${nome}`,
    });
    // The delete button sits beside the sticker, not inside it, since a button cannot hold another
    // button.
    return el('div', { class: 'figurinha-lugar' }, item, tirar);
  }

  function desenhar(): void {
    const nenhuma = podeGerenciar
      ? 'Nenhuma figurinha ainda. Adicione imagens ou GIFs da sala no botão acima.'
      : 'Esta sala ainda não tem figurinhas. O dono ou um admin pode adicionar.';
    refazer(grade, figurinhas.length > 0 ? figurinhas.map(desenharFigurinha) : [vazio(nenhuma)]);
  }

  async function adicionar(arquivo: File): Promise<void> {
    acrescentar.disabled = true;
    acrescentar.textContent = 'Enviando…';
    // Takes off only the last extension, then cuts to the limit: "gato.feliz.gif" becomes
    // "gato.feliz".
    const nome = arquivo.name.replace(/\.[^.]*$/, '').slice(0, limites.nome);
    const posta = await tentar(
      enviarMidia<{ figurinha: Figurinha }>(plataforma, {
        caminho,
        blob: arquivo,
        cabecalhos: {
          'X-Nome': nomeNoCabecalho(arquivo.name),
          'X-Nome-Figurinha': nomeNoCabecalho(nome),
        },
      }),
    );
    acrescentar.disabled = false;
    acrescentar.textContent = '+ Adicionar';
    if (!posta) return;
    // A new list with the newest first, so the sticker just added shows at the top.
    figurinhas = [posta.figurinha, ...figurinhas];
    desenhar();
    aviso(`Figurinha "${posta.figurinha.nome}" adicionada.`);
  }

  const escolher = el('input', {
    type: 'file',
    hidden: true,
    accept: 'image/png,image/jpeg,image/webp,image/gif',
    onchange() {
      // Read before the value is cleared, because clearing it empties the file list too.
      const [arquivo] = escolher.files ?? [];
      // O mesmo arquivo pode ser escolhido de novo.
      escolher.value = '';
      if (arquivo) adicionar(arquivo);
    },
  });
  const acrescentar = botao('+ Adicionar', () => escolher.click(), {
    class: 'btn btn-fantasma figurinhas-add',
    title: `PNG, JPG, WebP ou GIF de até ${Math.round(limites.tamanho / MB)} MB`,
  });
  if (podeGerenciar) topo.append(escolher, acrescentar);
  desenhar();
  // The loaded grid may have another size than the loading note the popover was placed with.
  popover.reposicionar();
}
