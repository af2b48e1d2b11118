/*
 * Builds the activity column of a profile card. What the person does now comes straight from the
 * page state, while recent games come from a request made after the column is returned. Both kinds
 * become the same Atividade records and go through the same drawing function, which shows an icon
 * at once and looks for artwork in the background. Failed lookups leave the text and icon in
 * place.
 */
import type { CapaDeAtividade } from '../../protocolo/rotas.ts';
import { el } from '../dom.ts';
import { ICONES_PERFIL, icone } from '../icones.ts';
import type { Estado } from '../nucleo/estado.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { haQuanto, tempoJogado } from './tempos.ts';

interface Atividade {
  icone: keyof typeof ICONES_PERFIL;
  rotulo: string;
  nome: string;
  detalhe?: string;
  aoVivo?: boolean;
}

/** O que a pessoa faz agora, até onde a sala aberta sabe. */
export function atividadesDe(estado: Estado, usuarioId: string): Atividade[] {
  // An empty list means that nothing is known here, not that the person is idle.
  const { atividades, ouvindo, vozes, transmissoes, detalhe } = estado;
  const [jogo, musica] = [atividades[usuarioId], ouvindo[usuarioId]];
  const canalId = Object.keys(vozes).find((id) => vozes[id]?.some((pessoa) => pessoa.usuarioId === usuarioId));
  // A voice channel is named only if the open room lists it; a call elsewhere yields no channel
  // and so no entry.
  const canal = detalhe?.canais.find(({ id }) => id === canalId);
  const onde = canal && `🔊 ${canal.nome}`;
  // A camera does not count as streaming, so someone with just a camera on in a known channel is
  // listed as being in a call.
  const transmite =
    detalhe !== null && transmissoes.some(({ tipo, usuarioId: dono }) => dono === usuarioId && tipo !== 'camera');
  const agora: Atividade[] = [];
  if (jogo) agora.push({ icone: 'jogo', rotulo: 'Jogando agora', nome: jogo, aoVivo: true });
  if (musica) {
    agora.push({ icone: 'musica', rotulo: 'Ouvindo no Spotify', nome: musica.titulo, detalhe: musica.artista });
  }
  // Streaming takes the place of the call entry, so one channel is not shown twice. Without a
  // known channel name the entry falls back to "Tela".
  if (transmite) agora.push({ icone: 'tela', rotulo: 'Transmitindo ao vivo', nome: onde ?? 'Tela', aoVivo: true });
  else if (onde) agora.push({ icone: 'voz', rotulo: 'Em call', nome: onde });
  return agora;
}

/** A imagem só entra depois de carregada: se nenhuma vier, fica o ícone. */
async function porImagem(figura: HTMLElement, { capa, url, alt, logo }: CapaDeAtividade): Promise<void> {
  // The addresses are tried in order, one at a time: the next is requested only when the one
  // before is absent or fails to decode.
  for (const endereco of [capa, url, alt]) {
    if (!endereco) continue;
    const imagem = el('img', {
      alt: '',
      class: logo && 'inteira',
      draggable: 'false',
      referrerpolicy: 'no-referrer',
    });
    imagem.src = endereco;
    // Both outcomes become a boolean, so a broken image moves the loop on instead of rejecting the
    // whole function.
    const veio = await imagem.decode().then(
      () => true,
      () => false,
    );
    if (!veio) continue;
    // The upright layout belongs to the first address; the other two are shown without it.
    figura.classList.toggle('em-pe', endereco === capa);
    figura.replaceChildren(imagem);
    return;
  }
}

function desenhar({ pedir }: Nucleo, { icone: desenho, rotulo, nome, detalhe, aoVivo }: Atividade): HTMLElement {
  const figura = el('span', { class: 'atividade-figura' }, icone(ICONES_PERFIL[desenho]));
  const titulo = el('b', { title: nome }, nome);
  // Runs after the element has been returned, so it changes the existing title and figure in
  // place. A name sent by the server replaces the one from the state.
  async function procurarImagem(pergunta: Record<string, string>): Promise<void> {
    const achada = await pedir('GET', `/atividades/capa?${new URLSearchParams(pergunta)}`);
    if (achada.nome) titulo.textContent = titulo.title = achada.nome;
    await porImagem(figura, achada);
  }
  // Sem resposta, o nome e o ícone já dizem tudo.
  if (desenho === 'jogo') procurarImagem({ jogo: nome }).catch(() => {});
  // For music, detalhe is the artist and takes part in the lookup. For games it is just display
  // text, such as time played, and is not sent.
  if (desenho === 'musica') procurarImagem({ artista: detalhe ?? '', titulo: nome }).catch(() => {});
  return el(
    'div',
    { class: aoVivo ? 'atividade agora' : 'atividade' },
    figura,
    el(
      'span',
      { class: 'atividade-texto' },
      el('small', {}, rotulo),
      titulo,
      detalhe !== undefined && el('small', {}, detalhe),
    ),
  );
}

/** O que a pessoa faz agora e, quando o servidor responde, o que jogou nos últimos dias. */
export function colunaDeAtividades(nucleo: Nucleo, usuarioId: string): HTMLElement {
  const { pagina, pedir, popover } = nucleo;
  const agora = atividadesDe(pagina.estado, usuarioId).map((atividade) => desenhar(nucleo, atividade));
  // Enters the column only when there is no current activity to show.
  const espera = el('p', { class: 'dica' }, 'Carregando atividades…');
  const coluna = el(
    'div',
    { class: 'perfil-atividades' },
    agora.length > 0 && el('h3', {}, 'Atividade'),
    ...agora,
    agora.length === 0 && espera,
  );
  async function porRecentes(): Promise<void> {
    // A quem não pode saber, o servidor responde que a pessoa não existe.
    const { recentes } = await pedir('GET', `/usuarios/${usuarioId}/atividades`).catch(() => ({ recentes: [] }));
    // With current activities on show, the waiting line was never attached, so this text stays
    // unseen and the column simply gains no recent section.
    if (recentes.length === 0) {
      espera.textContent = 'Nenhuma atividade recente.';
      return;
    }
    espera.remove();
    // With 95 minutes the detail reads "1 h 35 min nos últimos 14 dias"; with 0 it is undefined
    // and the line is left out.
    const linhas = recentes.map(({ jogo, ultimaVez, minutos }) =>
      desenhar(nucleo, {
        icone: 'jogo',
        rotulo: `Jogou ${haQuanto(ultimaVez)}`,
        nome: jogo,
        detalhe: minutos > 0 ? `${tempoJogado(minutos)} nos últimos 14 dias` : undefined,
      }),
    );
    coluna.append(el('h3', {}, 'Atividades recentes'), ...linhas);
    // O cartão pode ter crescido para fora da janela.
    if (popover.aberto()?.contains(coluna)) popover.reposicionar();
  }
  // Not awaited: the card can open at once, and the recent games are appended when they arrive.
  porRecentes();
  return coluna;
}
