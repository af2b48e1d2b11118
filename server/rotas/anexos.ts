/*
 * Receives chat files and serves them back. A file arrives whole in one request or in parts across
 * several, and both ways end in adotar, which checks membership again, hands the temporary file to
 * the anexos service and builds the reply. Space is measured twice over, against the quota and
 * against the disk, before and during the arrival. Downloads go through permission, expiry and
 * existence on disk before anything is delivered.
 */
import { existsSync, rmSync } from 'node:fs';
import type { Request } from 'express';
import { LIMITES } from '../../shared/anexos/index.ts';
import { DISCO_CHEIO } from '../../shared/arquivos.ts';
import type { ArquivoLimpo } from '../../shared/formatos/index.ts';
import { mensagemDe } from '../../shared/log.ts';
import type { RespostaDaRota } from '../../shared/protocolo/rotas.ts';
import { disposicaoDe, entregar } from '../arquivos/entregar.ts';
import { PARTE_MAX, recusarNoMeio } from '../arquivos/receber.ts';
import { criado, Resposta, recusar, responder } from '../resposta.ts';
import type { Contexto } from './contexto.ts';

function nomeDoArquivo(req: Request): string {
  try {
    // The name travels percent-encoded. A malformed sequence such as %E0%A4%A makes the decoding
    // throw, and then, as with a missing or empty header, the name becomes arquivo.
    return decodeURIComponent(req.get('x-nome') ?? '') || 'arquivo';
  } catch {
    return 'arquivo';
  }
}

/** Os arquivos do chat: mandar, inteiros ou em partes, e buscar de volta. */
export function ligarAnexos(contexto: Contexto): void {
  const { salas, anexos, quadro, limites, recebimento, enviosEmPartes, log } = contexto;
  const { daConta, naSala } = quadro;
  const cabe = (bytes: number) => anexos.pasta.cabe(bytes);

  // The cause goes to the log and the returned text goes to the person, so the details of the
  // error stay out of the reply.
  const naoGuardei = (erro: unknown): string => {
    log('error', 'falha ao gravar anexo', { err: mensagemDe(erro) });
    return 'Não consegui guardar o arquivo.';
  };

  function adotar(req: Request, salaId: string, usuarioId: string, limpo: ArquivoLimpo) {
    // Enquanto o arquivo chegava, a pessoa pode ter sido removida, ou a sala excluída.
    if (!salas.ehMembro(salaId, usuarioId)) {
      // Nobody else will adopt the file after this refusal, so it is removed here; force accepts
      // that it may already be gone.
      rmSync(limpo.temporario, { force: true });
      return recusar(404, 'Sala não encontrada.');
    }
    const tipoBruto = req.get('content-type');
    try {
      const guardado = anexos.guardarArquivo({ salaId, usuarioId, nome: nomeDoArquivo(req), tipoBruto, ...limpo });
      return responder(guardado, 400, ({ anexo }) => {
        log('info', 'anexo recebido', { sala: salaId, tipo: anexo.tipo, bytes: anexo.tamanho });
        return criado({ anexo });
      });
    } catch (erro) {
      return recusar(500, naoGuardei(erro));
    }
  }

  naSala.postEmPartes('/salas/:salaId/anexos/partes', async ({ conta, sala, req, res }) => {
    const parte = await recebimento.lerCorpo(conta.id, req, res, PARTE_MAX);
    if (parte instanceof Resposta) return parte;
    // The callbacks belong to the current request, so name and type are read from the headers of
    // the request whose concluir runs. The key ties the parts to this room.
    const recebido = await enviosEmPartes.receber(req, conta.id, parte, {
      chave: `sala:${sala.id}`,
      temporario: () => anexos.temporario(conta.id),
      lugar: (temporario) => anexos.lugar(sala.id, conta.id, temporario),
      cabe,
      concluir: (limpo) => adotar(req, sala.id, conta.id, limpo),
    });
    // Quem junta as partes não sabe o que elas formam.
    return recebido as Resposta | RespostaDaRota<'POST /salas/:salaId/anexos/partes'>;
  });

  naSala.post('/salas/:salaId/anexos', async ({ conta, sala, req, res }) => {
    const cheio = limites.upload(conta.id);
    if (cheio) return cheio;
    const caminho = anexos.temporario(conta.id);
    // A function and not a value, because the free space can change while the file arrives; each
    // use measures it again.
    const lugar = () => anexos.lugar(sala.id, conta.id, caminho);
    const recusarCheia = () => recusarNoMeio(req, res, 413, lugar().cheio);
    const recusarSemDisco = () => recusarNoMeio(req, res, 507, DISCO_CHEIO);
    // A request without a declared length counts as 0 and passes both checks below. What really
    // arrives is still held by limite and cabe during reception.
    const anunciados = Number(req.get('content-length') ?? 0);
    // Refuses before reading the body: with 500 bytes announced and 300 free, the answer is 413 at
    // once.
    if (anunciados > enviosEmPartes.conseguirLugar(conta.id, anunciados, lugar).livre) return recusarCheia();
    if (!cabe(anunciados)) return recusarSemDisco();
    try {
      const recebido = await recebimento.receberInteiro(conta.id, req, { caminho, limite: () => lugar().livre, cabe });
      // This test must come before the typeof one, since a Resposta is also an object and would be
      // adopted as if it were a file.
      if (recebido instanceof Resposta) return recebido;
      if (typeof recebido === 'object') return adotar(req, sala.id, conta.id, recebido);
      if (recebido === 'grande') return recusarCheia();
      // Any other outcome gives undefined, so the route supplies no answer of its own.
      return recebido === 'disco cheio' ? recusarSemDisco() : undefined;
    } catch (erro) {
      return recusarNoMeio(req, res, 500, naoGuardei(erro));
    }
  });

  // There is no limit per file, which null expresses; what counts is the room's quota.
  daConta.get('/anexos/limites', () => ({ tamanhoMax: null, cotaPorSala: LIMITES.porSala }));

  daConta.get('/anexos/:id', async ({ conta, de, dados, res }) => {
    const anexo = anexos.buscar(de.id);
    const semAnexo = () => recusar(404, 'Anexo não encontrado.');
    // A missing file and one the person may not open get the same 404, so the reply does not tell
    // which it was.
    if (!anexo || !salas.leituras.podeAbrirAnexo(anexo, conta.id)) return semAnexo();
    // The row outlives the content, which is what allows a 410 with an explanation in place of a
    // plain 404.
    if (anexo.expirado_em !== null) {
      return recusar(410, 'Esse arquivo expirou: os arquivos ficam 30 dias no servidor.');
    }
    let caminho: string;
    try {
      caminho = anexos.caminho(anexo);
    } catch {
      log('error', 'caminho de anexo inválido', { id: anexo.id });
      return semAnexo();
    }
    // The row can still be valid while the file has left the disk, so this is checked before the
    // delivery starts.
    if (!existsSync(caminho)) return recusar(404, 'Arquivo não está mais disponível.');
    const { nome, tipo } = anexo;
    // An image/png opens in the page unless baixar is 1; an application/pdf is downloaded either
    // way.
    const abreNaPagina = /^(image|video|audio)\//.test(tipo);
    const disposicao = disposicaoDe(nome, dados.baixar === '1' || !abreNaPagina);
    return entregar(res, { raiz: anexos.raiz, caminho, tipo, paraSempre: true, disposicao });
  });
}
