import type { Anuncios } from '../../protocolo/tempo-real.ts';
import type { ObterIce } from '../ice.ts';
import { type AjustesDoMicrofone, mensagemDeErro } from '../microfone/ajustes.ts';
import { criarMicrofone, type Microfone } from '../microfone/index.ts';
import { aplicarSaida } from '../microfone/saida.ts';
import type { Chamada } from '../nucleo/estado.ts';
import type { Ligacao, RespostaDe } from '../nucleo/ligacao.ts';
import type { Aviso } from '../ui/index.ts';
import { criarFala } from './fala.ts';
import { criarLatencia } from './latencia.ts';
import { criarLinhaMorta } from './linha-morta.ts';
import { criarPares } from './pares.ts';
import type { Preferencias } from './preferencias.ts';
import { criarSumico } from './sumico.ts';

/** A chave da própria voz no medidor: o id da conexão muda a cada volta. */
const EU = 'eu';

/** `sumico`: a chamada ficou parada por tempo demais, e foi a página que saiu dela. `recusa`: a volta a ela não deu. */
export type Encerramento =
  NonNullable<Anuncios['voz:fim']['motivo']> | 'canal-excluido' | 'sumico' | { recusa: string };
type Entrada = { ok: true; semMicrofone?: string } | { ok: false; erro?: string };
/** A pessoa saiu ou escolheu outro canal no caminho: não há o que dizer a ela. */
const DESISTIU: Entrada = { ok: false };

interface OpcoesDaVoz {
  ligacao: Ligacao;
  obterIce: ObterIce;
  preferencias: Preferencias;
  ajustes: () => AjustesDoMicrofone;
  aviso: Aviso;
  aoMudar: (chamada: Chamada) => void;
  aoFalar: (falando: ReadonlySet<string>) => void;
  aoMedir: (ms: number | null) => void;
  /** Outra pessoa entrou no canal, ou saiu dele. */
  aoMovimento: (movimento: 'entrou' | 'saiu') => void;
  /** A pessoa saiu da voz deste canal sem pedir. */
  aoEncerrar: (porque: Encerramento, canalId: string) => void;
}

/** A chamada de um canal de voz: entrar, sair, falar, ouvir, e voltar sozinha depois de uma queda. */
export function criarVoz(opcoes: OpcoesDaVoz) {
  const { ligacao, preferencias, ajustes, aviso, aoMudar, aoMovimento, aoEncerrar } = opcoes;
  let chamada: Chamada = {
    canalId: null,
    salaId: null,
    entrandoEm: null,
    reconectando: false,
    mudo: false,
    surdo: false,
    meuSocket: null,
    pessoas: 0,
  };
  /** Quem está no canal: conexão → conta. */
  const presentes = new Map<string, string>();
  /** Cada entrada e cada saída começa uma vez nova; o que foi pedido antes já não vale. */
  let vez = 0;
  /** As ofertas a quem já estava valem até a próxima queda, entrada ou saída. */
  let rodada = 0;
  /** Cada vez que a pessoa mexe no microfone ou no fone. */
  let escolhas = 0;
  let microfone: Microfone | null = null;
  let ligandoMicrofone: Promise<boolean> | null = null;
  /** Muda porque não há microfone, e não porque quis. */
  let mudaPorFalta = false;
  /** As escolhas de quando ele faltou: quem mexeu depois fica como escolheu. */
  let escolhasNaFalta = 0;
  /** A entrada que ainda espera pelo servidor. */
  let entrada: { pedirDeNovo: () => void; terminar: (fim: Entrada) => void } | null = null;

  let ouvidas: ReadonlySet<string> = new Set();
  function contarQuemFala(): void {
    const { mudo, meuSocket } = chamada;
    const falando = new Set(ouvidas);
    // O medidor ainda guarda um resto do som de quem acabou de se calar.
    if (falando.delete(EU) && !mudo) falando.add(meuSocket ?? EU);
    opcoes.aoFalar(falando);
  }
  const fala = criarFala((chaves) => {
    ouvidas = chaves;
    contarQuemFala();
  });
  const linha = criarLinhaMorta(ligacao);
  const pares = criarPares({
    obterIce: opcoes.obterIce,
    enviar: (para, dados) => ligacao.contar('voz:sinal', { para, dados }),
    // Enquanto a conexão volta, ninguém se liga ao id que ela tinha.
    eu: () => (chamada.reconectando ? null : chamada.meuSocket),
    presente: (id) => presentes.has(id),
    voz: () => microfone?.stream ?? null,
    acertarSom(id, som) {
      const pessoa = presentes.get(id) ?? '';
      aplicarSaida(som, ajustes(), preferencias.volume(pessoa));
      som.muted = chamada.surdo || preferencias.silenciada(pessoa);
    },
    aoOuvir: fala.medir,
    aoLigar: linha.voltou,
    aoPerder: linha.conferir,
    aoFechar: fala.largar,
  });
  const latencia = criarLatencia(pares.conexoes, opcoes.aoMedir);
  const sumico = criarSumico({
    viva: () => chamada.canalId !== null && !chamada.reconectando,
    aoSumir() {
      const canalId = chamada.canalId ?? chamada.entrandoEm ?? '';
      sair();
      aoEncerrar('sumico', canalId);
    },
  });

  function mudar(campos: Partial<Chamada>): void {
    const pessoas = new Set(presentes.values()).size + 1;
    chamada = { ...chamada, ...campos };
    chamada.pessoas = chamada.canalId === null ? 0 : pessoas;
    aoMudar(chamada);
  }

  /** Quem ninguém ouve aparece muda, para ela e para os outros, até o microfone voltar. */
  function aoFaltar(falta: boolean): void {
    aviso(
      falta ? 'Seu microfone sumiu. Você continua na voz, e ele volta quando for ligado.' : 'Microfone de volta.',
      falta,
    );
    const volta = mudaPorFalta && escolhas === escolhasNaFalta;
    if (falta ? chamada.mudo : !volta) return;
    faltou(falta);
    escolher({ mudo: falta, surdo: chamada.surdo });
  }
  function faltou(falta: boolean): void {
    mudaPorFalta = falta;
    escolhasNaFalta = escolhas;
  }
  const abrirMicrofone = (): Promise<Microfone> => criarMicrofone({ ajustes: ajustes(), aoFaltar });
  function usarMicrofone(novo: Microfone): void {
    microfone = novo;
    novo.calar(chamada.mudo);
    // O que mudou enquanto a pessoa dava a permissão.
    novo.definir(ajustes()).catch(() => {});
    fala.medir(EU, novo.stream);
  }
  /** Tudo o que a chamada abriu se fecha aqui. */
  function desligar(): void {
    rodada++;
    pares.fecharTodos();
    fala.parar();
    latencia.parar();
    sumico.parar();
    microfone?.parar();
    microfone = null;
    ligandoMicrofone = null;
    presentes.clear();
    // Quem não tinha microfone não escolheu ficar muda no próximo canal.
    const mudo = mudaPorFalta ? chamada.surdo : chamada.mudo;
    mudaPorFalta = false;
    mudar({ canalId: null, salaId: null, entrandoEm: null, meuSocket: null, reconectando: false, mudo });
  }

  type Aceita = Extract<RespostaDe<'voz:entrar'>, { ok: true }>;
  function instalar({ canal, eu, participantes }: Aceita): void {
    presentes.clear();
    for (const { socketId, usuarioId } of participantes) presentes.set(socketId, usuarioId);
    mudar({ canalId: canal.id, salaId: canal.sala_id, entrandoEm: null, meuSocket: eu, reconectando: false });
    // O id desta conexão muda a cada volta.
    contarQuemFala();
    latencia.iniciar();
    ofertarATodos(participantes.map(({ socketId }) => socketId));
  }
  async function ofertarATodos(ids: readonly string[]): Promise<void> {
    const esta = ++rodada;
    for (const id of ids) {
      if (esta !== rodada) return;
      if (presentes.has(id)) await pares.abrir(id, { ofertante: true }).catch(() => {});
    }
  }

  async function entrar(canalId: string): Promise<Entrada> {
    if (canalId === chamada.canalId) return { ok: true };
    if (chamada.canalId || chamada.entrandoEm) sair();
    const esta = ++vez;
    mudar({ entrandoEm: canalId });
    sumico.comecar();
    // Para a lista já estar aqui quando a primeira conexão precisar dela.
    opcoes.obterIce();
    let semMicrofone: string | undefined;
    const aberto = await abrirMicrofone().catch((erro) => {
      semMicrofone = mensagemDeErro(erro);
      return null;
    });
    if (esta !== vez) {
      aberto?.parar();
      return DESISTIU;
    }
    if (aberto) usarMicrofone(aberto);
    else if (!chamada.mudo) {
      mudaPorFalta = true;
      mudar({ mudo: true });
    }
    return new Promise((terminar) => {
      const pedir = (retomar: boolean) => {
        const { mudo, surdo } = chamada;
        // O estado muda aqui dentro: o próximo anúncio do servidor já conta com ele.
        ligacao.perguntar('voz:entrar', { canalId, retomar, mudo, surdo }, (resposta) => {
          // Sem conexão, o pedido sai de novo quando ela voltar.
          if (esta !== vez || semResposta(resposta)) return;
          entrada = null;
          if (resposta.ok) instalar(resposta);
          else desligar();
          if (microfone) semMicrofone = undefined;
          terminar(resposta.ok ? { ok: true, semMicrofone } : { ok: false, erro: resposta.erro });
        });
      };
      // Quando a linha volta, a pessoa pode já falar por outro aparelho, e não é dele que ela sai.
      entrada = { pedirDeNovo: () => pedir(true), terminar };
      pedir(false);
    });
  }
  const semResposta = (resposta: RespostaDe<'voz:entrar'>): boolean =>
    !resposta.ok && (!ligacao.conectada() || ('caiu' in resposta && resposta.caiu === true));

  function sair(): void {
    vez++;
    entrada?.terminar(DESISTIU);
    entrada = null;
    // Também quando a resposta da entrada ainda vem: sem isto o servidor a deixaria no canal.
    ligacao.contar('voz:sair', {});
    desligar();
  }

  /** De volta ao mesmo canal depois de uma queda, a menos que a conta já esteja na voz por outro aparelho. */
  function voltar(): void {
    const { canalId, mudo, surdo } = chamada;
    if (!canalId) return;
    const esta = vez;
    ligacao.perguntar('voz:entrar', { canalId, retomar: true, mudo, surdo }, (resposta) => {
      if (esta !== vez || semResposta(resposta)) return;
      if (resposta.ok) {
        instalar(resposta);
        return;
      }
      vez++;
      desligar();
      aoEncerrar('outroAparelho' in resposta ? 'outro-aparelho' : { recusa: resposta.erro }, canalId);
    });
  }

  async function ligarMicrofone(): Promise<boolean> {
    const esta = vez;
    let novo: Microfone;
    try {
      novo = await abrirMicrofone();
    } catch (erro) {
      if (esta === vez) aviso(`${mensagemDeErro(erro)} Você continua na voz, só ouvindo.`, true);
      return false;
    }
    if (esta !== vez) {
      novo.parar();
      return false;
    }
    usarMicrofone(novo);
    mudaPorFalta = false;
    const [trilha] = novo.stream.getAudioTracks();
    if (trilha) await pares.porVoz(trilha);
    return true;
  }

  function escolher(campos: Pick<Chamada, 'mudo' | 'surdo'>): void {
    mudar(campos);
    microfone?.calar(chamada.mudo);
    contarQuemFala();
    pares.acertar();
    ligacao.contar('voz:estado', campos);
  }

  ligacao.ouvir('voz:entrou', ({ canalId, participante: { socketId, usuarioId } }) => {
    if (canalId !== chamada.canalId) return;
    const antigas = [...presentes].filter(([, conta]) => conta === usuarioId);
    for (const [antiga] of antigas) presentes.delete(antiga);
    presentes.set(socketId, usuarioId);
    mudar({});
    if (antigas.length === 0) aoMovimento('entrou');
    // Quem chega é quem oferta.
    pares.abrir(socketId, { ofertante: false }).catch(() => {});
  });
  ligacao.ouvir('voz:saiu', ({ canalId, socketId }) => {
    if (canalId !== chamada.canalId) return;
    pares.fechar(socketId);
    // O aviso vem duas vezes: a quem está no canal e à sala.
    const conta = presentes.get(socketId);
    if (conta === undefined || !presentes.delete(socketId)) return;
    mudar({});
    if (![...presentes.values()].includes(conta)) aoMovimento('saiu');
  });
  ligacao.ouvir('voz:fim', ({ canalId, motivo }) => {
    if (canalId !== chamada.canalId) return;
    vez++;
    desligar();
    aoEncerrar(motivo ?? 'canal-excluido', canalId);
  });
  ligacao.ouvir('voz:sinal', ({ de, dados }) => pares.receber(de, dados));
  ligacao.aoCair(() => {
    rodada++;
    pares.fecharTodos();
    latencia.parar();
    if (chamada.canalId) mudar({ reconectando: true });
  });
  ligacao.aoConectar(() => {
    if (sumico.conferir()) return;
    if (entrada) entrada.pedirDeNovo();
    else voltar();
  });

  return {
    entrar,
    sair,
    /** Diz se ficou como se pediu: o microfone pode não abrir, ou a pessoa pode mudar de ideia no caminho. */
    async definirMudo(mudo: boolean): Promise<boolean> {
      const esta = ++escolhas;
      // Enquanto o primeiro ainda abre, ele obedece ao que se escolheu.
      if (!mudo && (chamada.canalId || entrada) && (!microfone || microfone.falta())) {
        ligandoMicrofone ??= microfone ? microfone.procurar() : ligarMicrofone();
        const ligando = ligandoMicrofone;
        const ligou = await ligando;
        if (ligando === ligandoMicrofone) ligandoMicrofone = null;
        // Quem pediu para falar volta a ser ouvida assim que houver um.
        if (!ligou && esta === escolhas) faltou(true);
        if (!ligou || esta !== escolhas) return false;
      }
      mudaPorFalta = false;
      // Os outros não podem ver muda quem eles ouvem: falar também volta a ouvir.
      escolher({ mudo, surdo: mudo && chamada.surdo });
      return true;
    },
    /** Quem não ouve também não fala; voltar a ouvir não reabre o microfone. */
    definirSurdo(surdo: boolean): void {
      escolhas++;
      escolher({ surdo, mudo: surdo || chamada.mudo });
    },
    /** Antes de obedecer a um aviso que pode ter esperado o computador acordar. Fora da chamada ele já não vale. */
    conferirSumico: sumico.conferir,
    /** Se alguém desta chamada chegou a ser ouvido. */
    ouviuAlguem: pares.ligou,
    /** O volume ou o silêncio de alguém mudou. */
    acertarSom: () => pares.acertar(),
    aplicarAjustes(): void {
      microfone?.definir(ajustes()).catch((erro) => aviso(mensagemDeErro(erro), true));
      pares.acertar();
    },
  };
}

export type Voz = ReturnType<typeof criarVoz>;
