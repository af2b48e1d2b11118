import type { AcessoAoCanal, Canal, LinhaDeCanal, RegrasDoCanal } from '../protocolo/registros.ts';
import { CanaisBase } from './base.ts';
import { type Concessao, direitos, type Fatos, ignoraRegras } from './direitos.ts';
import { type ConcessaoAoCargo, lerConcessoes, lerSala } from './sala-lida.ts';

type CanalOuId = LinhaDeCanal | string;

function regrasDe(canal: LinhaDeCanal, concessoes: readonly ConcessaoAoCargo[]): RegrasDoCanal {
  const cargosCom = (passo: keyof Concessao) =>
    concessoes.filter((concessao) => concessao[passo]).map(({ cargo_id }) => cargo_id);
  return {
    verRestrito: Boolean(canal.ver_restrito),
    acessoRestrito: Boolean(canal.acesso_restrito),
    escritaRestrita: Boolean(canal.escrita_restrita),
    ver: cargosCom('ver'),
    acessar: cargosCom('acessar'),
    escrever: cargosCom('escrever'),
  };
}

function comoVe(canal: LinhaDeCanal, acesso: AcessoAoCanal, concessoes: readonly ConcessaoAoCargo[]): Canal {
  return {
    id: canal.id,
    sala_id: canal.sala_id,
    nome: canal.nome,
    tipo: canal.tipo,
    posicao: canal.posicao,
    criado_em: canal.criado_em,
    categoria_id: canal.categoria_id,
    privado: Boolean(canal.ver_restrito),
    restrito: Boolean(canal.acesso_restrito),
    somenteLeitura: canal.tipo === 'texto' && Boolean(canal.escrita_restrita),
    topico_de: canal.topico_de,
    bloqueado: !acesso.acessar,
    podeEscrever: acesso.escrever,
    gerenciar: acesso.gerenciar,
    ...(acesso.gerenciar && { regras: regrasDe(canal, concessoes) }),
  };
}

const restrito = (canal: LinhaDeCanal, passo: 'ver' | 'acessar'): boolean =>
  Boolean(canal.ver_restrito || (passo === 'acessar' && canal.acesso_restrito));

/** O passo mais alto que a pessoa alcança em cada canal, e se cuida dele: com tudo igual, a lista é a mesma. */
const assinatura = (acessos: readonly AcessoAoCanal[]): string =>
  acessos
    .map(({ ver, acessar, escrever, gerenciar }) => {
      const passo = escrever ? 'e' : acessar ? 'a' : ver ? 'v' : '-';
      return gerenciar ? `${passo}+` : passo;
    })
    .join('');

/** Quem vê, entra, escreve e cuida de cada canal. */
export class CanaisComAcesso extends CanaisBase {
  private readonly ponto: Fatos = {
    buscar: (canalId) => this.buscar(canalId),
    papelDe: (salaId, usuarioId) => this.salas.papelDe(salaId, usuarioId),
    gerenciaCanais: (salaId, usuarioId) => this._podeGerenciar(salaId, usuarioId),
    regrasDoMembro: (canal, usuarioId) => this._regrasDoMembro(canal, usuarioId),
  };

  private _regrasDoMembro(canal: LinhaDeCanal, usuarioId: string): Concessao[] {
    return this.db
      .prepare<Concessao>(
        `SELECT cc.ver, cc.acessar, cc.escrever FROM canais_cargos cc JOIN membros_cargos mc ON mc.cargo_id = cc.cargo_id
         WHERE cc.canal_id = ? AND mc.sala_id = ? AND mc.usuario_id = ?`,
      )
      .all(canal.id, canal.sala_id, usuarioId);
  }

  protected _ignoraRegras(canal: LinhaDeCanal, usuarioId: string): boolean {
    return ignoraRegras(canal, usuarioId, this.ponto);
  }

  private achar(canal: CanalOuId | null | undefined): LinhaDeCanal | undefined {
    return typeof canal === 'object' && canal ? canal : this.buscar(canal);
  }

  acesso(canal: CanalOuId | null | undefined, usuarioId: string): AcessoAoCanal {
    return direitos(this.achar(canal), usuarioId, this.ponto);
  }

  podeVer(canal: CanalOuId, usuarioId: string): boolean {
    return this.acesso(canal, usuarioId).ver;
  }

  podeAcessar(canal: CanalOuId, usuarioId: string): boolean {
    return this.acesso(canal, usuarioId).acessar;
  }

  podeEscrever(canal: CanalOuId, usuarioId: string): boolean {
    return this.acesso(canal, usuarioId).escrever;
  }

  /** O canal, se a pessoa pode entrar nele. Para os outros ele não existe. */
  doMembro(canalId: string, usuarioId: string): LinhaDeCanal | undefined {
    const canal = this.buscar(canalId);
    return canal && this.podeAcessar(canal, usuarioId) ? canal : undefined;
  }

  regras(canalId: string): RegrasDoCanal | undefined {
    const canal = this.buscar(canalId);
    return canal && this.regrasGuardadas(canal);
  }

  protected regrasGuardadas(canal: LinhaDeCanal): RegrasDoCanal {
    return regrasDe(canal, lerConcessoes(this.db, [canal.id]));
  }

  /**
   * Os membros a quem um evento do canal não deve chegar. Roda a cada mensagem: num canal aberto responde sem ler
   * ninguém, e num restrito lê a sala de uma vez.
   */
  quemNaoPode(canalOuId: CanalOuId, passo: 'ver' | 'acessar' = 'acessar'): string[] {
    const canal = this.achar(canalOuId);
    if (!canal) return [];
    if (canal.topico_de !== null) return this.quemNaoPode(canal.topico_de, passo);
    if (!restrito(canal, passo)) return [];
    const sala = lerSala(this.db, this.salas, canal.sala_id, [canal]);
    return sala.membros.filter((pessoa) => !direitos(canal, pessoa, sala)[passo]);
  }

  /**
   * O mesmo para vários canais de voz de uma sala, lida uma vez só: por canal, quem não pode dar o passo. Um canal
   * aberto a todos não aparece.
   */
  impedidosNaVoz(salaId: string, emUso: ReadonlySet<string>, passo: 'ver' | 'acessar'): Map<string, Set<string>> {
    const restritos =
      emUso.size > 0 ? this.listar(salaId).filter((canal) => emUso.has(canal.id) && restrito(canal, passo)) : [];
    if (restritos.length === 0) return new Map();
    const sala = lerSala(this.db, this.salas, salaId, restritos);
    return new Map(
      restritos.map((canal) => [
        canal.id,
        new Set(sala.membros.filter((pessoa) => !direitos(canal, pessoa, sala)[passo])),
      ]),
    );
  }

  listarPara(salaId: string, usuarioId: string): Canal[] {
    return this.listas(salaId, usuarioId).get(usuarioId) ?? [];
  }

  /**
   * Os canais como cada membro os vê. Quem vê o mesmo recebe a mesma lista, o próprio objeto: um aviso à sala
   * monta e empacota uma vez cada lista diferente, e não uma por pessoa.
   */
  listarParaTodos(salaId: string): Map<string, Canal[]> {
    return this.listas(salaId);
  }

  private listas(salaId: string, usuarioId?: string): Map<string, Canal[]> {
    const canais = this.listar(salaId);
    const sala = lerSala(this.db, this.salas, salaId, canais, usuarioId);
    const diferentes = new Map<string, Canal[]>();
    const listaDe = (pessoa: string): Canal[] => {
      const acessos = canais.map((canal) => direitos(canal, pessoa, sala));
      const chave = assinatura(acessos);
      const pronta = diferentes.get(chave);
      if (pronta) return pronta;
      const lista = canais.flatMap((canal, indice) => {
        const acesso = acessos[indice];
        return acesso?.ver ? [comoVe(canal, acesso, sala.concessoes(canal.id))] : [];
      });
      diferentes.set(chave, lista);
      return lista;
    };
    return new Map(sala.membros.map((pessoa) => [pessoa, listaDe(pessoa)]));
  }

  /** O canal de texto em que a sala abre: o primeiro, ou o primeiro em que a pessoa pode entrar. */
  padraoDeTexto(salaId: string, usuarioId?: string): LinhaDeCanal | undefined {
    const canais = this.listar(salaId).filter(({ tipo, topico_de }) => tipo === 'texto' && topico_de === null);
    if (usuarioId === undefined) return canais[0];
    const sala = lerSala(this.db, this.salas, salaId, canais, usuarioId);
    return canais.find((canal) => direitos(canal, usuarioId, sala).acessar);
  }
}
