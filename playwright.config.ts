import {defineConfig} from '@playwright/test';

/** Run by scripts/walks.mjs, which builds and serves the app and finds the browser. */
export default defineConfig({
  testDir: 'tests/walks',
  outputDir: 'test-results',
  fullyParallel: true,
  workers: 3,
  // A busy machine takes its time to start a browser.
  timeout: 120_000,
  expect: {timeout: 30_000},
  forbidOnly: !!process.env.CI,
  reporter: 'list',
  use: {
    baseURL: process.env.APP_URL as string,
    viewport: {width: 390, height: 844},
    hasTouch: true,
    locale: 'ru-RU',
    timezoneId: 'Europe/Moscow',
    screenshot: 'only-on-failure',
    launchOptions: {executablePath: process.env.CHROMIUM as string},
  },
});
