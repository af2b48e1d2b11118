import type { AnexoPendente, Pendente } from '../../anexos/pendente.ts';
import type { Nucleo } from '../../nucleo/nucleo.ts';
import { escreveuHaMs } from '../../ui/index.ts';
import { daParaEntrar } from '../canal.ts';
import type { Compositor, Modo } from './resposta-ou-edicao.ts';

/** Quem acaba de mandar uma mensagem já começa a outra: antes disto a caixa vazia ainda é dela. */
const PAUSA_MS = 1000;
const OLHAR_MS = 250;

/** Tudo o que se compõe de uma vez: o texto, a mensagem que ele responde ou edita, e o arquivo que vai junto. */
export interface Escrita {
  texto: string;
  modo: Modo | null;
  anexo: Pendente | null;
  /** O canal para o qual se escrevia, quando ele sumiu. */
  de?: string;
  /** Um comando que o bot recusou. */
  doBot?: boolean;
}

/** Um canal, ou uma sala que ainda vem, com o que espera pela caixa nele, do primeiro ao último. */
interface Lugar {
  salaId: string;
  nome: string;
  fila: Escrita[];
  /** O canal não existe mais para a pessoa: o que ainda volta para ele passa ao aberto. */
  sumiu?: boolean;
}

/** O que fica na aba. Um arquivo não fica: dele só o navegador sabe. */
interface Guardado {
  aqui: string | null;
  lugares: [string, Lugar][];
}

const VAZIA: Escrita = { texto: '', modo: null, anexo: null };
const vazia = ({ texto, modo, anexo }: Escrita) => texto.trim() === '' && !modo && !anexo?.vale();

/** De uma edição só passa a outro canal o que se escrevia antes dela: o resto é de uma mensagem que ficou para trás. */
const levada = ({ texto, modo, anexo, de }: Escrita, nome: string): Escrita => ({
  texto: modo?.tipo === 'edicao' ? modo.rascunho : texto,
  modo: null,
  anexo,
  de: de ?? nome,
});

interface PecasDaEscrita {
  entrada: HTMLTextAreaElement;
  compositor: Compositor;
  anexo: AnexoPendente;
}

/**
 * A caixa é uma só, e o que se compõe é de um canal: espera nele quando a pessoa vai para outro, e está ali na volta. O
 * que volta sozinho, de um envio recusado ou de um canal que sumiu, nunca se junta ao que ela escreve: espera a caixa
 * ficar vazia.
 */
export function criarEscritas(
  { api, pagina, rascunhos, perdas, aviso }: Nucleo,
  { entrada, compositor, anexo }: PecasDaEscrita,
) {
  const { estado } = pagina;
  let lugares = new Map<string, Lugar>();
  /** De onde é o que está na caixa; nada onde não se escreve. */
  let aqui: string | null = null;
  let relogio = 0;
  let lida = false;
  let guardou = true;

  const daCaixa = (): Escrita => ({ texto: entrada.value, modo: compositor.modo(), anexo: anexo.atual() });
  function por({ texto, modo, anexo: arquivo }: Escrita): void {
    compositor.retomar(modo, texto);
    anexo.por(arquivo);
    conferirAlvo();
  }

  /** A mensagem que se responde ou edita pode ter sido apagada enquanto esta página não ouvia o canal dela. */
  async function conferirAlvo(): Promise<void> {
    const alvo = compositor.modo()?.alvo;
    if (!alvo) return;
    const emVolta = await api.aoRedor(alvo.sala_id, alvo.canal_id, alvo.id).catch(() => null);
    if (emVolta && !emVolta.mensagens.some(({ id }) => id === alvo.id)) compositor.esquecer(alvo.id);
  }

  function lugar(id: string, salaId: string): Lugar {
    const achado = lugares.get(id) ?? { salaId, nome: '', fila: [] };
    lugares.set(id, achado);
    return achado;
  }
  const todas = () => [daCaixa(), ...[...lugares.values()].flatMap(({ fila }) => fila)].filter((uma) => !vazia(uma));

  function guardar(): void {
    const comTexto = [...lugares].map(([id, { fila, ...resto }]): [string, Lugar] => {
      const deste = id === aqui ? [daCaixa(), ...fila] : fila;
      return [id, { ...resto, fila: deste.map((uma) => ({ ...uma, anexo: null })).filter((uma) => !vazia(uma)) }];
    });
    const cheios = comTexto.filter(([, { fila }]) => fila.length > 0);
    guardou = rascunhos.guardar('conversas', cheios.length > 0 && ({ aqui, lugares: cheios } satisfies Guardado));
  }
  const lerGuardado = () => rascunhos.ler<Guardado>('conversas');

  /** Enquanto outra sala vem, o que se escreve já é dela. */
  function ondeSeEscreve(): string | null {
    const canalId = pagina.canalAtual();
    if (!canalId) return estado.pedida;
    return pagina.podeEscrever() ? canalId : null;
  }

  /**
   * O que ia para um canal que sumiu, ou se fechou para a pessoa, passa ao aberto. Só quando os canais acabam de vir do
   * servidor: numa sala que o aparelho guardou falta o que se criou depois.
   */
  function herdar(): void {
    const { detalhe } = estado;
    if (!detalhe) return;
    for (const [id, deste] of lugares) {
      if (deste.salaId === detalhe.sala.id) deste.sumiu = !daParaEntrar(detalhe.canais, id);
    }
    passarAdiante();
  }
  function passarAdiante(): void {
    const aberto = aqui ? lugares.get(aqui) : undefined;
    if (aberto && !aberto.sumiu) {
      for (const outro of lugares.values()) {
        if (!outro.sumiu || outro.salaId !== aberto.salaId) continue;
        aberto.fila.push(...outro.fila.map((uma) => levada(uma, outro.nome)).filter((uma) => !vazia(uma)));
        outro.fila = [];
      }
    }
    guardar();
    entregar();
  }

  function entregar(): void {
    clearTimeout(relogio);
    const deste = aqui ? lugares.get(aqui) : undefined;
    if (!deste?.fila.length) return;
    relogio = window.setTimeout(entregar, OLHAR_MS);
    if (!vazia(daCaixa())) {
      // Um comando recusado não interessa a quem já escreve outra coisa.
      deste.fila = deste.fila.filter(({ doBot }) => !doBot);
      return;
    }
    if (escreveuHaMs() < PAUSA_MS) return;
    const [primeira = VAZIA] = deste.fila.splice(0, 1);
    por(primeira);
    guardar();
    // Um Enter a caminho publicaria aqui o que era de outro canal, ou dentro de uma mensagem antiga o que era novo.
    if (primeira.de || primeira.modo?.tipo === 'edicao') entrada.blur();
    if (primeira.de) {
      aviso(`#${primeira.de} não está mais aberto para você. O que você escrevia lá está na caixa.`, true);
    }
  }

  function acompanhar(): void {
    if (!estado.eu) return;
    if (!lida) lugares = new Map(lerGuardado()?.lugares);
    lida = true;
    const novo = ondeSeEscreve();
    const mudou = novo !== aqui;
    if (mudou) {
      const deixada = daCaixa();
      if (aqui && !vazia(deixada)) lugares.get(aqui)?.fila.unshift(deixada);
      aqui = novo;
    }
    const { pedida } = estado;
    const deste = aqui && pedida ? lugar(aqui, pedida) : null;
    if (deste) deste.nome = pagina.canalAberto()?.nome ?? deste.nome;
    if (!mudou) return;
    // O que se escreveu enquanto a sala vinha é do canal em que ela abriu.
    if (pedida && aqui !== pedida) {
      deste?.fila.unshift(...(lugares.get(pedida)?.fila ?? []));
      if (deste) lugares.delete(pedida);
    }
    por((!deste?.fila[0]?.de && deste?.fila.shift()) || VAZIA);
    guardar();
    entregar();
  }

  pagina.observarJa(['eu', 'pedida', 'detalhe', 'canalAtual'], acompanhar);
  entrada.addEventListener('input', guardar);
  window.addEventListener('pagehide', guardar);
  perdas.vigiar((ato) => {
    if (todas().some(({ anexo: arquivo }) => arquivo?.vale() && arquivo.id)) {
      return `Um arquivo que você escolheu ainda não foi enviado: ${ato} o descarta.`;
    }
    return !guardou && todas().length > 0 && `O que você escreveu ainda não foi enviado: ${ato} o descarta.`;
  });

  return {
    daCaixa,
    conferirAlvo,
    herdar,
    /** O que estava na caixa já é de quem o envia. Depois de uma edição, volta a ela o que se escrevia antes. */
    esvaziar(): void {
      if (compositor.modo()?.tipo === 'edicao') compositor.cancelar();
      else por(VAZIA);
      guardar();
      entregar();
    },
    /** O que não foi volta para o canal dele. */
    devolver({ salaId, canalId }: { salaId: string; canalId: string }, escrita: Escrita): void {
      lugar(canalId, salaId).fila.push(escrita);
      passarAdiante();
    },
    /** A sala acabou para a pessoa: os arquivos que esperavam nela não têm mais a quem ir. */
    largarArquivos(salaId: string): void {
      const dela = [...lugares.values()].filter((um) => um.salaId === salaId);
      for (const { anexo: arquivo } of dela.flatMap(({ fila }) => fila)) arquivo?.tirar();
    },
    /** O canal desta sala em que se escrevia quando a página foi recarregada. */
    ondeEscrevia(salaId: string): string | null {
      const { aqui: id = null, lugares: deAntes = [] } = lerGuardado() ?? {};
      return deAntes.some(([outro, { salaId: dela }]) => outro === id && dela === salaId) ? id : null;
    },
  };
}

export type Escritas = ReturnType<typeof criarEscritas>;
