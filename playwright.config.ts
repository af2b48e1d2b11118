/*
 * Runs the `*.spec.ts` files against one Chromium, with locale, time zone and window size fixed so
 * that results do not vary with the machine's settings.
 */
import { defineConfig } from '@playwright/test';

/**
 * With no retries, one failure fails the run. On CI, a forgotten `test.only` is an error too.
 */
export default defineConfig({
  testDir: '.',
  globalSetup: './testes/construcao.mjs',
  testMatch: '**/*.spec.ts',
  testIgnore: ['node_modules/**', 'dist/**'],
  fullyParallel: true,
  workers: process.env.CI ? 4 : undefined,
  retries: 0,
  timeout: 90_000,
  expect: { timeout: 8_000 },
  reporter: [['line']],
  forbidOnly: Boolean(process.env.CI),
  use: {
    locale: 'pt-BR',
    timezoneId: 'America/Sao_Paulo',
    viewport: { width: 1440, height: 900 },
    launchOptions: {
      executablePath: process.env.QUORBEL_CHROMIUM || '/usr/bin/chromium',
      args: [
        '--disable-quic',
        '--disable-background-networking',
        '--disable-component-update',
        '--disable-sync',
        // Microfones e câmeras de mentira, já permitidos.
        '--use-fake-device-for-media-stream',
        '--use-fake-ui-for-media-stream',
        '--allow-loopback-in-peer-connection',
      ],
    },
  },
});
