/*
 * Shows the dialog that links a Steam account, switches the name tag on or off, and unlinks it.
 * `desenhar` rebuilds the whole content from the user it is given: `ligada` supplies the part for
 * a linked account, and the link form comes after it. Linking and unlinking go through
 * `atualizar`, which stores the user and redraws; the tag only stores it.
 */
import type { ContaPropria } from '../../protocolo/registros.ts';
import { textoDaFalha } from '../api.ts';
import { botao } from '../botoes.ts';
import { caixaDeErro } from '../conta/erro.ts';
import { el } from '../dom.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { seloSteam } from '../selos.ts';
import { modal } from '../ui/index.ts';
import { linkDeFora, trazerEstilo } from './pecas.ts';
import { abrirPerfilDaSteam } from './perfil.ts';

const LINK_MAX = 200;

/** Ligar a própria conta da Steam, e decidir o que aparece dela. */
export async function abrirConexaoComSteam(nucleo: Nucleo): Promise<void> {
  // Waits so that the dialog opens already styled. A failed load is swallowed there, so it still
  // opens.
  await trazerEstilo();
  const { pedir, tentar, aviso, pagina } = nucleo;
  const conteudo = el('div', { class: 'form' });

  function atualizar(usuario: ContaPropria): void {
    pagina.mudar({ eu: usuario });
    desenhar(usuario);
  }

  function ligada({ steamConta, steamTag }: ContaPropria): HTMLElement[] {
    if (!steamConta) return [];
    const marca = el('input', {
      type: 'checkbox',
      checked: steamTag,
      async onchange() {
        // By the time `change` fires the box has already flipped, so this is the wanted value, and
        // `!tag` restores the former one if the request fails.
        const tag = marca.checked;
        marca.disabled = true;
        const resposta = await tentar(pedir('POST', '/perfil/steam/tag', { tag }));
        marca.disabled = false;
        // Só a marca mudou: o resto do diálogo fica, com o link que a pessoa já escreve.
        if (resposta) pagina.mudar({ eu: resposta.usuario });
        else marca.checked = !tag;
        // Disabling a focused box can drop the focus to the body. It is given back only then, not
        // when the person has moved elsewhere.
        if (document.activeElement === document.body) marca.focus();
      },
    });
    async function desconectar(): Promise<void> {
      desligar.disabled = true;
      const resposta = await tentar(pedir('DELETE', '/perfil/steam'));
      desligar.disabled = false;
      if (!resposta) return;
      atualizar(resposta.usuario);
      aviso('Steam desconectada.');
    }
    const desligar = botao('Desconectar Steam', desconectar, { class: 'btn btn-perigo' });
    // Closes this dialog before opening the other. `fechar` is assigned further down, but a click
    // can only come after that.
    function verMeuPerfil(): void {
      fechar();
      if (pagina.estado.eu) abrirPerfilDaSteam(nucleo, pagina.estado.eu);
    }
    // An account with an empty name is shown by its id.
    return [
      el('p', { class: 'steam-ligada' }, '✓ Conectada como ', el('b', {}, steamConta.nome || steamConta.id)),
      el('label', { class: 'marcar' }, marca, el('span', {}, 'Mostrar a tag ', seloSteam(), ' ao lado do meu nome')),
      el('div', { class: 'perfil-botoes' }, botao('🎮 Ver meu perfil Steam', verMeuPerfil), desligar),
      el('p', { class: 'dica' }, 'Para trocar de conta, cole outro perfil abaixo.'),
    ];
  }

  function desenhar(eu: ContaPropria): void {
    const { steamConta } = eu;
    const erro = caixaDeErro();
    const campo = el('input', {
      maxlength: LINK_MAX,
      placeholder: 'steamcommunity.com/id/seu-nome',
      'aria-label': 'Link do seu perfil da Steam',
      autocomplete: 'off',
      spellcheck: 'false',
    });
    const enviar = botao(steamConta ? 'Trocar' : 'Conectar', null, { type: 'submit', class: 'btn btn-primario' });
    async function conectar(evento: SubmitEvent): Promise<void> {
      // Without this the browser would submit the form itself and leave the page.
      evento.preventDefault();
      const perfil = campo.value.trim();
      // The disabled button doubles as the mark of a request in progress, so a second submit does
      // nothing.
      if (enviar.disabled) return;
      if (!perfil) return campo.focus();
      enviar.disabled = true;
      erro.calar();
      try {
        // Uses `pedir` without `tentar`, so the failure lands in the `catch` and is written beside
        // the field, with the typed text kept.
        const { usuario } = await pedir('POST', '/perfil/steam', { perfil });
        // The redraw brings a new form with an enabled button, so only the failure path enables
        // this one again.
        atualizar(usuario);
        aviso(`Steam conectada: ${usuario.steamConta?.nome || 'pronto'}!`);
      } catch (falha) {
        erro.dizer(textoDaFalha(falha));
        enviar.disabled = false;
        campo.focus();
      }
    }
    conteudo.replaceChildren(
      ...ligada(eu),
      el('form', { class: 'campo campo-com-botao', onsubmit: conectar }, campo, enviar),
      erro.elemento,
      el(
        'p',
        { class: 'dica' },
        'Cole o link do seu perfil (ou o seu SteamID). Seus amigos e quem está nas suas salas vão ver seus jogos, horas, insígnias, conquistas e o que você está jogando agora.',
      ),
      el(
        'p',
        { class: 'dica' },
        'Na Steam, deixe o Perfil e os "Detalhes dos jogos" como Público — senão a Steam não mostra nada.',
      ),
      el(
        'p',
        { class: 'dica' },
        linkDeFora('https://steamcommunity.com/my/edit/settings', 'Abrir a privacidade da Steam'),
      ),
    );
    // With no account the next step is typing the link, so the field takes the focus.
    if (!steamConta) campo.focus();
    // O botão que conectou, ou desconectou, foi embora com o resto.
    else if (document.activeElement === document.body) conteudo.querySelector('button')?.focus();
  }

  const fechar = modal({
    titulo: '🎮 Steam',
    sub: 'Opcional: mostre seus jogos da Steam no Quorbel.',
    conteudo,
    acoes: [{ texto: 'Fechar', aoClicar: () => fechar() }],
  });
  // Drawn after `modal`, because `focus()` has no effect on a field that isn't in the page yet.
  if (pagina.estado.eu) desenhar(pagina.estado.eu);
}
