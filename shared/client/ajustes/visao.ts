/*
 * Fills the section with the room's image, its name and, for the owner, the community option. The
 * image has its own upload path, while the name is a draft that is registered with the screen and
 * sent only on save. The returned `acompanhar` repaints everything from the current room and
 * rights. It tells a name the user typed from one merely placed in the field by comparing it with
 * `posto`, so both must be set together.
 */
import { iniciaisDe } from '../../regras/texto.ts';
import { botao } from '../botoes.ts';
import { opcaoVitrine } from '../comunidade/vitrine.ts';
import { el } from '../dom.ts';
import { campoTexto } from '../ui/index.ts';
import { enderecoDaImagem, trocarImagemDaSala } from './imagem.ts';
import { cabeca } from './pecas.ts';
import type { Secao } from './secao.ts';

const NOME_MAX = 60;

/** O rosto da sala: a imagem, o nome e, para o dono, se ela aparece para todo mundo. */
export const secaoVisao: Secao = ({ nucleo, salaId, conteudo, detalhe, direitos, ...tela }) => {
  const { pedir, tentar, aviso } = nucleo;
  const trocar = () => trocarImagemDaSala(nucleo, detalhe().sala);
  // The defaults make either piece possibly a plain string, which is why `soOlhar` is checked to
  // be an element before it is hidden.
  const [titulo = '', soOlhar = ''] = cabeca(
    'Visão geral',
    'Só o dono e os administradores da sala mudam estas informações.',
  );
  const imagem = el('button', { type: 'button', class: 'aj-imagem', onclick: trocar });
  const enviar = el(
    'div',
    {},
    el(
      'p',
      { class: 'dica' },
      'Recomendamos uma imagem quadrada de pelo menos 512×512. Ela aparece na barra de salas.',
    ),
    botao('Enviar imagem', trocar),
  );
  const { campo, input } = campoTexto('Nome da sala', '', undefined, NOME_MAX);
  const vitrine = opcaoVitrine(nucleo, {
    sala: () => detalhe().sala,
    aoMudar: (sala) => tela.mudarSala({ sala }),
  });
  const naComunidade = el('div', {}, el('hr', { class: 'divisa' }), el('h2', {}, 'Comunidade'), vitrine.elemento);
  conteudo.append(titulo, soOlhar, el('div', { class: 'aj-sala' }, imagem, enviar), campo, naComunidade);

  let pintada = '';
  function pintarImagem(pode: boolean): void {
    const { sala } = detalhe();
    const endereco = enderecoDaImagem(nucleo, sala);
    // A key of all that the button shows. When a room change touches none of the four, the image
    // is left alone and does not load again.
    const nova = JSON.stringify([sala.nome, sala.cor, endereco, pode]);
    if (nova === pintada) return;
    pintada = nova;
    const letras = iniciaisDe(sala.nome);
    // If the image fails to load, the initials take its place inside the same button.
    const foto = el('img', { alt: '', onerror: () => foto.replaceWith(letras) });
    if (endereco) foto.src = endereco;
    imagem.style.setProperty('--avatar-cor', sala.cor);
    imagem.title = pode ? 'Alterar imagem' : '';
    imagem.ariaLabel = pode ? 'Alterar imagem' : 'Imagem da sala';
    imagem.disabled = !pode;
    // Replaces the old label too, so "ALTERAR IMAGEM" has to be appended after this.
    imagem.replaceChildren(endereco ? foto : letras);
    if (pode) imagem.append(el('span', {}, 'ALTERAR', el('br'), 'IMAGEM'));
  }

  /** O nome que se pôs no campo: só quem o mudou tem algo seu ali. */
  let posto = '';
  function porNome(): void {
    posto = detalhe().sala.nome;
    input.value = posto;
  }
  tela.usarRascunho({
    // Compared without outer spaces, as it is sent: " Sala " against "Sala" is nothing to save.
    // Without the right to edit it is not dirty either.
    sujo: () => direitos().editarSala && input.value.trim() !== detalhe().sala.nome,
    redefinir: porNome,
    async salvar() {
      // Kept apart because the field can change while the request is on its way.
      const enviado = input.value;
      const resposta = await tentar(pedir('PATCH', `/salas/${salaId}`, { nome: enviado.trim() }));
      if (!resposta) return;
      aviso('Nome da sala salvo.');
      // Comes before `porNome`, which reads the name from `detalhe()` and would otherwise put the
      // old one back.
      tela.mudarSala({ sala: resposta.sala });
      // O que se escreveu depois de enviar continua por salvar.
      if (input.value === enviado) porNome();
    },
  });
  input.addEventListener('input', tela.pintarBarra);

  function acompanhar(): void {
    const pode = direitos().editarSala;
    if (soOlhar instanceof HTMLElement) soOlhar.hidden = pode;
    enviar.hidden = !pode;
    input.disabled = !pode;
    pintarImagem(pode);
    naComunidade.hidden = !direitos().souDono;
    vitrine.pintar();
    // Example: the field holds "A", placed there, and the room becomes "B"; the field follows to
    // "B". Had the user typed "A2", it would stay. Losing the right to edit drops what was typed
    // in either case.
    const semMexer = input.value.trim() === posto && detalhe().sala.nome !== posto;
    if (semMexer || !pode) porNome();
  }
  // Sets `posto` first, since `acompanhar` compares the field with it.
  porNome();
  acompanhar();
  return acompanhar;
};
