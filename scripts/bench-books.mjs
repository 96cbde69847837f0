/** Large books in a browser, for the benchmarks of `npm run bench` that need them. */
import {mkdir, mkdtemp, rm, writeFile} from 'node:fs/promises';
import {tmpdir} from 'node:os';
import path from 'node:path';
import {chromium} from '@playwright/test';
import {accountServer} from './bench-account.mjs';
import {buildWeb, ROOT} from './build-web.mjs';
import {findChromium} from './chromium.mjs';
import {serve} from './serve.mjs';

/**
 * Rows in one file, and so in one INSERT: a table of 4500 rows makes three files, numbered 0, 2000
 * and 4000.
 */
const CHUNK = 2000;

/** `connection` holds the books; `measure` gets the page, its address, the build's folder and `signIn`. */
export async function withBooksInChromium(connection, measure) {
  const folder = path.join(ROOT, 'dist/bench-books');
  await buildWeb(folder, {walks: true});
  // The rows lie inside the served folder, so the page can fetch them from its own address under
  // /books/.
  const files = await writeRows(connection, path.join(folder, 'books'));
  const {standIn, signIn} = accountServer();
  const {url, stop} = await serve(folder, 0, standIn);
  const profile = await mkdtemp(path.join(tmpdir(), 'bench-'));
  const browser = await chromium.launchPersistentContext(profile, {
    executablePath: await findChromium(),
    viewport: {width: 390, height: 844},
    timezoneId: 'Europe/Moscow',
  });
  try {
    const page = await browser.newPage();
    await page.goto(url);
    // Text appears only when the app's database is ready, and loadRows writes to that database.
    await page.waitForFunction(() => document.querySelector('#root')?.textContent);
    await page.evaluate(loadRows, files);
    await measure({page, url, folder, signIn});
  } finally {
    // The browser goes first, as it still uses the profile that is deleted below. The build itself
    // stays.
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
  // An underscore stands for any one character in LIKE, so it is escaped to leave out just the
  // tables whose names begin with one.
  const tables = connection.getAllSync(
    `SELECT name FROM sqlite_master
     WHERE type = 'table' AND name NOT LIKE 'sqlite%' AND name NOT LIKE '\\_%' ESCAPE '\\'`,
  );
  const files = [];
  for (const {name: table} of tables) {
    const rows = connection.getAllSync(`SELECT * FROM "${table}"`);
    // An empty table gives no file, and loadRows counts on that: it reads the columns from the
    // first row of each file.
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
    // The last hyphen parts the name from the number: 'object_works-2000.json' gives object_works.
    const table = file.slice(0, file.lastIndexOf('-'));
    // The whole file is bound as one string, which json_each splits into rows. REPLACE lets a row
    // from the books take the place of one the app already made with the same key.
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
