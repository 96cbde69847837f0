import {availableParallelism} from 'node:os';
import {defineConfig} from '@playwright/test';

const ELEMENT_WAIT_MS = 15_000;

/** Begun last, these would go on alone at the end. */
const LONG_WALKS = ['**/whole-job.spec.ts', '**/week.spec.ts'];

/** Run by scripts/walks.mjs, which builds the app and finds the browser; each walk serves it for itself. */
export default defineConfig({
  testDir: 'tests/walks',
  outputDir: 'test-results',
  // Projects begin in this order.
  projects: [
    {name: 'long', testMatch: LONG_WALKS},
    {name: 'other', testIgnore: LONG_WALKS},
  ],
  fullyParallel: true,
  // A walk keeps about two cores busy: the page's and the database's.
  workers: Math.max(2, Math.floor(availableParallelism() / 2)),
  // For the longest walk on a busy machine; one that fails gives up at its element.
  timeout: 240_000,
  expect: {timeout: ELEMENT_WAIT_MS, toPass: {timeout: ELEMENT_WAIT_MS}},
  forbidOnly: !!process.env.CI,
  reporter: 'list',
  use: {
    actionTimeout: ELEMENT_WAIT_MS,
    navigationTimeout: 2 * ELEMENT_WAIT_MS,
    viewport: {width: 390, height: 844},
    hasTouch: true,
    locale: 'ru-RU',
    timezoneId: 'Europe/Moscow',
    screenshot: 'only-on-failure',
    launchOptions: {executablePath: process.env.CHROMIUM as string},
  },
});
