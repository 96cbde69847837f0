/**
 * Prints how fast things are:  npm run bench [-- NAME …]
 *
 * The start, the screens, long reviews and a backup are measured in Chromium; besides, every function exported
 * by a module of tests/bench runs and prints its own figures. With names, only the modules (or "start",
 * "screens", "reviews" or "backup") whose names contain one of them run.
 */
import {spawn} from 'node:child_process';
import {once} from 'node:events';
import {mkdtemp, readdir, rm} from 'node:fs/promises';
import {tmpdir} from 'node:os';
import path from 'node:path';
import {chromium} from '@playwright/test';
import {createViteServer} from 'vitest/node';
import {accountServer} from './bench-account.mjs';
import {measureBackup} from './bench-backup.mjs';
import {measureReviews} from './bench-reviews.mjs';
import {measureScreens, printTimes} from './bench-screens.mjs';
import {buildWeb, ROOT} from './build-web.mjs';
import {findChromium} from './chromium.mjs';
import {serve} from './serve.mjs';

const MODULES = path.join(ROOT, 'tests/bench');
/** What is measured in Chromium over large books. */
const OVER_BOOKS = {
  screens: ({connection, NOW}) => measureScreens(connection, NOW),
  reviews: ({connection}) => measureReviews(connection),
  backup: ({connection}) => measureBackup(connection),
};
/** They search for faults and print no times, and take far longer than all the rest: names alone start them. */
const SEARCHES = ['random-bookkeeping', 'sync-simulation'];

const FIRST_TEXT = 'first text at ';

const [first, ...others] = process.argv.slice(2);
if (first === '--alone') await runAlone(others[0]);
else await runEach(first ? [first, ...others] : []);

/** One process each: the memory that ten years of books take in WebAssembly is never given back. */
async function runEach(wanted) {
  const files = (await readdir(MODULES)).filter(file => file.endsWith('.ts'));
  const names = [
    ...files.map(file => path.basename(file, '.ts')),
    ...Object.keys(OVER_BOOKS),
    'start',
  ];
  const isWanted = name =>
    wanted.length === 0 ? !SEARCHES.includes(name) : wanted.some(part => name.includes(part));
  for (const name of names.filter(isWanted)) {
    const args = [import.meta.filename, '--alone', name];
    const child = spawn(process.execPath, args, {stdio: 'inherit'});
    const [code] = await once(child, 'exit');
    if (code === 0) continue;
    console.error(`${name} failed`);
    process.exitCode = 1;
  }
}

async function runAlone(name) {
  if (name === 'start') return measureStart();
  const vite = await createViteServer({
    root: ROOT,
    configFile: path.join(ROOT, 'vitest.config.mts'),
    server: {middlewareMode: true, watch: null, ws: false},
    optimizeDeps: {noDiscovery: true},
    // The stand-in finds its files by this name, which tests and `npm start` give every module.
    plugins: [{name: 'dirname', transform: withDirname}],
  });
  const load = file => vite.ssrLoadModule(path.join(MODULES, file));
  if (name in OVER_BOOKS) {
    const {contractorsBooks, NOW} = await load('ledger/ten-years.ts');
    const {connection} = contractorsBooks({yearsBefore: true});
    await OVER_BOOKS[name]({connection, NOW});
  } else {
    for (const bench of Object.values(await load(`${name}.ts`))) await bench();
  }
  await vite.close();
}

function withDirname(code, id) {
  if (!id.includes('/stand-in/')) return null;
  return code.replaceAll('__dirname', JSON.stringify(path.dirname(id)));
}

async function measureStart() {
  const folder = path.join(ROOT, 'dist/bench');
  await buildWeb(folder);
  const {standIn, signIn} = accountServer();
  const {url, stop} = await serve(folder, 0, standIn);
  const executablePath = await findChromium();

  const first = [];
  const later = [];
  const signedIn = [];
  for (let round = 0; round < 5; round++) {
    // A profile on the disk: without one Chromium keeps files in another process and is far slower.
    const profile = await mkdtemp(path.join(tmpdir(), 'bench-'));
    const browser = await chromium.launchPersistentContext(profile, {executablePath});
    const page = await browser.newPage();
    await page.addInitScript(tellFirstText, FIRST_TEXT);
    await page.goto(`${url}/metadata.json`);
    first.push(await shownAfter(page, url));
    for (let again = 0; again < 3; again++) later.push(await shownAfter(page, url));
    if (round === 0) {
      await skipQuestions(page);
      await signIn(page, url);
      for (let again = 0; again < 15; again++) signedIn.push(await shownAfter(page, url));
    }
    await browser.close();
    await rm(profile, {recursive: true, force: true});
  }
  await stop();
  printTimes('first start, new database migrated and seeded', first, 1000);
  printTimes('later start', later, 300);
  printTimes('later start, signed in, to the home screen', signedIn, 300);
}

async function skipQuestions(page) {
  await page.getByRole('button', {name: 'Настрою сам'}).click();
  await page.getByRole('button', {name: 'Объект добавлю позже'}).click();
  await page.getByRole('tab', {name: 'Главная'}).waitFor();
}

/** Told by the page: asked for it, it would first load the script that asks, in the midst of its start. */
async function shownAfter(page, url) {
  const [message] = await Promise.all([
    page.waitForEvent('console', message => message.text().startsWith(FIRST_TEXT)),
    page.goto(url),
  ]);
  return Number(message.text().slice(FIRST_TEXT.length));
}

/** Runs in the page: until the database is ready there is no text on it. */
function tellFirstText(name) {
  const observer = new MutationObserver(() => {
    if (!document.querySelector('#root')?.textContent) return;
    console.log(name + performance.now());
    observer.disconnect();
  });
  observer.observe(document, {childList: true, subtree: true});
}
