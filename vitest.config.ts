import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    include: ['**/*.test.ts'],
    exclude: ['node_modules', 'dist'],
    globalSetup: ['testes/construcao.mjs'],
    env: { TZ: 'America/Sao_Paulo' },
    testTimeout: 60_000,
    // Numa máquina ocupada, um segundo não basta para outro processo começar.
    expect: { poll: { timeout: 10_000 } },
  },
});
