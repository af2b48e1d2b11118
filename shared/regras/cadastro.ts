/*
 * Checks the name, birth date and acceptance an account needs, and hands back either tidied values
 * or the first refusal as a result. `conferirDados` chains the other two checks and passes their
 * refusals on untouched, `menor` included. Age comes from the calendar day in Brasília, worked out
 * from an instant the caller may supply.
 */
import { texto as lerTexto } from '../protocolo/campos.ts';
import type { Resultado } from '../protocolo/resultado.ts';
import { falha } from '../protocolo/resultado.ts';
import { BRASILIA_MS } from './brasilia.ts';

export const IDADE_MINIMA = 18;
export const IDADE_MAXIMA = 110;
const NOME_MAX = 80;

/**
 * Left out when counting names, and kept in lower case even at the start: `De Souza Lima` becomes
 * `de Souza Lima`.
 */
const PARTICULAS = new Set(['da', 'de', 'do', 'das', 'dos', 'e', 'di', 'du', 'van', 'von', 'del', 'la', 'le']);
/**
 * Compared with whole lower-cased words, so entries here must be in lower case.
 */
const FALSOS = new Set([
  ...['teste', 'test', 'testando', 'fulano', 'ciclano', 'beltrano', 'nome', 'sobrenome', 'usuario', 'usuário'],
  ...['admin', 'asdf', 'qwerty', 'xxx', 'aaa', 'abc', 'anonimo', 'anônimo', 'ninguem', 'ninguém', 'fake', 'null'],
]);

/**
 * Must begin and end in a letter, so it takes at least two characters. A detached accent isn't
 * `\p{L}` and is refused.
 */
const SO_LETRAS = /^\p{L}[\p{L} '-]*\p{L}$/u;
const TRES_IGUAIS = /(\p{L})\1\1/u;
const VOGAL = /[aeiouáàâãéêíóôõúü]/i;
const NOME_INVENTADO = 'Informe seu nome verdadeiro.';

const comoTexto = (valor: unknown): string => lerTexto(valor) ?? '';

/** Só a primeira letra sobe: "d'ávila" vira "D'ávila". A primeira letra pode ocupar mais de uma unidade. */
function comMaiuscula(palavra: string): string {
  const [primeira = '', ...resto] = palavra;
  return primeira.toUpperCase() + resto.join('').toLowerCase();
}

/** O nome completo, verificado e arrumado. */
export function conferirNomeCompleto(nome: unknown): Resultado<{ nome: string }> {
  const limpo = comoTexto(nome).trim().replace(/\s+/g, ' ');
  if (!limpo) return falha('Informe seu nome completo.');
  if (limpo.length > NOME_MAX) return falha('Nome muito longo.');
  if (!SO_LETRAS.test(limpo)) return falha('O nome completo só pode ter letras (sem números ou símbolos).');

  const palavras = limpo.split(' ');
  // `Maria da` leaves only `maria` here, one name short.
  const principais = palavras.map((palavra) => palavra.toLowerCase()).filter((palavra) => !PARTICULAS.has(palavra));
  if (principais.length < 2) return falha('Informe nome e sobrenome.');
  for (const palavra of principais) {
    // Spreading counts code points, so a letter that takes two units still counts as one.
    if ([...palavra.replace(/['-]/g, '')].length < 2) return falha('Escreva o nome e o sobrenome por extenso.');
    if (FALSOS.has(palavra) || TRES_IGUAIS.test(palavra)) return falha(NOME_INVENTADO);
  }
  if (!VOGAL.test(limpo)) return falha(NOME_INVENTADO);
  if (principais.length === 2 && principais[0] === principais[1]) return falha(NOME_INVENTADO);

  const arrumadas = palavras.map((palavra) =>
    PARTICULAS.has(palavra.toLowerCase()) ? palavra.toLowerCase() : comMaiuscula(palavra),
  );
  return { ok: true, nome: arrumadas.join(' ') };
}

/**
 * Lets the caller tell an age refusal from the others without reading the message.
 */
type Menor = { menor?: true };

/** A data de nascimento, no dia de Brasília. `menor` vem só quando a pessoa ainda não tem a idade. */
export function conferirNascimento(
  nascimento: unknown,
  agoraMs = Date.now(),
): { ok: true; idade: number; nascimento: string } | (ReturnType<typeof falha> & Menor) {
  const texto = comoTexto(nascimento).trim();
  const partes = /^(\d{4})-(\d{2})-(\d{2})$/.exec(texto);
  if (!partes) return falha('Informe sua data de nascimento.');
  const [ano = 0, mes = 0, dia = 0] = partes.slice(1).map(Number);
  // Anos de dois dígitos viram 19xx em `Date.UTC`, então a comparação os recusa junto com as datas que não existem.
  const data = new Date(Date.UTC(ano, mes - 1, dia));
  // `2001-02-30` rolls over to 2 March, so month and day no longer match.
  if (data.getUTCFullYear() !== ano || data.getUTCMonth() !== mes - 1 || data.getUTCDate() !== dia) {
    return falha('Data de nascimento inválida.');
  }
  // The shift puts Brasília's clock into the UTC fields, so it must be read with the `getUTC`
  // getters; local ones would add the server's own zone.
  const hoje = new Date(agoraMs + BRASILIA_MS);
  const antesDoAniversario =
    hoje.getUTCMonth() + 1 < mes || (hoje.getUTCMonth() + 1 === mes && hoje.getUTCDate() < dia);
  // Born on 2008-05-10 and seen on 2026-05-09: 2026 - 2008 - 1 = 17.
  const idade = hoje.getUTCFullYear() - ano - (antesDoAniversario ? 1 : 0);
  // Comes before the minimum age, or a future date, with its negative age, would be answered as
  // `menor`.
  if (idade < 0 || idade > IDADE_MAXIMA) return falha('Confira a data de nascimento: ela não parece real.');
  if (idade < IDADE_MINIMA) {
    return falha(`O Quorbel é só para maiores de ${IDADE_MINIMA} anos.`, { menor: true });
  }
  return { ok: true, idade, nascimento: texto };
}

export interface DadosCadastrais {
  nomeCompleto?: unknown;
  nascimento?: unknown;
  aceite?: unknown;
}

/** Os dados que toda conta precisa ter. As páginas conferem antes de enviar; o servidor confere de novo e decide. */
export function conferirDados(
  { nomeCompleto, nascimento, aceite }: DadosCadastrais,
  agoraMs = Date.now(),
): { ok: true; nomeCompleto: string; nascimento: string } | (ReturnType<typeof falha> & Menor) {
  const nome = conferirNomeCompleto(nomeCompleto);
  if (!nome.ok) return nome;
  const data = conferirNascimento(nascimento, agoraMs);
  if (!data.ok) return data;
  // Only the boolean passes: the text `'true'` and the number 1 are refused.
  if (aceite !== true) {
    return falha('Para usar o Quorbel, é preciso aceitar os Termos de Uso e a Política de Privacidade.');
  }
  return { ok: true, nomeCompleto: nome.nome, nascimento: data.nascimento };
}
