import { el } from '../dom.ts';
import { ICONES_PERFIL, icone } from '../icones.ts';
import type { Estado } from '../nucleo/estado.ts';

interface Atividade {
  icone: keyof typeof ICONES_PERFIL;
  rotulo: string;
  nome: string;
  detalhe?: string;
  aoVivo?: boolean;
}

/** O que a pessoa faz agora, até onde a sala aberta sabe. */
export function atividadesDe(estado: Estado, usuarioId: string): Atividade[] {
  const { atividades, ouvindo, vozes, transmissoes, detalhe } = estado;
  const [jogo, musica] = [atividades[usuarioId], ouvindo[usuarioId]];
  const canalId = Object.keys(vozes).find((id) => vozes[id]?.some((pessoa) => pessoa.usuarioId === usuarioId));
  const canal = detalhe?.canais.find(({ id }) => id === canalId);
  const onde = canal && `🔊 ${canal.nome}`;
  const transmite = transmissoes.some(({ tipo, usuarioId: dono }) => dono === usuarioId && tipo !== 'camera');
  const agora: Atividade[] = [];
  if (jogo) agora.push({ icone: 'jogo', rotulo: 'Jogando agora', nome: jogo, aoVivo: true });
  if (musica) {
    agora.push({ icone: 'musica', rotulo: 'Ouvindo no Spotify', nome: musica.titulo, detalhe: musica.artista });
  }
  if (transmite) agora.push({ icone: 'tela', rotulo: 'Transmitindo ao vivo', nome: onde ?? 'Tela', aoVivo: true });
  else if (onde) agora.push({ icone: 'voz', rotulo: 'Em call', nome: onde });
  return agora;
}

const desenhar = ({ icone: desenho, rotulo, nome, detalhe, aoVivo }: Atividade): HTMLElement =>
  el(
    'div',
    { class: aoVivo ? 'atividade agora' : 'atividade' },
    el('span', { class: 'atividade-figura' }, icone(ICONES_PERFIL[desenho])),
    el(
      'span',
      { class: 'atividade-texto' },
      el('small', {}, rotulo),
      el('b', { title: nome }, nome),
      detalhe !== undefined && el('small', {}, detalhe),
    ),
  );

export function colunaDeAtividades(estado: Estado, usuarioId: string): HTMLElement {
  const agora = atividadesDe(estado, usuarioId);
  return el(
    'div',
    { class: 'perfil-atividades' },
    el('h3', {}, 'Atividade'),
    ...agora.map(desenhar),
    agora.length === 0 && el('p', { class: 'dica' }, 'Nenhuma atividade no momento.'),
  );
}
