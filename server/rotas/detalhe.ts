import { lembrar } from '../../shared/db/lembrar.ts';
import type { StatusDePresenca } from '../../shared/protocolo/registros.ts';
import type { DetalheDaSala, MembroDaSala, Presenca } from '../../shared/protocolo/rotas.ts';
import type { OpcoesDasRotas } from './opcoes.ts';

/** Os campos de um objeto, sem as chaves em volta. */
const campos = (objeto: object): string => JSON.stringify(objeto).slice(1, -1);

const fimDoMembro = (status: StatusDePresenca): Buffer =>
  Buffer.from(`,${campos({ status, online: status !== 'offline' } satisfies Presenca)}}`);
const FINS: Record<StatusDePresenca, Buffer> = {
  online: fimDoMembro('online'),
  ocupado: fimDoMembro('ocupado'),
  ausente: fimDoMembro('ausente'),
  offline: fimDoMembro('offline'),
};

/**
 * O JSON do detalhe de uma sala. Depois de uma queda, 500 pessoas pedem juntas a lista das 500: cada uma já está
 * escrita, e só como ela é vista agora se junta a cada pedido.
 */
export function criarEscritaDoDetalhe(
  { salas, ganchos }: Pick<OpcoesDasRotas, 'salas' | 'ganchos'>,
  membrosDaSala: (salaId: string) => readonly MembroDaSala[],
) {
  const escritos = lembrar(salas.db, (salaId) =>
    membrosDaSala(salaId).map((membro, posicao) => ({
      id: membro.id,
      json: Buffer.from(`${posicao > 0 ? ',' : ''}{${campos(membro)}`),
    })),
  );

  return function escreverDetalhe(detalhe: Omit<DetalheDaSala, 'membros'>): Buffer {
    const ver = ganchos.verAgora();
    return Buffer.concat([
      Buffer.from(`{${campos(detalhe)},"membros":[`),
      ...escritos(detalhe.sala.id).flatMap(({ id, json }) => [json, FINS[ver(id)]]),
      Buffer.from(']}'),
    ]);
  };
}
