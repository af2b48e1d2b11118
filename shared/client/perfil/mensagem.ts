import { el } from '../dom.ts';
import { insistir } from '../nucleo/insistir.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import type { PessoaDoCartao } from './pessoa.ts';

/** O campo do que ainda vai a cada pessoa. O cartão se fecha com qualquer clique, e aberto de novo mostra o mesmo. */
const enviando = new Map<string, HTMLElement>();

/** Uma mensagem direta escrita ali mesmo. Uma recusa aparece embaixo dela, com o texto intacto. */
export function campoDeMensagem(
  { api, pedir, pagina, ligacao, rascunhos, aviso }: Nucleo,
  { id, usuario }: PessoaDoCartao,
  aoEnviar: () => void,
): HTMLElement {
  const aCaminho = enviando.get(id);
  if (aCaminho) return aCaminho;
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
    enviando.set(id, formulario);
    const { ultimaEm = 0 } = pagina.estado.conversas?.find(({ outro }) => outro.id === id) ?? {};
    const resposta = await ligacao.perguntar('dm:enviar', { usuarioId: id, texto });
    const foi = resposta.ok || ('caiu' in resposta && (await chegou(texto, ultimaEm)));
    enviando.delete(id);
    entrada.disabled = false;
    if (foi) {
      entrada.value = '';
      esquecer();
      aoEnviar();
      return;
    }
    const recusa = resposta.erro || 'Não consegui enviar agora.';
    recado.textContent = recusa;
    // Quem já fechou o cartão não vê o recado.
    if (!formulario.isConnected) aviso(`Sua mensagem para ${usuario} não foi enviada. ${recusa}`, true);
    entrada.focus();
  }
  const formulario = el('form', { class: 'campo perfil-mensagem', onsubmit: enviar }, entrada, recado);
  return formulario;
}
