/*
 * Builds the voice settings dialog around a microphone of its own, which feeds the meters and lets
 * people hear themselves. Every control goes through `mudar`, which normalises the settings, hands
 * them to the caller, updates the microphone and the running test, and repaints. The microphone
 * opens in the background, so the controls already work before it arrives and the accumulated
 * settings are applied to it then. Closing sets `fechado`, which the steps still waiting check
 * before they go on, and releases the microphone and the device listener.
 */
import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import { modal } from '../ui/index.ts';
import { type AjustesDoMicrofone, type ModoDeRuido, mensagemDeErro, normalizar } from './ajustes.ts';
import { criarMicrofone, type Microfone, type Nivel } from './index.ts';
import { type Aparelho, aplicarSaida, listarDispositivos, suportaSaida } from './saida.ts';

const OPCOES_DE_RUIDO: readonly [modo: ModoDeRuido, titulo: string, explicacao: string][] = [
  [
    'ia',
    'Supressão de ruído por IA',
    'Recomendado. Uma rede neural (RNNoise) tira teclado, mouse, ventilador, cachorro e barulho da rua.',
  ],
  ['padrao', 'Padrão', 'O filtro do próprio navegador. Mais leve; tira só ruído constante, como chiado.'],
  ['desligado', 'Desligada', 'Nenhum filtro. Para microfone de estúdio ou quando o som ambiente importa.'],
];

const secao = (titulo: string, ...conteudo: (Node | false)[]): HTMLElement =>
  el('div', { class: 'mic-secao' }, el('h4', {}, titulo), ...conteudo);

const doisTextos = (titulo: string, explicacao?: string): HTMLElement =>
  el('span', { class: 'ajuste-texto' }, el('b', {}, titulo), explicacao && el('small', {}, explicacao));

function medidor(classe = ''): { caixa: HTMLElement; mostrar: (nivel: Nivel) => void } {
  const barra = el('div', { class: 'mic-medidor-nivel', style: 'width:0' });
  const caixa = el('div', { class: `mic-medidor ${classe}`.trim() }, barra);
  return {
    caixa,
    mostrar({ db, aberto }) {
      // The range -100 to 0 dB becomes 0 to 100% of the width: -40 dB fills 60%.
      barra.style.width = `${Math.min(100, Math.max(0, db + 100))}%`;
      caixa.classList.toggle('aberto', aberto);
    },
  };
}

/**
 * Rebuilds the options and selects the saved device again. Setting `value` from code fires no
 * change event, so falling back to 'default' on screen does not reach `mudar` or overwrite the
 * saved choice.
 */
function encher(lista: HTMLSelectElement, aparelhos: readonly Aparelho[], atual: string): void {
  // Some browsers already list a 'default' device; adding another would show it twice.
  const padrao = aparelhos.some(({ id }) => id === 'default') ? [] : [{ id: 'default', nome: 'Padrão do sistema' }];
  lista.replaceChildren(...[...padrao, ...aparelhos].map(({ id, nome }) => el('option', { value: id }, nome)));
  // Um aparelho guardado que agora não está ligado continua guardado.
  lista.value = aparelhos.some(({ id }) => id === atual) ? atual : 'default';
}

/** Os ajustes da voz, com um microfone só deles para medir e testar. `aoMudar` recebe todos a cada mudança. */
function criarPainel(iniciais: AjustesDoMicrofone, aoMudar: (ajustes: AjustesDoMicrofone) => void) {
  let ajustes = normalizar(iniciais);
  let microfone: Microfone | null = null;
  /** O mesmo, antes de o som passar por ele: já é preciso fechá-lo. */
  let abrindo: Microfone | null = null;
  // Null unless a test is playing, so it also tells the button whether to start or stop.
  let teste: HTMLAudioElement | null = null;
  // Goes to true once and never back; whatever resumes after an await must look at it.
  let fechado = false;

  const erro = el('div', { class: 'caixa-erro', role: 'alert', hidden: true });
  function mostrarErro(falha: unknown): void {
    // Opening or changing the microphone may still fail after the panel is gone.
    if (fechado) return;
    erro.textContent = mensagemDeErro(falha);
    erro.hidden = false;
  }

  // The caller receives the complete settings, the microphone only the changed fields. While
  // `microfone` is null the change lives in `ajustes` alone, and `abrirMicrofone` applies it
  // later. Painting comes last because it reads the normalised values.
  function mudar(novos: Partial<AjustesDoMicrofone>): void {
    ajustes = normalizar({ ...ajustes, ...novos });
    aoMudar(ajustes);
    microfone?.definir(novos).catch(mostrarErro);
    if (teste) aplicarSaida(teste, ajustes);
    pintar();
  }

  const escolha = (titulo: string, campo: 'entrada' | 'saida') => {
    // The handler may mention `lista` inside its own initialiser because it only runs on a later
    // change.
    const lista = el('select', { onchange: () => mudar({ [campo]: lista.value }) });
    return { lista, campo: el('label', { class: 'campo' }, titulo, lista) };
  };
  const entrada = escolha('Dispositivo de entrada', 'entrada');
  const saida = escolha('Dispositivo de saída', 'saida');
  saida.campo.hidden = !suportaSaida();

  // The slider works in percent and the setting in fractions: 1.5 is shown as 150, and 150 is sent
  // back as 1.5. `oninput` fires during the drag, so the volume follows the hand.
  function volume(titulo: string, campo: 'volumeEntrada' | 'volumeSaida', maximo: number): HTMLElement {
    const inicial = Math.round(ajustes[campo] * 100);
    const leitura = el('span', {}, `${inicial}%`);
    const regua = el('input', {
      type: 'range',
      min: 0,
      max: maximo,
      value: inicial,
      oninput() {
        leitura.textContent = `${regua.value}%`;
        mudar({ [campo]: regua.valueAsNumber / 100 });
      },
    });
    return el('label', { class: 'campo mic-campo' }, titulo, el('span', { class: 'mic-faixa' }, regua, leitura));
  }

  function chave(titulo: string, campo: 'sensAuto' | 'eco' | 'ganhoAuto'): HTMLElement {
    const caixa = el('input', { type: 'checkbox', role: 'switch', onchange: () => mudar({ [campo]: caixa.checked }) });
    caixa.checked = ajustes[campo];
    return el('label', { class: 'ajuste mic-chave' }, doisTextos(titulo), caixa);
  }

  const testar = botao('Vamos verificar', () => (teste ? pararTeste() : comecarTeste()), { disabled: true });
  // Plays the microphone's outgoing stream, which stays the same object when the input device
  // changes, so a running test survives the switch.
  function comecarTeste(): void {
    if (!microfone) return;
    teste = new Audio();
    teste.srcObject = microfone.stream;
    aplicarSaida(teste, ajustes);
    teste.play().catch(() => {});
    testar.textContent = 'Parar teste';
    testar.classList.replace('btn-fantasma', 'btn-perigo');
  }
  // Also runs on closing, with or without a test. It only detaches the stream from the player; the
  // microphone keeps running for the meters.
  function pararTeste(): void {
    teste?.pause();
    if (teste) teste.srcObject = null;
    teste = null;
    testar.textContent = 'Vamos verificar';
    testar.classList.replace('btn-perigo', 'btn-fantasma');
  }

  const doTeste = medidor('mic-medidor-simples');
  const daSensibilidade = medidor();
  // Spans the same -100 to 0 as the bar it is appended to, so its position and the level can be
  // compared directly.
  const limiar = el('input', {
    type: 'range',
    class: 'mic-medidor-limiar',
    min: -100,
    max: 0,
    'aria-label': 'Sensibilidade de entrada',
    oninput: () => mudar({ sensDb: limiar.valueAsNumber }),
  });
  daSensibilidade.caixa.append(limiar);
  const legenda = el('p', { class: 'mic-desc' });
  const situacao = el('p', { class: 'mic-status', role: 'status', hidden: true });

  // Radio buttons exclude each other by name, so each panel needs its own; the slice drops the
  // leading "0." of the random number.
  const nomeDoGrupo = `mic-ruido-${Math.random().toString(36).slice(2)}`;
  const opcoesDeRuido = OPCOES_DE_RUIDO.map(([modo, titulo, explicacao]) => {
    const opcao = el('input', {
      type: 'radio',
      name: nomeDoGrupo,
      value: modo,
      onchange: () => mudar({ ruido: modo }),
    });
    opcao.checked = ajustes.ruido === modo;
    return el('label', { class: 'escolha comprida mic-opcao' }, doisTextos(titulo, explicacao), opcao);
  });

  // Derives the threshold, legend and filter status from `ajustes` and `microfone`, so it can run
  // at any moment, even before there is a microphone.
  function pintar(): void {
    const { sensAuto, sensDb, ruido } = ajustes;
    daSensibilidade.caixa.classList.toggle('auto', sensAuto);
    limiar.disabled = sensAuto;
    limiar.value = String(sensDb);
    legenda.textContent = sensAuto
      ? 'Automático: o Quorbel decide sozinho o que é voz. A barra fica verde quando o microfone abre.'
      : `Limiar em ${sensDb} dB. Abaixo do marcador nada é enviado (teclado, respiração, ventilador); a barra fica verde quando sua voz passa.`;
    // Null means no failure, but also no microphone yet; the status line is hidden in that second
    // case, so it claims nothing early. An empty string still counts as a failure, hence the
    // comparisons with null.
    const erroIa = microfone?.erroIa() ?? null;
    situacao.hidden = ruido !== 'ia' || microfone === null;
    situacao.classList.toggle('ruim', erroIa !== null);
    situacao.textContent =
      erroIa === null
        ? '✓ IA ativa no seu microfone.'
        : `IA indisponível aqui (${erroIa || 'motivo desconhecido'}) — usando o filtro padrão do navegador.`;
  }

  async function listar(): Promise<void> {
    const { entradas, saidas } = await listarDispositivos();
    encher(entrada.lista, entradas, ajustes.entrada);
    encher(saida.lista, saidas, ajustes.saida);
  }

  // Closing can happen during either wait. During the first, only this function holds the new
  // microphone, so it must stop it itself; during the second, `fechar` already reaches it through
  // `abrindo`. If opening fails, `microfone` stays null and the test button stays disabled.
  async function abrirMicrofone(): Promise<void> {
    const aberto = await criarMicrofone({
      ajustes,
      aoNivel(nivel) {
        doTeste.mostrar(nivel);
        daSensibilidade.mostrar(nivel);
      },
    });
    if (fechado) {
      aberto.parar();
      return;
    }
    abrindo = aberto;
    await aberto.montado;
    if (fechado) return;
    // Set only after `montado`, when `erroIa` has its answer and sound can reach the test.
    microfone = aberto;
    // O que mudou enquanto ele abria.
    aberto.definir(ajustes).catch(mostrarErro);
    testar.disabled = false;
    pintar();
    // Os nomes dos aparelhos só vêm com a permissão.
    await listar();
  }

  // With empty lists each select still gets its default entry, so neither is blank while the
  // devices are being read.
  encher(entrada.lista, [], ajustes.entrada);
  encher(saida.lista, [], ajustes.saida);
  pintar();
  listar();
  // The same function reference is needed in `fechar` to remove the listener.
  navigator.mediaDevices?.addEventListener('devicechange', listar);
  abrirMicrofone().catch(mostrarErro);

  return {
    elemento: el(
      'div',
      { class: 'mic' },
      erro,
      el(
        'div',
        { class: 'mic-grade' },
        entrada.campo,
        saida.campo,
        volume('Volume de entrada', 'volumeEntrada', 200),
        volume('Volume de saída', 'volumeSaida', 100),
      ),
      secao(
        'Teste de microfone',
        el(
          'p',
          { class: 'mic-desc' },
          'Com problemas no microfone? Clique em testar e fale alguma coisa: você vai se ouvir exatamente como os outros te ouvem, já com o filtro de ruído. Use fone para não dar eco.',
        ),
        el('div', { class: 'mic-teste' }, testar, doTeste.caixa),
      ),
      secao(
        'Sensibilidade de entrada',
        chave('Determinar automaticamente a sensibilidade de entrada', 'sensAuto'),
        daSensibilidade.caixa,
        legenda,
      ),
      secao(
        'Processamento de voz',
        el('div', { class: 'form mic-opcoes' }, ...opcoesDeRuido),
        situacao,
        el('div', {}, chave('Cancelamento de eco', 'eco'), chave('Controle automático de ganho', 'ganhoAuto')),
      ),
    ),
    fechar(): void {
      // Comes first so that pending steps see it. Stopping goes through `abrindo`, which is set
      // before `microfone` and so covers one that is still being assembled.
      fechado = true;
      pararTeste();
      abrindo?.parar();
      navigator.mediaDevices?.removeEventListener('devicechange', listar);
    },
  };
}

/**
 * Shows the panel in a modal. `aoFechar` is what releases its microphone; without it the capture
 * would go on after the dialog is gone.
 */
export function abrirAjustesDeVoz(ajustes: AjustesDoMicrofone, aoMudar: (ajustes: AjustesDoMicrofone) => void): void {
  const painel = criarPainel(ajustes, aoMudar);
  modal({
    titulo: 'Voz e áudio',
    sub: 'Vale para todas as salas. As mudanças entram na hora, mesmo no meio da call.',
    largo: true,
    conteudo: painel.elemento,
    acoes: [{ texto: 'Pronto', classe: 'btn-primario', aoClicar: (fechar) => fechar() }],
    aoFechar: painel.fechar,
  });
}
