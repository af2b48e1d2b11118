/*
 * Builds the tab of open rooms: a search box above a grid of cards. Typing stores the text and
 * restarts a timer, and when it runs out the list is asked for again and the grid replaced. The
 * same load serves the tab's opening, so a search already typed is kept when the person comes
 * back. Each card joins its room, or opens it for someone who is already a member, and then hands
 * over to the surrounding page.
 */
import type { SalaAberta } from '../../protocolo/comunidade.ts';
import { pintarIconeSala } from '../avatares.ts';
import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import { ICONES, icone } from '../icones.ts';
import { busca } from '../ui/index.ts';
import { type CriarSecao, criarLeitura } from './secao.ts';
import { plural } from './textos.ts';
import { vazio } from './vazio.ts';

/** Quem digita uma palavra faz uma busca só. */
const ESPERA_MS = 250;

/** As salas que aceitam qualquer pessoa. */
export const criarSalas: CriarSecao = (praca, quadro) => {
  const { pedir, tentar, plataforma, aviso } = praca.nucleo;
  const grade = el('div', { class: 'salas-grade' });
  const ler = criarLeitura(praca, quadro, 'salas', grade);
  let procurado = '';
  let relogio = 0;

  function cartaoDaSala(sala: SalaAberta & { emVoz: number }): HTMLElement {
    const { id, nome, descricao, membros, emVoz, souMembro } = sala;
    const caminho = `/comunidade/salas/${encodeURIComponent(id)}` as const;
    const figura = el('span', { class: 'sala-icone', 'aria-hidden': 'true' });
    pintarIconeSala(figura, sala, `${plataforma.servidor}/api${caminho}/icone`);
    // The button stays disabled while the request is on its way, so a second click can't join
    // twice. A member skips the request. For others the room passed on is the one in the server's
    // answer, not the one the card was drawn with; with no answer nobody is taken anywhere, and
    // the button comes back for another try.
    async function entrar(): Promise<void> {
      botaoDeEntrar.disabled = true;
      if (souMembro) {
        await praca.aoEntrarNaSala(sala);
      } else {
        const resposta = await tentar(pedir('POST', `${caminho}/entrar`));
        if (resposta) {
          aviso(`Você entrou em "${nome}". Diga oi! 👋`);
          await praca.aoEntrarNaSala(resposta.sala);
        }
      }
      botaoDeEntrar.disabled = false;
    }
    const botaoDeEntrar = botao(souMembro ? 'Abrir' : 'Entrar', entrar, {
      class: souMembro ? 'btn btn-fantasma' : 'btn btn-primario',
      'aria-label': `${souMembro ? 'Abrir' : 'Entrar em'} ${nome}`,
    });
    return el(
      'article',
      { class: 'cartao sala-aberta' },
      figura,
      el('b', { class: 'sala-aberta-texto' }, nome),
      el('p', {}, descricao || 'Uma sala aberta para todo mundo.'),
      el(
        'span',
        { class: 'quantos' },
        icone(ICONES.amigos),
        plural(membros, 'membro', 'membros'),
        emVoz > 0 && el('span', { class: 'em-voz' }, `🔊 ${emVoz} em voz`),
      ),
      botaoDeEntrar,
    );
  }

  async function carregar(): Promise<void> {
    // Copied before the wait: `procurado` may change while the answer travels, and the message for
    // an empty list must match the search that was sent.
    const q = procurado;
    const resposta = await ler(
      q === '' ? pedir('GET', '/comunidade/salas') : pedir('GET', `/comunidade/salas?q=${encodeURIComponent(q)}`),
    );
    // Both a failure (`null`) and an answer that no longer matters (`undefined`) leave the grid as
    // it is.
    if (!resposta) return;
    const nenhuma =
      q === ''
        ? vazio(
            '🚪',
            'Nenhuma sala aberta ainda. É dono de uma sala? Abra a engrenagem dela e marque "Mostrar nas Salas abertas".',
          )
        : vazio('🔎', 'Nenhuma sala aberta com esse nome.');
    grade.replaceChildren(...(resposta.salas.length > 0 ? resposta.salas.map(cartaoDaSala) : [nenhuma]));
  }

  const procurar = busca('Buscar salas abertas', (texto) => {
    procurado = texto;
    // Each keystroke cancels the timer before it, so three letters typed within 250 ms of one
    // another make one request. At the start the handle is 0, which clearTimeout ignores.
    clearTimeout(relogio);
    relogio = window.setTimeout(carregar, ESPERA_MS);
  });
  const explicacao = el(
    'p',
    { class: 'dica' },
    'Salas que os donos abriram para todo mundo. Entre, conheça gente nova e faça amigos — sem precisar de convite.',
  );
  return { area: el('div', { class: 'coluna salas-abertas' }, explicacao, procurar, grade), carregar };
};
