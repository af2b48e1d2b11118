import { el } from '../dom.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import type { Cargo } from '../protocolo/registros.ts';
import { darCargo } from './acoes-de-cargo.ts';
import { abrirApelido } from './apelido.ts';
import { direitosNa } from './direitos.ts';
import { expulsar } from './expulsar.ts';
import { ponto } from './pecas.ts';

/**
 * O que se pode fazer com alguém da sala aberta, para o cartão dele: cargos, apelido e expulsão. Nada quando não há o que
 * mostrar. Os diálogos ficam embaixo do cartão, e por isso ele fecha antes.
 */
export function painelDoMembro(nucleo: Nucleo, usuarioId: string): HTMLElement | null {
  const { pagina, popover } = nucleo;
  const { detalhe } = pagina.estado;
  const membro = detalhe?.membros.find(({ id }) => id === usuarioId);
  if (!detalhe || detalhe.dm || !membro) return null;
  const salaId = detalhe.sala.id;
  const direitos = direitosNa(detalhe, pagina.euId());
  const mudavel = (cargo: Cargo) => direitos.darCargosA(membro) && direitos.mexerNoCargo(cargo);

  function desenharCargo(cargo: Cargo): HTMLElement {
    const muda = mudavel(cargo);
    const chip = el('button', { type: 'button', disabled: !muda }, ponto(cargo.cor), cargo.nome);
    let tem = membro?.cargos.includes(cargo.id) ?? false;
    function pintar(): void {
      chip.className = tem ? 'chip ativo' : 'chip';
      chip.ariaPressed = String(tem);
      chip.title = muda ? `Clique para ${tem ? 'tirar' : 'dar'}` : cargo.nome;
    }
    chip.addEventListener('click', async () => {
      chip.disabled = true;
      const mudou = await darCargo({ nucleo, salaId }, usuarioId, cargo.id, !tem);
      chip.disabled = false;
      if (mudou) tem = !tem;
      pintar();
    });
    pintar();
    return chip;
  }
  const chips = detalhe.cargos.filter((cargo) => membro.cargos.includes(cargo.id) || mudavel(cargo)).map(desenharCargo);

  const botao = (texto: string, classe: string, fazer: () => unknown) => {
    const aoClicar = () => {
      popover.fechar();
      fazer();
    };
    return el('button', { type: 'button', class: `btn ${classe}`, onclick: aoClicar }, texto);
  };
  const botoes = [
    direitos.mudarApelidoDe(membro) &&
      botao(direitos.souEu(membro) ? '✏️ Meu apelido' : '✏️ Apelido', 'btn-fantasma', () =>
        abrirApelido(nucleo, salaId, membro),
      ),
    direitos.expulsar(membro) && botao('🚪 Expulsar da sala', 'btn-perigo', () => expulsar(nucleo, salaId, membro)),
  ].filter((um) => um !== false);
  if (chips.length === 0 && botoes.length === 0) return null;
  return el(
    'div',
    { class: 'painel-do-membro' },
    chips.length > 0 && el('div', {}, el('h3', {}, 'Cargos'), el('div', { class: 'chips' }, ...chips)),
    botoes.length > 0 && el('div', { class: 'perfil-botoes' }, ...botoes),
  );
}
