/*
 * Measures how much script time the page spends opening two sections of a room's settings when the
 * room is large. It creates the room through the API, fills it with rows written straight to the
 * database, and only then loads the page. Each round reads a running counter before and after a
 * series of clicks, and the difference is the result. Browser and server are closed even when a
 * round fails.
 */
import { abrirPessoa, pedirComo } from '../../testes/pessoas.ts';
import { subirServidor } from '../../testes/servidor.ts';
import { abrirNavegador } from '../navegador.ts';
import { medir } from './quadro.ts';

const [MEMBROS, CARGOS, CANAIS] = [500, 30, 40];

const servidor = await subirServidor();
const navegador = await abrirNavegador();
try {
  const ana = await abrirPessoa(navegador, servidor.url, 'Ana', '/version');
  const { sala } = await pedirComo<{ sala: { id: string } }>(ana, 'POST', '/salas', { nome: 'Cheia' });
  const contar = (quantos: number) =>
    `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${quantos})`;
  // Ana already exists, so 499 rows, p1 to p499, bring the room to the 500 members awaited below.
  servidor.gravar(
    `${contar(MEMBROS - 1)} INSERT INTO usuarios (id, email, usuario, senha_hash, cor, criado_em)
     SELECT 'p' || i, 'p' || i || '@x.test', 'Pessoa ' || i, '!', '#3366cc', 0 FROM n`,
  );
  servidor.gravar(
    `${contar(MEMBROS - 1)} INSERT INTO membros (sala_id, usuario_id, entrou_em) SELECT ?, 'p' || i, 0 FROM n`,
    sala.id,
  );
  servidor.gravar(
    `${contar(CARGOS)} INSERT INTO cargos (id, sala_id, nome, cor, posicao, criado_em)
     SELECT 'c' || i, ?, 'Cargo ' || i, '#cc6633', i, 0 FROM n`,
    sala.id,
  );
  // Each person gets up to two roles, from k = 1 and k = 7: p1 gets c2 and c8. For p5 both give
  // c6, and GROUP BY keeps a single row.
  servidor.gravar(
    `${contar(MEMBROS - 1)} INSERT INTO membros_cargos (sala_id, usuario_id, cargo_id)
     SELECT ?, 'p' || i, 'c' || ((i * k) % ${CARGOS} + 1) FROM n, (SELECT 1 AS k UNION ALL SELECT 7)
     GROUP BY i, (i * k) % ${CARGOS}`,
    sala.id,
  );
  servidor.gravar(
    `${contar(CANAIS - 2)} INSERT INTO canais (id, sala_id, nome, tipo, posicao, criado_em)
     SELECT 'k' || i, ?, 'canal-' || i, 'texto', i, 0 FROM n`,
    sala.id,
  );
  await ana.goto(`${servidor.url}/app?sala=${sala.id}`);
  await ana.getByText(`Membros — ${MEMBROS}`).waitFor();

  const medidor = await ana.context().newCDPSession(ana);
  // O tempo da própria página: o que a máquina faz ao lado não conta.
  await medidor.send('Performance.enable', { timeDomain: 'threadTicks' });
  async function ateAgora(): Promise<number> {
    const { metrics } = await medidor.send('Performance.getMetrics');
    // The counter is in seconds and becomes milliseconds; a missing metric gives NaN rather than a
    // false zero.
    return 1000 * (metrics.find(({ name }) => name === 'ScriptDuration')?.value ?? Number.NaN);
  }
  /** Do clique no menu até a seção desenhada, e de volta à sala. */
  async function abrir(secao: string): Promise<number> {
    const antes = await ateAgora();
    await ana.evaluate(async (id) => {
      document.querySelector<HTMLElement>('#titulo-sala')?.click();
      document.querySelector<HTMLElement>('.aj-menu button:nth-of-type(2)')?.click();
      while (!document.querySelector('.aj-fundo')) await new Promise((pronto) => setTimeout(pronto, 5));
      document.querySelector<HTMLElement>(`.aj-nav [data-id="${id}"]`)?.click();
      await new Promise(requestAnimationFrame);
      // 30 is the number of roles, the shorter of the two lists, so an unfinished section fails
      // instead of counting as a fast one.
      if (document.querySelectorAll('.tabela-linha').length < 30) throw new Error('a seção não abriu');
      document.querySelector<HTMLElement>('.aj-fechar button')?.click();
    }, secao);
    return (await ateAgora()) - antes;
  }
  for (const [id, secao] of [
    ['cargos', 'Cargos'],
    ['membros', 'Membros'],
  ] as const) {
    // One opening outside the measurement, so first-time work does not enter the rounds.
    await abrir(id);
    await medir({
      nome: `abrir as configurações em ${secao}, com ${MEMBROS} membros, ${CARGOS} cargos e ${CANAIS} canais`,
      teto: 100,
      unidade: ' ms',
      rodada: () => abrir(id),
    });
  }
} finally {
  await navegador.close();
  await servidor.parar();
}
