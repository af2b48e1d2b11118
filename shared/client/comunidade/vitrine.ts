import type { LinhaDaSala } from '../../protocolo/registros.ts';
import { TEXTOS_DA_COMUNIDADE } from '../../regras/comunidade.ts';
import { el } from '../dom.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';

interface AVitrine {
  /** A sala como está agora. */
  sala: () => LinhaDaSala;
  /** O que o servidor aceitou. */
  aoMudar: (sala: LinhaDaSala) => void;
}

/** Se a sala aparece para todo mundo, e com que palavras. Salva sozinha, a cada mudança. */
export function opcaoVitrine({ pedir, tentar, aviso }: Nucleo, { sala, aoMudar }: AVitrine) {
  const marca = el('input', { type: 'checkbox', role: 'switch', onchange: alternar });
  const campo = el('textarea', {
    rows: 2,
    maxlength: TEXTOS_DA_COMUNIDADE.descricaoSala,
    placeholder: 'Sobre o que é a sala? (aparece no cartão dela)',
    'aria-label': 'Descrição da sala',
    onchange: descrever,
  });
  const descricao = el('span', { class: 'campo' }, campo);
  const elemento = el(
    'div',
    { class: 'cartao vitrine' },
    el(
      'label',
      { class: 'ajuste' },
      el(
        'span',
        { class: 'ajuste-texto' },
        el('b', {}, 'Mostrar nas Salas abertas da Comunidade'),
        el(
          'small',
          {},
          'Com isto ligado, a sala aparece para todo mundo no Quorbel e qualquer pessoa pode entrar, sem convite. Desligar não tira ninguém da sala.',
        ),
      ),
      marca,
    ),
    descricao,
  );

  /** Uma mudança depois da outra: cada resposta traz a sala inteira, e a de antes desfaria a seguinte. */
  let ultima = Promise.resolve();
  let aSalvar = 0;

  /** O estado vem sempre da sala de agora: o registro com que a tela se desenhou pode já ter sido trocado. */
  function pintar(): void {
    // A mudança que está a caminho é a que vale.
    if (aSalvar > 0) return;
    marca.checked = sala().publica === 1;
    descricao.hidden = !marca.checked;
  }
  function salvar(campos: { publica?: boolean; descricao: string }, dito: string): void {
    const { id } = sala();
    aSalvar++;
    ultima = ultima.then(async () => {
      const resposta = await tentar(pedir('POST', `/salas/${encodeURIComponent(id)}/vitrine`, campos));
      aSalvar--;
      if (resposta) {
        aoMudar(resposta.sala);
        aviso(dito);
      }
      pintar();
    });
  }
  function alternar(): void {
    const publica = marca.checked;
    descricao.hidden = !publica;
    salvar(
      { publica, descricao: campo.value },
      publica ? 'A sala agora aparece nas Salas abertas.' : 'A sala saiu das Salas abertas.',
    );
  }
  function descrever(): void {
    salvar({ descricao: campo.value }, 'Descrição atualizada.');
  }

  campo.value = sala().descricao ?? '';
  pintar();
  return { elemento, pintar };
}
