/*
 * Shows the queue of reported posts with the decisions a moderator can take, followed by the
 * suspended or banned accounts. carregar reads both lists, updates the pending count in the page
 * state and rearranges the area. Each queued post has a Caso, kept in casos by post id, whose
 * element can survive a reload while atualizar refreshes the parts that reports change. Decisions
 * remove their own case and reload when the lists may no longer match the server.
 */
import type { AcaoDeModeracao, ItemDaModeracao, PessoaBanida } from '../../protocolo/comunidade.ts';
import { botao } from '../botoes.ts';
import { arrumar, el } from '../dom.ts';
import { decidir } from '../lista.ts';
import type { OpcoesDeConfirmar } from '../ui/index.ts';
import { type CriarSecao, criarLeitura, type Secao } from './secao.ts';
import { haQuanto, plural } from './textos.ts';
import { vazio } from './vazio.ts';

/**
 * A null codigo leaves the bare mark: ana with no code becomes "ana#".
 */
const etiqueta = ({ usuario, codigo }: { usuario: string; codigo: string | null }) => `${usuario}#${codigo ?? ''}`;

const DIA = new Intl.DateTimeFormat('pt-BR', { day: '2-digit', month: '2-digit', year: 'numeric' });
const DIA_E_HORA = new Intl.DateTimeFormat('pt-BR', { dateStyle: 'short', timeStyle: 'short' });

/**
 * Having a pergunta does three things in criarCaso: it asks before acting, sends the reason along,
 * and reloads the lists afterwards. manter and remover have none, so they send an empty motivo.
 */
interface Decisao {
  acao: AcaoDeModeracao;
  texto: string;
  /** O que atinge a pessoa, e não só a publicação, se confirma antes e leva o motivo. */
  pergunta?: (usuario: string) => OpcoesDeConfirmar;
}

const DECISOES: readonly Decisao[] = [
  { acao: 'manter', texto: 'Manter no ar' },
  { acao: 'remover', texto: 'Remover' },
  {
    acao: 'suspender',
    texto: 'Remover e suspender autor',
    pergunta: (usuario) => ({
      titulo: `Suspender ${usuario} da Comunidade?`,
      texto:
        'A publicação é apagada e a pessoa não publica nem comenta mais. O resto do Quorbel continua funcionando para ela.',
      botao: 'Suspender',
      perigo: true,
    }),
  },
  {
    acao: 'banir',
    texto: 'Remover e banir a conta',
    pergunta: (usuario) => ({
      titulo: `Banir a conta de ${usuario}?`,
      texto:
        'A publicação é apagada, a pessoa é desconectada de todos os aparelhos e não consegue mais entrar no Quorbel.',
      botao: 'Banir a conta',
      perigo: true,
    }),
  },
];

export interface Moderacao extends Secao {
  /** Chegou mais uma denúncia com a fila à vista. */
  denunciaram: () => void;
}

interface Caso {
  elemento: HTMLElement;
  /** Só o que uma denúncia nova muda: a foto aberta e os botões continuam onde estão. */
  atualizar: (item: ItemDaModeracao) => void;
}

/** O que foi denunciado e espera quem modera, e as contas já suspensas. */
export const criarModeracao = ((praca, quadro): Moderacao => {
  const { nucleo } = praca;
  const { pedir, pagina, plataforma, avatar } = nucleo;
  const area = el('div', { class: 'coluna moderacao' });
  const ler = criarLeitura(praca, quadro, 'moderacao', area);
  // Keyed by post id, and the insertion order of the map is the order on screen.
  let casos = new Map<number, Caso>();
  // True from the start of a reading until carregar gets an answer other than undefined. A
  // decision applied meanwhile reads the queue again, because the answer on its way may predate
  // it.
  let lendo = false;
  // Spreads the current comunidade state so that the other fields survive; just denuncias changes.
  const contar = (denuncias: number) => pagina.mudar({ comunidade: { ...pagina.estado.comunidade, denuncias } });

  // The photo starts blurred, and each click on the button around it toggles the blur.
  function fotoDe({ id }: ItemDaModeracao['post']): HTMLElement {
    const src = `${plataforma.servidor}/api/comunidade/moderacao/posts/${id}/foto`;
    const foto = el('img', { class: 'borrada', alt: 'Foto denunciada', src });
    const alternar = () => foto.classList.toggle('borrada');
    return botao(foto, alternar, { class: 'denuncia-foto', title: 'Clique para ver ou esconder' });
  }

  const linhaDaDenuncia = ({ motivoNome, por, criado_em: criadaEm, detalhe }: ItemDaModeracao['denuncias'][number]) =>
    el(
      'li',
      {},
      el('b', {}, motivoNome),
      ` — por ${por}, ${haQuanto(criadaEm)}`,
      detalhe !== null && el('blockquote', {}, detalhe),
    );

  // Builds the parts of a case that stay fixed and leaves status and reports blank, so atualizar
  // has to run once before the case is shown, as carregar does.
  function criarCaso({ post }: ItemDaModeracao): Caso {
    const { autor } = post;
    // Written by atualizar and read when the request is made, so a decision sends the first reason
    // of the latest reading, not the one from when the buttons were built.
    let motivoDaPrimeira = '';

    const botoes = DECISOES.map(({ acao, texto, pergunta }) => {
      const decisao = decidir(nucleo, {
        pergunta: pergunta?.(autor.usuario),
        pedir: () =>
          pedir('POST', `/comunidade/moderacao/posts/${post.id}`, { acao, motivo: pergunta ? motivoDaPrimeira : '' }),
        feito: 'Decisão aplicada.',
        // Looks the case up by id instead of using the elemento of this closure, since a full
        // reload may have put another Caso in its place. Deleting it before the size check lets
        // the last decision bring up the empty notice.
        aplicar({ pendentes }) {
          // Um recarregar no meio da decisão já pode ter feito outro.
          casos.get(post.id)?.elemento.remove();
          casos.delete(post.id);
          contar(pendentes);
          // Há mais uma conta na lista de baixo, uma fila de antes da decisão a traria de volta, ou não sobrou nada.
          if (pergunta || lendo || casos.size === 0) carregar({ noLugar: true });
        },
        reler: () => carregar({ noLugar: true }),
      });
      return botao(texto, decisao, { class: acao === 'manter' ? 'btn btn-fantasma' : 'btn btn-perigo' });
    });

    const situacao = el('small');
    const motivos = el('ul', { class: 'denuncia-motivos' });
    const elemento = el(
      'article',
      { class: 'cartao denuncia' },
      el(
        'header',
        { class: 'publicacao-cabeca' },
        avatar(autor),
        el('span', { class: 'publicacao-autor' }, el('b', {}, etiqueta(autor)), situacao),
      ),
      post.texto !== '' && el('p', {}, post.texto),
      el('div', { class: 'denuncia-prova' }, post.imagem !== null && fotoDe(post), motivos),
      el('div', { class: 'decisoes' }, ...botoes),
    );
    return {
      elemento,
      // Runs for new and reused cases alike, so it has to overwrite everything it touches. With
      // foraDoAr false and reincidencias 0 the status is the date, " · " and "no ar"; the part
      // about earlier removals appears from 1 upwards.
      atualizar({ post: { criado_em: criadoEm, foraDoAr }, denuncias, grave, reincidencias }) {
        motivoDaPrimeira = denuncias[0]?.motivoNome ?? '';
        elemento.classList.toggle('grave', grave);
        const anteriores = plural(reincidencias, 'remoção anterior', 'remoções anteriores');
        situacao.textContent = [
          DIA_E_HORA.format(criadoEm),
          foraDoAr ? 'fora do ar' : 'no ar',
          ...(reincidencias > 0 ? [anteriores] : []),
        ].join(' · ');
        motivos.replaceChildren(...denuncias.map(linhaDaDenuncia));
      },
    };
  }

  function linhaDoBanido(pessoa: PessoaBanida): HTMLElement {
    const { id, usuario, banido, banido_em: quando, banido_motivo: motivo } = pessoa;
    const oQue = banido === 'conta' ? 'Banida do Quorbel' : 'Suspensa da Comunidade';
    // Undoing a ban reloads without noLugar, so the cases are built anew in the order the server
    // gives. The reler path keeps positions instead.
    const liberar = decidir(nucleo, {
      pergunta: { titulo: `Liberar ${usuario} de novo?`, botao: 'Liberar' },
      pedir: () => pedir('POST', `/comunidade/moderacao/usuarios/${encodeURIComponent(id)}/desbanir`),
      aplicar: () => carregar(),
      reler: () => carregar({ noLugar: true }),
    });
    return el(
      'div',
      { class: 'pessoa' },
      avatar(pessoa),
      el(
        'span',
        { class: 'pessoa-texto' },
        el('span', { class: 'pessoa-nome' }, el('b', {}, etiqueta(pessoa))),
        el('small', {}, `${oQue} em ${DIA.format(quando)}${motivo ? ` — ${motivo}` : ''}`),
      ),
      el('span', { class: 'pessoa-acoes' }, botao('Desfazer', liberar)),
    );
  }

  const explicacao = el(
    'p',
    { class: 'dica' },
    'Publicações denunciadas esperando a sua decisão. As de motivo grave vêm primeiro.',
  );
  // A single element, reused each time the queue turns out empty.
  const nenhuma = vazio('🛡️', 'Nenhuma denúncia pendente.');
  const tituloDosBanidos = el('h2', {}, 'Contas suspensas ou banidas');
  const listaDosBanidos = el('div');

  /** Com `noLugar` ninguém muda de posição: o que estava debaixo do ponteiro continua lá, e o novo vem no fim. */
  async function carregar({ noLugar = false } = {}): Promise<void> {
    lendo = true;
    const resposta = await ler(pedir('GET', '/comunidade/moderacao'));
    // Returns with lendo still true, unlike a null answer, which ends the reading and leaves the
    // old lists on screen.
    if (resposta === undefined) return;
    lendo = false;
    if (!resposta) return;
    const { fila, banidos } = resposta;
    contar(fila.length);
    // Read after the wait, so a case decided in the meantime is already gone from casos. The empty
    // map of a full reload makes every case be created again, with its photo blurred.
    const antes: typeof casos = noLugar ? casos : new Map();
    const daFila = new Map(
      fila.map((item) => {
        // Reusing the Caso keeps its element, and with it an unblurred photo; atualizar then
        // brings in the new reports.
        const caso = antes.get(item.post.id) ?? criarCaso(item);
        caso.atualizar(item);
        return [item.post.id, caso];
      }),
    );
    // A Map keeps a key where it was first inserted. With 5, 3, 8 on screen and a queue of 8, 9,
    // 5, the filter leaves 5, 8 and the spread adds 9: the result is 5, 8, 9. On a full reload
    // antes is empty and the queue order stands.
    casos = new Map([...[...antes].filter(([id]) => daFila.has(id)), ...daFila]);
    listaDosBanidos.replaceChildren(...banidos.map(linhaDoBanido));
    arrumar(area, [
      explicacao,
      ...(casos.size > 0 ? [...casos.values()].map(({ elemento }) => elemento) : [nenhuma]),
      ...(banidos.length > 0 ? [tituloDosBanidos, listaDosBanidos] : []),
    ]);
  }
  return { area, carregar: () => void carregar(), denunciaram: () => void carregar({ noLugar: true }) };
}) satisfies CriarSecao;
