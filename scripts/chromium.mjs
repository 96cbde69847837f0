import {execFileSync} from 'node:child_process';
import {existsSync} from 'node:fs';
import {installPackages, onPath} from './programs.mjs';

/** Chromium without a window of its own: the whole browser draws its toolbar anew for every walk. */
const HEADLESS = 'chromium-headless-shell';
const NAMES = [HEADLESS, 'chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'];

/** The machine's Chromium, installed first where there is none; the setting CHROMIUM names another one. */
export async function findChromium() {
  const found = process.env.CHROMIUM || onPath(NAMES) || (await ofPlaywright());
  if (found) return found;
  console.log('No Chromium found, installing it.');
  install();
  const installed = onPath(NAMES) || (await ofPlaywright());
  if (!installed) throw new Error('Install Chromium or name it in the setting CHROMIUM.');
  return installed;
}

async function ofPlaywright() {
  const {chromium} = await import('@playwright/test');
  const file = chromium.executablePath();
  return file && existsSync(file) ? file : undefined;
}

function install() {
  if (installPackages([HEADLESS])) return;
  execFileSync('npx', ['playwright', 'install', 'chromium'], {
    stdio: 'inherit',
    shell: process.platform === 'win32',
  });
}
