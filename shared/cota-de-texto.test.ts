/*
 * Fills one person's daily text quota through ordinary messages, then tries the other ways of
 * writing and expects the same refusal from each. The clock is a variable the test moves, and the
 * count lives in the database, so a second Salas over it sees the same total. The last test
 * replaces the disk check.
 */
import { expect, test } from 'vitest';
import { aceita, criarCenario } from '../testes/cenario.ts';
import { Comunidade } from './comunidade/index.ts';
import { Contas } from './contas/index.ts';
import { CotaDeTexto } from './cota-de-texto.ts';
import { Salas } from './salas/index.ts';

const DIA_MS = 24 * 3_600_000;
const CHEIO = 'Você já escreveu demais por hoje. Amanhã dá para continuar.';

test('o que uma pessoa escreve num dia tem um fim, por qualquer porta, e não recomeça com o servidor', () => {
  // Exactly the start of a day in UTC; the clock stands still until one whole day is added.
  let agora = 1000 * DIA_MS;
  const now = () => agora;
  const { db, salas, entrar } = criarCenario(now);
  for (const id of ['ana', 'bia']) entrar('s', id);
  const comunidade = new Comunidade(db, { contas: new Contas(db, { now }), salas, now });
  // The targets of the later comment, report and edit must be written while there is still room.
  const [deBia] = [comunidade.publicacoes.publicar('bia', 'oi')];
  const primeira = salas.mensagens.enviarMensagem('s', 'ana', 'a primeira');
  if (!deBia.ok || !primeira.ok) throw new Error('nada foi escrito');

  // Each balloon takes 4 bytes, so a message costs 4000 plus the fixed 100, and about 511 fit in
  // 2,097,152.
  const longo = '🎈'.repeat(1000);
  const escrever = (quem: string, texto = longo) => aceita(salas.mensagens.enviarMensagem('s', quem, texto));
  let escritas = 0;
  while (escrever('ana') === true) escritas++;
  // Uses up the remainder with 101-byte entries, until not even one letter fits.
  while (escrever('ana', '.') === true);
  // Muito mais do que alguém escreve, e muito menos do que enche um disco.
  expect([escritas > 300, escritas < 3000]).toEqual([true, true]);
  const enquete = { pergunta: longo, opcoes: ['sim', 'não'], horas: 1 };
  const portas = {
    mensagem: escrever('ana'),
    edicao: aceita(salas.acoes.editarMensagem('s', 'ana', primeira.mensagem.id, longo)),
    enquete: aceita(salas.mensagens.enviarMensagem('s', 'ana', '', null, null, null, { enquete })),
    encaminhada: aceita(salas.mensagens.enviarMensagem('s', 'ana', longo, null, null, null, { encaminhada: true })),
    publicacao: aceita(comunidade.publicacoes.publicar('ana', longo)),
    comentario: aceita(comunidade.conversa.comentar(deBia.post.id, 'ana', longo)),
    denuncia: aceita(comunidade.moderacao.denunciar(deBia.post.id, 'ana', { motivo: 'nudez', detalhe: longo })),
    outroServidor: aceita(new Salas(db, { now }).mensagens.enviarMensagem('s', 'ana', longo)),
  };
  // Keeps the entries that got another answer, so a failure names them.
  expect(Object.entries(portas).filter(([, resposta]) => resposta !== CHEIO)).toEqual([]);
  expect(escrever('bia')).toBe(true);
  agora += DIA_MS;
  expect(escrever('ana')).toBe(true);
});

test('com o disco no fim só os textos curtos entram', () => {
  const { db, entrar } = criarCenario();
  entrar('s', 'ana');
  const { mensagens } = new Salas(db, { cota: new CotaDeTexto(db, { cabe: () => false }) });
  const escrever = (texto: string) => aceita(mensagens.enviarMensagem('s', 'ana', texto));
  // 500 letters "a" are exactly 500 bytes and pass; 251 "ã" are 502 and don't.
  expect([escrever('a'.repeat(500)), escrever('ã'.repeat(251))]).toEqual([
    true,
    'O servidor está quase sem espaço: por enquanto, só cabem textos curtos.',
  ]);
});
