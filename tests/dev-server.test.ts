/*
 * Starts the development server as a child process and checks over HTTP what it gives away.
 * `startDevelopment` gathers the output, from which the test reads the server's addresses. An
 * ordinary asset must load, files of the state folder must not, and the port must stay silent on
 * the machine's outside IPv4 addresses.
 */
import {spawn} from 'node:child_process';
import {mkdtempSync, rmSync, writeFileSync} from 'node:fs';
import {networkInterfaces} from 'node:os';
import path from 'node:path';
import {expect, onTestFinished, test, vi} from 'vitest';

const ROOT = path.join(import.meta.dirname, '..');

/** Runs `npm run dev` with a state folder inside the project; gives what it has printed so far. */
function startDevelopment() {
  const state = mkdtempSync(path.join(ROOT, '.stand-in-'));
  const child = spawn(process.execPath, ['scripts/start.mjs', '--dev'], {
    cwd: ROOT,
    env: {...process.env, NODE_ENV: 'development', PORT: '0', STAND_IN_DIR: state},
  });
  // Listened for from the start, so that an early exit isn't missed and the cleanup can't hang on
  // it.
  const exit = new Promise(resolve => child.once('exit', resolve));
  let printed = '';
  for (const stream of [child.stdout, child.stderr]) {
    stream.on('data', part => (printed += String(part)));
  }
  // The folder goes only after the child has ended, as a living server could still write to it.
  onTestFinished(async () => {
    child.kill();
    await exit;
    rmSync(state, {recursive: true});
  });
  // Undefined until the line is printed, which lets `waitUntil` poll it.
  return {state, url: (before: string) => new RegExp(`${before} (http://\\S+)`).exec(printed)?.[1]};
}

/**
 * Null means no HTTP answer at all; a refusal such as 404 still comes as a number.
 */
const statusOf = (url: string) =>
  fetch(url).then(
    ({status}) => status,
    () => null,
  );

test('the development server gives its state to nobody, and the network nothing', async () => {
  const {state, url} = startDevelopment();
  writeFileSync(path.join(state, 'photo.png'), 'png');
  const patience = {timeout: 50_000, interval: 200};
  const app = await vi.waitUntil(() => url('your changes:'), patience);
  const asset = (file: string) => `${app}/assets/${path.relative(ROOT, file)}`;
  // Proves that assets are served by now. Without this wait a 404 below could come from a server
  // not yet ready.
  const ready = async () => expect(await statusOf(asset(`${ROOT}/assets/icon.png`))).toBe(200);
  await vi.waitFor(ready, patience);
  for (const file of ['state.db', 'photo.png']) {
    expect(await statusOf(asset(path.join(state, file))), file).toBe(404);
  }

  const {port} = new URL(url('Waiting on')!);
  const outside = Object.values(networkInterfaces())
    .flatMap(addresses => addresses ?? [])
    .filter(({internal, family}) => !internal && family === 'IPv4');
  for (const {address} of outside) {
    expect(await statusOf(`http://${address}:${port}`), address).toBeNull();
  }
});
