import { direitosNa } from '../ajustes/direitos.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';

const TIPO_ARRASTADO = 'application/x-quorbel-voz';

interface Destino {
  salaId: string;
  usuarioId: string;
  /** Sem canal, a pessoa sai da voz. */
  canalId: string | null;
}

/** Leva alguém a outro canal de voz, ou o tira da voz. A página da pessoa é que troca de canal. */
export const moverNaVoz = ({ ligacao, tentar }: Pick<Nucleo, 'ligacao' | 'tentar'>, destino: Destino) =>
  tentar(ligacao.perguntar('voz:mover', { ...destino, canalId: destino.canalId ?? undefined }));

/** Quem está na voz se arrasta de um canal a outro: a si mesma, qualquer pessoa; os outros, quem pode movê-los. */
export function ligarArrastoNaVoz(nucleo: Nucleo, lugar: HTMLElement): void {
  const { pagina } = nucleo;

  function podeMover(usuarioId: string): boolean {
    const { detalhe } = pagina.estado;
    if (!detalhe || detalhe.dm) return false;
    const membro = detalhe.membros.find(({ id }) => id === usuarioId);
    return usuarioId === pagina.euId() || (membro !== undefined && direitosNa(detalhe, pagina.euId()).mover(membro));
  }
  const pessoaDe = ({ dataset: { sid } }: HTMLElement) =>
    Object.values(pagina.estado.vozes)
      .flat()
      .find(({ socketId }) => socketId === sid);

  /** O canal de voz que está debaixo do ponteiro: a linha dele, ou as pessoas que já estão lá. */
  function canalEm({ target, dataTransfer }: DragEvent): HTMLElement | null {
    // Até soltar, o navegador só conta de que tipo é o que se arrasta.
    if (!dataTransfer?.types.includes(TIPO_ARRASTADO) || !(target instanceof Element)) return null;
    const id = target.closest<HTMLElement>('[data-canal-de-voz]')?.dataset.canalDeVoz;
    return id ? lugar.querySelector(`.canal[data-canal-de-voz="${CSS.escape(id)}"]`) : null;
  }
  function acender(canal: HTMLElement | null): void {
    for (const aceso of lugar.querySelectorAll('.solta-aqui'))
      if (aceso !== canal) aceso.classList.remove('solta-aqui');
    canal?.classList.add('solta-aqui');
  }

  // Arrastável é a linha em que se aperta: as listas se refazem o tempo todo, e os direitos mudam.
  lugar.addEventListener('pointerdown', ({ target }) => {
    const linha = target instanceof Element && target.closest<HTMLElement>('.voz-pessoa');
    if (linha) linha.draggable = podeMover(pessoaDe(linha)?.usuarioId ?? '');
  });
  lugar.addEventListener('dragstart', ({ target, dataTransfer }) => {
    const linha = target instanceof HTMLElement && target.matches('.voz-pessoa') ? target : null;
    const pessoa = linha && pessoaDe(linha);
    if (!pessoa || !dataTransfer) return;
    dataTransfer.effectAllowed = 'move';
    dataTransfer.setData(TIPO_ARRASTADO, pessoa.usuarioId);
    dataTransfer.setData('text/plain', pessoa.usuario);
    linha.classList.add('arrastando');
  });
  lugar.addEventListener('dragover', (evento) => {
    const canal = canalEm(evento);
    acender(canal);
    if (canal) evento.preventDefault();
  });
  lugar.addEventListener('dragleave', ({ relatedTarget }) => {
    if (!(relatedTarget instanceof Node && lugar.contains(relatedTarget))) acender(null);
  });
  lugar.addEventListener('drop', (evento) => {
    const canalId = canalEm(evento)?.dataset.canalDeVoz;
    const usuarioId = evento.dataTransfer?.getData(TIPO_ARRASTADO);
    const salaId = pagina.salaAtual();
    acender(null);
    if (!canalId || !usuarioId || !salaId) return;
    evento.preventDefault();
    moverNaVoz(nucleo, { salaId, usuarioId, canalId });
  });
  lugar.addEventListener('dragend', ({ target }) => {
    acender(null);
    if (target instanceof Element) target.classList.remove('arrastando');
  });
}
