import { execFileSync } from 'node:child_process';
import { expect, test } from '@playwright/test';
import { abrirBancada } from '../../../testes/bancada.ts';

/** `NETWORK_IDLE`: o endereço está escolhido, e nada se pede. */
const PARADO = 1;

const gravar = (medidas: string): Buffer =>
  execFileSync('ffmpeg', [
    ...['-v', 'error', '-f', 'lavfi', '-i', `color=s=${medidas}:r=1:d=1`],
    ...['-c:v', 'libvpx', '-deadline', 'realtime', '-cpu-used', '16', '-f', 'webm', '-'],
  ]);

test('de um vídeo nada vem antes de alguém o tocar, e um imenso se baixa', async ({ page }) => {
  const pedidos: string[] = [];
  await page.route('**/api/anexos/*', (rota) => {
    const medidas = rota.request().url().split('/').at(-1) ?? '';
    pedidos.push(medidas);
    return rota.fulfill({ contentType: 'video/webm', body: gravar(medidas) });
  });
  await abrirBancada(
    page,
    `import { renderAnexo } from './shared/client/anexos/mostrar.ts';
     const nucleo = { plataforma: { servidor: '', token: () => null }, tentar: (tarefa) => tarefa };
     for (const medidas of ['640x360', '4864x3584']) {
       const anexo = { anexo_id: medidas, anexo_nome: medidas, anexo_tipo: 'video/webm', anexo_tamanho: 1024 };
       document.body.append(renderAnexo(anexo, nucleo, (fazer) => fazer()));
     }`,
  );
  const videos = page.locator('video');
  const situacao = () =>
    videos.evaluateAll((todos: HTMLVideoElement[]) =>
      todos.map(({ networkState, readyState }) => [networkState, readyState]),
    );
  await expect.poll(situacao).toEqual([
    [PARADO, 0],
    [PARADO, 0],
  ]);
  expect(pedidos).toEqual([]);

  // Um vídeo que sai da página no meio interrompe quem esperava que ele tocasse.
  await videos.evaluateAll((todos: HTMLVideoElement[]) => {
    for (const video of todos) video.play().catch(() => {});
  });
  await expect(page.getByRole('link')).toContainText(['4864x3584']);
  await expect(videos).toHaveCount(1);
  await expect.poll(() => videos.evaluate((video: HTMLVideoElement) => video.videoWidth)).toBe(640);
});
