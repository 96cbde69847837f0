import {execFileSync, spawnSync} from 'node:child_process';
import {existsSync} from 'node:fs';
import path from 'node:path';

/** Chromium without a window of its own: the whole browser draws its toolbar anew for every walk. */
const HEADLESS = 'chromium-headless-shell';
const NAMES = [HEADLESS, 'chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'];

/** The machine's Chromium, installed first where there is none; the setting CHROMIUM names another one. */
export async function findChromium() {
  const found = process.env.CHROMIUM || onPath() || (await ofPlaywright());
  if (found) return found;
  console.log('No Chromium found, installing it.');
  install();
  const installed = onPath() || (await ofPlaywright());
  if (!installed) throw new Error('Install Chromium or name it in the setting CHROMIUM.');
  return installed;
}

function onPath() {
  const folders = (process.env.PATH ?? '').split(path.delimiter);
  return NAMES.flatMap(name => folders.map(folder => path.join(folder, name))).find(existsSync);
}

async function ofPlaywright() {
  const {chromium} = await import('@playwright/test');
  const file = chromium.executablePath();
  return file && existsSync(file) ? file : undefined;
}

function install() {
  const isDebian = existsSync('/usr/bin/apt-get');
  if (isDebian && process.getuid?.() === 0) {
    const env = {...process.env, DEBIAN_FRONTEND: 'noninteractive'};
    const run = args => spawnSync('apt-get', args, {stdio: 'inherit', env}).status === 0;
    if (run(['update']) && run(['install', '--yes', '--no-install-recommends', HEADLESS])) return;
  }
  execFileSync('npx', ['playwright', 'install', 'chromium'], {
    stdio: 'inherit',
    shell: process.platform === 'win32',
  });
}
