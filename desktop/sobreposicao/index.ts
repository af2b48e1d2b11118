import type { Pagina } from '../../shared/client/pagina.ts';
import type { PainelDoApp } from '../ajustes.ts';
import type { DesktopStream, EstadoDaSobreposicao } from '../ponte.ts';
import { criarFotos } from './fotos.ts';
import { criarPainel } from './painel.ts';
import { criarPreferencias } from './preferencias.ts';
import { obterVoz } from './voz.ts';

/** Conta à janela por cima do jogo quem está na chamada. Devolve como mostrar as escolhas dela. */
export function ligarSobreposicao(pagina: Pagina, { sobreposicao }: Partial<DesktopStream>): () => PainelDoApp {
  const preferencias = criarPreferencias(atualizar);
  const fotoDe = criarFotos(atualizar);
  let enviado = '';

  function atualizar(): void {
    if (!sobreposicao) return;
    const { avatar, nomes, pessoas, ...config } = preferencias.atuais();
    const estado: EstadoDaSobreposicao = {
      ...obterVoz(pagina, fotoDe),
      aparencia: { avatar, nomes, pessoas },
      config,
    };
    const texto = JSON.stringify(estado);
    if (texto === enviado) return;
    enviado = texto;
    sobreposicao.estado(estado);
  }
  // Atrás do jogo, ou na bandeja, a página não desenha quadro nenhum.
  pagina.nucleo.pagina.observarJa(['chamada', 'naChamada', 'falando', 'detalhe', 'eu'], atualizar);

  return () => criarPainel(preferencias);
}
