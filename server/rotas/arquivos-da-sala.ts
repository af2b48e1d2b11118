import type { LinhaDaSala } from '../../shared/client/protocolo/registros.ts';
import type { OpcoesDasRotas } from './index.ts';

/** O que uma sala excluída deixa no disco; as linhas do banco já foram com ela. */
export const criarArquivosDaSala = ({
  anexos,
  figurinhas,
  midia,
}: Pick<OpcoesDasRotas, 'anexos' | 'figurinhas' | 'midia'>) => ({
  apagar({ id, icone }: Pick<LinhaDaSala, 'id' | 'icone'>): void {
    anexos.apagarDaSala(id);
    figurinhas.apagarDaSala(id);
    midia.remover(icone);
  },
});
