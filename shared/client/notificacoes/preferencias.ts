import { gravarLocal, lerLocal } from '../guardado.ts';
import { type GruposDeSom, sons } from '../sons.ts';

const CHAVE = 'quorbel.notificacoes';

export interface Preferencias {
  /** Mostrar notificações do sistema. */
  sistema: boolean;
  sons: GruposDeSom;
}

/** O que avisa a pessoa neste aparelho. Cada escolha vale na hora e fica guardada. */
export function criarPreferencias() {
  const guardadas = lerLocal<Partial<Preferencias>>(CHAVE, {});
  const grupos = { mensagem: true, voz: true, transmissao: true };
  let atuais: Preferencias = { sistema: true, ...guardadas, sons: { ...grupos, ...guardadas.sons } };
  sons.preferir(atuais.sons);
  return {
    ler: () => atuais,
    mudar(campos: Partial<Preferencias>): void {
      atuais = { ...atuais, ...campos };
      gravarLocal(CHAVE, atuais);
      sons.preferir(atuais.sons);
    },
  };
}

export type PreferenciasDeAviso = ReturnType<typeof criarPreferencias>;
