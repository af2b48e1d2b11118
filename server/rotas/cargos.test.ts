/*
 * Counts how many database queries the role routes cost and checks that the count does not grow
 * with the room. The inner measurement builds a room, fills it with members straight through SQL,
 * then sends five role requests over the API and notes the queries behind each. It runs once with
 * 5 people and once with 500 against the same database, and the small run sets the ceiling for the
 * large one.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { subirApi } from '../../testes/api.ts';
import { contarConsultas } from '../../testes/cenario.ts';

let api: Awaited<ReturnType<typeof subirApi>>;
beforeAll(async () => {
  api = await subirApi();
});
afterAll(() => api.fechar());

test('mexer nos cargos não custa mais consultas numa sala de 500 pessoas do que numa de 5', async () => {
  const dona = api.pessoa('dona');
  const consultas = contarConsultas(api.db);
  // OR IGNORE matters because both runs share the accounts: p1 to p4 already exist when the room
  // of 500 is filled.
  const inserir = {
    conta: api.db.prepare(
      `INSERT OR IGNORE INTO usuarios (id, email, usuario, senha_hash, cor, criado_em) VALUES (?, ?, ?, '!', '#000000', 0)`,
    ),
    membro: api.db.prepare('INSERT INTO membros (sala_id, usuario_id, entrou_em) VALUES (?, ?, 0)'),
    posse: api.db.prepare('INSERT INTO membros_cargos (sala_id, usuario_id, cargo_id) VALUES (?, ?, ?)'),
  };
  async function medir(pessoas: number) {
    const pedir = async (metodo: string, caminho: string, corpo?: object) => {
      const resposta = await dona.pedir(metodo, caminho, corpo);
      expect(resposta.status, `${metodo} ${caminho}: ${resposta.corpo.erro}`).toBeLessThan(300);
      return resposta.corpo as { sala: { id: string }; cargo: { id: string } };
    };
    const { sala } = await pedir('POST', '/salas', { nome: 'Turma' });
    const { cargo: antigo } = await pedir('POST', `/salas/${sala.id}/cargos`, { nome: 'Turma' });
    // Starts at 1 because the owner already counts as one person: 5 people means p1 to p4.
    for (let n = 1; n < pessoas; n++) {
      inserir.conta.run(`p${n}`, `p${n}@x.test`, `p${n}`);
      inserir.membro.run(sala.id, `p${n}`);
      inserir.posse.run(sala.id, `p${n}`, antigo.id);
    }
    const feitas: Record<string, number> = {};
    // The counter only runs upwards, so a request's cost is the difference around it; the setup
    // above stays out of the result.
    const contar = async (nome: string, ...pedido: Parameters<typeof pedir>) => {
      const antes = consultas();
      const resposta = await pedir(...pedido);
      feitas[nome] = consultas() - antes;
      return resposta;
    };
    const { cargo } = await contar('criar', 'POST', `/salas/${sala.id}/cargos`, {});
    await contar('mudar', 'PATCH', `/cargos/${cargo.id}`, { nome: 'Monitoria', permissoes: 2 });
    await contar('dar', 'POST', `/salas/${sala.id}/membros/p1/cargos`, { cargoId: cargo.id, sim: true });
    await contar('subir', 'POST', `/cargos/${cargo.id}/mover`, { direcao: 'cima' });
    await contar('excluir', 'DELETE', `/cargos/${cargo.id}`);
    return feitas;
  }
  const pequena = await medir(5);
  // Na cheia os avisos seguidos se juntam, e a conta até diminui.
  for (const [nome, quantas] of Object.entries(await medir(500))) {
    expect(quantas, nome).toBeLessThanOrEqual(pequena[nome] ?? 0);
  }
});
