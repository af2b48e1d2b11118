import type { Canal } from '../../protocolo/registros.ts';
import { falha, type Resultado } from '../../protocolo/resultado.ts';
import type { DetalheDaSala, TrechoDaConversa } from '../../protocolo/rotas.ts';
import type { EstadoDaSalaAberta } from '../../protocolo/tempo-real.ts';
import { ErroApi, textoDaFalha } from '../api.ts';
import type { CascaDaSala } from '../cache-salas.ts';
import type { AbaDoInicio } from '../nucleo/estado.ts';
import { insistir } from '../nucleo/insistir.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { abrirCaminho, escrevendo } from '../ui/index.ts';
import { type CanalAberto, daParaEntrar } from './canal.ts';
import type { Diarios } from './diario.ts';
import type { Caixa } from './escrever/caixa.ts';
import type { Escritas } from './escrever/escritas.ts';
import type { Lidos } from './mensagens/lidos.ts';
import type { ControleDoChat } from './mensagens/lista.ts';
import type { PresencaNaSala } from './presenca.ts';

interface ComoAbrir {
  /** O canal em que se entra; sem ele, ou sem poder entrar nele, o padrão da sala. */
  canalId?: string | null;
  /** Uma sala que não abre mais não é novidade para quem não a pediu agora. */
  silencioso?: boolean;
  /** Quem não pediu para vir pode ainda escrever para o lugar de antes: o Enter a caminho o publicaria neste. */
  semFoco?: boolean;
  /** O detalhe, se já foi pedido. */
  detalhe?: Promise<DetalheDaSala>;
}

export interface PecasDaConversa {
  diarios: Diarios;
  lista: ControleDoChat;
  lidos: Lidos;
  canal: CanalAberto;
  presenca: PresencaNaSala;
  caixa: Caixa;
  escritas: Escritas;
}

/**
 * Qual conversa está na tela. O que já se viu dela aparece na hora, e a resposta do servidor troca só o que
 * mudou; uma resposta que chega depois de a pessoa ir para outro lugar não vale mais.
 */
export function criarConversaAberta(
  nucleo: Nucleo,
  { diarios, lista, lidos, canal, presenca, caixa, escritas }: PecasDaConversa,
) {
  const { api, pagina, ligacao, cache, aviso, plataforma, carregarSalas } = nucleo;
  const { estado, salaAtual, mudar } = pagina;
  let aberturas = 0;
  /** A entrada na sala pedida: é a que esta conexão ouve. */
  let entrada: Promise<Resultado<EstadoDaSalaAberta>> = Promise.resolve(falha('Sem conexão.'));
  /** A abertura que ainda espera pelo detalhe da sala. */
  let esperando = 0;
  /** A marca do detalhe lido por último. Uma queda a apaga: durante ela muda também o que a marca não conta. */
  let marcaLida: string | null = null;
  ligacao.aoCair(() => {
    marcaLida = null;
  });
  /** Algo da sala pedida mudou enquanto o detalhe dela vinha: ele pode ser de antes. */
  let mudouNoCaminho = false;

  for (const nome of [
    'sala:canais',
    'sala:membros',
    'sala:membros-mudaram',
    'sala:cargos',
    'sala:atualizada',
  ] as const) {
    ligacao.ouvir(nome, ({ salaId }) => {
      if (salaId === estado.pedida) mudouNoCaminho = true;
    });
  }

  // Um bloqueio fecha a conversa que está na tela. Quem foi bloqueado não é avisado do fim dele: sabe pela mensagem.
  ligacao.ouvir('amigos:atualizar', () => {
    if (estado.detalhe?.dm) acertarSala();
  });
  ligacao.ouvir('dm:mensagem', ({ salaId }) => {
    if (salaId === salaAtual() && estado.detalhe?.dm?.bloqueada) acertarSala();
  });

  function ouvirSala(salaId: string | null): void {
    const { pedida } = estado;
    if (pedida && pedida !== salaId) ligacao.contar('sala:sair', { salaId: pedida });
    if (pedida !== salaId) presenca.saiu();
    mudar({ pedida: salaId });
    if (!salaId) return;
    entrada = ligacao.perguntar('sala:entrar', { salaId }, (resposta) => {
      if (resposta.ok && salaId === estado.pedida) presenca.entrou(salaId, resposta);
    });
  }

  function deixarSala(): void {
    const salaId = salaAtual();
    canal.deixar();
    if (salaId) cache.guardarTela(salaId, estado.detalhe);
  }

  /** Desenha uma sala que não estava na tela. `trecho` é do canal padrão dela; `guardada`, o que já se tinha visto. */
  function mostrarSala(
    detalhe: CascaDaSala,
    trecho: TrechoDaConversa | null,
    { pedido, guardada, semFoco }: { pedido: string | null; guardada: boolean; semFoco: boolean },
  ): void {
    const canalId = daParaEntrar(detalhe.canais, pedido) ? pedido : detalhe.canalPadrao;
    canal.abrir(canalId, { detalhe, ...presenca.em(detalhe) });
    if (!guardada) escritas.herdar();
    plataforma.aoMudarDeLugar(detalhe.sala.id, detalhe.dm !== null);
    const padrao = canalId === detalhe.canalPadrao;
    const conhecido = padrao ? trecho : cache.canal(detalhe.sala.id, canalId ?? '');
    if (conhecido) canal.mostrar(conhecido, { guardado: guardada || !padrao });
    else lista.esqueleto();
    if (!semFoco) caixa.focar();
  }

  /** O canal aberto deu lugar a outro sem que a pessoa pedisse: um Enter a caminho publicaria neste. */
  function avisarPerda({ id, nome }: Canal, restantes: readonly Canal[]): void {
    caixa.entrada.blur();
    const trancado = restantes.some((canal) => canal.id === id);
    aviso(trancado ? `#${nome} não está mais aberto para você.` : `#${nome} foi excluído.`, true);
  }

  /** A resposta do servidor para a sala que já estava na tela. O canal em que a pessoa está continua aberto. */
  function atualizarSala(detalhe: CascaDaSala, trecho: TrechoDaConversa): void {
    const aberto = pagina.canalAberto();
    const continua = daParaEntrar(detalhe.canais, estado.canalAtual);
    if (continua) mudar({ detalhe });
    else {
      canal.deixar();
      canal.abrir(detalhe.canalPadrao, { detalhe });
      if (aberto) avisarPerda(aberto, detalhe.canais);
    }
    escritas.herdar();
    // O que está na tela só se compara com o mesmo canal: quem o lia acima do fim ficaria nele, com o nome do outro.
    if (estado.canalAtual === detalhe.canalPadrao) canal.mostrar(trecho, { comparar: continua });
  }

  /** Os canais, as pessoas e os direitos que mudaram sem que esta página soubesse. */
  async function acertarSala(): Promise<void> {
    const salaId = salaAtual();
    if (!salaId) return;
    mudouNoCaminho = false;
    const aindaAberta = () => salaId === salaAtual();
    const detalhe = await insistir(() => api.abrirSala(salaId), aindaAberta).catch(() => null);
    if (!detalhe || !aindaAberta()) return;
    if (mudouNoCaminho) return acertarSala();
    await trocarDetalhe(detalhe);
  }

  /** A sala da tela como ela é agora. Se o canal aberto sumiu dela ou se fechou, outro toma o lugar. */
  async function trocarDetalhe(detalhe: CascaDaSala): Promise<void> {
    const aberto = pagina.canalAberto();
    mudar({ detalhe });
    // De uma sala de que a pessoa já sai, outro canal a traria de volta.
    if (detalhe.sala.id !== estado.pedida) return;
    let abrindo: Promise<void> | null = null;
    if (!daParaEntrar(detalhe.canais, estado.canalAtual)) {
      const outro = detalhe.canais.find(({ id }) => daParaEntrar(detalhe.canais, id));
      abrindo = abrirCanal(outro?.id ?? null);
      if (aberto) avisarPerda(aberto, detalhe.canais);
    }
    escritas.herdar();
    await abrindo;
  }

  function mostrarInicio(abaDoInicio: AbaDoInicio = 'amigos'): void {
    aberturas++;
    abrirCaminho();
    deixarSala();
    ouvirSala(null);
    mudar({ detalhe: null, canalAtual: null, abaDoInicio, ...presenca.ninguem });
    plataforma.aoMudarDeLugar(null, false);
  }

  async function abrirSala(
    salaId: string,
    { canalId = null, silencioso = false, semFoco = false, detalhe: jaPedido }: ComoAbrir = {},
  ): Promise<boolean> {
    const vez = ++aberturas;
    abrirCaminho();
    const outra = salaId !== estado.pedida;
    if (outra) {
      deixarSala();
      ouvirSala(salaId);
    }
    const diario = diarios.abrir(salaId);
    const vista = outra ? cache.sala(salaId) : null;
    // O canal pedido pode ser mais novo do que a sala que se guardou, e o padrão tomaria o lugar dele.
    const guardada = canalId && vista && !daParaEntrar(vista.detalhe.canais, canalId) ? null : vista;
    if (guardada) {
      const { detalhe, mensagens, lidaAte } = guardada;
      mostrarSala(detalhe, mensagens && { mensagens, lidaAte }, { pedido: canalId, guardada: true, semFoco });
    } else if (outra) lista.esqueleto();
    const canalDoCache = estado.canalAtual;
    const pedir = () => {
      const pedido = jaPedido ?? api.abrirSala(salaId);
      jaPedido = undefined;
      mudouNoCaminho = false;
      return pedido;
    };
    const avisarDemora = () => {
      if (!silencioso && salaId !== salaAtual()) aviso(textoDaFalha(null), true);
    };

    try {
      esperando = vez;
      const aberta = await insistir(pedir, () => vez === aberturas, avisarDemora).finally(() => {
        if (esperando === vez) esperando = 0;
      });
      if (!aberta || vez !== aberturas) return false;
      const { mensagens, lidaAte, ...detalhe } = aberta;
      marcaLida = detalhe.marca;
      const trecho = { mensagens: diario.atualizar(mensagens, detalhe.canalPadrao), lidaAte };
      if (detalhe.canalPadrao) lidos.conferir(trecho, { salaId, canalId: detalhe.canalPadrao });
      const jaEstava = salaId === salaAtual();
      if (jaEstava) atualizarSala(detalhe, trecho);
      else mostrarSala(detalhe, trecho, { pedido: canalId, guardada: false, semFoco });
      cache.guardarSala(salaId, { ...detalhe, ...trecho });
      if (mudouNoCaminho) acertarSala();
      acertarAoEntrar();
      // Com a sala só vem o trecho do canal padrão. Um que a própria pessoa abriu nisso já pediu o dele.
      const aberto = estado.canalAtual;
      if (aberto && aberto !== detalhe.canalPadrao && (!jaEstava || aberto === canalDoCache)) {
        await canal.carregar(aberto);
      }
      return true;
    } catch (erro) {
      // Sem sessão não se sabe da sala, e a página já está a caminho do login.
      if (vez !== aberturas || (erro instanceof ErroApi && erro.status === 401)) return false;
      cache.esquecer(salaId);
      if (!silencioso) aviso(textoDaFalha(erro), true);
      await carregarSalas().catch(() => {});
      if (vez === aberturas) mostrarInicio();
      return false;
    } finally {
      diario.fechar();
    }
  }

  /**
   * A sala é lida enquanto a página ainda entra nela. Quando o servidor confirma a entrada, recupera o que foi dito
   * entre uma coisa e outra, se algo foi.
   */
  async function acertarAoEntrar(): Promise<void> {
    const [salaId, conhecidas] = [estado.pedida, lista.ultimas(Number.POSITIVE_INFINITY)];
    const resposta = await entrada;
    // Uma sala ainda a caminho se acerta quando chega.
    if (!resposta.ok || esperando === aberturas || salaId !== estado.pedida || salaId !== salaAtual()) return;
    if (resposta.marca === marcaLida) return;
    acertarSala();
    await canal.acertar(conhecidas);
  }

  /** Sem canal, quando não sobrou nenhum em que a pessoa entre: o que se disse no de antes sai da tela. */
  async function abrirCanal(canalId: string | null): Promise<void> {
    const { detalhe } = estado;
    if (!detalhe || (canalId !== null && !daParaEntrar(detalhe.canais, canalId))) return;
    const { id: salaId } = detalhe.sala;
    canal.deixar();
    if (salaId !== estado.pedida) {
      // A pessoa desistiu da sala que ainda vinha.
      aberturas++;
      ouvirSala(salaId);
    }
    canal.abrir(canalId);
    if (canalId === null) {
      lista.abrir([], null);
      return;
    }
    const guardado = cache.canal(salaId, canalId);
    if (guardado) canal.mostrar(guardado, { guardado: true });
    else lista.esqueleto();
    caixa.focar();
    await canal.carregar(canalId);
  }

  return {
    abrirSala,
    abrirCanal,
    mostrarInicio,
    trocarDetalhe,
    /** Verdadeiro quando o servidor já sabe que a página está na sala aberta. */
    async salaPronta(): Promise<boolean> {
      await ligacao.abrindo();
      return (await entrada).ok;
    },
    /** A conexão voltou: entra de novo na sala. */
    async voltar(): Promise<void> {
      const salaId = estado.pedida;
      if (!salaId) return;
      ouvirSala(salaId);
      await acertarAoEntrar();
      const resposta = await entrada;
      const recusada = !resposta.ok && !('caiu' in resposta);
      if (recusada && salaId === estado.pedida && salaId === salaAtual()) await abrirSala(salaId);
    },
    /** A sala não existe mais para esta conta. Aberta, dá lugar a outra, ou ao Início. */
    async esquecerSala(salaId: string): Promise<void> {
      const aberta = salaId === salaAtual();
      const vez = aberta ? ++aberturas : aberturas;
      const escrevia = escrevendo();
      if (aberta) {
        canal.deixar();
        caixa.entrada.blur();
        ouvirSala(null);
      }
      escritas.largarArquivos(salaId);
      await carregarSalas().catch(() => {});
      if (aberta && vez === aberturas) {
        const seguinte = plataforma.lugarAoPerderSala(estado.salas.filter(({ id }) => id !== salaId));
        if (seguinte) await abrirSala(seguinte, { semFoco: escrevia });
        else mostrarInicio();
      }
      // Só agora: quem sai de uma sala guarda a tela dela.
      cache.esquecer(salaId);
    },
  };
}

export type ConversaAberta = ReturnType<typeof criarConversaAberta>;
