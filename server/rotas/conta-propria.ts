import type { Conta } from '../../shared/contas/index.ts';
import * as fundador from '../../shared/fundador.ts';
import type { ContaPropria } from '../../shared/protocolo/registros.ts';
import type { OpcoesDasRotas } from './opcoes.ts';
import { cadastroIncompleto } from './quadro.ts';

/** O registro da conta como só a dona vê. Sai daqui e de nenhum outro lugar. */
export const criarPublico =
  ({
    contas,
    doacoes,
    loja,
    eventos,
    feedbacks,
  }: Pick<OpcoesDasRotas, 'contas' | 'doacoes' | 'loja' | 'eventos' | 'feedbacks'>) =>
  (conta: Conta): ContaPropria => ({
    id: conta.id,
    usuario: conta.usuario,
    codigo: conta.codigo,
    cor: conta.cor,
    email: conta.email,
    avatar: conta.avatar,
    // Capa e som de entrada são de quem já doou, mesmo com o arquivo guardado.
    capa: conta.doadorEm ? conta.capa : null,
    somEntrada: conta.doadorEm ? conta.somEntrada : null,
    status: conta.status || 'online',
    xp: conta.xp,
    vozSegundos: conta.vozSegundos,
    fundo: conta.fundo,
    bio: conta.bio,
    atividadeVisivel: conta.atividadeVisivel !== 0,
    doou: conta.doadorEm !== null,
    doadorTag: conta.doadorEm !== null && conta.doadorTag === 1,
    doadorNivel: conta.doadorNivel,
    doadorCentavos: conta.doadorCentavos,
    admin: doacoes.ehAdmin(conta),
    fundador: fundador.eh(conta.id),
    nomeCompleto: conta.nomeCompleto,
    nascimento: conta.nascimento,
    cadastroIncompleto: cadastroIncompleto(conta),
    steam: Boolean(conta.steamId),
    steamConta: conta.steamId ? { id: conta.steamId, nome: conta.steamNome } : null,
    steamTag: Boolean(conta.steamId) && conta.steamMostrar === 1,
    parceiro: conta.parceiroEm !== null,
    feedbacksNovos: fundador.eh(conta.id) ? feedbacks.novos() : 0,
    especiais: contas.perfil.especiaisDe(conta.id),
    presentesNovos: contas.perfil.presentesNaoVistos(conta.id),
    lojaNovidades: loja.novidadesPara(conta.id),
    porAgradecer: doacoes.porAgradecer(conta.id),
    evento: eventos.paraUsuario(conta.id),
    pontos: conta.pontos,
  });
