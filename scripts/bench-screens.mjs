/** How fast the screens are in Chromium over large books; part of `npm run bench`. */
import {mkdir, mkdtemp, rm, writeFile} from 'node:fs/promises';
import {tmpdir} from 'node:os';
import path from 'node:path';
import {chromium} from '@playwright/test';
import {buildWeb, ROOT} from './build-web.mjs';
import {findChromium} from './chromium.mjs';
import {serve} from './serve.mjs';

const CHUNK = 2000;
const ROUNDS = 5;
/** Each tab with a text that stands on it. */
const TABS = {
  Объекты: 'Выручка',
  Работы: 'Выработка за месяц',
  Склад: 'На складе',
  Главная: 'выручка',
};

/** `connection` holds the books, `now` is the moment at which they end. */
export async function measureScreens(connection, now) {
  const folder = path.join(ROOT, 'dist/bench-screens');
  await buildWeb(folder, {walks: true});
  const files = await writeRows(connection, path.join(folder, 'books'));
  const {url, stop} = await serve(folder, 0);
  const profile = await mkdtemp(path.join(tmpdir(), 'bench-'));
  const browser = await chromium.launchPersistentContext(profile, {
    executablePath: await findChromium(),
    viewport: {width: 390, height: 844},
    timezoneId: 'Europe/Moscow',
  });
  try {
    const page = await browser.newPage();
    await page.clock.setFixedTime(now);
    await page.goto(url);
    await page.waitForFunction(() => document.querySelector('#root')?.textContent);
    await page.evaluate(loadRows, files);

    const home = [];
    for (let round = 0; round < ROUNDS; round++) {
      const start = performance.now();
      await page.goto(url, {waitUntil: 'commit'});
      await page.getByText(TABS.Главная, {exact: true}).first().waitFor();
      home.push(performance.now() - start);
    }
    console.log(`home with its figures: ${median(home)} ms (aim: 1000)`);

    // The other tabs are prepared meanwhile.
    await page.waitForTimeout(5000);
    const changes = {};
    for (let round = 0; round < ROUNDS; round++) {
      for (const [tab, text] of Object.entries(TABS)) {
        (changes[tab] ??= []).push(await page.evaluate(changeTab, [tab, text]));
        await page.waitForTimeout(700);
      }
    }
    for (const [tab, times] of Object.entries(changes)) {
      console.log(
        `change to «${tab}»: ${median(times)} ms, at most ${Math.max(...times)} (aim: 100)`,
      );
    }
  } finally {
    await browser.close();
    await stop();
    for (const used of [profile, path.join(folder, 'books')]) {
      await rm(used, {recursive: true, force: true});
    }
  }
}

/** One file for so many rows of a table; returns their names. */
async function writeRows(connection, folder) {
  await mkdir(folder, {recursive: true});
  const tables = connection.getAllSync(
    `SELECT name FROM sqlite_master
     WHERE type = 'table' AND name NOT LIKE 'sqlite%' AND name NOT LIKE '\\_%' ESCAPE '\\'`,
  );
  const files = [];
  for (const {name: table} of tables) {
    const rows = connection.getAllSync(`SELECT * FROM "${table}"`);
    for (let i = 0; i < rows.length; i += CHUNK) {
      const file = `${table}-${i}.json`;
      await writeFile(path.join(folder, file), JSON.stringify(rows.slice(i, i + CHUNK)));
      files.push(file);
    }
  }
  return files;
}

/** Runs in the page. */
async function loadRows(files) {
  const {expoDb, seedDeps} = globalThis.app;
  expoDb.execSync('PRAGMA foreign_keys = OFF; BEGIN');
  for (const file of files) {
    const rows = await (await fetch(`/books/${file}`)).text();
    const columns = Object.keys(JSON.parse(rows)[0]);
    const values = columns.map(column => `value ->> '${column}'`);
    const table = file.slice(0, file.lastIndexOf('-'));
    expoDb.getAllSync(
      `INSERT OR REPLACE INTO "${table}" (${columns}) SELECT ${values} FROM json_each(?)`,
      [rows],
    );
  }
  expoDb.getAllSync(
    `INSERT INTO settings (id, key, value, created_at, updated_at)
     VALUES (?, 'active_preset', 'none', '2016-04-01', '2016-04-01')`,
    [seedDeps.newId()],
  );
  expoDb.execSync('COMMIT; PRAGMA foreign_keys = ON');
}

/** Runs in the page: from the press to the frame that shows the tab with the text. */
async function changeTab([name, text]) {
  const frame = () => new Promise(resolve => requestAnimationFrame(resolve));
  const isShown = () =>
    [...document.querySelectorAll('#root div')].some(
      element => element.firstChild?.nodeValue === text && element.checkVisibility(),
    );
  const start = performance.now();
  document.querySelector(`[role=tab][aria-label="${name}"]`).click();
  do await frame();
  while (!isShown());
  return Math.round(performance.now() - start);
}

export function median(times) {
  return Math.round(times.toSorted((a, b) => a - b)[Math.floor(times.length / 2)]);
}
