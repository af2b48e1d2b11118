import { mensagemDe } from '../../shared/log.ts';
import { falha, type Resultado } from '../../shared/protocolo/resultado.ts';
import { cortar } from '../../shared/regras/texto.ts';
import type { Salas } from '../../shared/salas/index.ts';
import type { Voz } from '../../shared/voz.ts';
import type { PorCartao } from './cartoes.ts';
import type { Downloads } from './downloads.ts';
import { descartar } from './faixas.ts';
import { descrever } from './mostrar.ts';
import type { SessaoDeMusica } from './sessao.ts';
import { FORA_DA_VOZ, PROBLEMA, type Sessoes } from './sessoes.ts';
import { interpretar } from './textos.ts';
import type { Achado } from './youtube.ts';

const MAX_FILA = 200;
const FILA_CHEIA = `A fila está cheia (${MAX_FILA} músicas).`;
const TERMO_MAX = 80;

interface Opcoes {
  voz: Voz;
  salas: Salas;
  sessoes: Sessoes;
  downloads: Downloads;
  porCartao: PorCartao;
}

interface Pedido {
  usuario: { id: string; usuario: string };
  salaId: string;
  /** O canal de texto em que se pediu. */
  canalId: string | null;
  /** Um nome ou um link. */
  termo: string;
}

/** Um pedido à espera do que se achar. */
interface Busca extends Pedido {
  /** A sessão que o bot tinha na sala quando ela começou. */
  sessao: SessaoDeMusica;
  tirarCartao: () => void;
}

function encurtar(termo: string): string {
  const comeco = cortar(termo, TERMO_MAX);
  return comeco === termo ? termo : `${comeco}…`;
}

/** Pedir uma música: o bot vai até a pessoa, procura, e põe na fila o que achou. */
export function criarPedidos({ voz, salas, sessoes, downloads, porCartao }: Opcoes) {
  /** Quem tem uma busca a correr, em qualquer sala. */
  const buscando = new Set<string>();
  const canalDe = ({ usuario, salaId }: Pedido) => voz.doUsuario(usuario.id, salaId)[0]?.canalId;

  /** A busca demorou: a pessoa pode ter mudado de canal ou saído, e o bot também. */
  function reencontrar(busca: Busca): Resultado<{ sessao: SessaoDeMusica }> {
    const { salaId, canalId, sessao, usuario } = busca;
    const ondeEsta = canalDe(busca);
    if (!ondeEsta) return falha('Você saiu da voz antes de a música chegar.');
    if (!salas.membros.temBotMusica(salaId)) return falha('O Bot de Música foi tirado da sala.');
    // Quem mandou o bot embora no meio da busca é obedecido.
    if (sessao.encerrada && !sessao.acabouVazia) return falha(FORA_DA_VOZ);
    return sessoes.levar({ salaId, canalId: ondeEsta, usuarioId: usuario.id }, canalId);
  }

  /** O que couber na fila sai do achado. O som ainda vem a caminho. */
  function enfileirar(sessao: SessaoDeMusica, { faixas, playlist }: Achado, busca: Busca): Resultado {
    const { id, usuario: nome } = busca.usuario;
    const { fila } = sessao;
    const parada = !sessao.atual;
    const novas = faixas.splice(0, MAX_FILA - fila.length);
    const [primeira] = novas;
    if (!primeira) return falha(FILA_CHEIA);
    for (const faixa of novas) faixa.pedidoPor = { id, usuario: nome };
    fila.push(...novas);
    if (busca.canalId) sessao.canalTexto = busca.canalId;

    const naFila = `➕ Na fila (#${fila.length}): ${descrever(primeira)} — pedido por ${nome}`;
    if (parada) sessao.seguir({ esperada: !playlist });
    else sessao.preBaixar();
    busca.tirarCartao();
    if (playlist) sessao.postar(`📃 ${nome} pôs ${novas.length} músicas da playlist "${playlist}" na fila.`);
    else if (!parada) sessao.postar(naFila);
    return { ok: true };
  }

  function receber(achado: Achado, busca: Busca): Resultado {
    const encontro = reencontrar(busca);
    const resposta = encontro.ok ? enfileirar(encontro.sessao, achado, busca) : encontro;
    for (const sobra of achado.faixas) descartar(sobra);
    return resposta;
  }

  return async function pedir(pedido: Pedido): Promise<Resultado> {
    const { usuario, salaId, canalId, termo } = pedido;
    const ondeEsta = canalDe(pedido);
    if (!ondeEsta) return falha('Entre num canal de voz primeiro — eu vou até você. 🎧');
    const chamado = { salaId, canalId: ondeEsta, usuarioId: usuario.id };
    const recusa = sessoes.recusa(chamado);
    if (recusa) return falha(recusa);
    if ((sessoes.da(salaId)?.fila.length ?? 0) >= MAX_FILA) return falha(FILA_CHEIA);
    if (buscando.has(usuario.id)) return falha('Espere a busca anterior terminar.');
    const oQue = interpretar(termo);
    if (oQue.tipo === 'invalido') return falha(oQue.erro);
    const chegada = sessoes.levar(chamado, canalId);
    if (!chegada.ok) return chegada;

    const { sessao } = chegada;
    const tirarCartao = porCartao(salaId, canalId, `🔎 Procurando "${encurtar(termo)}"…`);
    const busca = { ...pedido, sessao, tirarCartao };
    const desistencia = new AbortController();
    const largar = () => {
      tirarCartao();
      // Quem só saiu do canal ainda quer a música.
      if (!sessao.acabouVazia) desistencia.abort();
    };
    buscando.add(usuario.id);
    sessao.buscas.add(largar);
    // De mãos vazias, ainda se conta por que a música já não vem.
    const achado = await downloads
      .buscar(oQue, { usuarioId: usuario.id, canalId: ondeEsta, desistencia: desistencia.signal })
      .catch((erro) => (desistencia.signal.aborted ? { faixas: [] } : falha(mensagemDe(erro))));
    buscando.delete(usuario.id);
    sessao.buscas.delete(largar);

    const resposta = 'ok' in achado ? achado : receber(achado, busca);
    tirarCartao();
    if (!resposta.ok) sessao.largarSeAToa();
    return sessoes.fechadas ? falha(PROBLEMA) : resposta;
  };
}

export type Pedir = ReturnType<typeof criarPedidos>;
