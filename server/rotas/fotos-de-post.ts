import type { Request, Response } from 'express';
import { DISCO_CHEIO } from '../../shared/arquivos.ts';
import { mensagemDe } from '../../shared/log.ts';
import { linhaExigida } from '../../shared/protocolo/campos.ts';
import type { RespostaDaRota } from '../../shared/protocolo/rotas.ts';
import { lerCorpo, PARTE_MAX, receberInteiro, recusarNoMeio } from '../arquivos/receber.ts';
import type { Contexto } from './contexto.ts';
import { type Resposta, responder } from './resposta.ts';

const SEM_PUBLICACAO = 'Publicação não encontrada.';

/** A foto do mural põe a publicação no ar; a original vem depois, uma vez. */
const FOTOS = [
  { foto: 'foto', esperando: 'esperandoFoto', anexar: 'anexarFoto' },
  { foto: 'original', esperando: 'esperandoOriginal', anexar: 'anexarOriginal' },
] as const;

/** As fotos das publicações, de qualquer tamanho. */
export function ligarFotosDePost(contexto: Contexto): void {
  const { comunidade, midia, quadro, log, enviosEmPartes, entregarMidia } = contexto;
  const { publicacoes } = comunidade;
  const { daConta } = quadro;
  const cabe = (bytes: number) => midia.pasta.cabe(bytes);

  for (const { foto, esperando, anexar } of FOTOS) {
    const adotar = (req: Request, postId: number, usuarioId: string, temporario: string) =>
      responder(midia.guardarFotoDePost(temporario, req.get('content-type')), 400, ({ caminho }) => {
        const anexada = publicacoes[anexar](postId, usuarioId, caminho);
        if (!anexada.ok) midia.remover(caminho);
        return responder(anexada, 404, ({ post }) => ({ post }));
      });

    async function receber(req: Request, res: Response, postId: number, usuarioId: string) {
      if (!publicacoes[esperando](postId, usuarioId)) return recusarNoMeio(req, res, 404, SEM_PUBLICACAO);
      if (!cabe(Number(req.get('content-length') ?? 0))) return recusarNoMeio(req, res, 507, DISCO_CHEIO);
      const caminho = midia.temporario();
      let recusa: string | null = null;
      const confere = () => {
        recusa = midia.recusaDoComeco(caminho, req.get('content-type'));
        return recusa === null;
      };
      try {
        const fim = await receberInteiro(req, { caminho, cabe, confere });
        if (fim === 'inteiro') return adotar(req, postId, usuarioId, caminho);
        if (fim === 'disco cheio') return recusarNoMeio(req, res, 507, DISCO_CHEIO);
        return recusa === null ? undefined : recusarNoMeio(req, res, 400, recusa);
      } catch (erro) {
        log('error', 'falha ao gravar foto', { err: mensagemDe(erro) });
        return recusarNoMeio(req, res, 400, 'Não consegui receber a imagem.');
      }
    }

    daConta.post(`/comunidade/posts/:id/${foto}`, ({ conta, de, req, res }) =>
      receber(req, res, linhaExigida(de.id), conta.id),
    );
    daConta.postEmPartes(`/comunidade/posts/:id/${foto}/partes`, async ({ conta, de, req, res }) => {
      const postId = linhaExigida(de.id);
      const parte = await lerCorpo(req, res, PARTE_MAX);
      const recebido = enviosEmPartes.receber(req, conta.id, parte, {
        chave: `${anexar}:${postId}`,
        temporario: () => midia.temporario(),
        cabe,
        recusa: publicacoes[esperando](postId, conta.id) ? null : SEM_PUBLICACAO,
        confere: (temporario) => midia.recusaDoComeco(temporario, req.get('content-type')),
        concluir: (temporario) => adotar(req, postId, conta.id, temporario),
      });
      return recebido as Resposta | RespostaDaRota<'POST /comunidade/posts/:id/foto/partes'>;
    });
  }

  daConta.get('/comunidade/posts/:id/foto', ({ conta, de, dados, res }) => {
    const post = publicacoes.postVisto(linhaExigida(de.id), conta.id);
    return entregarMidia(res, (dados.original && post?.original) || post?.imagem, dados.v);
  });
}
