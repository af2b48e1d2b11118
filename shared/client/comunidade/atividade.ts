import type { AvisoDaComunidade } from '../../protocolo/comunidade.ts';
import { el, naFrente } from '../dom.ts';
import { ICONES, icone } from '../icones.ts';
import { abrirPost } from './abrir-post.ts';
import { fotoUrl } from './fotos.ts';
import { CORACAO } from './icones.ts';
import type { Praca } from './praca.ts';
import { type CriarSecao, criarLeitura, type Secao } from './secao.ts';
import { fraseDoAviso, haQuanto } from './textos.ts';
import { vazio } from './vazio.ts';

function marcaDe({ tipo, emoji }: AvisoDaComunidade): HTMLElement {
  if (tipo === 'reacao') return el('span', { class: 'aviso-marca emoji' }, emoji ?? '');
  return el('span', { class: `aviso-marca ${tipo}` }, icone(tipo === 'curtida' ? CORACAO : ICONES.mensagem));
}

/** De qual publicação se fala: a foto dela, ou o começo do texto. */
function sobreOQue({ nucleo: { plataforma } }: Praca, { post }: AvisoDaComunidade): Node | false {
  if (!post.imagem) return post.texto !== '' && el('span', { class: 'aviso-sobre' }, post.texto);
  return el('img', { class: 'aviso-sobre', alt: '', loading: 'lazy', src: fotoUrl(plataforma, post) });
}

function linhaDoAviso(praca: Praca, aviso: AvisoDaComunidade): HTMLElement {
  const { de, lido, criado_em: criadoEm, post } = aviso;
  const foto = praca.nucleo.avatar(de);
  foto.append(marcaDe(aviso));
  const linha = el(
    'button',
    {
      type: 'button',
      class: lido ? 'pessoa aviso' : 'pessoa aviso novo',
      'data-id': aviso.id,
      onclick() {
        linha.classList.remove('novo');
        abrirPost(praca, post.id);
      },
    },
    foto,
    el(
      'span',
      { class: 'pessoa-texto' },
      el('span', {}, el('b', {}, de.usuario), ` ${fraseDoAviso(aviso)}`),
      el('small', {}, haQuanto(criadoEm)),
    ),
    sobreOQue(praca, aviso),
  );
  return linha;
}

export interface Atividade extends Secao {
  /** Um aviso que chegou com a lista à vista. Falso quando não há ninguém ali para lê-lo. */
  receber: (aviso: AvisoDaComunidade | null) => boolean;
}

/** Uma publicação que agrada recebe muitos avisos seguidos: um pedido marca os de um segundo. */
const JUNTAR_MS = 1000;

/** O que os outros fizeram com as publicações e os comentários da pessoa. Abrir a lista é tê-la lido. */
export const criarAtividade = ((praca, quadro): Atividade => {
  const { pedir, pagina } = praca.nucleo;
  const area = el('div', { class: 'coluna avisos' });
  const ler = criarLeitura(praca, quadro, 'atividade', area);
  /** O que chegou enquanto a lista vinha: ela pode ser de antes. */
  let chegados: AvisoDaComunidade[] = [];
  let situacao: 'vindo' | 'pronta' | 'falhou' = 'vindo';
  let relogio = 0;
  let porMarcar = false;
  function marcarLidos(): void {
    porMarcar = relogio !== 0;
    if (porMarcar) return;
    pedir('POST', '/comunidade/avisos/lidos').catch(() => {});
    relogio = window.setTimeout(() => {
      relogio = 0;
      if (porMarcar) marcarLidos();
    }, JUNTAR_MS);
  }
  function contar(avisos: number): void {
    const { comunidade } = pagina.estado;
    if (comunidade.avisos !== avisos) pagina.mudar({ comunidade: { ...comunidade, avisos } });
  }
  /** De volta à janela, o que chegou enquanto isso está na lista. */
  function voltar(): void {
    const { avisos } = pagina.estado.comunidade;
    if (avisos === 0 || situacao !== 'pronta' || !naFrente()) return;
    if (!praca.visivel() || praca.aba() !== 'atividade') return;
    marcarLidos();
    contar(0);
  }
  window.addEventListener('focus', voltar);
  document.addEventListener('visibilitychange', voltar);

  async function carregar(): Promise<void> {
    chegados = [];
    situacao = 'vindo';
    const resposta = await ler(pedir('GET', '/comunidade/avisos'));
    if (resposta === null) situacao = 'falhou';
    if (!resposta) return;
    situacao = 'pronta';
    const { avisos, naoLidos } = resposta;
    const jaVieram = new Set(avisos.map(({ id }) => id));
    const novos = chegados.filter(({ id }) => !jaVieram.has(id));
    const todos = [...novos, ...avisos];
    const nenhum = vazio('💌', 'Quando alguém curtir, reagir, comentar ou responder você, aparece aqui.');
    area.replaceChildren(...(todos.length > 0 ? todos.map((aviso) => linhaDoAviso(praca, aviso)) : [nenhum]));
    const porLer = naoLidos + novos.length;
    if (naFrente()) {
      if (porLer > 0) marcarLidos();
      contar(0);
    } else contar(porLer);
  }

  return {
    area,
    carregar,
    receber(aviso) {
      // Sozinho, ele tomaria o lugar da falha, e os outros seriam dados por lidos sem ninguém os ver.
      if (situacao === 'falhou') {
        carregar();
        return false;
      }
      if (aviso) {
        chegados.unshift(aviso);
        area.querySelector(':scope > :is(.vazio, .espera)')?.remove();
        area.querySelector(`:scope > [data-id="${aviso.id}"]`)?.remove();
        area.prepend(linhaDoAviso(praca, aviso));
        if (situacao === 'pronta' && naFrente()) marcarLidos();
      }
      return naFrente();
    },
  };
}) satisfies CriarSecao;
