/*
 * Draws the invite page: who is inviting, how many people are there, and the ways in. The code
 * comes from the address; the invite and the visitor's account are fetched together, and the
 * account decides between joining at once and signing in first. Where the desktop app can be
 * offered, it takes the main button and the browser becomes the second choice. Failures along the
 * way end in `falhar`, which replaces the whole card.
 */
import { textoDaFalha } from '../../shared/client/api.ts';
import { el, porId } from '../../shared/client/dom.ts';
import { aoEntrarNoutraAba } from '../../shared/client/entrada.ts';
import { aoSairNoutraAba } from '../../shared/client/saida.ts';
import type { ContaPropria } from '../../shared/protocolo/registros.ts';
import type { PreviaDoConvite } from '../../shared/protocolo/rotas.ts';
import { iniciaisDe } from '../../shared/regras/texto.ts';
import { BASE, quorbelApi } from './api.ts';

/** O que vem depois de `/convite/`. */
const codigo = (location.pathname.slice(BASE.length).split('/')[2] ?? '').toUpperCase();
const cartao = porId('cartao');
/** Antes do primeiro instalador não há aplicativo nenhum, e para celulares nunca há. */
const temApp = cartao.dataset.instalador === 'sim' && !/Android|iPhone|iPad|iPod|Mobile/i.test(navigator.userAgent);

const link = (classe: string, href: string, texto: string) => el('a', { class: `btn ${classe}`, href }, texto);

function falhar(texto: string): void {
  cartao.replaceChildren(
    el('h1', {}, 'Convite indisponível'),
    el('p', {}, texto),
    link('btn-primario', `${BASE}/`, 'Ir para o início'),
  );
}

/** As iniciais da sala, até a imagem dela chegar; se não chegar, elas ficam. */
function desenharIcone({ salaNome, salaCor, salaIcone }: PreviaDoConvite): HTMLElement {
  const icone = el('div', { class: 'convite-icone', 'aria-hidden': 'true' }, iniciaisDe(salaNome));
  if (salaCor) icone.style.background = salaCor;
  if (salaIcone) {
    // `v` changes along with the icon, so a cached copy of the previous image is not reused.
    const src = `${BASE}/api/convites/${encodeURIComponent(codigo)}/icone?v=${encodeURIComponent(salaIcone)}`;
    // The image loads outside the document and takes the place of the initials only in `onload`,
    // so a failed load leaves no broken picture.
    const imagem = el('img', { src, alt: '', onload: () => icone.replaceChildren(imagem) });
  }
  return icone;
}

function entrarPeloNavegador(classe: string): HTMLElement {
  const botao = el(
    'button',
    { type: 'button', class: `btn ${classe}` },
    temApp ? 'Entrar pelo navegador' : 'Entrar na sala',
  );
  botao.addEventListener('click', async () => {
    // Keeps a second click from sending the request again. It is not enabled again: success leaves
    // the page and failure replaces the card.
    botao.disabled = true;
    botao.textContent = 'Entrando…';
    try {
      const { sala } = await quorbelApi.aceitarConvite(codigo);
      // `replace` takes the invite out of the history, so the back button does not return to it.
      location.replace(`${BASE}/app?sala=${encodeURIComponent(sala.id)}`);
    } catch (erro) {
      falhar(textoDaFalha(erro));
    }
  });
  return botao;
}

function desenharAcoes(eu: ContaPropria | null): HTMLElement {
  const acoes = el('div', { class: 'convite-acoes' });
  const doNavegador = temApp ? 'btn-fantasma' : 'btn-primario';
  if (temApp) {
    acoes.append(
      link('btn-primario', `quorbel://convite/${encodeURIComponent(codigo)}`, 'Abrir no app do Quorbel'),
      el('p', {}, 'Não tem o Quorbel instalado? ', el('a', { href: `${BASE}/baixar` }, 'baixe o app'), '.'),
    );
  }
  if (eu) {
    // Signing in or out in another tab would leave the name and buttons below out of date;
    // reloading draws them again.
    aoSairNoutraAba(() => location.reload());
    aoEntrarNoutraAba(() => location.reload());
    acoes.append(entrarPeloNavegador(doNavegador), el('p', {}, `Você está como ${eu.usuario}.`));
  } else {
    // Carries the path of this invite, so the visitor can come back to it after signing in.
    const voltar = `?voltar=${encodeURIComponent(location.pathname)}`;
    const criar = temApp ? 'Criar conta pelo navegador' : 'Criar conta e entrar';
    acoes.append(
      link(doNavegador, `${BASE}/cadastrar${voltar}`, criar),
      link('btn-fantasma', `${BASE}/entrar${voltar}`, 'Já tenho conta'),
    );
  }
  return acoes;
}

async function mostrar(): Promise<void> {
  // With `BASE` as `/chat`, `/chat/convite/ab12` gives `AB12`; with nothing after `/convite/` the
  // code is empty and no request is made.
  if (!codigo) return falhar('O link do convite está incompleto.');
  const [convite, eu] = await Promise.all([quorbelApi.verConvite(codigo), quorbelApi.eu()]);
  const { salaNome, membros } = convite;
  cartao.replaceChildren(
    desenharIcone(convite),
    el('p', {}, 'Você foi convidado para'),
    el('h1', {}, salaNome),
    el('p', {}, membros === 1 ? '1 pessoa nessa sala' : `${membros} pessoas nessa sala`),
    desenharAcoes(eu),
  );
}

mostrar().catch((erro) => falhar(textoDaFalha(erro)));
