import type { LinhaDaSala } from '../../protocolo/registros.ts';
import { botao, botaoDeIcone } from '../botoes.ts';
import { el, refazer } from '../dom.ts';
import { ICONES, icone } from '../icones.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { abrirCamada, marcarUm } from '../ui/index.ts';
import { secaoCargos } from './cargos.ts';
import { secaoConvites } from './convites.ts';
import { direitosNa } from './direitos.ts';
import { secaoMembros } from './membros.ts';
import type { NomeDaSecao, Rascunho, Secao, Tela } from './secao.ts';
import { secaoVisao } from './visao.ts';

const SECOES: Record<NomeDaSecao, { nome: string; desenhar: Secao }> = {
  visao: { nome: 'Visão geral', desenhar: secaoVisao },
  cargos: { nome: 'Cargos', desenhar: secaoCargos },
  membros: { nome: 'Membros', desenhar: secaoMembros },
  convites: { nome: 'Convites', desenhar: secaoConvites },
};

const TREMOR_MS = 450;

/** Sair da sala ou acabar com ela. `aoConfirmar` corre antes do pedido. */
type Despedida = (sala: LinhaDaSala, aoConfirmar: () => void) => unknown;

/**
 * A tela de configurações da sala aberta. O que se clica vale na hora; o que se escreve espera na barra de baixo, e
 * ninguém sai da seção sem decidir. Se a sala deixa de estar aberta, a tela vai com ela.
 */
export function abrirAjustes(nucleo: Nucleo, { sair, excluir }: { sair: Despedida; excluir: Despedida }): void {
  const { pagina, menu } = nucleo;
  const aberta = pagina.estado.detalhe;
  if (!aberta || aberta.dm || document.querySelector('.aj-fundo')) return;
  let conhecido = aberta;
  const salaId = aberta.sala.id;
  const detalhe = () => {
    const { detalhe: agora } = pagina.estado;
    if (agora?.sala.id === salaId) conhecido = agora;
    return conhecido;
  };
  const direitos = () => direitosNa(detalhe(), pagina.euId());

  let naTela = true;
  let atual: NomeDaSecao = 'visao';
  let rascunho: Rascunho | null = null;
  let acompanhar: (() => void) | null = null;

  const nav = el('nav', { class: 'aj-nav', 'aria-label': 'Seções' });
  const conteudo = el('div', { class: 'aj-conteudo', tabindex: -1 });
  const salvar = botao('Salvar alterações', salvarRascunho, { class: 'btn btn-primario' });
  const redefinir = () => {
    rascunho?.redefinir();
    largarBarra();
  };
  const barra = el(
    'div',
    { class: 'aj-barra', role: 'status', hidden: true },
    el('span', {}, 'Cuidado — você tem alterações que não foram salvas!'),
    botao('Redefinir', redefinir),
    salvar,
  );
  const principal = el('div', { class: 'aj-principal' }, conteudo, barra);
  const janela = el(
    'section',
    {
      class: 'aj-janela',
      role: 'dialog',
      tabindex: -1,
      'aria-modal': 'true',
      'aria-label': 'Configurações da sala',
    },
    nav,
    principal,
    el(
      'div',
      { class: 'aj-fechar' },
      botaoDeIcone('Fechar (Esc)', ICONES.fechar, tentarFechar, { 'aria-label': 'Fechar' }),
      el('span', { 'aria-hidden': 'true' }, 'ESC'),
    ),
  );
  const fundo = el('div', { class: 'aj-tela aj-fundo' }, janela);

  function pintarBarra(): void {
    barra.hidden = !rascunho?.sujo();
  }
  async function salvarRascunho(): Promise<void> {
    salvar.disabled = true;
    await rascunho?.salvar();
    salvar.disabled = false;
    largarBarra();
  }
  /** O botão apertado some com a barra: quem usa o teclado continua na tela. */
  function largarBarra(): void {
    pintarBarra();
    const foco = document.activeElement;
    if (barra.hidden && (foco === document.body || barra.contains(foco))) conteudo.focus();
    else if (foco === document.body) salvar.focus();
    acompanharSala();
  }

  let tremor = 0;
  function segurar(): boolean {
    if (!rascunho?.sujo()) return false;
    pintarBarra();
    clearTimeout(tremor);
    barra.classList.remove('tremendo');
    // Sem isto o navegador junta as duas mudanças, e o tremor não recomeça.
    barra.getBoundingClientRect();
    barra.classList.add('tremendo');
    tremor = window.setTimeout(() => barra.classList.remove('tremendo'), TREMOR_MS);
    return true;
  }

  function tentarFechar(): void {
    if (!segurar()) fechar();
  }

  function desenharNav(): void {
    const { sala } = detalhe();
    const botoes = Object.entries(SECOES).map(([id, { nome }]) =>
      botao(nome, () => irPara(id as NomeDaSecao), { class: 'linha', 'data-id': id }),
    );
    const [despedida, despedir, desenho] = direitos().souDono
      ? ['Excluir sala', excluir, ICONES.lixeira]
      : ['Sair da sala', sair, ICONES.sair];
    const ultimo = botao([despedida, icone(desenho)], () => despedir(sala, fechar), {
      class: 'linha perigo',
      'data-id': 'despedida',
    });
    refazer(nav, [el('h2', {}, sala.nome), ...botoes, el('hr'), ultimo]);
    marcarUm(nav, botoes[Object.keys(SECOES).indexOf(atual)]);
  }

  const tela: Tela = {
    nucleo,
    salaId,
    conteudo,
    detalhe,
    direitos,
    mudarSala(campos) {
      if (pagina.salaAtual() === salaId) pagina.mudar({ detalhe: { ...detalhe(), ...campos } });
    },
    irPara,
    mostrar,
    segurar,
    usarRascunho(novo) {
      rascunho = novo;
    },
    pintarBarra,
  };
  function mostrar(secao: NomeDaSecao, cargoId?: string): void {
    atual = secao;
    rascunho = null;
    menu.fechar();
    desenharNav();
    conteudo.replaceChildren();
    principal.scrollTop = 0;
    acompanhar = SECOES[secao].desenhar(tela, cargoId);
    pintarBarra();
    // Quem estava numa linha que se foi continua dentro da tela.
    if (!janela.contains(document.activeElement)) conteudo.focus();
  }
  function irPara(secao: NomeDaSecao, cargoId?: string): void {
    if (!segurar()) mostrar(secao, cargoId);
  }

  function fechar(): void {
    if (!naTela) return;
    naTela = false;
    largarSala();
    largarDesenho();
    menu.fechar();
    tirar();
  }
  /** O que se escreveu e não se salvou espera aqui, também com outra conversa atrás, enquanto a sala existir. */
  function acompanharSala(): void {
    const existe = pagina.estado.salas.some(({ id }) => id === salaId);
    if (!existe || (pagina.salaAtual() !== salaId && !rascunho?.sujo())) fechar();
  }
  // Na hora: enquanto a tela está aberta, a sala seguinte não recebe o foco.
  const largarSala = pagina.observarJa(['detalhe', 'salas'], acompanharSala);
  const largarDesenho = pagina.observar(['detalhe'], () => {
    desenharNav();
    acompanhar?.();
    pintarBarra();
  });
  const tirar = abrirCamada(fundo, 'tela', { aoEsc: tentarFechar, aoCeder: tentarFechar });
  mostrar('visao');
  janela.focus();
}
