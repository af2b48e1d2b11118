/*
 * Connects the community to the rest of the client: the tab's panel, the shortcut, the counters,
 * live events and post cards inside chat. The full screen is imported on first need and kept in
 * pronta, so handlers that run earlier must manage without it. Counts live in estado.comunidade,
 * which is replaced as a whole on each change, and that identity is how a late answer is
 * recognised.
 */
import folha from '../../../public/css/comunidade.css?solto';
import type { Conversa } from '../conversa/index.ts';
import { el } from '../dom.ts';
import { carregarFolha } from '../folha-solta.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import type { AbrirPerfil } from '../perfil/index.ts';
import { criarAtalho } from './atalho.ts';
import { cartaoNoChat, postNoTexto } from './cartao-no-chat.ts';
import type { Tela } from './tela.ts';
import { emojiDoAviso, fraseDoAviso } from './textos.ts';

/**
 * A praça de todo mundo. Aqui está só o que vale em qualquer tela: o atalho com o que há de novo e os avisos. O resto
 * vem quando alguém o abre.
 */
export function ligarComunidade(
  nucleo: Nucleo,
  { conversa, abrirPerfil }: { conversa: Conversa; abrirPerfil: AbrirPerfil },
) {
  const { pagina, ligacao, casca, pedir, tentar, aviso } = nucleo;
  const { estado, mudar } = pagina;
  const painel = el('section', { class: 'comunidade', hidden: true, 'aria-label': 'Comunidade' });
  casca.inicio.append(painel);

  let pronta: Tela | null = null;
  async function carregar(): Promise<Tela | null> {
    if (pronta) return pronta;
    const pedido = Promise.all([import('./tela.ts'), carregarFolha(new URL(folha, import.meta.url).href)]);
    const [modulo] = (await tentar(pedido)) ?? [];
    if (!modulo) return null;
    // Two callers can both get past the first check and wait for the import. The first to arrive
    // creates the screen and the other reuses it, so the panel never gets two. After a failure
    // pronta stays null and the next call tries again.
    pronta ??= modulo.criarTela(nucleo, { abrirPerfil, aoEntrarNaSala }, painel);
    return pronta;
  }
  async function aoEntrarNaSala({ id }: { id: string }): Promise<void> {
    // A failed refresh of the rooms is ignored, and the room is still opened.
    await nucleo.carregarSalas().catch(() => {});
    await conversa.abrirSala(id);
  }

  async function mostrar(): Promise<void> {
    conversa.mostrarInicio('comunidade');
    const tela = await carregar();
    // The person may have gone elsewhere during the import, and should not be pulled back.
    if (painel.hidden) return;
    if (tela) tela.mostrar();
    else conversa.mostrarInicio();
  }
  const atalho = criarAtalho(nucleo, mostrar);
  casca.acoesDoTopo.append(atalho);
  pagina.observarJa(['detalhe', 'abaDoInicio'], () => {
    const aberta = pagina.modo() === 'inicio' && estado.abaDoInicio === 'comunidade';
    painel.hidden = !aberta;
    atalho.classList.toggle('ativo', aberta);
    atalho.ariaCurrent = aberta ? 'true' : null;
  });

  async function contar(): Promise<void> {
    // Kept to compare after the request. If an event put a new object in its place meanwhile, the
    // answer is dropped and the count is asked for again.
    const { comunidade } = estado;
    const resumo = await pedir('GET', '/comunidade/resumo').catch(() => null);
    if (!resumo) return;
    // O que se anunciou ou leu enquanto ele vinha é mais novo; e quem está na Atividade tem a conta dela.
    if (comunidade !== estado.comunidade) await contar();
    else mudar({ comunidade: pronta?.naAtividade() ? { ...resumo, avisos: comunidade.avisos } : resumo });
  }

  ligacao.ouvir('comunidade:aviso', ({ naoLidos, aviso: novo }) => {
    // When the open screen takes the notice itself, neither the counter nor the pop-up is touched.
    if (pronta?.receberAviso(novo)) return;
    mudar({ comunidade: { ...estado.comunidade, avisos: naoLidos } });
    if (novo) aviso(`${emojiDoAviso(novo)} ${novo.de.usuario} ${fraseDoAviso(novo)}`);
  });
  // Before the screen exists there is nothing drawn to update, so the event is simply dropped.
  ligacao.ouvir('comunidade:post', ({ post }) => pronta?.atualizar(post));
  ligacao.ouvir('comunidade:denuncia', ({ pendentes }) => {
    mudar({ comunidade: { ...estado.comunidade, moderador: true, denuncias: pendentes } });
    pronta?.denunciaram();
  });
  // Antes dela, e durante uma queda, não se ouve nada.
  ligacao.aoVoltarAOuvir(() => {
    // Runs again after each reconnection, to recover counts that changed while no events were
    // heard.
    contar();
    pronta?.voltou();
  });

  const abrirPost = async (id: number) => void (await (await carregar())?.abrirPost(id));
  conversa.reconhecer((texto) => {
    const id = postNoTexto(texto);
    // Returning null says the text holds no post, so no card is built for it.
    return id === null ? null : cartaoNoChat(id, nucleo, { aoAbrir: abrirPost });
  });

  return {
    abrirPost,
  };
}

export type Comunidade = ReturnType<typeof ligarComunidade>;
