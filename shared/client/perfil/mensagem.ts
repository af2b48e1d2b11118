import { el } from '../dom.ts';
import type { Ligacao } from '../nucleo/ligacao.ts';
import type { PessoaDoCartao } from './pessoa.ts';

/** Uma mensagem direta escrita ali mesmo. Uma recusa aparece embaixo dela, com o texto intacto. */
export function campoDeMensagem(
  { id, usuario }: PessoaDoCartao,
  { ligacao, aoEnviar }: { ligacao: Ligacao; aoEnviar: () => void },
): HTMLElement {
  const entrada = el('input', {
    maxlength: 2000,
    autocomplete: 'off',
    placeholder: `Mensagem para @${usuario}`,
    'aria-label': `Mensagem para ${usuario}`,
  });
  const recado = el('small', { class: 'perfil-recado', role: 'alert' });
  async function enviar(evento: SubmitEvent): Promise<void> {
    evento.preventDefault();
    const texto = entrada.value.trim();
    if (!texto || entrada.disabled) return;
    recado.textContent = '';
    entrada.disabled = true;
    const resposta = await ligacao.perguntar('dm:enviar', { usuarioId: id, texto });
    if (resposta.ok) return aoEnviar();
    entrada.disabled = false;
    recado.textContent = resposta.erro || 'Não consegui enviar agora.';
    entrada.focus();
  }
  return el('form', { class: 'campo perfil-mensagem', onsubmit: enviar }, entrada, recado);
}
