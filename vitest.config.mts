import {fileURLToPath} from 'node:url';
import {defineConfig} from 'vitest/config';

export default defineConfig({
  resolve: {alias: {'#': fileURLToPath(new URL('./src', import.meta.url))}},
  test: {
    include: ['src/**/*.test.ts', 'stand-in/**/*.test.ts', 'tests/**/*.test.ts'],
    // Business days are local days: a fixed zone east of Greenwich shows every mix-up with UTC.
    env: {TZ: 'Europe/Moscow'},
    // The random sequences take seconds on a machine that has other work.
    testTimeout: 60_000,
    setupFiles: ['tests/idle.ts'],
  },
});
