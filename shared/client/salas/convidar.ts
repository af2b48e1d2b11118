/*
 * Builds the dialog that brings people into a room, either by inviting friends one by one or by
 * copying a link. Both halves start their requests while the dialog's content is being built, and
 * each reports its failure in its own place, so one can work when the other doesn't. The room id
 * is passed down when the dialog opens, so every request goes to that room.
 */
import type { LinhaDaSala } from '../../protocolo/registros.ts';
import type { AmigoConvidavel } from '../../protocolo/rotas.ts';
import { dobrar } from '../../regras/texto.ts';
import { textoDaFalha } from '../api.ts';
import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import type { Plataforma } from '../nucleo/plataforma.ts';
import { busca, modal } from '../ui/index.ts';

const COPIADO_MS = 1600;

/** Os amigos, cada um com o seu botão. Cada linha é feita uma vez: procurar só escolhe quais aparecem. */
function listaDeAmigos(salaId: string, { pedir, tentar, avatar }: Nucleo) {
  const recado = el('p', { class: 'aj-vazio', role: 'status' }, 'Carregando seus amigos…');
  const lista = el('div', { class: 'aj-amigos' }, recado);
  // `nome` is already folded by `dobrar`, as `procurado` is, so the search compares like with
  // like.
  let linhas: { nome: string; linha: HTMLElement }[] = [];
  let procurado = '';

  function desenharLinha(amigo: AmigoConvidavel): HTMLElement {
    async function aoConvidar(): Promise<void> {
      convidar.disabled = true;
      convidar.textContent = 'Enviando…';
      // A `null` from `tentar` is taken as a refusal: the button returns to "Convidar" and can be
      // pressed again. Once sent, it stays disabled.
      const enviado = (await tentar(pedir('POST', `/salas/${salaId}/convidar`, { usuarioId: amigo.id }))) !== null;
      convidar.disabled = enviado;
      convidar.textContent = enviado ? 'Enviado' : 'Convidar';
    }
    const convidar = botao(amigo.naSala ? 'Já está na sala' : 'Convidar', aoConvidar, { disabled: amigo.naSala });
    return el('div', { class: 'aj-amigo' }, avatar(amigo, 'avatar avatar-p'), el('span', {}, amigo.usuario), convidar);
  }

  function mostrar(): void {
    const achados = linhas.filter(({ nome }) => nome.includes(procurado)).map(({ linha }) => linha);
    // With no rows at all, the message keeps what loading left there: still waiting, no friends,
    // or the failure. Only a search that matches none of the existing rows replaces it.
    if (achados.length === 0 && linhas.length > 0) recado.textContent = 'Ninguém com esse nome.';
    // The same row elements are put back, so a button that says "Enviado" still does after a
    // search.
    lista.replaceChildren(...(achados.length > 0 ? achados : [recado]));
  }

  async function carregar(): Promise<void> {
    try {
      const { amigos } = await pedir('GET', `/salas/${salaId}/convidaveis`);
      linhas = amigos.map((amigo) => ({ nome: dobrar(amigo.usuario), linha: desenharLinha(amigo) }));
      recado.textContent = 'Você ainda não tem amigos no Quorbel. Adicione na tela de Amigos — ou mande o link abaixo.';
    } catch (erro) {
      recado.textContent = textoDaFalha(erro, 'Não consegui carregar seus amigos.');
    }
    // Runs after success and failure alike, and applies whatever was typed while the friends were
    // loading.
    mostrar();
  }
  carregar();

  const procurar = busca('Procurar amigos', (texto) => {
    procurado = dobrar(texto);
    mostrar();
  });
  return [procurar, lista];
}

/** O endereço que leva à sala quem ainda não está nela. */
export const linkDoConvite = ({ servidor }: Plataforma, codigo: string): string =>
  new URL(`${servidor}/convite/${codigo}`, location.href).href;

/** Um link novo a cada abertura, com o botão que o copia. */
function linkParaCopiar(salaId: string, { pedir, plataforma }: Nucleo): HTMLElement {
  const campo = el('input', {
    readonly: true,
    value: 'Gerando link…',
    onfocus: () => campo.select(),
    // O botão que sobe desfaria a seleção que o foco acabou de fazer.
    onmouseup: (evento: MouseEvent) => evento.preventDefault(),
  });
  const copiar = botao('Copiar', copiarLink, { class: 'btn btn-primario', disabled: true });
  let relogio = 0;

  async function copiarLink(): Promise<void> {
    // Without this, a second copy within the 1600 ms would lose its "Copiado" early to the first
    // copy's timer.
    clearTimeout(relogio);
    try {
      // Where the browser offers no `clipboard` at all, reading it throws inside this `try` and
      // takes the same path as a denied permission.
      await navigator.clipboard.writeText(campo.value);
    } catch {
      // Sem licença para copiar, o texto fica pronto para a pessoa copiar.
      copiar.textContent = 'Ctrl+C';
      copiar.classList.remove('copiado');
      campo.focus();
      // If the field already had the focus, `focus()` fires no event and `onfocus` selects
      // nothing, so the selection is made here too.
      campo.select();
      return;
    }
    copiar.textContent = 'Copiado';
    copiar.classList.add('copiado');
    relogio = window.setTimeout(() => {
      copiar.textContent = 'Copiar';
      copiar.classList.remove('copiado');
    }, COPIADO_MS);
  }

  pedir('POST', `/salas/${salaId}/convites`, {}).then(
    ({ convite }) => {
      campo.value = linkDoConvite(plataforma, convite.codigo);
      copiar.disabled = false;
    },
    (erro) => {
      // The failure takes the link's place in the field, and the button stays disabled so that
      // this text can't be copied as a link.
      campo.value = textoDaFalha(erro, 'Não consegui gerar o link.');
    },
  );
  return el(
    'div',
    { class: 'aj-link' },
    el('label', { class: 'campo' }, el('span', {}, 'Ou mande um link de convite para alguém'), campo),
    copiar,
    el('small', {}, 'Seu link de convite expira em 7 dias.'),
  );
}

/** O diálogo de convidar amigos para uma sala; vale para ela mesmo que a pessoa abra outra. */
export function convidarAmigos({ id, nome }: LinhaDaSala, nucleo: Nucleo, aoFechar?: () => void): void {
  modal({
    titulo: `Convidar amigos para ${nome}`,
    x: true,
    classe: 'modal-ds modal-convite',
    aoFechar,
    conteudo: el('div', { class: 'aj-convite' }, ...listaDeAmigos(id, nucleo), linkParaCopiar(id, nucleo)),
  });
}
