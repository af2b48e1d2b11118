import type { Canal } from '../../protocolo/registros.ts';
import type { PedidoEnviado } from '../../protocolo/tempo-real.ts';
import { botaoDeIcone } from '../botoes.ts';
import type { Conversa } from '../conversa/index.ts';
import { ICONES } from '../icones.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import type { VozDaPagina } from '../voz/index.ts';
import { ligarPainel } from './painel.ts';
import { mostrarChamada } from './recebida.ts';

interface OpcoesDaLigacao {
  conversa: Conversa;
  voz: VozDaPagina;
  /** Abre a conversa com a pessoa e diz qual é; nada quando não deu. */
  abrirDmCom: (usuarioId: string) => Promise<string | null>;
}

/** Meio minuto toca do outro lado, e a notícia de que ninguém atendeu ainda vem. */
const TOCA_MS = 31_000;
/** Quem aceitou no fim disso ainda pode estar a dar licença ao microfone. */
const DESISTE_MS = 60_000;

/** Uma ligação entre duas pessoas é o canal de voz da conversa delas: quem liga entra nele e faz tocar do outro lado. */
export function ligarLigacaoDireta(nucleo: Nucleo, { conversa, voz, abrirDmCom }: OpcoesDaLigacao) {
  const { pagina, ligacao, casca, aviso, avatar, pedir, tentar } = nucleo;
  const { estado } = pagina;
  let tocando: { salaId: string; fechar: () => void } | null = null;
  /** A chamada que toca do outro lado desde este instante, e para quem. */
  let chamando: { salaId: string; desde: number; quem: string } | null = null;
  const tocaLa = () => chamando !== null && Date.now() - chamando.desde < TOCA_MS;
  /** A chamada que se atendeu, até a voz de quem ligou chegar. */
  let atendida: { salaId: string; de: string } | null = null;
  /** O que se respondeu sem conexão: quem liga ainda espera. */
  let recusa: PedidoEnviado<'dm:recusar'> | null = null;

  function canal(): Canal | null {
    const { detalhe } = estado;
    return (detalhe?.dm && detalhe.canais.find(({ tipo }) => tipo === 'voz')) ?? null;
  }
  async function entrar(qual = canal()): Promise<boolean> {
    // O segundo clique recomeçaria a entrada do primeiro.
    return qual !== null && qual.id !== estado.chamada.entrandoEm && (await voz.entrar(qual));
  }
  async function ligar(): Promise<void> {
    const salaId = pagina.salaAtual();
    const quem = estado.detalhe?.dm?.outro.usuario ?? '';
    if (!salaId || !(await entrar())) return;
    if (!(await tentar(fazerTocar(salaId, quem)))) chamando = null;
    desenharPainel();
  }
  function fazerTocar(salaId: string, quem: string) {
    // Quem já está na chamada não precisa ser chamado.
    const esta = estado.chamada.pessoas === 1 ? { salaId, desde: Date.now(), quem } : null;
    chamando = esta;
    setTimeout(desenharPainel, TOCA_MS);
    setTimeout(() => esta && esta === chamando && ninguemResponde(esta.quem), DESISTE_MS);
    return ligacao.perguntar('dm:chamar', { salaId });
  }
  /** De quem não tem nenhum aparelho aberto não vem resposta, e ninguém fica sozinho com o microfone aberto. */
  function ninguemResponde(quem: string): void {
    chamando = null;
    voz.desligar();
    aviso(`${quem} não atendeu.`);
  }

  const telefone = botaoDeIcone('Ligar', ICONES.telefone, ligar, { id: 'btn-ligar' });
  casca.cabecalho.append(telefone);
  pagina.observarJa(['detalhe'], () => {
    telefone.hidden = canal() === null || !pagina.podeEscrever();
  });
  const desenharPainel = ligarPainel(nucleo, {
    voz,
    canal,
    chamando: tocaLa,
    entrar: () => entrar(),
    ligar: telefone,
  });

  // Quando a linha de quem liga cai, o outro lado para de tocar: de volta e ainda sozinha, a pessoa chama de novo.
  let reconectando = false;
  pagina.observarJa(['chamada'], () => {
    const { salaId, pessoas, reconectando: agora } = estado.chamada;
    const voltou = reconectando && !agora;
    reconectando = agora;
    if (salaId !== chamando?.salaId || pessoas > 1) chamando = null;
    else if (voltou && chamando && tocaLa()) fazerTocar(salaId, chamando.quem);
    // Uma queda leva todos, e quem volta primeiro fica um instante sem ninguém.
    if (agora) atendida = null;
    conferirAtendida();
  });

  function pararDeTocar(): void {
    tocando?.fechar();
    tocando = null;
  }
  /** Com a linha caída, quem ligava pode ter desistido, ou a chamada ter sido atendida noutro aparelho. */
  async function conferirToque(): Promise<void> {
    const desta = tocando;
    if (!desta) return;
    const { vozes } = await pedir('GET', `/salas/${desta.salaId}/canais`);
    const presentes = Object.values(vozes).flat();
    const aindaChama = presentes.length === 1 && presentes[0]?.usuarioId !== pagina.euId();
    if (desta === tocando && !aindaChama) pararDeTocar();
  }
  async function atender(salaId: string, canalId: string, de: string): Promise<void> {
    const aberta = (await conversa.abrirSala(salaId)) && salaId === pagina.salaAtual();
    const entrou = aberta && (await entrar(estado.detalhe?.canais.find(({ id }) => id === canalId) ?? canal()));
    if (entrou) {
      atendida = { salaId, de };
      conferirAtendida();
    } else if (canalId !== estado.chamada.canalId && canalId !== estado.chamada.entrandoEm) {
      // Foi para outro lado no caminho, ou a voz não deixou: quem liga não espera por ela.
      recusar({ salaId, perdida: true });
    }
  }
  function recusar(resposta: PedidoEnviado<'dm:recusar'>): void {
    if (ligacao.conectada()) ligacao.contar('dm:recusar', resposta);
    else recusa = resposta;
  }
  /** Quem ligava pode ter desligado no mesmo instante: ninguém fica sozinho com o microfone aberto. */
  function conferirAtendida(): void {
    const { salaId, pessoas } = estado.chamada;
    if (!atendida || pessoas > 1) return;
    const { de, ...desta } = atendida;
    atendida = null;
    if (salaId !== desta.salaId || voz.ouviuAlguem()) return;
    voz.desligar();
    aviso(`${de} já desligou.`);
  }

  ligacao.ouvir('dm:chamada', ({ salaId, canalId, de }) => {
    const { chamada } = estado;
    const jaAtendida = canalId === chamada.canalId || canalId === chamada.entrandoEm;
    if (tocando && tocando.salaId !== salaId) {
      if (jaAtendida) return;
      // Só uma toca por vez: quem ligou antes não fica à espera de ninguém.
      recusar({ salaId: tocando.salaId, perdida: true });
    }
    pararDeTocar();
    if (jaAtendida) return;
    const fechar = mostrarChamada({
      de,
      avatar,
      aoAceitar() {
        tocando = null;
        atender(salaId, canalId, de.usuario);
      },
      aoRecusar(perdida) {
        tocando = null;
        recusar({ salaId, perdida });
      },
    });
    tocando = { salaId, fechar };
  });
  ligacao.aoVoltarAOuvir(() => {
    if (recusa) ligacao.contar('dm:recusar', recusa);
    recusa = null;
    // Sem resposta, toca até o fim do tempo.
    conferirToque().catch(() => {});
  });
  ligacao.ouvir('dm:chamada-fim', ({ salaId }) => {
    if (salaId === tocando?.salaId) pararDeTocar();
  });
  ligacao.ouvir('dm:recusada', ({ salaId, por, perdida }) => {
    aviso(`${por.usuario} ${perdida ? 'não atendeu.' : 'recusou a chamada.'}`);
    const { chamada } = estado;
    if (chamada.salaId === salaId && chamada.pessoas === 1) voz.desligar();
  });

  return {
    async chamar(usuarioId: string): Promise<void> {
      const salaId = await abrirDmCom(usuarioId);
      if (salaId !== null && salaId === pagina.salaAtual()) await ligar();
    },
  };
}

export type LigacaoDireta = ReturnType<typeof ligarLigacaoDireta>;
