/*
 * Lists the room's invites that can still be used, with buttons to copy and revoke them.
 * `carregar` fetches the list into `convites` and `desenhar` turns it into rows, filtering by the
 * time of the drawing. The room's changes call `desenhar` alone, which repeats no request; after a
 * revocation the list is fetched again.
 */
import type { Convite } from '../../protocolo/rotas.ts';
import { textoDaFalha } from '../api.ts';
import { botao, botaoDeIcone } from '../botoes.ts';
import { el, refazer } from '../dom.ts';
import { ICONES } from '../icones.ts';
import { convidarAmigos, linkDoConvite } from '../salas/convidar.ts';
import { cabeca, vazio } from './pecas.ts';
import type { Secao } from './secao.ts';

const HORA_MS = 3_600_000;
const DIA_MS = 24 * HORA_MS;

/** Quanto falta para um convite deixar de valer. Meio dia já conta como um. */
export function quando(expiraEm: number | null, agora: number): string {
  // Both null and 0 mean there is no expiry.
  if (!expiraEm) return 'Nunca';
  // 36 hours are 1.5 days and round to "em 2 dias"; 12 hours are 0.5 and give "em 1 dia"; 11 hours
  // round to 0 and go on to the hours below.
  const dias = Math.round((expiraEm - agora) / DIA_MS);
  if (dias >= 1) return `em ${dias} ${dias === 1 ? 'dia' : 'dias'}`;
  // Ten minutes would round to 0 h, so the least shown is 1 h.
  return `em ${Math.max(1, Math.round((expiraEm - agora) / HORA_MS))} h`;
}

/**
 * An invite used 3 times out of 3 is already spent; a null limit means any number of uses.
 */
const aindaVale = ({ expira_em: expira, usos, usos_max: limite }: Convite, agora: number) =>
  (!expira || expira > agora) && (limite === null || usos < limite);

/** Os links que ainda trazem gente para a sala. */
export const secaoConvites: Secao = ({ nucleo, salaId, conteudo, detalhe, direitos }) => {
  const { pedir, tentar, aviso, plataforma } = nucleo;
  const tabela = el('div', { class: 'tabela tabela-convites', 'aria-live': 'polite' }, 'Carregando…');
  const aoConvidar = () => convidarAmigos(detalhe().sala, nucleo, carregar);
  const convidar = botao('Convidar pessoas', aoConvidar, { class: 'btn btn-primario' });
  conteudo.append(
    ...cabeca(
      'Convites',
      'Os links de convite desta sala que ainda estão valendo. Quem tiver o link entra sem precisar de aprovação.',
    ),
    el('div', { class: 'aj-topo' }, convidar),
    tabela,
  );

  async function copiar(codigo: string): Promise<void> {
    const link = linkDoConvite(plataforma, codigo);
    // If the browser refuses the clipboard, the notice shows the link itself, to be copied by
    // hand.
    await navigator.clipboard.writeText(link).then(
      () => aviso('Link copiado.'),
      () => aviso(link),
    );
  }
  async function revogar(codigo: string): Promise<void> {
    if (!(await tentar(pedir('DELETE', `/convites/${codigo}`)))) return;
    aviso('Convite revogado.');
    // Waits for the new rows, because only then is it known whether the pressed button, and the
    // focus with it, is gone.
    await carregar();
    // O botão apertado foi embora com a última linha.
    if ([document.body, conteudo].some((parte) => parte === document.activeElement)) convidar.focus();
  }
  const desenharLinha = ({ codigo, usos, usos_max: limite, expira_em: expira }: Convite, podeRevogar: boolean) =>
    el(
      'div',
      { class: 'tabela-linha' },
      el('code', {}, codigo),
      el('span', {}, limite === null ? String(usos) : `${usos}/${limite}`),
      el('span', {}, quando(expira, Date.now())),
      el(
        'span',
        { class: 'pessoa-acoes' },
        botaoDeIcone('Copiar link', ICONES.link, () => copiar(codigo), {
          'aria-label': `Copiar link do convite ${codigo}`,
          'data-id': `copiar ${codigo}`,
        }),
        podeRevogar &&
          botaoDeIcone('Revogar convite', ICONES.fechar, () => revogar(codigo), {
            class: 'btn-icone nao',
            'aria-label': `Revogar convite ${codigo}`,
            'data-id': `revogar ${codigo}`,
          }),
      ),
    );

  // Null means there is no list to show, which differs from an empty one: `desenhar` then leaves
  // the loading or failure text where it is.
  let convites: Convite[] | null = null;
  function desenhar(): void {
    if (!convites) return;
    const valendo = convites.filter((convite) => aindaVale(convite, Date.now()));
    // Read at each drawing, so the revoke buttons come and go with the person's rights.
    const podeRevogar = direitos().editarSala;
    const colunas = ['Código', 'Usos', 'Expira', ''].map((nome) => el('span', {}, nome));
    refazer(
      tabela,
      valendo.length > 0
        ? [
            el('div', { class: 'tabela-cabeca' }, ...colunas),
            ...valendo.map((convite) => desenharLinha(convite, podeRevogar)),
          ]
        : [vazio(ICONES.link, 'Nenhum convite valendo', 'Clique em "Convidar pessoas" para gerar um link.')],
    );
  }
  async function carregar(): Promise<void> {
    try {
      ({ convites } = await pedir('GET', `/salas/${salaId}/convites`));
      desenhar();
    } catch (erro) {
      // Drops the old list, or the next change in the room would draw it over the failure message.
      convites = null;
      tabela.textContent = textoDaFalha(erro);
    }
  }
  carregar();
  return desenhar;
};
