import {
  type GrupoDeReacao,
  type Mensagem,
  type PessoaPublica,
  type ResumoDaResposta,
  TRECHO_RESPOSTA,
} from '../../../protocolo/registros.ts';
import { cortar } from '../../../regras/texto.ts';

/** O que um aviso do servidor muda numa lista de mensagens. O que não muda continua sendo o mesmo objeto. */
export type Mudanca = (mensagens: readonly Mensagem[]) => Mensagem[];

/** O trecho que as respostas a uma mensagem mostram, campo a campo como o servidor o monta. */
export const resumoParaResposta = (m: Mensagem): ResumoDaResposta => ({
  id: m.id,
  usuario_id: m.usuario_id,
  usuario: m.usuario,
  cor: m.cor,
  avatar: m.avatar,
  texto: cortar(m.texto, TRECHO_RESPOSTA),
  anexo: Boolean(m.anexo_id),
});

/** Uma mensagem que chega duas vezes entra uma só, e no lugar dela: os ids crescem com o tempo. */
export const chegou =
  (nova: Mensagem): Mudanca =>
  (mensagens) => {
    const anterior = mensagens.findLastIndex(({ id }) => id <= nova.id);
    return mensagens[anterior]?.id === nova.id ? [...mensagens] : mensagens.toSpliced(anterior + 1, 0, nova);
  };

export const mudou =
  (nova: Mensagem): Mudanca =>
  (mensagens) =>
    mensagens.map((m) => {
      if (m.id === nova.id) return nova;
      return m.resposta_id === nova.id ? { ...m, resposta: resumoParaResposta(nova) } : m;
    });

export const reagiram =
  (id: number, reacoes: GrupoDeReacao[]): Mudanca =>
  (mensagens) =>
    mensagens.map((m) => (m.id === id ? { ...m, reacoes } : m));

/** Quem escreveu trocou de foto, de cor ou de fundo. O nome é o que a pessoa tem na sala, e fica. */
export const autorMudou =
  ({ id, cor, avatar, fundo }: Pick<PessoaPublica, 'id' | 'cor' | 'avatar' | 'fundo'>): Mudanca =>
  (mensagens) =>
    mensagens.map((m) => (m.usuario_id === id ? { ...m, cor, avatar, fundo } : m));

export const apagaram =
  (id: number): Mudanca =>
  (mensagens) =>
    mensagens.filter((m) => m.id !== id).map((m) => (m.resposta_id === id ? { ...m, resposta: null } : m));
