/*
 * Supplies the form fields for full name and birth date, and the consent box when asked, to
 * whichever dialog embeds them. The dialog places `elemento` and calls `conferidos` before
 * sending: it gets the data, or null once the error is on show. The rules come from the shared
 * registration module.
 */
import type { ContaPropria } from '../../protocolo/registros.ts';
import {
  conferirDados,
  conferirNascimento,
  conferirNomeCompleto,
  type DadosCadastrais,
  IDADE_MAXIMA,
  IDADE_MINIMA,
} from '../../regras/cadastro.ts';
import { el } from '../dom.ts';
import type { Plataforma } from '../nucleo/plataforma.ts';
import { campoTexto } from '../ui/index.ts';
import { caixaDeErro } from './erro.ts';

const NOME_MAX = 80;

/**
 * The date that many years ago, in the form a date input takes: on 2026-03-10, 18 gives
 * 2008-03-10. The highest age therefore sets the earliest date and the lowest age the latest. A 29
 * February landing on a common year becomes 1 March.
 */
const haAnos = (anos: number): string => {
  const dia = new Date();
  dia.setUTCFullYear(dia.getUTCFullYear() - anos);
  return dia.toISOString().slice(0, 10);
};

/** Uma página do site, fora do aplicativo: nada do que está aberto aqui se perde. */
export const paginaDoSite = ({ servidor }: Plataforma, pagina: 'termos' | 'privacidade') => ({
  href: `${servidor}/${pagina}`,
  target: '_blank',
  rel: 'noopener',
});

/** Nome completo e nascimento; com `comAceite`, também o aceite dos termos. */
export function camposDoCadastro(plataforma: Plataforma, eu: ContaPropria, { comAceite }: { comAceite: boolean }) {
  const erro = caixaDeErro();
  const { campo: campoDoNome, input: nome } = campoTexto(
    'Nome completo',
    eu.nomeCompleto ?? '',
    'Como no seu documento',
    NOME_MAX,
  );
  nome.autocomplete = 'name';
  const nascimento = el('input', {
    type: 'date',
    autocomplete: 'bday',
    min: haAnos(IDADE_MAXIMA),
    max: haAnos(IDADE_MINIMA),
    value: eu.nascimento,
  });
  const aceite = el('input', { type: 'checkbox' });
  const termos = el('a', paginaDoSite(plataforma, 'termos'), 'Termos de Uso');
  const politica = el('a', paginaDoSite(plataforma, 'privacidade'), 'Política de Privacidade');

  // Finds the field to focus by checking again from top to bottom: the name first, then the birth
  // date, and the consent box when both are in order.
  function comErro(dados: DadosCadastrais): HTMLElement {
    if (!conferirNomeCompleto(dados.nomeCompleto).ok) return nome;
    return conferirNascimento(dados.nascimento).ok ? aceite : nascimento;
  }

  return {
    erro,
    elemento: el(
      'div',
      { class: 'form' },
      erro.elemento,
      campoDoNome,
      el('label', { class: 'campo' }, el('span', {}, 'Data de nascimento'), nascimento),
      comAceite &&
        el(
          'label',
          { class: 'marcar' },
          aceite,
          el('span', {}, 'Li e aceito os ', termos, ' e a ', politica, ' e declaro ter 18 anos ou mais.'),
        ),
      el(
        'p',
        { class: 'dica' },
        'Seu nome completo e sua data de nascimento são privados: ninguém da sala vê — lá aparece só o seu nome de usuário.',
      ),
    ),
    /** O que foi escrito, ou nada: aí o erro está dito, e o foco no campo que o tem. */
    conferidos() {
      const dados = {
        nomeCompleto: nome.value,
        nascimento: nascimento.value,
        aceite: !comAceite || aceite.checked,
      };
      const conferencia = conferirDados(dados);
      if (conferencia.ok) {
        // Clears the message of an earlier attempt, which would otherwise stay beside data now
        // accepted.
        erro.calar();
        return dados;
      }
      erro.dizer(conferencia.erro);
      comErro(dados).focus();
      return null;
    },
  };
}
