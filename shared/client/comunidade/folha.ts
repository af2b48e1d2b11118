import type { Comentario } from '../../protocolo/comunidade.ts';
import { botaoDeIcone } from '../botoes.ts';
import { el } from '../dom.ts';
import { ICONES } from '../icones.ts';
import { semEsticar } from '../imagens.ts';
import { textoComLinks } from '../links.ts';
import { abrirCamada, comTeclado } from '../ui/index.ts';
import { cabecaDoPost, quem } from './autor.ts';
import { caixaDeComentar } from './caixa.ts';
import { ligarCliques } from './cliques.ts';
import { compartilhar } from './compartilhar.ts';
import { botaoDeCurtir } from './curtida.ts';
import { criarFios } from './fios.ts';
import { fotoUrl, originalUrl, verFoto } from './fotos.ts';
import { botaoDeOpcoes } from './opcoes.ts';
import type { Cartao, Praca } from './praca.ts';
import { botaoDeReagir, pintarReacoes } from './reacoes.ts';
import { plural } from './textos.ts';

/** Até esta largura a foto fica em cima da conversa, pequena demais para precisar da original. A folha de estilo diz o mesmo. */
const ESTREITA = '(width <= 820px)';

export interface Folha {
  fechar: () => void;
  /** Um comentário que a própria pessoa acabou de fazer. */
  entrar: (comentario: Comentario) => void;
  pintar: () => void;
}

interface AcoesDaFolha {
  curtir: (sim: boolean) => void;
  curtirDeVez: () => void;
  reagir: (emoji: string) => unknown;
  aoFechar: () => void;
}

/** A publicação e a conversa inteira dela, por cima da página. */
export function abrirFolha(
  praca: Praca,
  cartao: Cartao,
  { curtir, curtirDeVez, reagir, aoFechar }: AcoesDaFolha,
): Folha {
  const { post } = cartao;
  const { nucleo } = praca;
  const { plataforma, popover } = nucleo;
  let aberta = true;

  function midia(): HTMLElement {
    const foto = el('img', {
      alt: `Foto publicada por ${post.autor.usuario}`,
      title: 'Clique para ver em resolução máxima',
      draggable: 'false',
    });
    semEsticar(foto);
    comTeclado(foto, () => verFoto(nucleo, post));
    foto.src = fotoUrl(plataforma, post);
    if (post.original && !matchMedia(ESTREITA).matches) {
      const inteira = el('img', {
        onload() {
          if (foto.isConnected) foto.src = inteira.src;
        },
      });
      inteira.src = originalUrl(plataforma, post);
    }
    const lado = el('div', { class: 'folha-midia' }, foto);
    ligarCliques(lado, curtirDeVez, () => fundo.isConnected && verFoto(nucleo, post));
    return lado;
  }

  const coracao = botaoDeCurtir(post, curtir);
  const numeros = el('small');
  const reacoes = el('div', { class: 'msg-reacoes' });
  const caixa = praca.caixas.get(post.id) ?? caixaDeComentar(praca, post, 'folha');
  const pe = el(
    'div',
    { class: 'folha-pe' },
    el(
      'div',
      { class: 'publicacao-acoes' },
      coracao.botao,
      botaoDeReagir(nucleo, 'publicacao-acao', reagir),
      botaoDeIcone('Compartilhar numa sala ou conversa', ICONES.enviar, () => compartilhar(praca, post), {
        class: 'publicacao-acao compartilhar',
      }),
      numeros,
    ),
    reacoes,
    caixa.faixa,
    caixa.form,
  );

  const rolagem = el('div', { class: 'folha-rolagem', tabindex: 0, 'aria-label': 'Comentários' });
  const fios = criarFios(praca, post, { aoResponder: caixa.responder, aoSumir: caixa.apagado, rolagem });
  caixa.aoComentar = fios.entrar;
  if (post.texto !== '') {
    const { foto, nome } = quem(praca, post.autor, 'avatar avatar-p');
    const legenda = el('p', {}, nome, ' ', textoComLinks(post.texto));
    rolagem.append(el('div', { class: 'comentario legenda' }, foto, el('div', { class: 'comentario-corpo' }, legenda)));
  }
  rolagem.append(fios.lista);

  const comFoto = post.imagem ? ' com-foto' : '';
  const folha = el(
    'section',
    {
      class: `folha${comFoto}`,
      role: 'dialog',
      'aria-modal': 'true',
      tabindex: -1,
      'aria-label': `Publicação de ${post.autor.usuario} e comentários`,
    },
    post.imagem && midia(),
    el(
      'div',
      { class: 'folha-conversa' },
      cabecaDoPost(
        praca,
        post,
        botaoDeOpcoes(praca, () => cartao, 'Mais opções'),
        botaoDeIcone('Fechar', ICONES.fechar, fechar),
      ),
      rolagem,
      pe,
    ),
  );
  const fundo = el('div', { class: `folha-fundo comu-folha-fundo${comFoto}` }, folha);

  function fechar(): void {
    if (!aberta) return;
    aberta = false;
    // O que se escrevia espera por quem voltar.
    if (caixa.vazia()) praca.caixas.delete(post.id);
    else praca.caixas.set(post.id, caixa);
    popover.fechar();
    tirar();
    aoFechar();
  }
  function pintar(): void {
    coracao.pintar();
    pintarReacoes(nucleo, reacoes, post.reacoes, reagir);
    numeros.textContent = `${plural(post.curtidas, 'curtida', 'curtidas')} · ${plural(post.comentarios, 'comentário', 'comentários')}`;
  }

  // Selecionar um texto e soltar o botão do lado de fora também termina em clique no fundo: esse não fecha.
  let apertouDentro = false;
  fundo.addEventListener('pointerdown', ({ target }) => {
    apertouDentro = target !== fundo;
  });
  fundo.addEventListener('click', ({ target }) => {
    if (target === fundo && !apertouDentro) fechar();
  });
  praca.conversou(fechar);
  pintar();
  // Do cartão de alguém se vai à conversa com a pessoa: a tela nova não fica escondida atrás desta.
  const tirar = abrirCamada(fundo, 'tela', {
    aoEsc: fechar,
    aoCeder: fechar,
    // Num telefone, o foco abriria o teclado por cima do que se veio ler.
    campo: () => (matchMedia('(pointer: coarse)').matches ? null : caixa.campo),
  });
  fios.carregar();
  return { fechar, entrar: fios.entrar, pintar };
}
