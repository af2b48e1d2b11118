import { botaoDeIcone } from '../../shared/client/botoes.ts';
import { el } from '../../shared/client/dom.ts';
import { gravarTextoLocal, lerTextoLocal } from '../../shared/client/guardado.ts';
import { DE_NOVO } from '../../shared/client/transmissao/icones.ts';
import type { AppComSom, DesktopStream } from '../ponte.ts';

const CHAVE_SOM_LINUX = 'quorbel.somLinux';

/** Pedaços de nomes que tocam som e raramente são o jogo. */
const RARAMENTE_O_JOGO =
  /firefox|chrom|brave|vivaldi|opera|edge|spotify|vlc|mpv|telegram|youtube|plasma|kde|gnome|discord|vesktop|webcord|teamspeak|mumble|skype|slack|zoom/i;

/** De quem é o som que já vem escolhido. */
export function preferido(apps: readonly AppComSom[], guardado: string | null): AppComSom | null {
  return (
    apps.find(({ nome }) => nome === guardado) ??
    apps.find(({ nome }) => !RARAMENTE_O_JOGO.test(nome)) ??
    apps[0] ??
    null
  );
}

/** O programa de uma janela, pelo nome: cada um dos dois pode trazer o outro no meio. */
export function appDaJanela(apps: readonly AppComSom[], janela: string): AppComSom | undefined {
  const titulo = janela.toLowerCase();
  return apps.find(({ nome }) => {
    const app = nome.toLowerCase();
    return titulo !== '' && app.length > 2 && (app.includes(titulo) || titulo.includes(app));
  });
}

/** A lista "Som da transmissão": no Linux vai o som de um programa, e quem transmite diz qual. */
export function criarEscolhaDeSomLinux(audioLinux: DesktopStream['audioLinux'] | undefined) {
  const guardado = lerTextoLocal(CHAVE_SOM_LINUX);
  let apps: AppComSom[] = [];
  let escolhido: AppComSom | null = null;
  const lista = el('select', {
    id: 'som-da-tela',
    'aria-describedby': 'som-da-tela-dica',
    onchange: () => escolher(apps[lista.selectedIndex - 1] ?? null),
  });
  const dica = el('small', { id: 'som-da-tela-dica' });
  const deNovo = botaoDeIcone('Procurar de novo os apps tocando som', DE_NOVO, () => carregar(), {
    class: 'btn btn-fantasma',
  });

  function escolher(app: AppComSom | null): void {
    escolhido = app;
    lista.selectedIndex = app ? apps.indexOf(app) + 1 : 0;
    if (app) gravarTextoLocal(CHAVE_SOM_LINUX, app.nome);
  }
  async function procurar(): Promise<AppComSom[]> {
    try {
      return audioLinux && (await audioLinux.disponivel()) ? await audioLinux.listar() : [];
    } catch {
      return [];
    }
  }
  async function carregar(): Promise<void> {
    lista.disabled = true;
    deNovo.disabled = true;
    apps = await procurar();
    lista.replaceChildren(new Option('🔇 Sem som'), ...apps.map(({ nome }) => new Option(`🔊 ${nome}`)));
    dica.textContent =
      apps.length > 0
        ? 'Só o som desse app vai junto — nem a call nem o resto do PC.'
        : 'Nenhum app tocando som agora. Abra o jogo e clique em ↻.';
    escolher(preferido(apps, guardado));
    lista.disabled = false;
    deNovo.disabled = false;
  }
  carregar();

  return {
    valor: () => escolhido,
    /** Quem mostra uma janela costuma querer o som dela. */
    acompanhar(janela: string): void {
      const app = appDaJanela(apps, janela);
      if (app) escolher(app);
    },
    elemento: el(
      'div',
      { class: 'campo' },
      el('label', { for: 'som-da-tela' }, 'Som da transmissão'),
      el('div', { class: 'campo-com-botao' }, lista, deNovo),
      dica,
    ),
  };
}
