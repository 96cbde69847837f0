import type {Page} from '@playwright/test';
import {expect} from '@playwright/test';
import {shown} from './opening';

interface Devices {
  /** The user says no to microphone and camera. */
  refused?: boolean;
  /** What the camera sees: a Y4M file. */
  picture?: string;
}

/**
 * Chromium's own microphone, which beeps, and its camera: `test.use(fakeDevices())`. It takes a
 * browser of its own, so it holds for a whole file. The headless shell ignores granted permissions.
 */
export function fakeDevices({refused, picture}: Devices = {}) {
  const args = [
    '--use-fake-device-for-media-stream',
    `--use-fake-ui-for-media-stream${refused ? '=deny' : ''}`,
    ...(picture ? [`--use-file-for-fake-video-capture=${picture}`] : []),
  ];
  return {launchOptions: {executablePath: process.env.CHROMIUM as string, args}};
}

declare global {
  var openedTracks: MediaStreamTrack[];
}

/** Call it before the app opens; gives the way to ask how many microphones and cameras are on. */
export async function watchDevices(page: Page): Promise<() => Promise<number>> {
  await page.addInitScript(() => {
    globalThis.openedTracks = [];
    const open = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
    navigator.mediaDevices.getUserMedia = async wanted => {
      const stream = await open(wanted);
      openedTracks.push(...stream.getTracks());
      return stream;
    };
  });
  return () =>
    page.evaluate(() => openedTracks.filter(track => track.readyState === 'live').length);
}

/** Speaks between two buttons, until the recording's clock shows that a second has passed. */
export async function speak(page: Page, start: string, stop: string): Promise<void> {
  await page.getByRole('button', {name: start, exact: true}).click();
  await expect(shown(page, /^0:(?!00)\d\d$/)).toBeVisible();
  await page.getByRole('button', {name: stop, exact: true}).click();
}

export function filesIn(page: Page, folder: string): Promise<string[]> {
  return page.evaluate(name => app.files.listFiles(`${app.files.documents}${name}/`), folder);
}
