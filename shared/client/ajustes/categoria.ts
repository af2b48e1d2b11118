/*
 * Opens the dialogs that create and edit a category of channels. Both hand their requests to
 * `abrirFormulario` as functions that tell whether it worked: true closes the dialog, false leaves
 * it open with what was typed. Moving up or down is apart from that, with its own request on each
 * click.
 */
import type { Categoria } from '../../protocolo/registros.ts';
import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { campoTexto } from '../ui/index.ts';
import { abrirFormulario } from './formulario.ts';

const NOME_MAX = 32;

export function abrirCriarCategoria({ pedir, tentar }: Nucleo, salaId: string): void {
  const { campo, input } = campoTexto('Nome da categoria', '', 'Nova categoria', NOME_MAX);
  abrirFormulario({
    titulo: 'Criar categoria',
    campos: [
      campo,
      el(
        'p',
        { class: 'dica' },
        'A categoria agrupa canais na lateral e recolhe com um clique. Para pôr um canal nela, ' +
          'escolha a categoria ao criar ou editar o canal.',
      ),
    ],
    botao: 'Criar categoria',
    // A null from `tentar` counts as failure; any other answer closes the dialog.
    aoSalvar: async () => (await tentar(pedir('POST', `/salas/${salaId}/categorias`, { nome: input.value }))) !== null,
  });
}

export function abrirEditarCategoria({ pedir, tentar }: Nucleo, { id, nome }: Categoria): void {
  const { campo, input } = campoTexto('Nome da categoria', nome, undefined, NOME_MAX);
  // These act at once, so cancelling the dialog afterwards does not undo a move.
  const mover = (texto: string, direcao: 'cima' | 'baixo') => {
    const seta = botao(texto, async () => {
      seta.disabled = true;
      await tentar(pedir('POST', `/categorias/${id}/mover`, { direcao }));
      seta.disabled = false;
      // A button can lose focus while disabled; giving it back lets someone on the keyboard press
      // it several times in a row.
      seta.focus();
    });
    return seta;
  };
  abrirFormulario({
    titulo: `📁 ${nome}`,
    campos: [campo, el('div', { class: 'categoria-mover' }, mover('↑ Subir', 'cima'), mover('↓ Descer', 'baixo'))],
    botao: 'Salvar',
    async aoSalvar() {
      // With the name unchanged there is nothing to ask of the server, and the dialog simply
      // closes.
      if (input.value === nome) return true;
      return (await tentar(pedir('PATCH', `/categorias/${id}`, { nome: input.value }))) !== null;
    },
    excluir: {
      pergunta: {
        titulo: `Excluir a categoria "${nome}"?`,
        texto: 'Os canais dela NÃO são apagados: voltam para o topo da lista, sem categoria.',
        botao: 'Excluir categoria',
        perigo: true,
      },
      // Runs after the person has confirmed `pergunta`.
      pedir: async () => (await tentar(pedir('DELETE', `/categorias/${id}`))) !== null,
    },
  });
}
