import type { OpcoesDoVisor } from './visor.ts';

/** Abre a imagem ou o vídeo na janela inteira. O visor só vem quando alguém o pede, e pode não vir. */
export async function verMidia(url: string, tipo: string, nome: string, token: string | null, opcoes?: OpcoesDoVisor) {
  const { abrirVisor } = await import('./visor.ts');
  abrirVisor(url, tipo, nome, token, opcoes);
}
