/*
 * Draws the header of the open conversation: a symbol and a title for a channel, or a button to
 * the other person's profile and a presence dot for a direct one. The same redraw decides whether
 * the message box accepts text and what its placeholder says, so both follow the same page state.
 */
import { el } from '../dom.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import type { AbrirPerfil } from '../perfil/index.ts';
import { bolinha } from '../presenca.ts';
import type { Caixa } from './escrever/caixa.ts';

interface Partes {
  caixa: Caixa;
  abrirPerfil: AbrirPerfil;
}

/** O nome do que está aberto, e se dá para escrever ali. O servidor confere de novo quando a mensagem chega. */
export function ligarCabeca({ pagina, casca }: Nucleo, { caixa, abrirPerfil }: Partes) {
  const { estado } = pagina;
  const simbolo = el('span', { class: 'canal-simbolo', 'aria-hidden': 'true' }, '#');
  const nome = el('h1', {}, 'chat');
  casca.cabecalho.append(simbolo, nome);
  const nomeDoOutro = el('button', {
    type: 'button',
    class: 'abre-perfil',
    title: 'Ver perfil',
    onclick() {
      // Read at the click, because one button serves every direct conversation; outside one there
      // is nobody to show.
      const outro = estado.detalhe?.dm?.outro;
      if (outro) abrirPerfil(outro.id, nomeDoOutro);
    },
  });

  function desenhar(): void {
    const { detalhe } = estado;
    if (!detalhe) return;
    const { classList } = caixa.formulario;
    const pode = pagina.podeEscrever();
    if (detalhe.dm) {
      const { outro } = detalhe.dm;
      simbolo.textContent = '@';
      nomeDoOutro.textContent = outro.usuario;
      nome.replaceChildren(nomeDoOutro, bolinha(estado.presencas[outro.id] ?? outro.status));
      // The form is shared, so a read-only channel opened before may have left this class on it.
      classList.remove('somente-leitura');
      caixa.liberar(pode, pode ? `Conversar com @${outro.usuario}` : 'Vocês não podem conversar agora.');
      return;
    }
    const canal = pagina.canalAberto();
    simbolo.textContent = canal?.topico_de ? '🧵' : '#';
    nome.replaceChildren(canal?.nome ?? 'chat');
    classList.toggle('somente-leitura', !pode);
    if (!canal) caixa.liberar(true, 'Manda a real…');
    else if (pode) caixa.liberar(true, `Conversar em #${canal.nome}`);
    else caixa.liberar(false, `Só alguns cargos podem enviar mensagens em #${canal.nome}`);
  }
  // Na hora: quem abre um canal já pode escrever nele.
  pagina.observarJa(['detalhe', 'canalAtual'], desenhar);
  // Presence only shows in the dot of a direct conversation, so a channel needs no redraw.
  pagina.observar(['presencas'], () => {
    if (estado.detalhe?.dm) desenhar();
  });
}
