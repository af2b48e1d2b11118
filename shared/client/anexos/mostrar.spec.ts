/*
 * Records real videos with ffmpeg and renders them with `renderAnexo`, checking that the huge one
 * becomes a download link while the small one stays a player. The dimensions serve as attachment
 * id, so the route reads from the URL what to record.
 */
import { execFileSync } from 'node:child_process';
import { expect, test } from '@playwright/test';
import { abrirBancada } from '../../../testes/bancada.ts';

/**
 * One second at one frame per second, written to standard output and returned as a buffer.
 */
const gravar = (medidas: string): Buffer =>
  execFileSync('ffmpeg', [
    ...['-v', 'error', '-f', 'lavfi', '-i', `color=s=${medidas}:r=1:d=1`],
    ...['-c:v', 'libvpx', '-deadline', 'realtime', '-cpu-used', '16', '-f', 'webm', '-'],
  ]);

test('um vídeo imenso se baixa, em vez de encher a memória de quem só passa pela conversa', async ({ page }) => {
  await page.route('**/api/anexos/*', (rota) =>
    rota.fulfill({ contentType: 'video/webm', body: gravar(rota.request().url().split('/').at(-1) ?? '') }),
  );
  await abrirBancada(
    page,
    `import { renderAnexo } from './shared/client/anexos/mostrar.ts';
     const nucleo = { plataforma: { servidor: '', token: () => null }, trazer: (tarefa) => tarefa };
     for (const medidas of ['640x360', '4864x3584']) {
       const anexo = { anexo_id: medidas, anexo_nome: medidas, anexo_tipo: 'video/webm', anexo_tamanho: 1024 };
       document.body.append(renderAnexo(anexo, nucleo, (fazer) => fazer()));
     }`,
  );
  // Both attachments declare 1024 bytes, so the dimensions decide, not the file size.
  await expect(page.getByRole('link')).toContainText(['4864x3584']);
  const videos = page.locator('video');
  await expect(videos).toHaveCount(1);
  // Polled because `videoWidth` is 0 until the metadata loads.
  await expect.poll(() => videos.evaluate((video: HTMLVideoElement) => video.videoWidth)).toBe(640);
});
