import { el } from '../dom.ts';
import { insistir } from '../nucleo/insistir.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import type { PessoaDoCartao } from './pessoa.ts';

/** Uma mensagem direta escrita ali mesmo. Uma recusa aparece embaixo dela, com o texto intacto. */
export function campoDeMensagem(
  { api, pedir, pagina, ligacao, rascunhos }: Nucleo,
  { id, usuario }: PessoaDoCartao,
  aoEnviar: () => void,
): HTMLElement {
  const entrada = el('input', {
    maxlength: 2000,
    autocomplete: 'off',
    placeholder: `Mensagem para @${usuario}`,
    'aria-label': `Mensagem para ${usuario}`,
  });
  // O cartão se fecha com qualquer clique fora dele, e com uma chamada que chega.
  const esquecer = rascunhos.acompanhar(entrada, `cartao:${id}`);
  const recado = el('small', { class: 'perfil-recado', role: 'alert' });
  /** A conexão caiu antes da resposta: só a conversa diz se a mensagem chegou. */
  async function chegou(texto: string, depoisDe: number): Promise<boolean> {
    const mensagens = await insistir(
      async () => (await api.abrirSala((await pedir('POST', '/dms', { usuarioId: id })).dm.salaId)).mensagens,
      () => entrada.isConnected,
    ).catch(() => null);
    const minha = mensagens?.findLast((m) => m.usuario_id === pagina.euId());
    return minha?.texto === texto && minha.criado_em > depoisDe;
  }
  async function enviar(evento: SubmitEvent): Promise<void> {
    evento.preventDefault();
    const texto = entrada.value.trim();
    if (!texto || entrada.disabled) return;
    recado.textContent = '';
    entrada.disabled = true;
    const { ultimaEm = 0 } = pagina.estado.conversas?.find(({ outro }) => outro.id === id) ?? {};
    const resposta = await ligacao.perguntar('dm:enviar', { usuarioId: id, texto });
    if (resposta.ok || ('caiu' in resposta && (await chegou(texto, ultimaEm)))) {
      esquecer();
      aoEnviar();
      return;
    }
    entrada.disabled = false;
    recado.textContent = resposta.erro || 'Não consegui enviar agora.';
    entrada.focus();
  }
  return el('form', { class: 'campo perfil-mensagem', onsubmit: enviar }, entrada, recado);
}
