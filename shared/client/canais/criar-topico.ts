/*
 * Asks for a name in a modal, posts it to the parent channel and, on success, closes the modal and
 * opens what was created. Enter and the main button share one function, so both meet the same
 * checks.
 */
import type { Canal } from '../../protocolo/registros.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { campoTexto, modal } from '../ui/index.ts';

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
    // The button and Enter stay live during the request, so without this a second press would post
    // the topic twice.
    if (esperando) return;
    if (!nome) return aviso('Dê um nome ao tópico.', true);
    esperando = true;
    const criado = await tentar(pedir('POST', `/canais/${pai.id}/topicos`, { nome }));
    esperando = false;
    if (!criado) return;
    fechar();
    const { detalhe } = pagina.estado;
    // The user may have gone to another room while waiting; then the topic is neither added nor
    // opened.
    if (detalhe?.sala.id !== pai.sala_id) return;
    const { id } = criado.canal;
    // A lista nova de canais vem por outro caminho, e pode chegar depois.
    if (!detalhe.canais.some((canal) => canal.id === id)) {
      // The parent supplies the remaining fields, such as sala_id and tipo.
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
