/*
 * Checks in a real browser that backup, restore, starting over and undo leave whole books behind,
 * also when the browser is killed or the disk is full. The tests fill the books with named
 * entries, act through the app object in the page, and compare the database and the photo files
 * with a list of names. Order matters: a copy holds what was entered before it, so later entries
 * tell the current books from the copied ones.
 */
import type {Page} from '@playwright/test';
import {expect, test} from './fixtures';
import {launcherOfOneProfile} from './killed-browser';
import {openApp} from './opening';

/** An object with a purchase, whose photo holds the object's name. */
function enter(page: Page, name: string): Promise<void> {
  return page.evaluate(async name => {
    const {appDb, files, ledger, seedDeps} = app;
    const photo = files.fileIn(files.documents, 'receipts', `${seedDeps.newId()}.jpg`);
    await files.writeBytes(photo, new TextEncoder().encode(name));
    const object_id = ledger.createObject(appDb, {name}, seedDeps);
    const material_id = ledger.createMaterial(
      appDb,
      {name, unit: 'м', is_consumable: false},
      seedDeps,
    );
    const items = [{material_id, qty: 1, price: 100}];
    const purchase = {doc_date: '2026-03-10', object_id, items, photo_uris: [photo]};
    ledger.createManualPurchase(appDb, purchase, seedDeps);
  }, name);
}

/**
 * Compares the books with one list, because enter gives an object and its photo the same name.
 * Reading the bytes behind the stored uris catches a row whose file is lost or mixed up. An empty
 * list asks for no objects and no photos, with the integrity check still passing.
 */
async function expectBooks(page: Page, names: string[]): Promise<void> {
  const found = await page.evaluate(async () => {
    const column = (sql: string) => app.expoDb.getAllSync<{text: string}>(sql).map(row => row.text);
    const photos = column('SELECT uri AS text FROM purchase_photos ORDER BY rowid');
    const read = async (uri: string) => new TextDecoder().decode(await app.files.readBytes(uri));
    return {
      objects: column('SELECT name AS text FROM objects ORDER BY rowid'),
      photos: await Promise.all(photos.map(read)),
      check: app.expoDb.getAllSync('PRAGMA integrity_check'),
    };
  });
  expect(found).toEqual({objects: names, photos: names, check: [{integrity_check: 'ok'}]});
}

const copy = (page: Page) => page.evaluate(() => app.backups.buildBackupZip());

test('copies, restores and starts over follow each other without using up the pool', async ({
  page,
}) => {
  await openApp(page);
  await enter(page, 'Дом');
  await page.evaluate(async () => {
    const {backups, expoDb} = app;
    for (let round = 0; round < 4; round++) {
      // A query in the middle of the snapshot must get its own answer.
      const asking = setInterval(() => expoDb.getAllSync('SELECT count(*) FROM objects'));
      // The timer is stopped also when the build fails, so its queries don't run on into later
      // steps.
      const archive = await backups.buildBackupZip('copy.zip').finally(() => clearInterval(asking));
      await backups.startOver();
      await backups.restoreBackup(await backups.openBackupZip(archive));
    }
    // Undo must bring back what stood before this last startOver, which is the restored Дом.
    await backups.startOver();
  });
  await expectBooks(page, []);
  await page.evaluate(() => app.backups.undoRestore());
  await expectBooks(page, ['Дом']);
});

/**
 * The restore is stopped before the statement that begins with at. The copy holds Дом alone, so a
 * stop at COMMIT leaves Дом and Баня with nothing to undo, while a stop at DETACH leaves Дом and a
 * way back to both.
 */
const KILLS = [
  {moment: 'before the commit', at: 'COMMIT', left: ['Дом', 'Баня'], undone: null},
  {moment: 'after the commit', at: 'DETACH', left: ['Дом'], undone: ['Дом', 'Баня']},
];

for (const {moment, at, left, undone} of KILLS) {
  test(`a browser that is killed in a restore ${moment} keeps whole books`, async ({baseURL}) => {
    const launch = launcherOfOneProfile(baseURL);
    const {page, kill} = await launch();
    await enter(page, 'Дом');
    const archive = await copy(page);
    await enter(page, 'Баня');

    // The listener is set up before the restore starts, or the message could pass unheard.
    const stopped = page.waitForEvent('console', message => message.text() === 'stopped');
    await page.evaluate(
      async ({archive, at}) => {
        const {backups, expoDb} = app;
        const picked = await backups.openBackupZip(archive);
        // So that the transaction reaches the disk before its end, as that of large books does.
        expoDb.execSync('PRAGMA cache_size = 5');
        const exec = expoDb.execSync.bind(expoDb);
        // A matching statement from before the transaction must not stop the restore too early.
        let hasBegun = false;
        expoDb.execSync = sql => {
          hasBegun ||= sql === 'BEGIN';
          if (hasBegun && sql.startsWith(at)) {
            console.log('stopped');
            // The busy loop blocks the page's thread, so the statement hasn't run when the kill
            // comes.
            for (const end = Date.now() + 60_000; Date.now() < end;);
          }
          exec(sql);
        };
        // The timer lets evaluate return first; once the loop runs, the page can answer nothing.
        setTimeout(() => void backups.restoreBackup(picked));
      },
      {archive, at},
    );
    await stopped;
    kill();

    const again = await launch();
    await expectBooks(again.page, left);
    const cached = () =>
      again.page.evaluate(() => app.files.listFiles(`${app.files.cache}restore`));
    await expect.poll(cached).toEqual([]);
    const isOffered = await again.page.evaluate(() => app.backups.safetyCopyDate() !== null);
    expect(isOffered).toBe(undone !== null);
    if (undone) {
      await again.page.evaluate(() => app.backups.undoRestore());
      await expectBooks(again.page, undone);
    }
    await again.context.close();
  });
}

test('a full disk refuses a restore in Russian, and keeps the books and the way back', async ({
  baseURL,
}) => {
  const {context, page} = await launcherOfOneProfile(baseURL)();
  await enter(page, 'Старое');
  // This leaves a way back to Старое, which the refused restore must not replace with one of its
  // own.
  await page.evaluate(() => app.backups.startOver());
  await enter(page, 'Дом');
  const archive = await copy(page);
  await enter(page, 'Баня');
  // A handle keeps the opened copy inside the page, for use in a later evaluate.
  const picked = await page.evaluateHandle(uri => app.backups.openBackupZip(uri), archive);

  const session = await context.newCDPSession(page);
  const origin = new URL(page.url()).origin;
  const {usage} = await session.send('Storage.getUsageAndQuota', {origin});
  // Leaves 20 000 bytes above the current usage, so the restore runs out of room.
  await session.send('Storage.overrideQuotaForOrigin', {origin, quotaSize: usage + 20_000});
  const restoring = page.evaluate(copy => app.backups.restoreBackup(copy), picked);
  await expect(restoring).rejects.toThrow('есть ли свободное место');

  // Without quotaSize the override is lifted.
  await session.send('Storage.overrideQuotaForOrigin', {origin});
  await expectBooks(page, ['Дом', 'Баня']);
  await page.evaluate(() => app.backups.undoRestore());
  await expectBooks(page, ['Старое']);
  await context.close();
});
