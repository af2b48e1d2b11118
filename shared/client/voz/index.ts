import { botaoDeIcone } from '../botoes.ts';
import { criarIce } from '../ice.ts';
import { ICONES } from '../icones.ts';
import { type AjustesDoMicrofone, carregar, salvar } from '../microfone/ajustes.ts';
import { aplicarSaida, listarDispositivos } from '../microfone/saida.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import type { AbrirPerfil } from '../perfil/index.ts';
import { sons } from '../sons.ts';
import { umaPorVez } from '../tela-a-pedido.ts';
import { criarAusencia } from './ausencia.ts';
import { type Controles, ligarBarra } from './barra.ts';
import { criarVoz, type Encerramento } from './cliente.ts';
import { criarEntradaNaVoz } from './entrada-na-voz.ts';
import { criarLinhas, type SeloDeVoz } from './linhas.ts';
import { criarPreferencias } from './preferencias.ts';
import { ligarVozes } from './vozes.ts';

/** Depois de uma queda todos voltam, um atrás do outro, e nenhum deles está chegando. */
const VOLTAS_MS = 10_000;

/** Por que a pessoa saiu da voz sem pedir. Nada para quem perdeu a sala: isso outro aviso já diz. */
function textoDoFim(porque: Encerramento, nome: string): string | null {
  const daLigacao = nome.startsWith('@');
  if (typeof porque === 'object') {
    return `Não deu para voltar ${daLigacao ? 'à chamada com' : 'à voz em'} ${nome}. ${porque.recusa}`;
  }
  const textos: Record<typeof porque, string | null> = {
    'outro-aparelho': 'Você entrou na voz por outro aparelho, então saiu daqui.',
    desconectado: 'Você foi desconectado da voz por um moderador da sala.',
    sumico: 'A chamada ficou mais de 10 minutos sem conexão, então você saiu da voz.',
    'canal-excluido': `Você saiu da voz: o canal ${nome} foi excluído.`,
    'sem-acesso': daLigacao
      ? `A chamada com ${nome} acabou: a conversa foi fechada.`
      : `Você saiu da voz: o canal ${nome} não está mais aberto para você.`,
    'fora-da-sala': null,
  };
  return textos[porque];
}

/** A voz: quem está em cada canal, e a chamada em que a pessoa está. */
export function ligarVoz(nucleo: Nucleo, { abrirPerfil }: { abrirPerfil: AbrirPerfil }) {
  const { plataforma, pagina, ligacao, perdas, aviso, trazer } = nucleo;
  const { estado, mudar } = pagina;
  const preferencias = criarPreferencias();
  let ajustes = carregar();
  /** A saída que se escolheu, enquanto está desligada do computador. */
  let saidaDesligada: string | null = null;
  const emVigor = (): AjustesDoMicrofone =>
    ajustes.saida === saidaDesligada ? { ...ajustes, saida: 'default' } : ajustes;
  let silencioAte = 0;
  const silenciarVoltas = () => {
    silencioAte = Date.now() + VOLTAS_MS;
  };
  ligacao.aoCair(silenciarVoltas);
  ligacao.ouvir('servidor:trocando', silenciarVoltas);

  let falam: ReadonlySet<string> = new Set();
  let soam: ReadonlySet<string> = new Set();
  const acender = () => mudar({ falando: new Set([...falam, ...soam]) });

  const ausencia = criarAusencia({
    emVoz: () => estado.chamada.canalId !== null && !estado.chamada.reconectando,
    ociosoDoSistema: plataforma.ociosoDoSistema,
    avisar(afk) {
      ligacao.contar('voz:estado', { afk });
      return ligacao.conectada();
    },
  });
  const obterIce = criarIce(plataforma.servidor);
  const voz = criarVoz({
    ligacao,
    obterIce,
    preferencias,
    ajustes: emVigor,
    aviso,
    aoMudar(chamada) {
      const antes = estado.chamada;
      if (chamada.meuSocket !== null && chamada.meuSocket !== antes.meuSocket) ausencia.entrou();
      mudar({ chamada });
      if (chamada.canalId !== null && antes.canalId === null) sons.conecteiNaVoz();
      if (chamada.canalId === null && antes.canalId !== null) sons.desconecteiDaVoz();
    },
    aoFalar(falando) {
      if (falando.has(estado.chamada.meuSocket ?? '')) ausencia.interagiu();
      falam = falando;
      acender();
    },
    aoMedir: (latenciaMs) => mudar({ latenciaMs }),
    aoMovimento(movimento) {
      if (estado.chamada.reconectando || Date.now() < silencioAte) return;
      if (movimento === 'entrou') sons.vozEntrou();
      else sons.vozSaiu();
    },
    aoEncerrar(porque, canalId) {
      const texto = textoDoFim(porque, nome(canalId));
      if (!texto) return;
      const avisar = () => aviso(texto, true);
      // Quem acaba de acordar o computador ainda está na tela de bloqueio.
      if (document.hidden) document.addEventListener('visibilitychange', avisar, { once: true });
      // Depois do que se diz a quem transmitia: só há um aviso por vez, e este conta por quê.
      else queueMicrotask(avisar);
    },
  });
  const { entrar, nome, garantirNoCanal, garantirParaTransmitir } = criarEntradaNaVoz(nucleo, voz);

  const aoMudarPreferencia = () => {
    voz.acertarSom();
    linhas.desenhar();
  };
  const selos: SeloDeVoz[] = [];
  const linhas = criarLinhas(nucleo, { preferencias, abrirPerfil, selos });
  ligarVozes(nucleo);
  const controles: Controles = {
    trocarMicrofone: () => voz.definirMudo(!estado.chamada.mudo),
    trocarSom: () => voz.definirSurdo(!estado.chamada.surdo),
    sair() {
      const conectada = estado.chamada.canalId !== null;
      voz.sair();
      aviso(conectada ? 'Você saiu da voz.' : 'Entrada na voz cancelada.');
    },
  };
  const barra = ligarBarra(nucleo, { controles, nome });
  // Quem transmite está numa chamada, e já ouve que ela acaba.
  perdas.vigiar(
    (ato) =>
      estado.chamada.canalId !== null &&
      !estado.minhaTransmissao &&
      `Você está numa chamada: ${ato} tira você dela até entrar de novo.`,
  );
  // Só com a queda, o servidor guardaria a transmissão de quem fecha a página à espera de que ela volte.
  addEventListener('pagehide', () => {
    if (estado.chamada.canalId !== null || estado.chamada.entrandoEm !== null) voz.sair();
  });

  ligacao.ouvir('voz:mover', async ({ canal, por }) => {
    // Quem desligou com este aviso a caminho, ou dormiu antes de ele chegar, não volta a falar sem querer.
    if (voz.conferirSumico() || estado.chamada.canalId === null) return;
    if (await entrar(canal)) aviso(`${por} te moveu para 🔊 ${canal.nome}.`);
  });

  const aoMudarAjustes: (() => void)[] = [];
  // Um fone desligado no meio da chamada deixaria quem o escolheu sem ouvir ninguém: o navegador não troca sozinho.
  navigator.mediaDevices?.addEventListener('devicechange', async () => {
    const { saidas } = await listarDispositivos();
    const { saida } = ajustes;
    saidaDesligada = saidas.some(({ id }) => id === saida) ? null : saida;
    voz.acertarSom();
    for (const fazer of aoMudarAjustes) fazer();
  });
  const abrirAjustes = umaPorVez(async () => {
    const modulo = await trazer(import('../microfone/painel.ts'));
    modulo?.abrirAjustesDeVoz(ajustes, (novos: AjustesDoMicrofone) => {
      ajustes = salvar(novos);
      voz.aplicarAjustes();
      for (const fazer of aoMudarAjustes) fazer();
    });
  });
  const dicaDosAjustes = 'Voz e áudio';

  return {
    ...controles,
    entrar,
    /** Sai sem dizer nada: quem chama já disse por quê. */
    desligar: voz.sair,
    ouviuAlguem: voz.ouviuAlguem,
    garantirNoCanal,
    garantirParaTransmitir,
    /** O nome da chamada, na barra e fora dela. */
    nome,
    obterIce,
    /** Cada recurso põe os seus. */
    selos,
    acrescentarBotoes: barra.acrescentar,
    /** Põe um som na saída da voz, no volume dela vezes o dele. */
    aplicarSaida: (som: HTMLMediaElement, volume: number) => aplicarSaida(som, emVigor(), volume),
    aoMudarAjustes: (fazer: () => void) => aoMudarAjustes.push(fazer),
    /** Quem toca um som no canal se acende como quem fala. */
    acender(conexoes: ReadonlySet<string>): void {
      soam = conexoes;
      acender();
    },
    /** As pessoas de um canal de voz. */
    listaDe: linhas.de,
    /** O que o controle de volume de uma pessoa precisa, onde quer que apareça. */
    volume: { preferencias, aoMudar: aoMudarPreferencia },
    /** Para ficar ao lado da própria conta. */
    botaoDosAjustes: botaoDeIcone(dicaDosAjustes, ICONES.engrenagem, abrirAjustes, { id: 'btn-ajustes-voz' }),
  };
}

export type VozDaPagina = ReturnType<typeof ligarVoz>;
