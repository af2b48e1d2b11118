/*
 * Turns the page state into DOM: channel list, members panel, header and message box, all drawn
 * into elements that already exist. Clicking a channel goes out through aoAbrirCanal, and the
 * caller then asks for the new drawing. trocar, redesenhar and mostrarCanal draw at once, while
 * desenharCanais and desenharMembros wait for the next frame and merge repeated requests. Drawing
 * the header also refreshes the message box, so the right to write follows the open conversation.
 */
import { marcarCanal, prepararCategorias } from '../categorias.ts';
import { el, mantendoFoco } from '../dom.ts';
import { desenharMembros } from '../membros.ts';
import { bolinha } from '../presenca.ts';
import type { Canal } from '../protocolo/registros.ts';
import { ate, type Trilha } from '../trilha/index.ts';
import { type Aviso, entrar } from '../ui/index.ts';
import type { Avatar } from './avatar.ts';
import type { EstadoDaPagina } from './estado.ts';
import type { Gavetas } from './gavetas.ts';
import type { Pagina } from './pagina.ts';
import { criarRedesenho } from './redesenho.ts';

export interface PecasDaTela {
  elementos: Pagina;
  pagina: EstadoDaPagina;
  trilha: Trilha;
  gavetas: Gavetas;
  avatar: Avatar;
  aviso: Aviso;
  aoAbrirCanal: (canalId: string) => void;
}

/** Desenha o que o estado diz, nos elementos da página. */
export function criarTela({ elementos, pagina, trilha, gavetas, avatar, aviso, aoAbrirCanal }: PecasDaTela) {
  // The object is taken once and its fields are read at each draw, so this relies on the state
  // being changed in place; a replaced object would leave the screen drawing old data.
  const { estado, statusDe } = pagina;
  const { app, entrada } = elementos;
  const agendarDesenho = criarRedesenho();
  let modoAnterior = '';
  let salaAnterior: string | null = null;

  function desenharCanal(canal: Canal): HTMLElement {
    const aberto = canal.id === estado.canalAtual;
    // The open channel counts as read whatever the trilha says, so it gets neither the unread
    // class nor a counter.
    const naoLidas = aberto ? 0 : trilha.naoLidasDoCanal(canal.sala_id, canal.id);
    const abrir = () => {
      // A blocked channel stays clickable, and the click explains the refusal instead of opening
      // it.
      if (canal.bloqueado) aviso('Você não tem acesso a este canal.', true);
      else aoAbrirCanal(canal.id);
    };
    const linha = el(
      'button',
      {
        type: 'button',
        class: ['linha canal', aberto && 'ativa', naoLidas > 0 && 'nao-lida'].filter(Boolean).join(' '),
        'data-id': canal.id,
        'aria-current': aberto && 'true',
        onclick: abrir,
      },
      el('span', { class: 'canal-simbolo', 'aria-hidden': 'true' }, '#'),
      el('span', { class: 'canal-nome', title: canal.nome }, canal.nome),
    );
    marcarCanal(linha, canal);
    if (naoLidas > 0) linha.append(el('span', { class: 'contador' }, ate(99, naoLidas)));
    return linha;
  }

  function desenharCanaisAgora(): void {
    const { detalhe } = estado;
    // A scheduled draw runs a frame later, when the room may already have given way to a DM or to
    // no conversation; the list is then left as it was.
    if (!detalhe || detalhe.dm) return;
    // Threads carry the channel they belong to in topico_de, so the null test keeps them out of
    // this list.
    const canais = detalhe.canais.filter(({ tipo, topico_de: topicoDe }) => tipo === 'texto' && topicoDe === null);
    // Emptying the list removes the focused button with it, so the whole rebuild happens inside
    // mantendoFoco.
    mantendoFoco(elementos.corpoDaLateral, () => {
      elementos.listaTexto.replaceChildren();
      const lugarDe = prepararCategorias({
        textoEl: elementos.listaTexto,
        canais,
        categorias: detalhe.categorias,
        ativo: ({ id }) => id === estado.canalAtual,
        aoRedesenhar: desenharCanaisAgora,
      });
      // When lugarDe gives no place for a channel, its row is not drawn.
      for (const canal of canais) lugarDe(canal)?.append(desenharCanal(canal));
    });
  }

  function desenharMembrosAgora(): void {
    const { detalhe, atividades, ouvindo } = estado;
    // A DM, or no open conversation, counts as zero members, which hides both the panel and its
    // button.
    const membros = detalhe && !detalhe.dm ? detalhe.membros : [];
    elementos.membros.hidden = membros.length === 0;
    elementos.botaoMembros.hidden = membros.length === 0;
    app.classList.toggle('com-membros', membros.length > 0);
    elementos.totalMembros.textContent = `— ${membros.length}`;
    desenharMembros({
      el: elementos.listaMembros,
      membros,
      cargos: detalhe?.cargos,
      statusDe,
      atividades,
      ouvindo,
      avatar,
    });
  }

  function liberarEntrada(pode: boolean, dica: string): void {
    entrada.disabled = !pode;
    elementos.botaoEnviar.disabled = !pode;
    entrada.placeholder = dica;
  }

  /** Quem pode escrever aqui, e o que a caixa diz. O servidor confere de novo quando a mensagem chega. */
  function pintarCompositor(): void {
    const canal = pagina.canalAberto();
    const dm = estado.detalhe?.dm;
    // In a room, only an explicit false forbids writing; a missing channel or an undefined
    // podeEscrever leaves the box enabled.
    const pode = dm ? !dm.bloqueada : canal?.podeEscrever !== false;
    // A blocked DM disables the box too, but without this class.
    elementos.formulario.classList.toggle('somente-leitura', !dm && !pode);
    if (dm) liberarEntrada(pode, pode ? `Conversar com @${dm.outro.usuario}` : 'Vocês não podem conversar agora.');
    else if (!canal) liberarEntrada(true, 'Manda a real…');
    else if (pode) liberarEntrada(true, `Conversar em #${canal.nome}`);
    else liberarEntrada(false, `Só alguns cargos podem enviar mensagens em #${canal.nome}`);
  }

  function desenharCabecalho(): void {
    const { detalhe } = estado;
    if (!detalhe) return;
    const { canalSimbolo, canalNome } = elementos;
    if (detalhe.dm) {
      const { outro } = detalhe.dm;
      canalSimbolo.textContent = '@';
      canalNome.replaceChildren(outro.usuario, bolinha(estado.presencas[outro.id] ?? outro.status));
    } else {
      const canal = pagina.canalAberto();
      canalSimbolo.textContent = canal?.topico_de ? '🧵' : '#';
      canalNome.replaceChildren(canal?.nome ?? 'chat');
    }
    pintarCompositor();
  }

  // The same function reference must be passed each time: pending draws sit in a Set, so ten
  // requests in one frame become one draw, while a fresh closure per call would run ten times.
  const desenharCanais = () => agendarDesenho(desenharCanaisAgora);
  const agendarMembros = () => agendarDesenho(desenharMembrosAgora);

  function redesenhar(): void {
    elementos.tituloSala.textContent = pagina.modo() === 'sala' ? (estado.detalhe?.sala.nome ?? '') : 'Conversas';
    elementos.bolhaInicio.classList.toggle('ativa', pagina.modo() === 'inicio');
    trilha.desenhar();
    desenharCanaisAgora();
    desenharCabecalho();
    desenharMembrosAgora();
  }

  return {
    /** Outra sala, outra conversa ou o Início. */
    trocar(): void {
      const modo = pagina.modo();
      for (const elemento of app.querySelectorAll<HTMLElement>('[data-modos]')) {
        // The attribute is a space-separated list: "inicio sala" keeps an element visible in both
        // modes.
        elemento.hidden = !elemento.dataset.modos?.split(' ').includes(modo);
      }
      gavetas.fechar();
      redesenhar();
      const sala = pagina.salaAtual();
      if (modo !== modoAnterior) entrar(modo === 'inicio' ? elementos.inicio : elementos.conversa);
      // Going from one room to another brings in the sidebar alone, a change of mode brings in
      // both areas, and the same room again neither. The previous values are therefore updated
      // after these tests; starting from '', the first call counts as a change of mode.
      if (modo !== modoAnterior || (modo === 'sala' && sala !== salaAnterior)) entrar(elementos.corpoDaLateral);
      modoAnterior = modo;
      salaAnterior = sala;
    },
    redesenhar,
    /** Outro canal da mesma sala. */
    mostrarCanal(): void {
      gavetas.fechar();
      desenharCanaisAgora();
      desenharCabecalho();
    },
    desenharCanais,
    desenharMembros: agendarMembros,
    /** Quem está aqui e o que faz. */
    desenharPessoas(): void {
      agendarMembros();
      // A DM shows the other person's presence dot in its header, so a presence change has to
      // redraw that as well.
      if (estado.detalhe?.dm) desenharCabecalho();
    },
    desenharCabecalho,
    /** Num telefone, o foco abriria o teclado por cima da conversa. */
    focarEntrada(): void {
      // An open modal keeps the focus it has, and a disabled box could not take it.
      if (entrada.disabled || document.querySelector('.modal-fundo') || matchMedia('(pointer: coarse)').matches) return;
      entrada.focus();
    },
  };
}

export type Tela = ReturnType<typeof criarTela>;
