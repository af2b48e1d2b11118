import type { Canal, Cargo } from '../../protocolo/registros.ts';
import type { MembroDaSala } from '../../protocolo/rotas.ts';
import { botao } from '../botoes.ts';
import type { CascaDaSala } from '../cache-salas.ts';
import { moverNaVoz } from '../canais/mover.ts';
import { el } from '../dom.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { darCargo } from './acoes-de-cargo.ts';
import { abrirApelido } from './apelido.ts';
import { direitosNa } from './direitos.ts';
import { expulsar } from './expulsar.ts';
import { ponto } from './pecas.ts';

/** Levar a outro canal de voz quem está num deles, ou tirar a pessoa da voz. */
function controlesDeVoz(nucleo: Nucleo, detalhe: CascaDaSala, membro: MembroDaSala): HTMLElement[] {
  const { pagina, menu } = nucleo;
  const { mover, souEu } = direitosNa(detalhe, pagina.euId());
  const atual = () =>
    Object.entries(pagina.estado.vozes).find(([, pessoas]) =>
      pessoas.some(({ usuarioId }) => usuarioId === membro.id),
    )?.[0];
  if (!atual() || !mover(membro)) return [];
  const levar = (canalId: string | null) =>
    moverNaVoz(nucleo, { salaId: detalhe.sala.id, usuarioId: membro.id, canalId });

  // O cartão continua aberto depois de mover: os outros canais são os de agora.
  const outros = () => {
    const onde = atual();
    const entra = ({ bloqueado }: Canal) => !bloqueado || !souEu(membro);
    return detalhe.canais.filter((canal) => canal.tipo === 'voz' && canal.id !== onde && entra(canal));
  };
  const escolher = () =>
    menu.abrir([outros().map(({ id, nome }) => ({ texto: `🔊 ${nome}`, aoClicar: () => levar(id) }))], destinos);
  const destinos = botao('🔀 Mover para…', escolher);
  destinos.ariaHasPopup = 'menu';
  return [
    ...(outros().length > 0 ? [destinos] : []),
    ...(souEu(membro) ? [] : [botao('📴 Desconectar da voz', () => levar(null))]),
  ];
}

/**
 * O que se pode fazer com alguém da sala aberta, para o cartão dele: cargos, apelido, voz e expulsão. Nada quando não há
 * o que mostrar. Os diálogos ficam embaixo do cartão, e por isso ele fecha antes.
 */
export function painelDoMembro(nucleo: Nucleo, usuarioId: string): HTMLElement | null {
  const { pagina, popover } = nucleo;
  const { detalhe } = pagina.estado;
  const membro = detalhe?.membros.find(({ id }) => id === usuarioId);
  if (!detalhe || detalhe.dm || !membro) return null;
  const salaId = detalhe.sala.id;
  const direitos = direitosNa(detalhe, pagina.euId());
  const mudavel = (cargo: Cargo, tem: boolean) =>
    direitos.darCargosA(membro) && direitos.mexerNoCargo(cargo) && (tem || direitos.podeDar(cargo));
  const temCargo = ({ id }: Cargo) => membro.cargos.includes(id);

  function desenharCargo(cargo: Cargo): HTMLElement {
    const chip = el('button', { type: 'button' }, ponto(cargo.cor), cargo.nome);
    let tem = temCargo(cargo);
    function pintar(): void {
      const muda = mudavel(cargo, tem);
      chip.disabled = !muda;
      chip.className = tem ? 'chip ativo' : 'chip';
      chip.ariaPressed = String(tem);
      chip.title = muda ? `Clique para ${tem ? 'tirar' : 'dar'}` : cargo.nome;
    }
    chip.addEventListener('click', async () => {
      chip.disabled = true;
      const mudou = await darCargo({ nucleo, salaId }, usuarioId, cargo.id, !tem);
      if (mudou) tem = !tem;
      pintar();
      // Desligado, ele perdeu o foco de quem usa o teclado.
      if (document.activeElement === document.body) chip.focus();
    });
    pintar();
    return chip;
  }
  const chips = detalhe.cargos.filter((cargo) => temCargo(cargo) || mudavel(cargo, false)).map(desenharCargo);

  const acao = (texto: string, classe: string, fazer: () => unknown) => {
    const aoClicar = () => {
      popover.fechar();
      fazer();
    };
    return botao(texto, aoClicar, { class: `btn ${classe}` });
  };
  const botoes = [
    direitos.mudarApelidoDe(membro) &&
      acao(direitos.souEu(membro) ? '✏️ Meu apelido' : '✏️ Apelido', 'btn-fantasma', () =>
        abrirApelido(nucleo, salaId, membro),
      ),
    ...controlesDeVoz(nucleo, detalhe, membro),
    direitos.expulsar(membro) && acao('🚪 Expulsar da sala', 'btn-perigo', () => expulsar(nucleo, salaId, membro)),
  ].filter((um) => um !== false);
  if (chips.length === 0 && botoes.length === 0) return null;
  return el(
    'div',
    { class: 'painel-do-membro' },
    chips.length > 0 && el('div', {}, el('h3', {}, 'Cargos'), el('div', { class: 'chips' }, ...chips)),
    botoes.length > 0 && el('div', { class: 'perfil-botoes' }, ...botoes),
  );
}
