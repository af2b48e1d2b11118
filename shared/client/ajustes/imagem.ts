/*
 * Opens the dialog that changes or removes the room's image, and builds the address where it is
 * shown. Uploading and removing share `mudar`, which waits for the request and tells the dialog
 * whether it worked.
 */
import type { LinhaDaSala } from '../../protocolo/registros.ts';
import { enviarMidia } from '../enviar-arquivo.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { abrirTrocaDeImagem } from '../recorte/index.ts';

/**
 * The `t` value changes along with the icon, so the browser does not reuse the old image from its
 * cache; without an icon there is no address.
 */
export const enderecoDaImagem = ({ api }: Nucleo, { id, icone }: LinhaDaSala): string | null =>
  icone && `${api.salaIconeUrl(id)}?t=${encodeURIComponent(icone)}`;

/** A imagem que a sala mostra na trilha. A nova chega a todos, também a quem a trocou, pelo anúncio do servidor. */
export function trocarImagemDaSala(nucleo: Nucleo, sala: LinhaDaSala): void {
  const { pedir, tentar, plataforma, aviso } = nucleo;
  const caminho = `/salas/${sala.id}/icone` as const;
  async function mudar(pedido: Promise<object>, feito: string): Promise<boolean> {
    const mudou = (await tentar(pedido)) !== null;
    if (mudou) aviso(`Imagem da sala ${feito}.`);
    return mudou;
  }
  abrirTrocaDeImagem({
    titulo: `Imagem de ${sala.nome}`,
    sub: 'Aparece na barra de salas. É recortada em quadrado.',
    urlAtual: enderecoDaImagem(nucleo, sala),
    plataforma,
    aviso,
    aoSalvar: (blob) => mudar(enviarMidia(plataforma, { caminho, blob }), 'atualizada'),
    aoRemover: () => mudar(pedir('DELETE', caminho), 'removida'),
  });
}
