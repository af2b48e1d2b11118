import type { SalaNaTrilha } from '../../protocolo/rotas.ts';
import { pintarIconeSala } from '../avatares.ts';
import { botaoDeIcone } from '../botoes.ts';
import type { Conversa } from '../conversa/index.ts';
import { arrumar, el } from '../dom.ts';
import { gravarLocal, lerLocal } from '../guardado.ts';
import { ICONES, icone } from '../icones.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { mudarDeLugar } from '../nucleo/ordem-das-salas.ts';
import { ate, comPorLer } from '../por-ler.ts';
import { aoPedirMenu } from '../ui/index.ts';
import { criarArrasto } from './arrasto.ts';
import { criarCartao } from './cartao.ts';
import { criarNaoLidas } from './nao-lidas.ts';

const MUDAS_KEY = 'quorbel.salas.mudas';
const MIGRADO_KEY = 'quorbel.salas.mudas.migrado';

/** A coluna com uma bolha por sala: o silêncio, o que há por ler e quem está na voz. */
export function ligarTrilha(nucleo: Nucleo, conversa: Conversa) {
  const { api, plataforma, pagina, ligacao, casca, cache, menu, aviso, avatar, tentar } = nucleo;
  const { estado, mudar } = pagina;
  const naoLidas = criarNaoLidas();
  const bolhaInicio = botaoDeIcone('Início', ICONES.inicio, () => conversa.mostrarInicio(), {
    class: 'bolha',
    id: 'bolha-inicio',
  });
  const lista = el('div', { class: 'trilha-salas' });
  casca.trilha.prepend(bolhaInicio);
  casca.bolhas.append(el('span', { class: 'trilha-linha' }), lista);

  const salaDe = (salaId: string) => estado.salas.find(({ id }) => id === salaId);
  const nomeDe = (salaId: string) => `${salaDe(salaId)?.nome ?? ''}${pagina.estaMuda(salaId) ? ' (silenciada)' : ''}`;
  const cartao = criarCartao({ nomeDe, vozes: api.vozDasSalas, avatar });

  const arrasto = criarArrasto({
    lista,
    rolagem: casca.bolhas,
    aoComecar: cartao.fechar,
    aoMudar: ({ dataset }, lugar) => mudar({ salas: mudarDeLugar(estado.salas, dataset.salaId ?? '', lugar) }),
  });

  const mudarSala = (salaId: string, campos: Partial<SalaNaTrilha>) =>
    mudar({ salas: estado.salas.map((sala) => (sala.id === salaId ? { ...sala, ...campos } : sala)) });

  function silenciar(salaId: string, muda: boolean): void {
    mudarSala(salaId, { silenciada: muda ? 1 : 0 });
    tentar(api.silenciarSala(salaId, muda));
  }

  /** O silêncio é da conta. O que um aparelho antigo guardava só para si sobe para ela uma vez. */
  function sincronizarMudas(): void {
    if (estado.salas.length === 0) return;
    if (lerLocal(MIGRADO_KEY, null) === null) {
      gravarLocal(MIGRADO_KEY, 1);
      const guardadas = lerLocal<unknown>(MUDAS_KEY, []);
      const daqui = new Set(Array.isArray(guardadas) ? guardadas : []);
      for (const { id } of estado.salas) if (daqui.has(id) && !pagina.estaMuda(id)) silenciar(id, true);
    }
    gravarLocal(
      MUDAS_KEY,
      estado.salas.filter(({ silenciada }) => silenciada).map(({ id }) => id),
    );
  }

  function abrirMenu(salaId: string, onde: MouseEvent): void {
    cartao.fechar();
    const muda = pagina.estaMuda(salaId);
    const { nome = '' } = salaDe(salaId) ?? {};
    const alternar = () => {
      silenciar(salaId, !muda);
      aviso(muda ? `Sons de "${nome}" reativados.` : `"${nome}" silenciada.`);
    };
    // Arrastar pede um mouse; estas servem também ao teclado e ao dedo.
    const lugar = estado.salas.findIndex(({ id }) => id === salaId);
    const levarA = (destino: number) => () => mudar({ salas: mudarDeLugar(estado.salas, salaId, destino) });
    const ordem = [
      lugar > 0 && { texto: '⬆️ Mover para cima', aoClicar: levarA(lugar - 1) },
      lugar < estado.salas.length - 1 && { texto: '⬇️ Mover para baixo', aoClicar: levarA(lugar + 1) },
    ];
    const silencio = { texto: muda ? '🔔 Reativar sons desta sala' : '🔕 Silenciar sala', aoClicar: alternar };
    menu.abrir([[silencio], ordem], onde);
  }

  function aoPassar(salaId: string): void {
    if (salaId !== pagina.salaAtual()) cache.preBuscar(salaId, () => api.abrirSala(salaId));
  }

  /** A bolha clicada, até o ponteiro sair dela: o cartão cobriria o nome da sala que acabou de abrir. */
  let clicada: string | null = null;

  function criarBolha(id: string): HTMLButtonElement {
    const bolha = el('button', {
      type: 'button',
      class: 'bolha',
      'data-sala-id': id,
      onpointerenter: ({ pointerType }: PointerEvent) => {
        const livre = !menu.aberto() && !arrasto.emCurso();
        if (pointerType !== 'touch' && id !== clicada && livre) cartao.abrir(bolha, id);
        aoPassar(id);
      },
      onpointerleave: () => {
        clicada = null;
        cartao.fechar();
      },
      onfocus: () => {
        if (bolha.matches(':focus-visible') && !menu.aberto()) cartao.abrir(bolha, id);
      },
      onblur: cartao.fechar,
      onclick: () => {
        if (arrasto.engoleClique()) return;
        clicada = id;
        cartao.fechar();
        if (id !== estado.pedida) conversa.abrirSala(id);
      },
    });
    aoPedirMenu(bolha, (onde) => abrirMenu(id, onde));
    arrasto.preparar(bolha);
    return bolha;
  }

  function pintarMarca(bolha: HTMLElement, classe: string, marca: HTMLElement | null): void {
    bolha.querySelector(`.${classe}`)?.remove();
    if (marca) bolha.append(marca);
  }

  const bolhas = new Map<string, HTMLButtonElement>();
  /** O que cada bolha tem pintado; a imagem só se repinta quando muda. */
  const icones = new Map<string, string>();

  function pintar(bolha: HTMLButtonElement, sala: SalaNaTrilha): void {
    const { id, nome, cor, icone: imagem, emVoz } = sala;
    // A que ainda está abrindo já é a escolhida, e a de antes volta com um clique.
    const aberta = id === estado.pedida;
    const muda = pagina.estaMuda(id);
    const porLer = muda ? 0 : naoLidas.daSala(id);
    // Na sala aberta os números estão ao lado dos canais.
    const comNumero = porLer > 0 && !aberta;
    const desenho = JSON.stringify([nome, cor, imagem]);
    if (icones.get(id) !== desenho) {
      icones.set(id, desenho);
      pintarIconeSala(bolha, sala, api.salaIconeUrl(id));
    }
    bolha.ariaCurrent = aberta ? 'true' : null;
    const marcas = { ativa: aberta, muda, 'nao-lida': porLer > 0, 'com-badge': comNumero };
    for (const [classe, tem] of Object.entries(marcas)) bolha.classList.toggle(classe, tem);

    const numero = comNumero ? el('span', { class: 'bolha-badge bolha-extra' }, ate(99, porLer)) : null;
    pintarMarca(bolha, 'bolha-badge', numero);
    const title = emVoz === 1 ? '1 pessoa em voz' : `${emVoz} pessoas em voz`;
    bolha.ariaLabel = comPorLer(nomeDe(id), comNumero ? porLer : 0) + (emVoz > 0 ? `, ${title}` : '');
    const voz = el('span', { class: 'bolha-voz bolha-extra', title }, icone(ICONES.volume), ate(9, emVoz));
    pintarMarca(bolha, 'bolha-voz', emVoz > 0 ? voz : null);
  }

  function desenhar(): void {
    const comPessoas = pagina.modo() === 'dm' || estado.abaDoInicio === 'amigos';
    const aqui = pagina.modo() !== 'sala' && comPessoas;
    bolhaInicio.classList.toggle('ativa', aqui);
    bolhaInicio.ariaCurrent = aqui ? 'true' : null;
    const pedidos = estado.amizades?.recebidos.length ?? 0;
    const numero = el('span', { class: 'bolha-badge bolha-extra' }, ate(99, pedidos));
    pintarMarca(bolhaInicio, 'bolha-badge', pedidos > 0 ? numero : null);
    const pedem = pedidos === 1 ? '1 pedido de amizade' : `${pedidos} pedidos de amizade`;
    bolhaInicio.ariaLabel = pedidos > 0 ? `Início: ${pedem}` : 'Início';
    const emOrdem = estado.salas.map((sala) => {
      const bolha = bolhas.get(sala.id) ?? criarBolha(sala.id);
      bolhas.set(sala.id, bolha);
      pintar(bolha, sala);
      return bolha;
    });
    // Uma sala a mais ou a menos tira do lugar a bolha que está sendo arrastada.
    if (emOrdem.length !== lista.childElementCount || emOrdem.some((bolha, lugar) => bolha !== lista.children[lugar])) {
      arrasto.concluir(false);
    }
    arrumar(lista, emOrdem);
  }

  /** O título da página conta também numa aba ao fundo, que não desenha nada. */
  function contar(): void {
    const nasSalas = estado.salas.reduce((soma, { id }) => soma + (pagina.estaMuda(id) ? 0 : naoLidas.daSala(id)), 0);
    const total = (estado.conversas ?? []).reduce((soma, dm) => soma + dm.naoLidas, nasSalas);
    mudar({ naoLidas: total });
    plataforma.mostrarNaoLidas(total);
  }

  pagina.observarJa(['salas'], () => {
    for (const sala of estado.salas) naoLidas.receber(sala);
    sincronizarMudas();
    contar();
    // Uma lista pedida antes de a leitura chegar ao servidor traz de volta o que a pessoa já leu.
    if (naoLidas.doCanal(pagina.salaAtual() ?? '', pagina.canalAtual() ?? '') > 0) conversa.lerDeNovo();
  });
  pagina.observarJa(['conversas'], contar);
  pagina.observar(['salas', 'pedida', 'detalhe', 'naoLidas', 'abaDoInicio', 'amizades'], desenhar);
  ligacao.ouvir('sala:voz', ({ salaId, emVoz }) => {
    mudarSala(salaId, { emVoz });
    cartao.mudou(bolhas.get(salaId), salaId);
  });
  // De todas as salas: um canal excluído ou trancado deixaria para sempre um número que ninguém zera.
  ligacao.ouvir('sala:canais', ({ salaId, canais }) => {
    naoLidas.manter(salaId, new Set(canais.filter(({ bloqueado }) => !bloqueado).map(({ id }) => id)));
    contar();
  });
  conversa.aoLer(({ salaId, canalId, mensagemId }) => {
    if (naoLidas.lido(salaId, canalId, mensagemId)) contar();
  });

  // Fecha o cartão quando a coluna rola, a janela perde o foco ou a pessoa passa ao teclado, que pode abrir um menu.
  casca.bolhas.addEventListener('scroll', cartao.fechar, { passive: true });
  document.addEventListener('keydown', cartao.fechar, true);
  window.addEventListener('blur', cartao.fechar);

  return {
    naoLidasDoCanal: naoLidas.doCanal,
    marcarNaoLida(salaId: string, canalId: string, mensagemId: number): void {
      // A pessoa entrou nesta sala por outra aba.
      if (!salaDe(salaId)) return void nucleo.carregarSalas().catch(() => {});
      naoLidas.marcar(salaId, canalId, mensagemId);
      contar();
    },
  };
}

export type Trilha = ReturnType<typeof ligarTrilha>;
