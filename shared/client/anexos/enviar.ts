import type { AnexoEnviado } from '../../protocolo/rotas.ts';
import { type Acompanhamento, enviarMidia, nomeNoCabecalho } from '../enviar-arquivo.ts';
import type { Plataforma } from '../nucleo/plataforma.ts';

/** Manda um arquivo para o chat de uma sala. Nenhum tamanho é demais aqui: quem decide é a cota dela, no servidor. */
export async function enviarAnexo(
  servidor: Pick<Plataforma, 'servidor' | 'token'>,
  salaId: string,
  arquivo: File,
  acompanhamento: Acompanhamento = {},
): Promise<AnexoEnviado> {
  const { anexo } = await enviarMidia<{ anexo: AnexoEnviado }>(servidor, {
    caminho: `/salas/${encodeURIComponent(salaId)}/anexos`,
    blob: arquivo,
    emPartes: true,
    cabecalhos: { 'X-Nome': nomeNoCabecalho(arquivo.name || 'arquivo') },
    semTexto: 'Falha ao enviar o arquivo.',
    ...acompanhamento,
  });
  return anexo;
}

const MAX_PREVIAS = 20;
const locais = new Map<string, string>();

/** A imagem que a pessoa acabou de mandar já está aqui: a mensagem dela não a baixa de volta. */
export function guardarPreviaLocal(anexoId: string, arquivo: Blob): void {
  if (!arquivo.type.startsWith('image/')) return;
  locais.set(anexoId, URL.createObjectURL(arquivo));
  const [maisAntiga] = locais;
  if (locais.size <= MAX_PREVIAS || !maisAntiga) return;
  locais.delete(maisAntiga[0]);
  URL.revokeObjectURL(maisAntiga[1]);
}

export const previaLocal = (anexoId: string): string | undefined => locais.get(anexoId);
