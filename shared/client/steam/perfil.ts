/*
 * Shows someone's Steam profile in a dialog: a header, a few totals, and tabs for games and
 * badges. The dialog opens with a loading line, then one request brings the whole profile and
 * replaces it. A private profile stops at the header and a notice. Whatever comes null is left out
 * or explained by a short text, and only achievements are requested later, from the game list.
 */
import type { InsigniaSteam, PerfilSteam } from '../../protocolo/registros.ts';
import { numero } from '../../regras/niveis.ts';
import { textoDaFalha } from '../api.ts';
import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { marcarUm, modal } from '../ui/index.ts';
import { dia, horas, pais } from './formatos.ts';
import { listaDeJogos } from './jogos.ts';
import { arte, juntar, linkDeFora, trazerEstilo } from './pecas.ts';

const dica = (texto: string) => el('p', { class: 'dica' }, texto);

/**
 * Also drawn for a private profile, so level, country, creation date and current game may each be
 * missing. With neither country nor date, `linha` is empty and its element is skipped.
 */
function topo({ nome, avatar, nivel, pais: codigo, criadoEm, jogandoAgora, url }: PerfilSteam): HTMLElement {
  const desde = criadoEm === null ? null : `na Steam desde ${new Date(criadoEm).getFullYear()}`;
  const linha = juntar(pais(codigo), desde);
  return el(
    'div',
    { class: 'steam-topo' },
    arte(avatar, 'steam-foto'),
    el(
      'div',
      {},
      el(
        'span',
        {},
        el('b', {}, nome),
        nivel !== null && el('span', { class: 'etiqueta', title: 'Nível na Steam' }, String(nivel)),
      ),
      linha !== '' && el('small', {}, linha),
      jogandoAgora !== null && el('small', { class: 'steam-agora' }, `🎮 Jogando ${jogandoAgora.nome}`),
      linkDeFora(url, 'Abrir na Steam ↗'),
    ),
  );
}

/**
 * Games and badges can be null independently; each one present adds two figures. Zeros still count
 * as figures, and only when both are null does this return false.
 */
function numeros({ jogos, insignias }: PerfilSteam): HTMLElement | false {
  const valores = [
    ...(jogos
      ? [
          [numero(jogos.total), 'jogos'],
          [horas(jogos.minutosTotal), 'jogadas'],
        ]
      : []),
    ...(insignias
      ? [
          [numero(insignias.total), 'insígnias'],
          [numero(insignias.xp), 'XP na Steam'],
        ]
      : []),
  ];
  return (
    valores.length > 0 &&
    el(
      'dl',
      { class: 'steam-numeros' },
      ...valores.map(([valor = '', nome = '']) => el('div', {}, el('dd', {}, valor), el('dt', {}, nome))),
    )
  );
}

/**
 * A foil badge says "Laminada" in place of its level. Level 3 with 300 XP and no date reads "Nível
 * 3 · 300 XP".
 */
const insignia = ({ nome, imagem, nivel, xp, laminada, em }: InsigniaSteam): HTMLElement =>
  el(
    'li',
    { class: laminada ? 'steam-insignia laminada' : 'steam-insignia' },
    imagem ? arte(imagem, 'steam-arte') : el('span', { class: 'steam-arte', 'aria-hidden': 'true' }, '🏅'),
    el('b', {}, nome),
    el('small', {}, juntar(laminada ? 'Laminada' : `Nível ${nivel}`, `${numero(xp)} XP`, em !== null && dia(em))),
  );

function insignias({ insignias: todas, insigniasUrl }: PerfilSteam): HTMLElement[] {
  // Null badges and an empty list give the same text, and the link to Steam stays in both cases.
  const lista = todas?.lista ?? [];
  return [
    lista.length > 0
      ? el('ul', { class: 'steam-insignias' }, ...lista.map(insignia))
      : dica('Nenhuma insígnia para mostrar.'),
    linkDeFora(insigniasUrl, 'Ver todas as insígnias na Steam ↗'),
  ];
}

/** As partes do perfil, uma de cada vez. */
function partes(nucleo: Nucleo, usuarioId: string, perfil: PerfilSteam): HTMLElement[] {
  const { jogos, recentes, capturasUrl } = perfil;
  // The flag goes on to `listaDeJogos`, where it makes every row offer achievements and hides the
  // last-played date.
  const jogosOu = (lista: PerfilSteam['recentes'], soRecentes: boolean, vazio: string) =>
    lista.length > 0 ? listaDeJogos(nucleo, usuarioId, lista, { recentes: soRecentes }) : dica(vazio);
  // Each content is a function, built anew at every click on its tab: unopened tabs cost nothing,
  // and achievement panels left open are gone on return.
  const abas: [nome: string, conteudo: () => HTMLElement[]][] = [
    [
      'Mais jogados',
      () => [jogosOu(jogos?.lista ?? [], false, 'Os "Detalhes dos jogos" desse perfil são privados na Steam.')],
    ],
    ['Recentes', () => [jogosOu(recentes, true, 'Nada jogado nas últimas duas semanas.')]],
    ['Insígnias', () => insignias(perfil)],
  ];
  const corpo = el('div', { class: 'steam-corpo' });
  // Buttons follow the order of `abas`, so one index finds both the button and its content.
  const botoes = abas.map(([nome], qual) => botao(nome, () => mostrar(qual), { class: 'aba' }));
  const fila = el('nav', { class: 'abas', 'aria-label': 'Partes do perfil da Steam' }, ...botoes);
  function mostrar(qual: number): void {
    marcarUm(fila, botoes[qual]);
    corpo.replaceChildren(...(abas[qual]?.[1]() ?? []));
  }
  // Without this first call no tab would be marked and the body would start empty.
  mostrar(0);
  return [el('div', { class: 'steam-abas' }, fila, linkDeFora(capturasUrl, '📷 Capturas ↗')), corpo];
}

/** O que alguém deixa ver da conta dela na Steam. */
export async function abrirPerfilDaSteam(
  nucleo: Nucleo,
  { id, usuario }: { id: string; usuario: string },
): Promise<void> {
  await trazerEstilo();
  const conteudo = el('div', { class: 'steam' }, dica('Carregando o perfil da Steam…'));
  // Opened before the request, so the person sees the wait; the answer or the error later replaces
  // the content of this same element.
  modal({
    titulo: `🎮 Steam de ${usuario}`,
    largo: true,
    conteudo,
    acoes: [{ texto: 'Fechar', aoClicar: (fechar) => fechar() }],
  });
  try {
    const { perfil } = await nucleo.pedir('GET', `/usuarios/${id}/steam`);
    // Returns before the figures and tabs, which a private profile doesn't get.
    if (!perfil.publico) {
      const privado = dica('🔒 Esse perfil da Steam é privado. Só aparece o que a Steam deixa ver.');
      conteudo.replaceChildren(topo(perfil), privado);
      return;
    }
    const resumo = numeros(perfil);
    // `resumo` may be false, and `replaceChildren` would write that out as the word "false".
    conteudo.replaceChildren(topo(perfil), ...(resumo ? [resumo] : []), ...partes(nucleo, id, perfil));
  } catch (falha) {
    // Catches a failed request and also an error thrown while drawing the profile.
    conteudo.replaceChildren(el('div', { class: 'caixa-erro', role: 'alert' }, textoDaFalha(falha)));
  }
}
