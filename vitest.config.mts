import {readdirSync, readFileSync} from 'node:fs';
import {fileURLToPath} from 'node:url';
import {defineConfig} from 'vitest/config';

const SRC = fileURLToPath(new URL('./src', import.meta.url));

/** The other tests share their modules, which saves loading them for each file. */
const MOCKING = readdirSync(SRC, {recursive: true, encoding: 'utf8'})
  .filter(file => file.endsWith('.test.ts'))
  .filter(file => readFileSync(`${SRC}/${file}`, 'utf8').includes('vi.mock('))
  .map(file => `src/${file.replaceAll('\\', '/')}`);

export default defineConfig({
  resolve: {alias: {'#': SRC}},
  test: {
    // Business days are local days: a fixed zone east of Greenwich shows every mix-up with UTC.
    env: {TZ: 'Europe/Moscow'},
    // The random sequences take seconds, but minutes on a machine that has other work.
    testTimeout: 300_000,
    setupFiles: ['tests/idle.ts'],
    projects: [
      {
        extends: true,
        test: {
          name: 'shared',
          include: ['{src,stand-in,tests}/**/*.test.ts'],
          exclude: MOCKING,
          isolate: false,
        },
      },
      {extends: true, test: {name: 'mocking', include: MOCKING}},
    ],
  },
});
