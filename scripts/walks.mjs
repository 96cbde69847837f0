/**
 * Walks through the built app in Chromium:  npm run walks -- [FILES] [PLAYWRIGHT OPTIONS]
 *
 * WALKS_DIR names the build's folder (dist/walks), so that several runs can go on beside each other.
 * With WALKS_BUILT=1 the build already there is used again.
 */
import {spawn} from 'node:child_process';
import path from 'node:path';
import {buildWeb, ROOT} from './build-web.mjs';
import {findChromium} from './chromium.mjs';

const folder = path.resolve(ROOT, process.env.WALKS_DIR || 'dist/walks');
const chromium = await findChromium();
if (!process.env.WALKS_BUILT) await buildWeb(folder, {walks: true});

// Playwright would look for a name in the whole path, which the project's own folder belongs to.
const args = process.argv.slice(2);
const firstOption = args.findIndex(arg => arg.startsWith('-'));
const names = firstOption < 0 ? args : args.slice(0, firstOption);
const files = names.map(name => `tests/walks/${path.basename(name)}`);

const playwright = path.join(ROOT, 'node_modules/@playwright/test/cli.js');
const child = spawn(process.execPath, [playwright, 'test', ...files, ...args.slice(names.length)], {
  cwd: ROOT,
  stdio: 'inherit',
  env: {...process.env, WALKS_DIR: folder, CHROMIUM: chromium},
});
child.once('exit', code => {
  process.exitCode = code ?? 1;
});
