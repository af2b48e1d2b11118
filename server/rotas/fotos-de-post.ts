/*
 * Receives the photos of posts, whole or in parts, and serves them back. One loop registers the
 * same pair of upload routes for the light photo and for the original, with the method names and
 * the pixel limit taken from FOTOS. Both ways of uploading write to a temporary file, check its
 * beginning, and finish in adotar, which stores the image and attaches it to the post. Space is
 * measured twice over: the person's own allowance and the room left on the disk.
 */
import type { Request, Response } from 'express';
import { DISCO_CHEIO } from '../../shared/arquivos.ts';
import type { ArquivoLimpo } from '../../shared/formatos/index.ts';
import { mensagemDe } from '../../shared/log.ts';
import { linhaExigida } from '../../shared/protocolo/campos.ts';
import type { RespostaDaRota } from '../../shared/protocolo/rotas.ts';
import { PIXELS_MAX } from '../../shared/regras/imagens.ts';
import { PARTE_MAX, recusarNoMeio } from '../arquivos/receber.ts';
import { Resposta, responder } from '../resposta.ts';
import type { Contexto } from './contexto.ts';

const SEM_PUBLICACAO = 'Publicação não encontrada.';

/** A foto do mural põe a publicação no ar; a original vem depois, uma vez, e só quem a abre a recebe. */
const FOTOS = [
  { foto: 'foto', qual: 'imagem', esperando: 'esperandoFoto', anexar: 'anexarFoto', limite: PIXELS_MAX.aVista },
  {
    foto: 'original',
    qual: 'original',
    esperando: 'esperandoOriginal',
    anexar: 'anexarOriginal',
    limite: PIXELS_MAX.aberta,
  },
] as const;

/** As fotos das publicações, de qualquer tamanho. */
export function ligarFotosDePost(contexto: Contexto): void {
  const { comunidade, midia, quadro, log, recebimento, enviosEmPartes, entregarMidia } = contexto;
  const { publicacoes } = comunidade;
  const { daConta } = quadro;
  const cabe = (bytes: number) => midia.pasta.cabe(bytes);

  for (const { foto, qual, esperando, anexar, limite } of FOTOS) {
    // A function and not a stored value, because the allowance depends on what the person has
    // arriving at that moment.
    const lugarPara = (usuarioId: string, temporario: string) =>
      publicacoes.lugar(qual, usuarioId, midia.pasta.chegandoDe(usuarioId, temporario));

    const adotar = (req: Request, postId: number, usuarioId: string, limpo: ArquivoLimpo) =>
      responder(midia.guardarFotoDePost(limpo, req.get('content-type'), limite), 400, ({ caminho }) => {
        const anexada = publicacoes[anexar](postId, usuarioId, caminho, limpo.bytes);
        // By now the image is already stored. If the post no longer accepts it, the file has to
        // go, or it would stay on disk with no post pointing to it.
        if (!anexada.ok) midia.remover(caminho);
        return responder(anexada, 404, ({ post }) => ({ post }));
      });

    async function receber(req: Request, res: Response, postId: number, usuarioId: string) {
      if (!publicacoes[esperando](postId, usuarioId)) return recusarNoMeio(req, res, 404, SEM_PUBLICACAO);
      const caminho = midia.temporario(usuarioId);
      const lugar = () => lugarPara(usuarioId, caminho);
      // A missing content-length counts as 0 and passes both early checks; the limits given to
      // receberInteiro then do the work while the bytes arrive.
      const anunciados = Number(req.get('content-length') ?? 0);
      const { livre, cheio } = enviosEmPartes.conseguirLugar(usuarioId, anunciados, lugar);
      if (anunciados > livre) return recusarNoMeio(req, res, 413, cheio);
      if (!cabe(anunciados)) return recusarNoMeio(req, res, 507, DISCO_CHEIO);
      let recusa: string | null = null;
      // Leaves the reason in recusa, because receberInteiro gets just a yes or no and the message
      // is needed after it returns.
      const confere = () => {
        recusa = midia.recusaDoComeco(caminho, req.get('content-type'), limite);
        return recusa === null;
      };
      try {
        // This limite is the byte allowance and hides the outer one, in pixels, inside the try
        // block. confere was created outside it and still uses the pixel limit.
        const limite = () => lugar().livre;
        const recebido = await recebimento.receberInteiro(usuarioId, req, { caminho, limite, cabe, confere });
        // Must come before the typeof test: a Resposta is an object too and would be taken for a
        // finished file.
        if (recebido instanceof Resposta) return recebido;
        if (typeof recebido === 'object') return adotar(req, postId, usuarioId, recebido);
        if (recebido === 'disco cheio') return recusarNoMeio(req, res, 507, DISCO_CHEIO);
        if (recebido === 'grande') return recusarNoMeio(req, res, 413, lugar().cheio);
        // With no reason recorded, confere did not turn the image away, and nothing is returned to
        // answer with.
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
      const parte = await recebimento.lerCorpo(conta.id, req, res, PARTE_MAX);
      if (parte instanceof Resposta) return parte;
      const recebido = await enviosEmPartes.receber(req, conta.id, parte, {
        chave: `${anexar}:${postId}`,
        temporario: () => midia.temporario(conta.id),
        lugar: (temporario) => lugarPara(conta.id, temporario),
        cabe,
        recusa: publicacoes[esperando](postId, conta.id) ? null : SEM_PUBLICACAO,
        // Here the reason itself is returned, or null, unlike the boolean confere of the whole
        // upload.
        confere: (temporario) => midia.recusaDoComeco(temporario, req.get('content-type'), limite),
        concluir: (limpo) => adotar(req, postId, conta.id, limpo),
      });
      return recebido as Resposta | RespostaDaRota<'POST /comunidade/posts/:id/foto/partes'>;
    });
  }

  daConta.get('/comunidade/posts/:id/foto', ({ conta, de, dados, res }) => {
    const post = publicacoes.postVisto(linhaExigida(de.id), conta.id);
    // Asking for the original of a post that has none gives the light photo. A post that is not
    // found leaves both undefined, and entregarMidia receives undefined.
    return entregarMidia(res, (dados.original && post?.original) || post?.imagem, dados.v);
  });
}
