import { existsSync, rmSync } from 'node:fs';
import type { Request } from 'express';
import { COTA_CHEIA, LIMITES } from '../../shared/anexos/index.ts';
import { DISCO_CHEIO } from '../../shared/arquivos.ts';
import { mensagemDe } from '../../shared/log.ts';
import type { RespostaDaRota } from '../../shared/protocolo/rotas.ts';
import { disposicaoDe, entregar } from '../arquivos/entregar.ts';
import { lerCorpo, PARTE_MAX, receberInteiro, recusarNoMeio } from '../arquivos/receber.ts';
import type { Contexto } from './contexto.ts';
import { criado, type Resposta, recusar, responder } from './resposta.ts';

function nomeDoArquivo(req: Request): string {
  try {
    return decodeURIComponent(req.get('x-nome') ?? '') || 'arquivo';
  } catch {
    return 'arquivo';
  }
}

/** Os arquivos do chat: mandar, inteiros ou em partes, e buscar de volta. */
export function ligarAnexos({ salas, anexos, quadro, limites, enviosEmPartes, log }: Contexto): void {
  const { daConta, naSala } = quadro;
  const cabe = (bytes: number) => anexos.pasta.cabe(bytes);

  const naoGuardei = (erro: unknown): string => {
    log('error', 'falha ao gravar anexo', { err: mensagemDe(erro) });
    return 'Não consegui guardar o arquivo.';
  };

  function adotar(req: Request, salaId: string, usuarioId: string, temporario: string) {
    // Enquanto o arquivo chegava, a pessoa pode ter sido removida, ou a sala excluída.
    if (!salas.ehMembro(salaId, usuarioId)) {
      rmSync(temporario, { force: true });
      return recusar(404, 'Sala não encontrada.');
    }
    const tipoBruto = req.get('content-type');
    try {
      const guardado = anexos.guardarArquivo({ salaId, usuarioId, nome: nomeDoArquivo(req), tipoBruto, temporario });
      return responder(guardado, 400, ({ anexo }) => {
        log('info', 'anexo recebido', { sala: salaId, tipo: anexo.tipo, bytes: anexo.tamanho });
        return criado({ anexo });
      });
    } catch (erro) {
      return recusar(500, naoGuardei(erro));
    }
  }

  naSala.postEmPartes('/salas/:salaId/anexos/partes', async ({ conta, sala, req, res }) => {
    const parte = await lerCorpo(req, res, PARTE_MAX);
    const recebido = enviosEmPartes.receber(req, conta.id, parte, {
      chave: `sala:${sala.id}`,
      temporario: () => anexos.temporario(),
      limite: anexos.espacoLivre(sala.id),
      grandeDemais: COTA_CHEIA,
      cabe,
      concluir: (temporario) => adotar(req, sala.id, conta.id, temporario),
    });
    // Quem junta as partes não sabe o que elas formam.
    return recebido as Resposta | RespostaDaRota<'POST /salas/:salaId/anexos/partes'>;
  });

  naSala.post('/salas/:salaId/anexos', async ({ conta, sala, req, res }) => {
    const cheio = limites.upload(conta.id);
    if (cheio) return cheio;
    const limite = anexos.espacoLivre(sala.id);
    const recusarCheia = () => recusarNoMeio(req, res, 413, COTA_CHEIA);
    const recusarSemDisco = () => recusarNoMeio(req, res, 507, DISCO_CHEIO);
    const anunciados = Number(req.get('content-length') ?? 0);
    if (anunciados > limite) return recusarCheia();
    if (!cabe(anunciados)) return recusarSemDisco();
    const caminho = anexos.temporario();
    try {
      const fim = await receberInteiro(req, { caminho, limite, cabe });
      if (fim === 'inteiro') return adotar(req, sala.id, conta.id, caminho);
      if (fim === 'grande') return recusarCheia();
      return fim === 'disco cheio' ? recusarSemDisco() : undefined;
    } catch (erro) {
      return recusarNoMeio(req, res, 500, naoGuardei(erro));
    }
  });

  daConta.get('/anexos/limites', () => ({ tamanhoMax: null, cotaPorSala: LIMITES.porSala }));

  daConta.get('/anexos/:id', async ({ conta, de, dados, res }) => {
    const anexo = anexos.buscar(de.id);
    const semAnexo = () => recusar(404, 'Anexo não encontrado.');
    if (!anexo || !salas.leituras.podeAbrirAnexo(anexo, conta.id)) return semAnexo();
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
    if (!existsSync(caminho)) return recusar(404, 'Arquivo não está mais disponível.');
    const { nome, tipo } = anexo;
    const abreNaPagina = /^(image|video|audio)\//.test(tipo);
    const disposicao = disposicaoDe(nome, dados.baixar === '1' || !abreNaPagina);
    return entregar(res, { raiz: anexos.raiz, caminho, tipo, paraSempre: true, disposicao });
  });
}
