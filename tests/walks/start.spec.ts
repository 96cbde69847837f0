/*
 * Checks how the app opens its database: after a reload, after a kill, beside another tab, with
 * locked files and with a damaged one. The tests write or type something in one page, close, kill
 * or reload it, and judge the next start by what it reads or by the message it shows. The tests
 * with a kill launch twice through one launcher, as the second start must find the first one's
 * data.
 */
import type {Page} from '@playwright/test';
import {expect, test} from './fixtures';
import {launcherOfOneProfile} from './killed-browser';
import {expectNotOpened, expectReady, openApp, openBesideApp} from './opening';
import {signIn} from './signing-in';

const OPEN_ELSEWHERE = 'Приложение уже открыто в другой вкладке.';

/** Returns once the app has said that the note is saved. */
function writeNote(page: Page, note: string): Promise<void> {
  return page.evaluate(value => {
    app.expoDb.execSync('CREATE TABLE IF NOT EXISTS notes (note)');
    app.expoDb.getAllSync('INSERT INTO notes VALUES (?)', [value]);
  }, note);
}

function readNotes(page: Page): Promise<unknown[]> {
  return page.evaluate(() => app.expoDb.getAllSync('SELECT note FROM notes').map(row => row.note));
}

test('the data is still there after a reload', async ({page}) => {
  await openApp(page);
  await writeNote(page, 'Кабель 3×2,5');
  await page.reload();
  await expectReady(page);
  expect(await readNotes(page)).toEqual(['Кабель 3×2,5']);
});

test('a killed browser loses nothing that was reported as saved', async ({baseURL}) => {
  const launch = launcherOfOneProfile(baseURL);
  const {page, kill} = await launch();
  let saved = 0;
  const enough = new Promise<void>(resolve => {
    page.on('console', message => {
      if (!message.text().startsWith('saved ')) return;
      saved = Number(message.text().slice('saved '.length));
      if (saved >= 25) resolve();
    });
  });
  await page.evaluate(() => {
    app.expoDb.execSync('CREATE TABLE notes (note)');
    let count = 0;
    setInterval(() => {
      // The number is logged after its insert has returned, so a number that the test hears of
      // stands for a finished write.
      app.expoDb.getAllSync('INSERT INTO notes VALUES (?)', [++count]);
      console.log(`saved ${count}`);
    });
  });
  await enough;
  kill();

  const again = await launch();
  const notes = await readNotes(again.page);
  // Inserts go on between the last message heard and the kill, so more notes than reported may be
  // there: with 25 heard, 27 found is fine.
  expect(notes.length).toBeGreaterThanOrEqual(saved);
  // The notes must run 1, 2, 3 and so on, so a gap in the middle shows up too.
  expect(notes).toEqual(notes.map((_, index) => index + 1));
  await again.context.close();
});

test('a browser that is killed right after the sign-in is still signed in', async ({
  baseURL,
  standIn,
}) => {
  const launch = launcherOfOneProfile(baseURL);
  const {page, kill} = await launch();
  await signIn(page, standIn);
  const account = (page: Page) =>
    page.evaluate(async () => (await app.keloClient().razu.status()).account_id);
  const signedIn = await account(page);
  kill();

  const again = await launch();
  // Two nulls would pass the comparison below, so the first sign-in must be shown to be real.
  expect(signedIn).not.toBeNull();
  expect(await account(again.page)).toBe(signedIn);
  await again.context.close();
});

test('a browser that is killed leads back to the purchase that was being typed', async ({
  baseURL,
}) => {
  const launch = launcherOfOneProfile(baseURL);
  const {page, kill} = await launch();
  await page.evaluate(() => app.router.push('/purchase/new'));
  await page.getByLabel('Поставщик').fill('Петрович');
  await page.getByLabel('Цена за единицу, ₽').fill('128,50');
  // Waits until the typed price is in the stored draft, as the kill would otherwise come too
  // early.
  await expect.poll(() => page.evaluate(() => app.readUnsavedInput())).toContain('128,50');
  kill();

  const again = await launch();
  await again.page.getByRole('button', {name: 'Продолжить'}).click();
  await expect(again.page.getByLabel('Поставщик')).toHaveValue('Петрович');
  await expect(again.page.getByLabel('Цена за единицу, ₽')).toHaveValue('128,50');
  await again.context.close();
});

test('a second tab says that the app is open already', async ({page, context}) => {
  await openApp(page);
  const second = await context.newPage();
  await second.goto('/');
  await expectNotOpened(second, OPEN_ELSEWHERE);

  await page.close();
  await second.reload();
  await expectReady(second);
});

test('a busy database file is waited for and never removed', async ({page, context}) => {
  await openApp(page);
  await writeNote(page, 'Щит ЩРН-12');
  // The app has to let go of its files here, or the worker could not lock them.
  await openBesideApp(page);
  await page.evaluate(async () => {
    // Runs as source text inside a worker, because sync access handles can be made in dedicated
    // workers alone. It can therefore use nothing from the surrounding scope. An open handle locks
    // its file.
    const holdFiles = async () => {
      const root = await navigator.storage.getDirectory();
      const pool = await root.getDirectoryHandle('.opfs-sahpool');
      for await (const file of (await pool.getDirectoryHandle('.opaque')).values()) {
        await (
          file as unknown as {createSyncAccessHandle(): Promise<unknown>}
        ).createSyncAccessHandle();
      }
      self.postMessage('held');
    };
    const worker = new Worker(URL.createObjectURL(new Blob([`(${holdFiles.toString()})()`])));
    // The message comes after the last file is locked, so the second tab meets a busy pool.
    await new Promise(resolve => (worker.onmessage = resolve));
  });

  const second = await context.newPage();
  await second.goto('/');
  await expectNotOpened(second, OPEN_ELSEWHERE);

  // Closing the page ends its worker and frees the files, and the note must still be in them.
  await page.close();
  await second.reload();
  await expectReady(second);
  expect(await readNotes(second)).toEqual(['Щит ЩРН-12']);
});

test('a damaged database shows the error and stays as it is', async ({page}) => {
  await openApp(page);
  // Or the journal, which still holds every page, would mend the file.
  await page.evaluate(() => app.expoDb.getAllSync('PRAGMA wal_checkpoint(TRUNCATE)'));
  await openBesideApp(page);
  const damaged = await page.evaluate(async () => {
    const root = await navigator.storage.getDirectory();
    const pool = await root.getDirectoryHandle('.opfs-sahpool');
    let count = 0;
    for await (const entry of (await pool.getDirectoryHandle('.opaque')).values()) {
      const file = entry as FileSystemFileHandle;
      // Each file begins with a page that holds its name; the database itself follows.
      const name = await (await file.getFile()).slice(0, 64).text();
      // The closing zero byte keeps files whose names merely begin alike, such as a journal's,
      // from matching.
      if (!name.startsWith('/varnek-kelo.db\0')) continue;
      // Without keepExistingData the file would start out empty and lose the page with its name.
      const writable = await file.createWritable({keepExistingData: true});
      // Writes 700 bytes from 4096 on, over the start of the database, and leaves the name page
      // alone.
      await writable.write({type: 'write', position: 4096, data: 'damaged'.repeat(100)});
      await writable.close();
      count += 1;
    }
    return count;
  });
  expect(damaged).toBe(1);

  await page.goto('/');
  await expectNotOpened(page, 'повреждён, прочитать его не удаётся. file is not a database');
  // The same error after a second load shows that the first one did not put a fresh database in
  // its place.
  await page.reload();
  await expectNotOpened(page, 'file is not a database');
});
