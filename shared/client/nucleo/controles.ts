/*
 * Connects the page's elements to the functions that do the work, and keeps no state of its own.
 * Sending has a single path: Enter asks the form to submit, and the submit listener calls envio.
 * It is meant to run once, since a second call would add the icons and the inline listeners again.
 */
import { type Ajustes, SETA } from '../ajustes/index.ts';
import { ajustarAltura } from '../chat/compositor.ts';
import type { ControleDoChat } from '../chat/lista.ts';
import { ICONES, icone } from '../icones.ts';
import { escVaiAoInicio } from '../ui/index.ts';
import type { Conversa } from './conversa.ts';
import type { Envio } from './envio.ts';
import type { EstadoDaPagina } from './estado.ts';
import type { Pagina } from './pagina.ts';
import type { Entradas } from './salas.ts';

export interface PecasDosControles {
  elementos: Pagina;
  pagina: EstadoDaPagina;
  lista: ControleDoChat;
  conversa: Conversa;
  envio: Envio;
  ajustes: Ajustes;
  entradas: Entradas;
}

/** O que cada botão e cada tecla da página faz. */
export function ligarControles(pecas: PecasDosControles): void {
  const { elementos, pagina, lista, conversa, envio, ajustes, entradas } = pecas;
  const { entrada, formulario } = elementos;

  elementos.bolhaInicio.addEventListener('click', conversa.mostrarInicio);
  elementos.botaoNovaSala.addEventListener('click', entradas.adicionarSala);
  elementos.botaoCriarSala.addEventListener('click', entradas.criarSala);
  elementos.botaoTenhoConvite.addEventListener('click', entradas.entrarPorConvite);
  elementos.botaoConvidar.prepend(icone(ICONES.convidar));
  elementos.botaoConvidar.addEventListener('click', ajustes.abrirConvite);
  elementos.botaoMenuSala.append(icone(SETA));
  for (const botao of [elementos.tituloSala, elementos.botaoMenuSala]) {
    // The mode is read at each click, not when wiring, because the same header serves rooms and
    // direct conversations; outside a room the click does nothing.
    botao.addEventListener('click', () => {
      if (pagina.modo() === 'sala') ajustes.abrirMenu(elementos.cabecaDaLateral);
    });
  }
  elementos.botaoMembros.append(icone(ICONES.amigos));

  formulario.addEventListener('submit', (evento) => {
    evento.preventDefault();
    envio.enviar();
  });
  entrada.addEventListener('input', () => ajustarAltura(entrada));
  entrada.addEventListener('keydown', (evento) => {
    // Um acento escrito em duas teclas também termina com Enter em alguns teclados.
    if (evento.key !== 'Enter' || evento.shiftKey || evento.isComposing) return;
    evento.preventDefault();
    // requestSubmit fires the submit event, so the listener above runs; submit() would skip it and
    // navigate.
    formulario.requestSubmit();
  });
  // Num telefone, tirar o foco da caixa a cada envio fecharia o teclado.
  elementos.botaoEnviar.addEventListener('mousedown', (evento) => evento.preventDefault());
  document.addEventListener('keydown', (evento) => {
    // The order matters: lista.esc() is asked last, only for an Escape that could leave the
    // conversation, and a true answer from it keeps the person there.
    if (pagina.modo() !== 'inicio' && escVaiAoInicio(evento) && !lista.esc()) conversa.mostrarInicio();
  });
}
