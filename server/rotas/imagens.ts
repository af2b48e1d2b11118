import { existsSync } from 'node:fs';
import type { Response } from 'express';
import { texto } from '../../shared/client/protocolo/campos.ts';
import type { Conta } from '../../shared/contas/index.ts';
import { LIMITES } from '../../shared/midia.ts';
import { entregar } from '../arquivos/entregar.ts';
import { lerCorpo } from '../arquivos/receber.ts';
import type { Contexto, OpcoesDasRotas } from './index.ts';
import { recusar, responder } from './resposta.ts';

/** Uma imagem guardada. O caminho dela é também a versão: pedida por ela, o navegador a guarda por um ano. */
export const criarEntregaDeMidia =
  ({ midia }: Pick<OpcoesDasRotas, 'midia'>) =>
  (res: Response, caminho: string | null | undefined, versao: string | undefined) => {
    const semImagem = () => recusar(404, 'Sem imagem.');
    if (!caminho) return semImagem();
    let noDisco: string;
    try {
      noDisco = midia.caminhoAbsoluto(caminho);
    } catch {
      return semImagem();
    }
    if (!existsSync(noDisco)) return semImagem();
    const paraSempre = versao === caminho;
    return entregar(res, { raiz: midia.raiz, caminho: noDisco, tipo: midia.tipoDe(caminho), paraSempre });
  };

/** As imagens que valem por uma pessoa ou por uma sala. */
export function ligarImagens(contexto: Contexto): void {
  const { contas, salas, midia, quadro, limites, ganchos, log, publico, entregarMidia } = contexto;
  const { daConta, naSala } = quadro;

  /** A conta com a imagem nova, que todos os que convivem com ela veem na hora. */
  function mostrar(conta: Conta | undefined) {
    if (!conta) return recusar(404, 'Sem imagem.');
    ganchos.aoMudarPerfil(conta.id);
    return { usuario: publico(conta) };
  }

  daConta.post('/perfil/avatar', {}, async ({ conta, req, res }) => {
    const imagem = await lerCorpo(req, res, LIMITES.tamanho);
    const cheio = limites.midia(conta.id);
    if (cheio) return cheio;
    return responder(midia.guardarAvatar(imagem, req.get('content-type'), conta.avatar), 400, ({ caminho }) => {
      log('info', 'avatar atualizado', { usuario: conta.usuario });
      return mostrar(contas.definirAvatar(conta.id, caminho));
    });
  });
  daConta.delete('/perfil/avatar', {}, ({ conta }) => {
    midia.remover(conta.avatar);
    return mostrar(contas.definirAvatar(conta.id, null));
  });

  daConta.post('/perfil/capa', {}, async ({ conta, req, res }) => {
    const imagem = await lerCorpo(req, res, LIMITES.tamanho);
    if (!conta.doadorEm) {
      return recusar(403, 'A capa do perfil é exclusiva para doadores. Apoie o Quorbel para liberar.');
    }
    const cheio = limites.midia(conta.id);
    if (cheio) return cheio;
    return responder(midia.guardarCapa(imagem, req.get('content-type'), conta.capa), 400, ({ caminho }) => {
      log('info', 'capa atualizada', { usuario: conta.usuario });
      return mostrar(contas.definirCapa(conta.id, caminho));
    });
  });
  daConta.delete('/perfil/capa', {}, ({ conta }) => {
    midia.remover(conta.capa);
    return mostrar(contas.definirCapa(conta.id, null));
  });

  daConta.get('/avatares/:userId', { v: texto }, ({ de, dados, res }) =>
    entregarMidia(res, contas.buscarUsuario(de.userId ?? '')?.avatar, dados.v),
  );
  daConta.get('/capas/:userId', { v: texto }, ({ de, dados, res }) => {
    const pessoa = contas.buscarUsuario(de.userId ?? '');
    return entregarMidia(res, pessoa?.doadorEm ? pessoa.capa : null, dados.v);
  });

  naSala.post('/salas/:salaId/icone', {}, async ({ conta, sala, req, res }) => {
    const imagem = await lerCorpo(req, res, LIMITES.tamanho);
    const cheio = limites.midia(conta.id);
    if (cheio) return cheio;
    // A imagem de agora só sai do disco depois de a nova ser aceita: quem não pode trocá-la não a apaga.
    return responder(midia.guardarIconeSala(imagem, req.get('content-type')), 400, ({ caminho }) => {
      const troca = salas.definirIcone(sala.id, conta.id, caminho);
      midia.remover(troca.ok ? sala.icone : caminho);
      return responder(troca, 403, ({ sala: nova }) => {
        ganchos.aoMembrosDaSala(sala.id, 'sala:atualizada', { sala: nova });
        return { sala: nova };
      });
    });
  });
  naSala.delete('/salas/:salaId/icone', {}, ({ conta, sala }) =>
    responder(salas.definirIcone(sala.id, conta.id, null), 403, ({ sala: nova }) => {
      midia.remover(sala.icone);
      ganchos.aoMembrosDaSala(sala.id, 'sala:atualizada', { sala: nova });
      return { sala: nova };
    }),
  );
  naSala.get('/salas/:salaId/icone', { t: texto }, ({ sala, dados, res }) => entregarMidia(res, sala.icone, dados.t));
}
