import { el } from '../dom.ts';
import { confirmar, criarVez, modal, type OpcoesDeConfirmar } from '../ui/index.ts';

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
  const naVez = criarVez(conteudo);
  const fazer = async (pedido: () => Promise<boolean>) => {
    if (await naVez(pedido)) fechar();
  };
  const perguntarExcluir = async () => {
    if (excluir && (await confirmar(excluir.pergunta))) await fazer(excluir.pedir);
  };
  conteudo.addEventListener('keydown', ({ key, isComposing, target }) => {
    const escrevendo = target instanceof Element && target.matches('input:not([type]), [type=password]');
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
