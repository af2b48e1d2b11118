import type { Canal } from '../../protocolo/registros.ts';
import { botaoDeIcone } from '../botoes.ts';
import { el } from '../dom.ts';
import { ICONES } from '../icones.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { ate, comPorLer } from '../por-ler.ts';
import { campoTexto, confirmar, modal } from '../ui/index.ts';

const NOME_MAX = 40;

/** O diálogo que abre uma conversa à parte dentro de um canal, e vai para ela. */
export function abrirCriarTopico(
  { pedir, tentar, aviso, pagina }: Nucleo,
  pai: Canal,
  abrirCanal: (canalId: string) => unknown,
): void {
  const { campo, input } = campoTexto('Nome do tópico', '', 'Ex.: Estratégia da ranked', NOME_MAX);
  let esperando = false;

  async function criar(): Promise<void> {
    const nome = input.value.trim();
    if (esperando) return;
    if (!nome) return aviso('Dê um nome ao tópico.', true);
    esperando = true;
    const criado = await tentar(pedir('POST', `/canais/${pai.id}/topicos`, { nome }));
    esperando = false;
    if (!criado) return;
    fechar();
    const { detalhe } = pagina.estado;
    if (detalhe?.sala.id !== pai.sala_id) return;
    const { id } = criado.canal;
    // A lista nova de canais vem por outro caminho, e pode chegar depois.
    if (!detalhe.canais.some((canal) => canal.id === id)) {
      const topico = { ...pai, id, nome: criado.canal.nome, topico_de: pai.id, gerenciar: true };
      pagina.mudar({ detalhe: { ...detalhe, canais: [...detalhe.canais, topico] } });
    }
    abrirCanal(id);
  }
  input.addEventListener('keydown', (evento) => {
    if (evento.key !== 'Enter' || evento.isComposing) return;
    evento.preventDefault();
    criar();
  });
  const fechar = modal({
    titulo: 'Criar tópico',
    sub: `Uma conversa separada dentro de #${pai.nome}, para não misturar os assuntos.`,
    conteudo: campo,
    acoes: [
      { texto: 'Cancelar', aoClicar: () => fechar() },
      { texto: 'Criar tópico', classe: 'btn-primario', aoClicar: criar },
    ],
  });
}

export async function excluirTopico({ pedir, tentar }: Nucleo, { id, nome }: Canal): Promise<void> {
  const sim = await confirmar({
    titulo: `Excluir o tópico "${nome}"?`,
    texto: 'As mensagens dele vão junto.',
    botao: 'Excluir',
    perigo: true,
  });
  if (sim) await tentar(pedir('DELETE', `/canais/${id}`));
}

export interface OpcoesDoTopico {
  ativo: boolean;
  /** Quantas mensagens por ler. */
  porLer: number;
  aoAbrir: () => void;
  aoExcluir: () => void;
}

/** Um tópico na lista, embaixo do canal dele. */
export function itemDoTopico(topico: Canal, { ativo, porLer, aoAbrir, aoExcluir }: OpcoesDoTopico): HTMLElement {
  return el(
    'div',
    { class: 'canal canal-topico' },
    el(
      'button',
      {
        type: 'button',
        class: ['linha item', ativo && 'ativa', porLer > 0 && 'nao-lida'].filter(Boolean).join(' '),
        title: `Tópico: ${topico.nome}`,
        'aria-label': comPorLer(`${topico.nome}, tópico`, porLer),
        'data-id': topico.id,
        'aria-current': ativo && 'true',
        onclick: aoAbrir,
      },
      el('span', { class: 'canal-simbolo', 'aria-hidden': 'true' }, '🧵'),
      el('span', { class: 'nome' }, topico.nome),
      porLer > 0 && el('span', { class: 'contador' }, ate(99, porLer)),
    ),
    topico.gerenciar &&
      botaoDeIcone('Excluir tópico', ICONES.fechar, aoExcluir, { 'aria-label': `Excluir tópico ${topico.nome}` }),
  );
}
