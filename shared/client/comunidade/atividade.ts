import { el } from '../dom.ts';
import { ICONES, icone } from '../icones.ts';
import { srcAutenticado } from '../imagens.ts';
import type { AvisoDaComunidade } from '../protocolo/comunidade.ts';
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
  const foto = el('img', { class: 'aviso-sobre', alt: '', loading: 'lazy' });
  srcAutenticado(foto, fotoUrl(plataforma, post), plataforma.token() ?? undefined, { cache: true });
  return foto;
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
  /** Um aviso que chegou com a lista à vista. */
  receber: (aviso: AvisoDaComunidade | null) => void;
}

/** O que os outros fizeram com as publicações e os comentários da pessoa. Abrir a lista é tê-la lido. */
export const criarAtividade = ((praca, quadro): Atividade => {
  const { pedir, pagina } = praca.nucleo;
  const area = el('div', { class: 'coluna avisos' });
  const ler = criarLeitura(praca, quadro, 'atividade', area);
  /** O que chegou enquanto a lista vinha: ela pode ser de antes. */
  let chegados: AvisoDaComunidade[] = [];
  const marcarLidos = () => void pedir('POST', '/comunidade/avisos/lidos').catch(() => {});

  return {
    area,
    async carregar() {
      chegados = [];
      const resposta = await ler(pedir('GET', '/comunidade/avisos'));
      if (!resposta) return;
      const { avisos, naoLidos } = resposta;
      const jaVieram = new Set(avisos.map(({ id }) => id));
      const todos = [...chegados.filter(({ id }) => !jaVieram.has(id)), ...avisos];
      const nenhum = vazio('💌', 'Quando alguém curtir, reagir, comentar ou responder você, aparece aqui.');
      area.replaceChildren(...(todos.length > 0 ? todos.map((aviso) => linhaDoAviso(praca, aviso)) : [nenhum]));
      if (naoLidos > 0) marcarLidos();
      pagina.mudar({ comunidade: { ...pagina.estado.comunidade, avisos: 0 } });
    },
    receber(aviso) {
      if (aviso) {
        chegados.unshift(aviso);
        area.querySelector(':scope > :is(.vazio, .espera)')?.remove();
        area.querySelector(`:scope > [data-id="${aviso.id}"]`)?.remove();
        area.prepend(linhaDoAviso(praca, aviso));
      }
      marcarLidos();
    },
  };
}) satisfies CriarSecao;
