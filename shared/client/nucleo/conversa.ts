import { BASE, quorbelApi, textoDaFalha } from '../api.ts';
import { type CacheDeSalas, type CascaDaSala, MENSAGENS_POR_CANAL, mesmasMensagens } from '../cache-salas.ts';
import type { Compositor } from '../chat/compositor.ts';
import type { ControleDoChat } from '../chat/lista.ts';
import type { RodapeDoChat } from '../chat/rodape.ts';
import type { EstadoDaSalaAberta } from '../protocolo/eventos.ts';
import type { Canal, Mensagem, Transmissao } from '../protocolo/registros.ts';
import { falha, type Resultado } from '../protocolo/resultado.ts';
import type { PaginaDeMensagens } from '../protocolo/rotas.ts';
import type { Trilha } from '../trilha/index.ts';
import type { Aviso } from '../ui/index.ts';
import type { Diarios } from './diario.ts';
import type { EstadoDaPagina } from './estado.ts';
import type { Ligacao } from './ligacao.ts';
import type { Tela } from './tela.ts';

const ULTIMA = 'quorbel.ultima';

/** A última conversa aberta neste aparelho. */
export function lembrada(): string | null {
  try {
    return localStorage.getItem(ULTIMA);
  } catch {
    return null;
  }
}

function lembrar(salaId: string | null): void {
  try {
    if (salaId) localStorage.setItem(ULTIMA, salaId);
    else localStorage.removeItem(ULTIMA);
  } catch {
    // Sem armazenamento, a próxima visita começa no Início.
  }
}

const entra = ({ tipo, bloqueado }: Canal) => tipo === 'texto' && !bloqueado;

export interface PecasDaConversa {
  pagina: EstadoDaPagina;
  ligacao: Ligacao;
  diarios: Diarios;
  cache: CacheDeSalas;
  lista: ControleDoChat;
  compositor: Compositor;
  rodape: RodapeDoChat;
  trilha: Trilha;
  tela: Tela;
  aviso: Aviso;
  carregarSalas: () => Promise<void>;
  /** Um canal passou a ser o aberto. */
  aoAbrirCanal: (canalId: string) => void;
  /** As transmissões que já estavam no ar não são novidade. */
  aoVerTransmissoes: (transmissoes: readonly Transmissao[]) => void;
}

/**
 * Qual conversa está na tela. O que já se viu dela aparece na hora, e a resposta do servidor troca só o que
 * mudou; uma resposta que chega depois de a pessoa ir para outro lugar não vale mais.
 */
export function criarConversa(pecas: PecasDaConversa) {
  const { pagina, ligacao, diarios, cache, lista, compositor, rodape, trilha, tela, aviso, carregarSalas } = pecas;
  const { estado, salaAtual } = pagina;
  let aberturas = 0;
  /** A sala que esta conexão ouve. */
  let ouvida: string | null = null;
  let entrada: Promise<Resultado<EstadoDaSalaAberta>> = Promise.resolve(falha('Sem conexão.'));

  function ouvir(salaId: string | null): void {
    if (ouvida && ouvida !== salaId) ligacao.avisar('sala:sair', { salaId: ouvida });
    ouvida = salaId;
  }

  function entrarNaSala(salaId: string) {
    ouvir(salaId);
    entrada = ligacao.perguntar('sala:entrar', { salaId });
    return entrada;
  }

  function receberEntrada(salaId: string, resposta: Resultado<EstadoDaSalaAberta> | null): void {
    if (salaId !== salaAtual() || !resposta?.ok) return;
    const { presencas, atividades, ouvindo, transmissoes } = resposta;
    Object.assign(estado, { presencas, atividades, ouvindo });
    pecas.aoVerTransmissoes(transmissoes);
    tela.desenharPessoas();
  }

  /** O que está na tela conta como lido. */
  function guardarCanal(): void {
    const [salaId, mensagens] = [salaAtual(), lista.ultimas(MENSAGENS_POR_CANAL)];
    if (!salaId || !estado.canalAtual || !mensagens) return;
    cache.guardarCanal(salaId, estado.canalAtual, mensagens, mensagens.at(-1)?.id ?? null);
  }

  function guardarTela(): void {
    const salaId = salaAtual();
    if (!salaId) return;
    guardarCanal();
    cache.guardarTela(salaId, estado.detalhe);
  }

  function mostrarCanal(canalId: string | null): void {
    estado.canalAtual = canalId;
    if (!canalId) return;
    trilha.lido(salaAtual() ?? '', canalId);
    pecas.aoAbrirCanal(canalId);
  }

  function mostrarPagina({ mensagens, lidaAte }: PaginaDeMensagens, { comparar = false } = {}): void {
    const ultima = mensagens.at(-1)?.id ?? 0;
    const jaEsta = comparar && mesmasMensagens(lista.ultimas(MENSAGENS_POR_CANAL), mensagens);
    if (!jaEsta || (lidaAte ?? 0) < ultima) lista.abrir(mensagens, lidaAte);
  }

  /** Desenha uma sala que não estava na tela. */
  function mostrarSala(detalhe: CascaDaSala, mensagens: PaginaDeMensagens | null): void {
    const { id } = detalhe.sala;
    estado.detalhe = detalhe;
    // Até a entrada responder, vale o que o detalhe dizia de cada pessoa.
    estado.presencas = Object.fromEntries(detalhe.membros.map((membro) => [membro.id, membro.status]));
    estado.atividades = {};
    estado.ouvindo = {};
    rodape.limpar();
    compositor.cancelar();
    mostrarCanal(detalhe.canalPadrao);
    history.replaceState(null, '', `${BASE}/app?${detalhe.dm ? 'dm' : 'sala'}=${encodeURIComponent(id)}`);
    lembrar(id);
    tela.trocar();
    if (mensagens) mostrarPagina(mensagens);
    else lista.esqueleto();
    tela.focarEntrada();
  }

  /** A resposta do servidor para a sala que já estava na tela. O canal em que a pessoa está continua aberto. */
  function atualizarSala(detalhe: CascaDaSala, pagina: PaginaDeMensagens, canalDoCache: string | null): void {
    const aberto = estado.canalAtual;
    estado.detalhe = detalhe;
    const fica = detalhe.canais.some((canal) => canal.id === aberto && entra(canal));
    if (!fica) mostrarCanal(detalhe.canalPadrao);
    tela.redesenhar();
    if (estado.canalAtual === detalhe.canalPadrao) mostrarPagina(pagina, { comparar: true });
    // Outro canal que a própria pessoa abriu já pediu a página dele.
    else if (aberto && aberto === canalDoCache) carregarCanal(aberto);
  }

  function mostrarInicio(): void {
    aberturas++;
    guardarTela();
    ouvir(null);
    compositor.cancelar();
    estado.detalhe = null;
    estado.canalAtual = null;
    history.replaceState(null, '', `${BASE}/app`);
    lembrar(null);
    tela.trocar();
  }

  async function abrirSala(salaId: string, { silencioso = false } = {}): Promise<boolean> {
    const outra = salaId !== salaAtual();
    if (outra) guardarTela();
    const vez = ++aberturas;
    const guardada = outra ? cache.sala(salaId) : null;
    const diario = diarios.abrir(salaId);
    // Primeiro ouvir a sala, depois ler as mensagens: nenhuma cai entre as duas coisas.
    const entrando = outra ? entrarNaSala(salaId) : null;
    if (guardada) {
      const { detalhe, mensagens, lidaAte } = guardada;
      mostrarSala(detalhe, mensagens && { mensagens, lidaAte });
    } else if (outra && estado.detalhe) lista.esqueleto();
    const canalDoCache = estado.canalAtual;

    try {
      const presente = await entrando;
      if (vez === aberturas) receberEntrada(salaId, presente);
      const { mensagens, lidaAte, ...detalhe } = await quorbelApi.abrirSala(salaId);
      if (vez !== aberturas) return false;
      const pagina = { mensagens: diario.atualizar(mensagens, detalhe.canalPadrao), lidaAte };
      cache.guardarSala(salaId, { ...detalhe, ...pagina });
      if (guardada || !outra) atualizarSala(detalhe, pagina, canalDoCache);
      else {
        mostrarSala(detalhe, pagina);
        receberEntrada(salaId, presente);
      }
      // A conexão pode ter voltado no meio, com a sala ainda fora da tela.
      if (!presente?.ok && outra) acertar();
      return true;
    } catch (erro) {
      if (vez !== aberturas) return false;
      cache.esquecer(salaId);
      if (!silencioso) aviso(textoDaFalha(erro), true);
      await carregarSalas().catch(() => {});
      if (vez === aberturas) mostrarInicio();
      return false;
    } finally {
      diario.fechar();
    }
  }

  /** Pede a página de um canal e a mostra, se ele ainda for o aberto. */
  async function carregarCanal(canalId: string, { comparar = false } = {}): Promise<void> {
    const salaId = salaAtual();
    if (!salaId) return;
    const diario = diarios.abrir(salaId);
    const mudou = () => salaId !== salaAtual() || canalId !== estado.canalAtual;
    try {
      const { mensagens, lidaAte } = await quorbelApi.canal(salaId, canalId);
      if (mudou()) return;
      const pagina = { mensagens: diario.atualizar(mensagens, canalId), lidaAte };
      cache.guardarCanal(salaId, canalId, pagina.mensagens, lidaAte);
      mostrarPagina(pagina, { comparar });
    } catch (erro) {
      if (!mudou()) aviso(textoDaFalha(erro), true);
    } finally {
      diario.fechar();
    }
  }

  async function abrirCanal(canalId: string): Promise<void> {
    const { detalhe } = estado;
    if (!detalhe?.canais.some((canal) => canal.id === canalId && entra(canal))) return;
    if (canalId !== estado.canalAtual) guardarCanal();
    rodape.limpar();
    compositor.cancelar();
    mostrarCanal(canalId);
    tela.mostrarCanal();
    const guardado = cache.canal(detalhe.sala.id, canalId);
    if (guardado) mostrarPagina(guardado);
    else lista.esqueleto();
    tela.focarEntrada();
    await carregarCanal(canalId, { comparar: guardado !== null });
  }

  /** Depois de uma queda, acerta o que está na tela com o que o canal tem agora. */
  async function acertar(): Promise<void> {
    const [salaId, canalId] = [salaAtual(), estado.canalAtual];
    const naTela = lista.ultimas(Number.POSITIVE_INFINITY);
    if (!salaId || !canalId || !naTela) return;
    const diario = diarios.abrir(salaId);
    const resposta = await quorbelApi.canal(salaId, canalId).catch(() => null);
    diario.fechar();
    if (!resposta || canalId !== estado.canalAtual || !lista.ultimas(1)) return;

    const mensagens = diario.atualizar(resposta.mensagens, canalId);
    const primeira = mensagens[0]?.id ?? 0;
    if (mensagens.length > 0 && !mensagens.some(({ id }) => lista.mensagem(id))) {
      lista.abrir(mensagens, resposta.lidaAte);
      return;
    }
    const ids = new Set(mensagens.map(({ id }) => id));
    for (const { id } of naTela) if (id >= primeira && !ids.has(id)) lista.remover(id);
    for (const m of mensagens) {
      const conhecida = lista.mensagem(m.id);
      if (!conhecida) lista.adicionar(m, { minha: m.usuario_id === pagina.euId() });
      else if (!mesmasMensagens([conhecida], [m])) lista.atualizar(m);
    }
  }

  return {
    abrirSala,
    abrirCanal,
    mostrarInicio,
    /** Verdadeiro quando o servidor já sabe que a página está na sala aberta. */
    salaPronta: async () => (await entrada).ok,
    /** A conexão voltou: entra de novo na sala e recupera o que chegou enquanto isso. */
    async aoConectar(): Promise<void> {
      const salaId = ouvida;
      if (!salaId) return;
      const resposta = await entrarNaSala(salaId);
      if (salaId !== salaAtual()) return;
      if (resposta.ok) {
        receberEntrada(salaId, resposta);
        await acertar();
      } else if (!('caiu' in resposta)) await abrirSala(salaId);
    },
    async irParaMensagem({ id, sala_id: salaId, canal_id: canalId }: Mensagem): Promise<void> {
      if (salaId !== salaAtual() && !(await abrirSala(salaId))) return;
      if (canalId !== estado.canalAtual) await abrirCanal(canalId);
      if (lista.destacar(id)) return;
      try {
        const { mensagens } = await quorbelApi.aoRedor(salaId, canalId, id);
        if (canalId === estado.canalAtual) lista.abrirEm(mensagens, id);
      } catch (erro) {
        aviso(textoDaFalha(erro), true);
      }
    },
    /** Uma sala que não está aberta deixou de existir para esta conta. */
    async esquecerSala(salaId: string): Promise<void> {
      cache.esquecer(salaId);
      await carregarSalas().catch(() => {});
    },
    /** A sala aberta não existe mais para esta conta: a página vai para a seguinte. */
    async largarSala(): Promise<void> {
      const salaId = salaAtual();
      const vez = ++aberturas;
      if (salaId) cache.esquecer(salaId);
      estado.detalhe = null;
      estado.canalAtual = null;
      ouvir(null);
      await carregarSalas().catch(() => {});
      if (vez !== aberturas) return;
      const seguinte = trilha.ordenadas().find(({ id }) => id !== salaId);
      if (seguinte) await abrirSala(seguinte.id);
      else mostrarInicio();
    },
  };
}

export type Conversa = ReturnType<typeof criarConversa>;
