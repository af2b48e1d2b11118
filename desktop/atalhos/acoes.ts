/*
 * Answers the shortcuts the shell reports, then has them registered and warns how many were
 * refused. The listener goes in before aplicarAtalhos, so a combination has an answer from the
 * moment it works. Screen sharing can start or stop outside a call, while the actions in
 * ACOES_DE_ATALHO need a voice channel.
 */
import type { Pagina } from '../../shared/client/pagina.ts';
import { sons } from '../../shared/client/sons.ts';
import type { DesktopStream } from '../ponte.ts';
import type { Atalhos } from './index.ts';

function textoDasRecusas(quantas: number): string {
  if (quantas === 1) return 'Um atalho não pôde ser registrado: outro programa está usando essa tecla.';
  return `${quantas} atalhos não puderam ser registrados: outros programas estão usando essas teclas.`;
}

/** O que cada atalho faz. Com outro programa na frente ninguém vê a página: a resposta também se ouve. */
export async function ligarAcoes(
  { nucleo: { pagina, aviso }, voz, transmissao: { tela } }: Pagina,
  { atalhos, janela }: Partial<DesktopStream>,
  { aplicarAtalhos }: Atalhos,
): Promise<void> {
  if (!atalhos) return;
  const { estado } = pagina;

  function responder(texto: string, ligou: boolean): void {
    aviso(texto);
    if (ligou) sons.ligou();
    else sons.desligou();
  }
  const ACOES_DE_ATALHO = {
    async mic() {
      // A falsy result gives no notice or sound. Otherwise mudo is read after the wait, so it is
      // already the new state.
      if (!(await voz.trocarMicrofone())) return;
      const { mudo } = estado.chamada;
      responder(mudo ? 'Microfone mudo.' : 'Microfone ligado.', !mudo);
    },
    surdo() {
      voz.trocarSom();
      const { surdo } = estado.chamada;
      responder(surdo ? 'Som desligado (surdo).' : 'Som ligado.', !surdo);
    },
    'sair-voz'() {
      voz.desligar();
      responder('Você saiu da voz.', false);
    },
  };

  async function transmitir(): Promise<void> {
    if (estado.minhaTransmissao) {
      tela.parar();
      sons.desligou();
      return;
    }
    janela?.mostrar();
    // De quem assiste em tela cheia, a escolha ficaria atrás.
    await document.exitFullscreen().catch(() => {});
    tela.abrirSeletorDeTela();
  }

  atalhos.aoAcionar(({ acao }) => {
    // The own-key test keeps inherited names such as constructor from being called, and also ends
    // janela here, which has no entry in the table.
    if (acao === 'transmitir') transmitir();
    else if (!Object.hasOwn(ACOES_DE_ATALHO, acao)) return;
    else if (estado.chamada.canalId === null) aviso('Entre num canal de voz primeiro.', true);
    else ACOES_DE_ATALHO[acao]();
  });
  // There is one key per refused action. A shell that fails to answer yields an empty object,
  // hence no warning.
  const recusados = Object.keys(await aplicarAtalhos()).length;
  if (recusados > 0) aviso(textoDasRecusas(recusados), true);
}
