import type { Request, Response } from 'express';
import { DISCO_CHEIO } from '../../shared/arquivos.ts';
import { linhaExigida } from '../../shared/client/protocolo/campos.ts';
import type { RespostaDaRota } from '../../shared/client/protocolo/rotas.ts';
import { mensagemDe } from '../../shared/log.ts';
import { lerCorpo, PARTE_MAX, receberInteiro, recusarNoMeio } from '../arquivos/receber.ts';
import type { Contexto } from './contexto.ts';
import { type Resposta, responder } from './resposta.ts';

/** As fotos das publicações, de qualquer tamanho: a do mural põe a publicação no ar, a original vem depois, uma vez. */
export function ligarFotosDePost(contexto: Contexto): void {
  const { comunidade, midia, quadro, log, enviosEmPartes, entregarMidia } = contexto;
  const { daConta } = quadro;
  const semPublicacao = 'Publicação não encontrada.';
  const cabe = (bytes: number) => midia.pasta.cabe(bytes);

  function ligar(
    foto: 'foto' | 'original',
    espera: typeof comunidade.esperandoFoto,
    anexar: typeof comunidade.anexarFoto,
  ): void {
    function adotar(req: Request, postId: number, usuarioId: string, temporario: string) {
      return responder(midia.guardarFotoDePost(temporario, req.get('content-type')), 400, ({ caminho }) => {
        const anexada = anexar(postId, usuarioId, caminho);
        if (!anexada.ok) midia.remover(caminho);
        return responder(anexada, 404, ({ post }) => ({ post }));
      });
    }

    async function receber(req: Request, res: Response, postId: number, usuarioId: string) {
      if (!espera(postId, usuarioId)) return recusarNoMeio(req, res, 404, semPublicacao);
      if (!cabe(Number(req.get('content-length') ?? 0))) return recusarNoMeio(req, res, 507, DISCO_CHEIO);
      const caminho = midia.temporario();
      let recusa = '';
      const confere = () => {
        recusa = midia.recusaDoComeco(caminho, req.get('content-type')) ?? '';
        return recusa === '';
      };
      try {
        const fim = await receberInteiro(req, { caminho, cabe, confere });
        if (fim === 'inteiro') return adotar(req, postId, usuarioId, caminho);
        if (fim === 'recusado') return recusarNoMeio(req, res, 400, recusa);
        return fim === 'disco cheio' ? recusarNoMeio(req, res, 507, DISCO_CHEIO) : undefined;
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
        chave: `${foto}:${postId}`,
        temporario: () => midia.temporario(),
        cabe,
        recusa: espera(postId, conta.id) ? null : semPublicacao,
        confere: (temporario) => midia.recusaDoComeco(temporario, req.get('content-type')),
        concluir: (temporario) => adotar(req, postId, conta.id, temporario),
      });
      return recebido as Resposta | RespostaDaRota<'POST /comunidade/posts/:id/foto/partes'>;
    });
  }

  ligar(
    'foto',
    (...quem) => comunidade.esperandoFoto(...quem),
    (...dados) => comunidade.anexarFoto(...dados),
  );
  ligar(
    'original',
    (...quem) => comunidade.esperandoOriginal(...quem),
    (...dados) => comunidade.anexarOriginal(...dados),
  );

  daConta.get('/comunidade/posts/:id/foto', ({ conta, de, dados, res }) => {
    const post = comunidade.post(linhaExigida(de.id), conta.id);
    return entregarMidia(res, (dados.original && post?.original) || post?.imagem, dados.v);
  });
}
