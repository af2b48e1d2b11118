import { ligarAmigos } from './amigos/index.ts';
import { ligarAparencia } from './aparencia/index.ts';
import { ErroApi, textoDaFalha } from './api.ts';
import { ligarCanais } from './canais/index.ts';
import { ligarColunas } from './colunas.ts';
import { ligarComunidade } from './comunidade/index.ts';
import { ligarConta } from './conta/index.ts';
import { ligarConversa } from './conversa/index.ts';
import { ligarDicas } from './dicas.ts';
import { ligarDoacoes } from './doacoes/index.ts';
import { aoEntrarNoutraAba } from './entrada.ts';
import { subindo } from './enviar-arquivo.ts';
import { ligarEventos } from './eventos/index.ts';
import { ligarFeedback } from './feedback/index.ts';
import { ligarLigacaoDireta } from './ligacao-direta/index.ts';
import { ligarMembros } from './membros/index.ts';
import { ligarNiveis } from './niveis/index.ts';
import { ligarNotificacoes } from './notificacoes/index.ts';
import { ligarNovidades } from './novidades/index.ts';
import { trazerDeAntemao } from './nucleo/de-antemao.ts';
import { insistir } from './nucleo/insistir.ts';
import { criarNucleo } from './nucleo/nucleo.ts';
import type { Plataforma } from './nucleo/plataforma.ts';
import { ligarPalco } from './palco/index.ts';
import { type AbrirPerfil, ligarPerfil } from './perfil/index.ts';
import { ligarPesquisa } from './pesquisa/index.ts';
import { ligarPresentes } from './presentes/index.ts';
import { apagarRascunhos } from './rascunhos.ts';
import { ligarRecompensas } from './recompensas/index.ts';
import { aoSairNoutraAba } from './saida.ts';
import { ligarSalas } from './salas/index.ts';
import { ligarSons } from './sons-da-sala/index.ts';
import { ligarTransmissao } from './transmissao/index.ts';
import { ligarTrilha } from './trilha/index.ts';
import { segurarCliqueDuplo, vigiarEscrita } from './ui/index.ts';
import { ligarVoz } from './voz/index.ts';

export type { Plataforma } from './nucleo/plataforma.ts';

/** Só a recusa da própria conta é resposta. Outra é de quem está no caminho até o servidor, e passa. */
const ehDaConta = (falha: unknown): boolean =>
  falha instanceof ErroApi && (falha.status === 401 || falha.corpo?.codigo === 'banida');

/**
 * A página do aplicativo: cada recurso é uma linha, na ordem em que aparece nos lugares da casca. Um recurso só
 * recebe o que já existe acima dele. Devolve o que precisam os que só uma das plataformas tem.
 */
export function ligarPagina(plataforma: Plataforma) {
  const nucleo = criarNucleo(plataforma);
  const { api, pagina, ligacao, perdas, aviso, carregarSalas, conferirSalas } = nucleo;

  /** Numa linha lenta, cada pedido que espera por outro se sente: saem juntos, antes de a página se montar. */
  function pedirTudo() {
    const alvo = plataforma.lugarInicial();
    const pedidos = {
      conta: api.eu(),
      loja: api.pedir('GET', '/loja/itens'),
      salas: carregarSalas(),
      detalhe: alvo ? api.abrirSala(alvo) : undefined,
    };
    // Sem conta, os outros também são recusados, e é dela que se fala.
    for (const pedido of Object.values(pedidos)) pedido?.catch(() => {});
    return { alvo, ...pedidos };
  }
  let primeiros: ReturnType<typeof pedirTudo> | null = pedirTudo();

  /** Quem mostra uma pessoa abre o cartão dela, e o cartão conhece os amigos e a voz, que também mostram pessoas. */
  const abrirPerfil: AbrirPerfil = (...quem) => abrirCartao(...quem);
  /** Quem está na lista de amigos é chamado de lá, e a chamada abre a conversa com a pessoa. */
  const abrirDmCom = (usuarioId: string) => amigos.abrirDmCom(usuarioId);

  /** A loja leva a doar, e a doação leva à loja. */
  const doar = () => doacoes.abrir();

  ligarAparencia(nucleo);
  ligarColunas(nucleo);
  const conversa = ligarConversa(nucleo, { abrirPerfil });
  const voz = ligarVoz(nucleo, { abrirPerfil });
  const { chamar } = ligarLigacaoDireta(nucleo, { conversa, voz, abrirDmCom });
  ligarSons(nucleo, { voz });
  const transmissao = ligarTransmissao(nucleo, { voz, abrirSala: conversa.abrirSala });
  ligarPalco(nucleo, { voz, transmissao });
  const trilha = ligarTrilha(nucleo, conversa);
  ligarPesquisa(nucleo, conversa);
  const salas = ligarSalas(nucleo, conversa);
  ligarCanais(nucleo, { conversa, trilha, voz });
  const niveis = ligarNiveis(nucleo);
  ligarMembros(nucleo, { abrirPerfil, niveis });
  const amigos = ligarAmigos(nucleo, { conversa, abrirPerfil, chamar, adicionarSala: salas.adicionarSala });
  const presentes = ligarPresentes(nucleo);
  const abrirCartao = ligarPerfil(nucleo, {
    abrirDmCom,
    amizade: amigos.acoes,
    voz,
    chamar,
    darPresente: presentes.dar,
  });
  const notificacoes = ligarNotificacoes(nucleo, { conversa, trilha });
  const comunidade = ligarComunidade(nucleo, { conversa, abrirPerfil });
  const eventos = ligarEventos(nucleo);
  const novidades = ligarNovidades(nucleo);
  const recompensas = ligarRecompensas(nucleo, { doar, notificacoes });
  ligarFeedback(nucleo);
  const doacoes = ligarDoacoes(nucleo, { abrirFundos: niveis.abrirNivel, abrirLoja: recompensas.abrir });
  ligarConta(nucleo, { notificacoes, niveis, transmissao, doar });
  nucleo.casca.lateral.querySelector('.eu-texto')?.after(voz.botaoDosAjustes);
  ligarDicas();
  segurarCliqueDuplo();
  vigiarEscrita();
  perdas.vigiar((ato) => subindo() && `Um arquivo ainda está subindo: ${ato} interrompe o envio.`);

  // O servidor fecha também a conexão desta aba, que a tomaria por uma queda e tentaria voltar.
  aoSairNoutraAba(() => {
    apagarRascunhos();
    api.eu().catch(() => {});
  });
  /** Outra pessoa entrou neste navegador: com o nome de quem estava, a página agiria por ela. */
  function conferirConta(conta: string): void {
    if (conta === pagina.euId()) return;
    // Não há o que perguntar: a chamada e a transmissão acabam com a conta.
    perdas.largar();
    location.reload();
  }
  aoEntrarNoutraAba(conferirConta);
  ligacao.ouvir('servidor:versao', ({ marca, conta }) => {
    if (conta !== undefined && pagina.euId() !== null) conferirConta(conta);
    conferirSalas(marca).catch(() => {});
  });
  ligacao.aoPerderAvisos(() => carregarSalas().catch(() => {}));

  async function iniciar(): Promise<void> {
    const { alvo, conta, loja, salas, detalhe } = primeiros ?? pedirTudo();
    primeiros = null;
    const eu = await conta;
    // Sem sessão, a página já está a caminho do login.
    if (!eu) return;
    pagina.mudar({ eu });
    if (eu.cadastroIncompleto) {
      const { exigirCadastro } = await import('./conta/exigir-cadastro.ts');
      exigirCadastro(nucleo, { notificacoes }, eu);
      return;
    }
    // Só as bordas esperam pela loja: quem já está na tela a veste quando ela chega.
    const vestidos = recompensas.carregar(loja);
    await salas;
    if (alvo) await conversa.abrirSala(alvo, { canalId: conversa.ondeEscrevia(alvo), silencioso: true, detalhe });
    else conversa.mostrarInicio();
    const [doar, naLoja] = [plataforma.pedidoInicial('doar'), plataforma.pedidoInicial('loja')];
    const post = /^\d+$/.exec(plataforma.pedidoInicial('post') ?? '')?.[0];
    if (doar) await doacoes.abrir();
    else if (post) comunidade.abrirPost(Number(post));
    notificacoes.iniciar();
    trazerDeAntemao();

    await vestidos;
    if (naLoja) await recompensas.abrir();
    // Um de cada vez, nesta ordem: o que é só da pessoa vem antes.
    doacoes.agradecer();
    presentes.mostrar();
    eventos.iniciar();
    if (!naLoja) recompensas.mostrarNovidades();
    if (!doar && !post) novidades.anunciarSeNova();
  }
  let dito = '';
  const aberta = insistir(() =>
    iniciar().catch((erro) => {
      const texto = `Falha ao carregar: ${textoDaFalha(erro)}`;
      // Um aplicativo que abre antes da rede tenta muitas vezes, e diz uma.
      if (texto !== dito) aviso(texto, true);
      dito = texto;
      throw ehDaConta(erro) ? erro : new Error(texto, { cause: erro });
    }),
  );
  aberta.catch(() => {});

  return {
    nucleo,
    conversa,
    salas,
    voz,
    transmissao,
    notificacoes,
    /** A página abriu, e o que ela tem a anunciar espera a vez; ou o servidor recusou a conta, e diz por quê. */
    aberta,
    /** Para quem fica sem sessão e não tem outra página a que ir: nada daqui continua. */
    encerrar(): void {
      transmissao.encerrar();
      voz.desligar();
      ligacao.encerrar();
    },
  };
}

export type Pagina = ReturnType<typeof ligarPagina>;
