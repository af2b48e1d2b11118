/*
 * Keeps the system-wide shortcuts in step with the last map requested. `aplicar` replaces the
 * whole set: it stores the request, releases what is held, then registers entry by entry and
 * collects a reason for each refusal. `pedidos` is what was asked for and `registrados` what was
 * granted, so a pause can release everything and its end can apply the request again.
 */
import type { GlobalShortcut } from 'electron';
import type { AcaoDeAtalho, MapaDeAtalhos, ResultadoDosAtalhos } from '../desktop/ponte.ts';
import type { Log } from './tipos.ts';

interface Opcoes {
  globalShortcut: Pick<GlobalShortcut, 'register' | 'unregister'>;
  aoAcionar: (acao: AcaoDeAtalho) => void;
  log: Log;
}

const REPETIDO = 'Esse atalho já está sendo usado por outra ação do Quorbel.';
const OCUPADO = 'Outro programa (ou o próprio Windows) já está usando essa combinação.';
const IMPOSSIVEL = 'Essa tecla não pode ser usada como atalho. Tente outra.';

export type Atalhos = ReturnType<typeof criarAtalhosGlobais>;

/** As combinações que valem em qualquer programa. As da sobreposição são dela: aqui só se soltam as que se tomaram. */
export function criarAtalhosGlobais({ globalShortcut, aoAcionar, log }: Opcoes) {
  let registrados: MapaDeAtalhos = {};
  let pedidos: MapaDeAtalhos = {};
  let pausado = false;

  function limpar(): void {
    for (const acelerador of Object.values(registrados)) {
      // One failed release must not keep the remaining combinations from being released.
      try {
        globalShortcut.unregister(acelerador);
      } catch (erro) {
        log('atalhos: não consegui soltar', acelerador, erro);
      }
    }
    registrados = {};
  }

  /** Por que não deu, no texto que a pessoa lê; nada quando a combinação é nossa. */
  function registrar(acao: AcaoDeAtalho, acelerador: string): string | null {
    // Checked before asking the system, so a clash between two actions isn't blamed on another
    // program. `registrados` fills up as `aplicar` advances, so the first action in the map keeps
    // the combination.
    if (Object.values(registrados).includes(acelerador)) return REPETIDO;
    try {
      return globalShortcut.register(acelerador, () => aoAcionar(acao)) ? null : OCUPADO;
    } catch (erro) {
      log('atalhos: erro ao registrar', acelerador, erro);
      return IMPOSSIVEL;
    }
  }

  function aplicar(mapa: MapaDeAtalhos): ResultadoDosAtalhos {
    // Stored before the pause check, so a map that arrives during a pause is the one applied when
    // it ends.
    pedidos = { ...mapa };
    limpar();
    const erros: ResultadoDosAtalhos['erros'] = {};
    if (pausado) return { registrados: {}, erros };
    for (const [acao, acelerador] of Object.entries(pedidos) as [AcaoDeAtalho, unknown][]) {
      // An action without a combination is not an error: it appears in neither list.
      if (typeof acelerador !== 'string' || !acelerador) continue;
      const recusa = registrar(acao, acelerador);
      if (recusa) erros[acao] = recusa;
      else registrados[acao] = acelerador;
    }
    const [feitos, recusados] = [registrados, erros].map((lista) => Object.keys(lista).length);
    log(`atalhos: ${feitos} registrado(s), ${recusados} recusado(s)`);
    return { registrados: { ...registrados }, erros };
  }

  function pausar(sim: boolean): ResultadoDosAtalhos {
    // Set before calling `aplicar`, which reads it and would otherwise register nothing.
    pausado = sim;
    if (!sim) return aplicar(pedidos);
    limpar();
    return { registrados: {}, erros: {} };
  }

  return {
    aplicar,
    pausar,
    limpar,
    ativos: (): MapaDeAtalhos => ({ ...registrados }),
    /** Quem gravava uma combinação foi embora sem dizer que terminou. */
    retomar(): void {
      // Without this check, a call outside a pause would release and register everything again.
      if (pausado) pausar(false);
    },
  };
}
