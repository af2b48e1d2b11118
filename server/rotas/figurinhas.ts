/*
 * Lists, adds, removes and serves the stickers of a room. The room routes check the administrator
 * permission before any change, and each successful change sends the whole new list to the room
 * through anunciar. Files are served by a separate account route that carries no room in its path,
 * so it finds the room from the sticker and checks membership itself.
 */
import { existsSync } from 'node:fs';
import { LIMITES } from '../../shared/figurinhas.ts';
import type { LinhaDaSala } from '../../shared/protocolo/registros.ts';
import { tem } from '../../shared/regras/permissoes.ts';
import { textoDoCabecalho } from '../arquivos/cabecalhos.ts';
import { entregar } from '../arquivos/entregar.ts';
import { criado, Resposta, recusar, responder } from '../resposta.ts';
import type { Contexto } from './contexto.ts';

/** As figurinhas de uma sala: quem a cuida põe e tira, todos os membros usam. */
export function ligarFigurinhas({
  salas,
  cargos,
  figurinhas,
  quadro,
  limites,
  recebimento,
  ganchos,
  log,
}: Contexto): void {
  const { daConta, naSala } = quadro;
  const semFigurinha = () => recusar(404, 'Figurinha não encontrada.');
  const cuida = (sala: LinhaDaSala, usuarioId: string) => tem(cargos.permissoesDe(sala.id, usuarioId), 'administrador');
  // Reads the list at the moment of sending, so it must be called after the change has been
  // stored.
  const anunciar = (salaId: string) =>
    ganchos.aoMudarSala(salaId, 'sala:figurinhas', { figurinhas: figurinhas.listar(salaId) });

  naSala.get('/salas/:salaId/figurinhas', ({ conta, sala }) => ({
    figurinhas: figurinhas.listar(sala.id),
    podeGerenciar: cuida(sala, conta.id),
    limites: LIMITES,
  }));

  naSala.post('/salas/:salaId/figurinhas', async ({ conta, sala, req, res }) => {
    // Checked before the body is read, so someone without permission is refused without a whole
    // image being received first.
    if (!cuida(sala, conta.id)) return recusar(403, 'Só o dono ou um admin da sala adiciona figurinhas.');
    const conteudo = await recebimento.lerCorpo(conta.id, req, res, LIMITES.tamanho);
    if (conteudo instanceof Resposta) return conteudo;
    // Enquanto a imagem chegava, a pessoa pode ter deixado de cuidar da sala.
    if (!cuida(sala, conta.id)) return recusar(403, 'Só o dono ou um admin da sala adiciona figurinhas.');
    // Counted only after the body has arrived and permission has been confirmed again, so uploads
    // refused earlier do not reach the limiter.
    const cheio = limites.figurinha(conta.id);
    if (cheio) return cheio;
    const guardada = figurinhas.guardar({
      salaId: sala.id,
      usuarioId: conta.id,
      nome: textoDoCabecalho(req, 'x-nome-figurinha'),
      nomeArquivo: textoDoCabecalho(req, 'x-nome'),
      tipoBruto: req.get('content-type'),
      conteudo,
    });
    return responder(guardada, 400, ({ figurinha }) => {
      log('info', 'figurinha adicionada', { sala: sala.id, bytes: conteudo.length });
      anunciar(sala.id);
      return criado({ figurinha });
    });
  });

  naSala.delete('/salas/:salaId/figurinhas/:figId', ({ conta, sala, de }) => {
    if (!cuida(sala, conta.id)) return recusar(403, 'Só o dono ou um admin da sala apaga figurinhas.');
    // The room id goes along with the sticker id because the permission checked above holds for
    // this room alone.
    if (!figurinhas.remover(sala.id, de.figId)) return semFigurinha();
    anunciar(sala.id);
    return { ok: true };
  });

  daConta.get('/figurinhas/:id', ({ conta, de, res }) => {
    const figurinha = figurinhas.buscar(de.id);
    // An unknown sticker and one from a room the person is not in get the same answer, so the
    // reply does not reveal that the sticker exists.
    if (!figurinha || !salas.ehMembro(figurinha.sala_id, conta.id)) return semFigurinha();
    const caminho = figurinhas.caminho(figurinha);
    if (!existsSync(caminho)) return semFigurinha();
    // Served as permanent: no route here replaces the image of an existing sticker, a new one is
    // added instead.
    return entregar(res, { raiz: figurinhas.raiz, caminho, tipo: figurinha.tipo, paraSempre: true });
  });
}
