import { naFrente } from '../dom.ts';
import { gravarLocal, gravarTextoLocal, lerLocal } from '../guardado.ts';
import { ANIMADOS, arrumarEscolha, type EscolhaDeTema, propriedadesDe, TEMA_PADRAO, TEMAS } from './temas.ts';

export const CHAVE = 'quorbel.tema';
/** O que a raiz da página tinha por último. `public/js/tema.ts` o repõe antes do primeiro desenho. */
const PINTADO = 'quorbel.tema.pintado';

const PROPRIEDADES = [
  ...['--tema-cor', '--tema-destaque', '--tema-cheio', '--tema-forte', '--tema-tinta', '--no-roxo'],
  ...['--anim-1', '--anim-2', '--anim-3'],
];
const raiz = document.documentElement;

const lerEscolha = () => arrumarEscolha(lerLocal<Partial<EscolhaDeTema>>(CHAVE, {}));
/** Sem onde guardar, a escolha vale até a página fechar. */
let escolhido = lerEscolha();
/** Até a conta chegar, ninguém sabe. */
let doador: boolean | null = null;
let vigiando = false;

const ehAnimado = ({ id }: EscolhaDeTema) => ANIMADOS.some((tema) => tema.id === id);

export const temaEscolhido = (): EscolhaDeTema => escolhido;

/** Quem deixou de ser doador vê o padrão, e a escolha continua guardada para quando voltar a ser. */
const temaPermitido = (): EscolhaDeTema =>
  ehAnimado(escolhido) && doador === false ? arrumarEscolha(TEMA_PADRAO) : escolhido;

/** Uma janela atrás de outra não gasta nada com a aurora. */
function vigiarPausa(): void {
  if (vigiando) return;
  vigiando = true;
  const conferir = () => raiz.classList.toggle('tema-pausado', !naFrente());
  document.addEventListener('visibilitychange', conferir);
  for (const mudanca of ['focus', 'blur']) window.addEventListener(mudanca, conferir);
  conferir();
}

function marcar(atributo: string, valor: string | null): void {
  if (valor === null) raiz.removeAttribute(atributo);
  else raiz.setAttribute(atributo, valor);
}

/** Pinta a página inteira, sem guardar nada nem perguntar quem pode. */
export function pintarTema(escolha: EscolhaDeTema): void {
  const ehPadrao = escolha.id === TEMA_PADRAO.id;
  const animado = ehAnimado(escolha);
  const valores = ehPadrao ? {} : propriedadesDe(escolha);
  for (const nome of PROPRIEDADES) raiz.style.setProperty(nome, valores[nome] ?? '');
  marcar('data-tema', ehPadrao ? null : escolha.id);
  marcar('data-tema-animado', animado ? escolha.id : null);
  if (animado) vigiarPausa();
}

export function aplicarTema(): void {
  pintarTema(temaPermitido());
  const { tema, temaAnimado } = raiz.dataset;
  if (tema) gravarLocal(PINTADO, { dados: { tema, temaAnimado }, estilo: raiz.style.cssText });
  else gravarTextoLocal(PINTADO, null);
}

export function definirTema(escolha: EscolhaDeTema): void {
  escolhido = arrumarEscolha(escolha);
  if (escolhido.id === TEMA_PADRAO.id && escolhido.intensidade === 'media') gravarTextoLocal(CHAVE, null);
  else gravarLocal(CHAVE, escolhido);
  aplicarTema();
}

export function nomeDoTema(): string {
  const { id } = temaPermitido();
  return [...TEMAS, ...ANIMADOS].find((tema) => tema.id === id)?.nome ?? 'Personalizado';
}

/** O tema salvo noutra aba vale também nesta. */
export function relerTema(): void {
  escolhido = lerEscolha();
  aplicarTema();
}

export function conferirDoador(agora: boolean): void {
  // Uma prévia aberta não se perde por outra mudança da conta.
  if (agora === doador) return;
  doador = agora;
  aplicarTema();
}
