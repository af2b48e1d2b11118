import type { Pagina } from '../../shared/client/pagina.ts';
import type { EstadoDaSobreposicao } from '../ponte.ts';
import type { FotoDe } from './fotos.ts';

type VozDaSobreposicao = Pick<EstadoDaSobreposicao, 'emVoz' | 'canal' | 'pessoas'>;

/** Quem está na chamada e o que faz nela, qualquer que seja a tela. */
export function obterVoz({ nucleo, voz }: Pagina, fotoDe: FotoDe): VozDaSobreposicao {
  const { chamada, naChamada, falando, detalhe, eu } = nucleo.pagina.estado;
  if (chamada.canalId === null) return { emVoz: false, canal: '', pessoas: [] };
  // O apelido é da sala da chamada: noutra, a mesma pessoa pode ter outro.
  const membros = detalhe?.sala.id === chamada.salaId ? detalhe?.membros : [];
  const pessoas = naChamada.map((participante) => {
    const { socketId: sid, usuarioId } = participante;
    const souEu = sid === chamada.meuSocket;
    const quem = (souEu && eu) || membros?.find(({ id }) => id === usuarioId) || participante;
    const { mudo, surdo } = souEu ? chamada : participante;
    return {
      sid,
      nome: quem.usuario,
      cor: quem.cor,
      avatar: fotoDe(usuarioId, quem.avatar),
      falando: falando.has(sid) && !(souEu && mudo),
      mudo,
      surdo,
    };
  });
  return { emVoz: true, canal: voz.nome() || 'Voz', pessoas };
}
