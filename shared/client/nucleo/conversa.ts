import { BASE, quorbelApi, textoDaFalha } from '../api.ts';
import type { CacheDeSalas, CascaDaSala } from '../cache-salas.ts';
import type { ControleDoChat } from '../chat/lista.ts';
import type { Canal, Mensagem, Transmissao } from '../protocolo/registros.ts';
import { falha, type Resultado } from '../protocolo/resultado.ts';
import type { PaginaDeMensagens } from '../protocolo/rotas.ts';
import type { EstadoDaSalaAberta } from '../protocolo/tempo-real.ts';
import type { Trilha } from '../trilha/index.ts';
import type { Aviso } from '../ui/index.ts';
import type { CanalAberto } from './canal.ts';
import type { Diarios } from './diario.ts';
import type { EstadoDaPagina } from './estado.ts';
import type { Ligacao } from './ligacao.ts';
import type { Tela } from './tela.ts';

const ULTIMA = 'quorbel.ultima';
/** Uma conexão muda só é percebida depois de muitos segundos, e a sala não espera por ela. */
const ENTRADA_MS = 1500;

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

const daParaEntrar = (canais: readonly Canal[], canalId: string | null): boolean =>
  canais.some(({ id, tipo, bloqueado }) => id === canalId && tipo === 'texto' && !bloqueado);

export interface PecasDaConversa {
  pagina: EstadoDaPagina;
  ligacao: Ligacao;
  diarios: Diarios;
  cache: CacheDeSalas;
  lista: ControleDoChat;
  canal: CanalAberto;
  trilha: Trilha;
  tela: Tela;
  aviso: Aviso;
  carregarSalas: () => Promise<void>;
  /** As transmissões que já estavam no ar não são novidade. */
  aoVerTransmissoes: (transmissoes: readonly Transmissao[]) => void;
}

/**
 * Qual conversa está na tela. O que já se viu dela aparece na hora, e a resposta do servidor troca só o que
 * mudou; uma resposta que chega depois de a pessoa ir para outro lugar não vale mais.
 */
export function criarConversa(pecas: PecasDaConversa) {
  const { pagina, ligacao, diarios, cache, lista, canal, trilha, tela, aviso, carregarSalas } = pecas;
  const { estado, salaAtual } = pagina;
  let aberturas = 0;
  /** A sala que a pessoa pediu por último, na tela ou ainda a caminho. É a que esta conexão ouve. */
  let pedida: string | null = null;
  let entrada: Promise<Resultado<EstadoDaSalaAberta>> = Promise.resolve(falha('Sem conexão.'));
  /** Algo da sala pedida mudou enquanto o detalhe dela vinha: ele pode ser de antes. */
  let mudouNoCaminho = false;

  function ouvir(salaId: string | null): void {
    if (pedida && pedida !== salaId) ligacao.avisar('sala:sair', { salaId: pedida });
    pedida = salaId;
    if (salaId) entrada = ligacao.perguntar('sala:entrar', { salaId });
  }

  /** Quem está na sala e o que faz, assim que o servidor confirma que a página entrou nela. */
  async function mostrarPresentes(): Promise<void> {
    const salaId = pedida;
    const resposta = await entrada;
    if (!resposta.ok || salaId !== salaAtual()) return;
    const { presencas, atividades, ouvindo, transmissoes } = resposta;
    Object.assign(estado, { presencas, atividades, ouvindo });
    pecas.aoVerTransmissoes(transmissoes);
    tela.desenharPessoas();
  }

  function deixarSala(): void {
    const salaId = salaAtual();
    canal.deixar();
    if (salaId) cache.guardarTela(salaId, estado.detalhe);
  }

  /** Desenha uma sala que não estava na tela. */
  function mostrarSala(detalhe: CascaDaSala, mensagens: PaginaDeMensagens | null): void {
    const { id } = detalhe.sala;
    estado.detalhe = detalhe;
    // Até a entrada responder, vale o que o detalhe dizia de cada pessoa.
    estado.presencas = Object.fromEntries(detalhe.membros.map((membro) => [membro.id, membro.status]));
    estado.atividades = {};
    estado.ouvindo = {};
    canal.abrir(detalhe.canalPadrao);
    history.replaceState(null, '', `${BASE}/app?${detalhe.dm ? 'dm' : 'sala'}=${encodeURIComponent(id)}`);
    lembrar(id);
    tela.trocar();
    if (mensagens) canal.mostrar(mensagens);
    else lista.esqueleto();
    tela.focarEntrada();
    mostrarPresentes();
  }

  /** A resposta do servidor para a sala que já estava na tela. O canal em que a pessoa está continua aberto. */
  function atualizarSala(detalhe: CascaDaSala, mensagens: PaginaDeMensagens, canalDoCache: string | null): void {
    const aberto = estado.canalAtual;
    estado.detalhe = detalhe;
    if (!daParaEntrar(detalhe.canais, aberto)) {
      canal.deixar();
      canal.abrir(detalhe.canalPadrao);
    }
    tela.redesenhar();
    if (estado.canalAtual === detalhe.canalPadrao) canal.mostrar(mensagens, { comparar: true });
    // Outro canal que a própria pessoa abriu já pediu a página dele.
    else if (aberto && aberto === canalDoCache) canal.carregar(aberto);
  }

  /** Os canais, as pessoas e os direitos que mudaram sem que esta página soubesse. */
  async function acertarSala(): Promise<void> {
    const salaId = salaAtual();
    if (!salaId) return;
    mudouNoCaminho = false;
    const detalhe = await quorbelApi.abrirSala(salaId).catch(() => null);
    if (!detalhe || salaId !== salaAtual()) return;
    if (mudouNoCaminho) return acertarSala();
    estado.detalhe = detalhe;
    tela.redesenhar();
    if (!daParaEntrar(detalhe.canais, estado.canalAtual) && detalhe.canalPadrao) await abrirCanal(detalhe.canalPadrao);
  }

  function mostrarInicio(): void {
    aberturas++;
    deixarSala();
    ouvir(null);
    estado.detalhe = null;
    history.replaceState(null, '', `${BASE}/app`);
    lembrar(null);
    tela.trocar();
  }

  async function abrirSala(salaId: string, { silencioso = false } = {}): Promise<boolean> {
    const vez = ++aberturas;
    const outra = salaId !== pedida;
    if (outra) {
      deixarSala();
      ouvir(salaId);
    }
    const entrando = entrada;
    const diario = diarios.abrir(salaId);
    const guardada = outra ? cache.sala(salaId) : null;
    if (guardada) {
      const { detalhe, mensagens, lidaAte } = guardada;
      mostrarSala(detalhe, mensagens && { mensagens, lidaAte });
    } else if (outra) {
      lista.esqueleto();
      trilha.desenhar();
    }
    const canalDoCache = estado.canalAtual;

    try {
      // Primeiro ouvir a sala, depois ler as mensagens: nenhuma cai entre as duas coisas.
      const ouvia = await Promise.race([entrando, new Promise<null>((passou) => setTimeout(passou, ENTRADA_MS, null))]);
      mudouNoCaminho = false;
      const { mensagens, lidaAte, ...detalhe } = await quorbelApi.abrirSala(salaId);
      if (vez !== aberturas) return false;
      const daPagina = { mensagens: diario.atualizar(mensagens, detalhe.canalPadrao), lidaAte };
      cache.guardarSala(salaId, { ...detalhe, ...daPagina });
      if (salaId === salaAtual()) atualizarSala(detalhe, daPagina, canalDoCache);
      else mostrarSala(detalhe, daPagina);
      if (!ouvia?.ok || entrando !== entrada) acertarAoEntrar();
      else if (mudouNoCaminho) acertarSala();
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

  /** Quando o servidor confirmar a entrada, recupera o que a sala disse sem que esta página ouvisse. */
  async function acertarAoEntrar(): Promise<void> {
    const [salaId, conhecidas] = [pedida, lista.ultimas(Number.POSITIVE_INFINITY)];
    const { ok } = await entrada;
    // Uma sala ainda a caminho se acerta quando chega.
    if (!ok || salaId !== pedida || salaId !== salaAtual()) return;
    mostrarPresentes();
    acertarSala();
    await canal.acertar(conhecidas);
  }

  async function abrirCanal(canalId: string): Promise<void> {
    const { detalhe } = estado;
    if (!detalhe || !daParaEntrar(detalhe.canais, canalId)) return;
    const { id: salaId } = detalhe.sala;
    if (salaId !== pedida) {
      // A pessoa desistiu da sala que ainda vinha.
      aberturas++;
      ouvir(salaId);
      trilha.desenhar();
    }
    canal.deixar();
    canal.abrir(canalId);
    tela.mostrarCanal();
    const guardado = cache.canal(salaId, canalId);
    if (guardado) canal.mostrar(guardado);
    else lista.esqueleto();
    tela.focarEntrada();
    await canal.carregar(canalId, { comparar: guardado !== null });
  }

  return {
    abrirSala,
    abrirCanal,
    mostrarInicio,
    salaPedida: () => pedida,
    mudouSala(salaId: string): void {
      if (salaId === pedida) mudouNoCaminho = true;
    },
    /** Verdadeiro quando o servidor já sabe que a página está na sala aberta. */
    salaPronta: async () => (await entrada).ok,
    /** A conexão voltou: entra de novo na sala. */
    async aoConectar(): Promise<void> {
      const salaId = pedida;
      if (!salaId) return;
      ouvir(salaId);
      await acertarAoEntrar();
      const resposta = await entrada;
      const recusada = !resposta.ok && !('caiu' in resposta);
      if (recusada && salaId === pedida && salaId === salaAtual()) await abrirSala(salaId);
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
      deixarSala();
      ouvir(null);
      if (salaId) cache.esquecer(salaId);
      estado.detalhe = null;
      await carregarSalas().catch(() => {});
      if (vez !== aberturas) return;
      const seguinte = trilha.ordenadas().find(({ id }) => id !== salaId);
      if (seguinte) await abrirSala(seguinte.id);
      else mostrarInicio();
    },
  };
}

export type Conversa = ReturnType<typeof criarConversa>;
