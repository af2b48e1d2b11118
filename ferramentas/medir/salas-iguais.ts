/*
 * Builds a throwaway database with one room per requested size, each holding the same run of
 * messages, and starts a server on it. The caller gets the server's address, the room ids in the
 * order of the sizes, and a way to open a browser context already signed in as the first person.
 * The data goes in within a single transaction, and this connection is closed before the server
 * opens the same file. Everything sits in one temporary folder that lasts until the caller stops
 * the server.
 */
import { copyFileSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Browser, BrowserContext, ViewportSize } from '@playwright/test';
import { COOKIE } from '../../server/sessao.ts';
import { transacao } from '../../shared/db/banco.ts';
import { abrir } from '../../shared/db/index.ts';
import { semNovidades } from '../../testes/pessoas.ts';
import { subirServidor } from '../../testes/servidor.ts';
import { criarPessoa, criarSala } from '../../testes/tempo-real.ts';

const MENSAGENS = 300;
const POR_LER = 200;
const MINUTO_MS = 60_000;

/**
 * Um servidor com salas iguais em tudo, menos em quantas pessoas têm. Metade delas tem foto, e uma, que participa
 * de todas, ainda não leu o fim da conversa.
 */
export async function subirSalas(tamanhos: readonly number[]) {
  const pasta = mkdtempSync(join(tmpdir(), 'quorbel-medir-'));
  const arquivo = join(pasta, 'q.db');
  const fotos = join(pasta, 'midia', 'perfil');
  mkdirSync(fotos, { recursive: true });
  const db = abrir(arquivo);
  // People are shared between rooms: the list is as long as the largest size and each room takes a
  // prefix of it. Sizes 10 and 50 create 50 people, and the first 10 are in both rooms.
  const ids = Array.from({ length: Math.max(...tamanhos) }, (_, numero) => `pessoa-${numero}`);
  const { token, salas } = transacao(db, () => {
    const [minha = ''] = ids.map((id) => criarPessoa(db, id));
    for (const [numero, id] of ids.entries()) {
      if (numero % 2 === 0) continue;
      copyFileSync('public/favicon.png', join(fotos, `${id}.png`));
      db.prepare('UPDATE usuarios SET avatar = ? WHERE id = ?').run(`perfil/${id}.png`, id);
    }
    const escrever = db.prepare(
      'INSERT INTO mensagens (sala_id, canal_id, usuario_id, texto, criado_em) VALUES (?, ?, ?, ?, ?)',
    );
    const criadas = tamanhos.map((tamanho) => {
      const { id, texto } = criarSala(db, ...ids.slice(0, tamanho));
      db.prepare('UPDATE salas SET nome = ? WHERE id = ?').run(`Sala de ${tamanho}`, id);
      for (let n = 0; n < MENSAGENS; n++) {
        // Message 0 is dated 300 minutes ago and message 299 one minute ago, so dates rise with
        // the insertion order and stay in the past.
        const quando = Date.now() - (MENSAGENS - n) * MINUTO_MS;
        // Authors rotate over positions 1 to 40, so the signed-in person writes nothing. The
        // largest size has to reach 41, or the author falls back to an empty string.
        const { lastInsertRowid } = escrever.run(id, texto, ids[1 + (n % 40)] ?? '', `mensagem ${n}`, quando);
        if (n === MENSAGENS - POR_LER) {
          db.prepare('INSERT INTO leituras VALUES (?, ?, ?)').run(ids[0] ?? '', texto, Number(lastInsertRowid));
        }
      }
      return id;
    });
    return { token: minha, salas: criadas };
  });
  db.close();
  const servidor = await subirServidor({ DB_PATH: arquivo });
  return {
    url: servidor.url,
    salas,
    /** Um navegador que nunca viu a página, com a sessão aberta. */
    async entrar(navegador: Browser, viewport: ViewportSize): Promise<BrowserContext> {
      const contexto = await navegador.newContext({ viewport });
      await semNovidades(contexto);
      await contexto.addCookies([{ name: COOKIE, value: token, url: servidor.url }]);
      return contexto;
    },
    async parar() {
      // The server goes first because its database lives in the folder removed next.
      await servidor.parar();
      rmSync(pasta, { recursive: true, force: true });
    },
  };
}
