/*
 * Drives the app in a real browser to check what its storage keeps: database values, change
 * events, snapshots, backups, engine errors and files. Most of the work runs inside
 * `page.evaluate` through the page's global `app`, and only small plain results come back to be
 * compared. Several tests depend on order: a snapshot is taken before an update, a backup is built
 * while writes go on, files are read after a reload or a kill.
 */
import type {Page} from '@playwright/test';
import {expect, test} from './fixtures';
import {launcherOfOneProfile} from './killed-browser';
import {expectReady, openApp} from './opening';

test('every kind of value and a long answer come back from the database as they went in', async ({
  page,
}) => {
  await openApp(page);
  const result = await page.evaluate(() => {
    // One piece is 26 UTF-16 units but 42 bytes in UTF-8, so the whole text is 5.2 million units
    // and 8.4 million bytes. It mixes characters of one, two and four bytes, so a length counted
    // in the wrong unit would cut it.
    const longText = 'Розетка «Ю», 3×2,5 мм² 🔌 '.repeat(200_000);
    // The bigint lies above the safe integers of a JavaScript number, and Infinity would turn into
    // null on a way through JSON.
    const values = [longText, 0.1, 2n ** 60n, null, Infinity, new Uint8Array([0, 255])];
    const [row] = app.expoDb.getAllSync<Record<string, unknown>>(
      'SELECT ? AS a, ? AS b, ? AS c, ? AS d, ? AS e, ? AS f',
      values,
    );
    // The long text is compared inside the page, so that only a boolean has to cross to the test.
    const {a, f, ...others} = row!;
    return {sameText: a === longText, bytes: Array.from(f as Uint8Array), others};
  });
  expect(result).toEqual({
    sameText: true,
    bytes: [0, 255],
    others: {b: 0.1, c: 2n ** 60n, d: null, e: Infinity},
  });
});

test('changes are told after the work that made them, with file and table', async ({page}) => {
  await openApp(page);
  const told = await page.evaluate(async () => {
    const {expoDb} = app;
    const changes: string[] = [];
    const stop = app.onTableChange(({databaseFilePath, tableName}) => {
      // The app's own start may still be writing to its tables.
      if (!['notes', 'log'].includes(tableName)) return;
      changes.push(`${databaseFilePath === expoDb.databasePath} ${tableName}`);
    });
    expoDb.execSync(`
      CREATE TABLE notes (note);
      CREATE TABLE log (note);
      CREATE TRIGGER noted AFTER INSERT ON notes BEGIN INSERT INTO log VALUES (new.note); END;
    `);
    // Two rows and the trigger make four row changes, yet the test expects two entries: one for
    // each table.
    expoDb.getAllSync('INSERT INTO notes VALUES (1), (2)');
    // Counted in the same turn as the insert. Zero means that no listener runs inside the database
    // call.
    const atOnce = changes.length;
    await new Promise(resolve => setTimeout(resolve));
    // The third insert comes after this, and one more turn is waited out, so an event that still
    // got through would show up as an extra entry.
    stop();
    expoDb.getAllSync('INSERT INTO notes VALUES (3)');
    await new Promise(resolve => setTimeout(resolve));
    return {atOnce, changes};
  });
  expect(told).toEqual({atOnce: 0, changes: ['true notes', 'true log']});
});

test('a snapshot can be written, attached and opened beside the database', async ({page}) => {
  await openApp(page);
  const result = await page.evaluate(() => {
    const {expoDb, openConnection} = app;
    expoDb.execSync(`CREATE TABLE notes (note); INSERT INTO notes VALUES ('до копии')`);
    // SQLite refuses to vacuum into a file that already has content, so the name must be new here.
    expoDb.execSync(`VACUUM INTO '/copy.db'`);
    // The live row changes only after the snapshot, so the old text can come from nowhere but the
    // copy.
    expoDb.execSync(`UPDATE notes SET note = 'после копии'; ATTACH '/copy.db' AS copy`);
    const attached = expoDb.getAllSync('SELECT note FROM copy.notes');
    expoDb.execSync('DETACH copy');
    // The name has no leading slash here, but must lead to the same file that SQL wrote as
    // `/copy.db`.
    const copy = openConnection('copy.db');
    const opened = copy.getAllSync('SELECT note FROM notes');
    copy.closeSync();
    return {attached, opened, live: expoDb.getAllSync('SELECT note FROM notes')};
  });
  const before = [{note: 'до копии'}];
  expect(result).toEqual({attached: before, opened: before, live: [{note: 'после копии'}]});
});

test('a copy holds the books of one moment, whatever is written while it is made', async ({
  page,
}) => {
  await openApp(page);
  const {writes, ...copy} = await page.evaluate(async () => {
    const {expoDb, backups} = app;
    expoDb.execSync(`
      WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 1000)
      INSERT INTO buy_items (id, created_at, updated_at, name) SELECT i, '', '', '' FROM n`);
    let isMade = false;
    // `finally` ends the loop below when the backup fails too; awaiting `making` then throws its
    // error instead of looping forever.
    const making = backups.buildBackupZip('copy.zip').finally(() => (isMade = true));
    let writes = 0;
    while (!isMade) {
      // One statement gives all 1000 rows the same number, so a copy that mixed two moments would
      // hold two names. The random note, 2000 characters a row, makes each round rewrite much of
      // the table.
      expoDb.execSync(`UPDATE buy_items SET name = ${++writes}, note = hex(randomblob(1000))`);
      // Gives the backup a turn; a loop without it would block the page's thread.
      await new Promise(resolve => setTimeout(resolve));
    }
    // From here on `expoDb` reads the restored copy, not the books that the loop wrote to.
    await backups.restoreBackup(await backups.openBackupZip(await making));
    const moments = expoDb.getAllSync<{name: string; count: number}>(
      'SELECT name, count(*) AS count FROM buy_items GROUP BY name',
    );
    return {writes, moments, check: expoDb.getAllSync('PRAGMA integrity_check')};
  });
  const name = copy.moments[0]!.name;
  expect(copy).toEqual({moments: [{name, count: 1000}], check: [{integrity_check: 'ok'}]});
  // The last write must be newer than the copy, which proves that writing went on after its
  // moment. With 7 writes, a copy of round 3 passes and one of round 7 doesn't.
  expect(Number(name)).toBeLessThan(writes);
});

test('an error of the engine reaches the caller in its own words', async ({page}) => {
  await openApp(page);
  const message = await page.evaluate(() => {
    try {
      // Both references lead to no row. SQLite enforces foreign keys only on a connection where
      // they are switched on, so this checks that setting as well.
      app.expoDb.getAllSync(
        `INSERT INTO object_works (id, created_at, updated_at, object_id, work_type_id, price)
         VALUES ('a', '', '', 'nobody', 'nothing', 0)`,
      );
      return 'no error';
    } catch (error) {
      return (error as Error).message;
    }
  });
  expect(message).toBe('FOREIGN KEY constraint failed');
});

test('the browser is asked to keep all, and files survive a reload and are found at once', async ({
  page,
}) => {
  // Must be in place before the app opens, or its request would go to the real method. The class
  // on the root element carries the call out to the test.
  await page.addInitScript(() => {
    StorageManager.prototype.persist = () => {
      document.documentElement.classList.add('asked-to-keep-all');
      return Promise.resolve(true);
    };
  });
  await openApp(page);
  await expect(page.locator('.asked-to-keep-all')).toBeAttached();
  await page.evaluate(async () => {
    const {files} = app;
    const picked = URL.createObjectURL(new Blob(['снимок']));
    await files.copyFile(picked, files.fileIn(files.documents, 'photos', 'a.jpg'));
    await files.copyFile(picked, files.fileIn(files.cache, 'Отчёт 1.pdf'));
    await files.moveFile(
      files.fileIn(files.cache, 'Отчёт 1.pdf'),
      files.fileIn(files.documents, 'Отчёт №1.pdf'),
    );
    // Written, removed and written again without a pause: the last content has to win, and be the
    // one found after the reload.
    const rewritten = files.fileIn(files.documents, 'b.jpg');
    await files.writeBytes(rewritten, new Uint8Array([1]));
    files.removeFile(rewritten);
    await files.writeBase64(rewritten, 'AgM=');
  });
  await page.reload();
  await expectReady(page);
  const found = await page.evaluate(async () => {
    const {files} = app;
    const photo = files.fileIn(files.documents, 'photos', 'a.jpg');
    const report = files.fileIn(files.documents, 'Отчёт №1.pdf');
    const content = new TextDecoder().decode(await files.readBytes(photo));
    // `listFiles` and `exists` answer without a promise, so the list of files must already be
    // known once the app is ready.
    const listed = files.listFiles(files.documents).includes(report);
    const base64 = await files.readBase64(files.fileIn(files.documents, 'b.jpg'));
    const shown = await (await fetch(await files.displayUri(photo))).text();
    // Comes after the photo's last read; its name must then be gone from `exists`.
    files.removeFile(photo);
    return {
      content,
      listed,
      base64,
      shown,
      size: await files.fileSize(report),
      left: files.exists(photo),
    };
  });
  // The size is in bytes: six Cyrillic letters of two bytes each make 12.
  expect(found).toEqual({
    content: 'снимок',
    listed: true,
    base64: 'AgM=',
    shown: 'снимок',
    size: 12,
    left: false,
  });
});

test('what a killed download has left is gone after the next start', async ({baseURL}) => {
  const launch = launcherOfOneProfile(baseURL);
  const {page, kill} = await launch();
  // Looks into the browser's own file storage, past `app.files`, so it also sees names that the
  // app may not list.
  const leftIn = (page: Page) =>
    page.evaluate(async () => {
      const root = await navigator.storage.getDirectory();
      const cache = await (await root.getDirectoryHandle('files')).getDirectoryHandle('cache');
      const names: string[] = [];
      for await (const name of cache.keys()) names.push(name);
      return names.filter(name => name.startsWith('cloud-restore'));
    });
  await page.evaluate(async () => {
    // The writer is never closed. Chromium keeps unfinished data in a `.crswap` file beside the
    // target until then.
    const file = await app.files.openWriter(`${app.files.cache}cloud-restore.zip`);
    await file.write(new Uint8Array(2 ** 20));
  });
  // Without this check the empty list at the end could pass with nothing ever left behind.
  expect(await leftIn(page)).toContain('cloud-restore.zip.crswap');
  kill();

  const again = await launch();
  // Polled, since the clean-up may end later than the launch.
  await expect.poll(() => leftIn(again.page)).toEqual([]);
  await again.context.close();
});
