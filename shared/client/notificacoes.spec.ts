/*
 * Passes arriving messages through `criarNotificacoes` in a real page. The window focus, the sound
 * and the system notification are replaced by fakes, and what happens is written to one list,
 * `ouvidos`, in order.
 */
import { expect, test } from '@playwright/test';
import { abrirBancada } from '../../testes/bancada.ts';

test('cada mensagem nova soa, conta ou notifica conforme o que a pessoa está vendo', async ({ page }) => {
  await abrirBancada(
    page,
    `import { sons } from './shared/client/sons.ts';
     import { criarNotificacoes } from './shared/client/notificacoes.ts';
     const ouvidos = [];
     let naFrente = true;
     document.hasFocus = () => naFrente;
     window.Notification = class { static permission = 'granted'; constructor(titulo, { body }) { ouvidos.push(titulo + ': ' + body); } };
     sons.mensagem = () => ouvidos.push('som');
     const notificacoes = criarNotificacoes({
       euId: () => 'eu', vendo: (sala, canal) => sala === 's' && canal === 'c', silenciada: (sala) => sala === 'muda',
       abrir() {}, aoNaoLida: (sala, canal) => ouvidos.push('+' + sala + '/' + canal), aviso() {},
     });
     window.chegar = (frente, salaId, canal, texto = 'oi', autor = 'bia') => {
       naFrente = frente;
       notificacoes.aoMensagem({ salaId, sala: { nome: 'Sala', tipo: canal ? 'sala' : 'dm', icone: null },
         canal: canal && { id: canal, nome: 'geral' }, mensagem: { id: 1, usuario_id: autor, usuario: 'Bia', texto } });
       return ouvidos.splice(0);
     };`,
  );
  // Each string holds the arguments of `chegar`: whether the window has focus, room, channel, text
  // and author. Room s with channel c is the one being viewed, and a null channel makes it a
  // direct message.
  const casos: [string, string[]][] = [
    ["true, 's', 'c'", []],
    ["true, 't', 'c', 'oi', 'eu'", []],
    ["false, 'muda', 'c'", []],
    ["false, 's', 'c'", ['som', 'Bia · Sala #geral: oi']],
    // Uma rajada faz um som só, mas cada mensagem aparece.
    ["false, 's', 'outro', ''", ['+s/outro', 'Bia · Sala #geral: Mandou uma mensagem.']],
    ["true, 't', 'x'", ['+t/x', 'som']],
    ["false, 'dm', null", ['+dm/null', 'som', 'Bia: oi']],
  ];
  // The cases share one page, so their order counts: the fifth makes no sound because the fourth
  // has just made one for the same room, while the sixth comes from another room and does.
  for (const [chegada, esperado] of casos) {
    expect(await page.evaluate(`window.chegar(${chegada})`), chegada).toEqual(esperado);
  }
});
