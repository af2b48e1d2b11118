import { el } from '../dom.ts';
import { confirmar, modal, type OpcoesDeConfirmar } from '../ui/index.ts';

export interface OpcoesDoFormulario {
  titulo: string;
  sub?: string;
  largo?: boolean;
  campos: Node[];
  botao: string;
  /** Se deu certo. Quem recusa já disse por quê, e o diálogo continua como estava. */
  aoSalvar: () => Promise<boolean>;
  excluir?: { pergunta: OpcoesDeConfirmar; pedir: () => Promise<boolean> };
}

/** Um diálogo que salva e fecha. Enter num campo faz o mesmo que o botão, e nada se pede duas vezes. */
export function abrirFormulario({ titulo, sub, largo, campos, botao, aoSalvar, excluir }: OpcoesDoFormulario): void {
  const conteudo = el('div', { class: 'form' }, ...campos);
  let esperando = false;
  async function fazer(pedido: () => Promise<boolean>): Promise<void> {
    if (esperando) return;
    esperando = true;
    const botoes = conteudo.parentElement?.querySelectorAll<HTMLButtonElement>('.modal-acoes button') ?? [];
    const foco = document.activeElement;
    for (const um of botoes) um.disabled = true;
    const feito = await pedido();
    for (const um of botoes) um.disabled = false;
    esperando = false;
    if (feito) fechar();
    else if (foco instanceof HTMLElement) foco.focus();
  }
  const perguntarExcluir = async () => {
    if (excluir && (await confirmar(excluir.pergunta))) await fazer(excluir.pedir);
  };
  conteudo.addEventListener('keydown', ({ key, isComposing, target }) => {
    const escrevendo = target instanceof Element && target.matches('input:not([type])');
    if (key === 'Enter' && !isComposing && escrevendo) fazer(aoSalvar);
  });
  const fechar = modal({
    titulo,
    sub,
    largo,
    x: true,
    conteudo,
    acoes: [
      ...(excluir ? [{ texto: 'Excluir', classe: 'btn-perigo', aoClicar: perguntarExcluir }] : []),
      { texto: 'Cancelar', aoClicar: () => fechar() },
      { texto: botao, classe: 'btn-primario', aoClicar: () => fazer(aoSalvar) },
    ],
  });
}
