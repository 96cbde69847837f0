/*
 * Counts the change events that writes of the app raise over large books. The books are filled
 * once with raw SQL, and the tests then run bulk work under `toldBy`, which records a table's name
 * each time its listener is called. The tests share one database and depend on their order: an
 * object is opened before it is closed, and the books are emptied before they are brought back.
 */
import {beforeAll, expect, it} from '@jest/globals';
import {mergeMaterials} from '#/assistant/audit/merge-materials';
import {startOver, undoRestore} from '#/backup/backups';
import {appDb, expoDb, onAppTableChange, seedDeps} from '#/db/app-db';
import {writtenRows} from '#/db/kept-reading';
import {setSetting} from '#/db/settings';
import {createObject} from '#/ledger/objects/objects';
import {createMaterial} from '#/ledger/stock/materials';
import {startDatabase} from '#/shell/start/start-database';
import {closeForTeam, openForTeam} from '#/sync/capture/opening';
import {resetLostSpace} from '#/sync/pass/space';

/** Each raises a second event: that of the data revision. */
const MANY = 30_000;

const buyItems = () => expoDb.getAllSync('SELECT count(*) AS count FROM buy_items');

let [cable, wire, site] = ['', '', ''];

// Both materials and the object must exist before the raw rows, which carry their ids. Every
// bought item is of `wire`, the material that is later merged into `cable`.
beforeAll(() => {
  startDatabase(appDb, seedDeps, null);
  [cable, wire] = ['Кабель', 'Провод'].map(name =>
    createMaterial(appDb, {name, unit: 'м', is_consumable: false}, seedDeps),
  ) as [string, string];
  site = createObject(appDb, {name: 'Дом'}, seedDeps);
  // Before anybody listens, when no event is raised.
  const rows = `WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < ${MANY})`;
  // Turns a row's number into a well-formed id: 30000 is 7530 in hex, so the last group becomes
  // 000000007530.
  const uuid = `printf('01900000-0000-7000-8000-%012x', n)`;
  const time = `'2026-03-10T09:00:00.000Z'`;
  // The recursive list of numbers is repeated because a WITH clause lives only as long as its own
  // statement.
  expoDb.execSync(`
    ${rows} INSERT INTO buy_items (id, created_at, updated_at, name, material_id)
      SELECT n, '', '', n, '${wire}' FROM numbers;
    ${rows} INSERT INTO cash_ops (id, created_at, updated_at, object_id, kind, category, amount, op_date)
      SELECT ${uuid}, ${time}, ${time}, '${site}', 'in', 'customer_payment', 100, '2026-03-10' FROM numbers;
    ${rows} INSERT INTO _team_versions (entity, record_id, revision) SELECT 'outputs', 2 * n, n FROM numbers;
    ${rows} INSERT INTO _team_versions (entity, record_id, revision) SELECT 'writeoffs', 2 * n, n FROM numbers`);
});

it("hears of the app's own writes, whatever path its file was opened by", async () => {
  let told = 0;
  const stop = onAppTableChange(['settings'], () => told++);
  setSetting(appDb, 'haptics', '0', seedDeps);
  // Gives an announcement put off to a microtask its turn; stopping first could lose it.
  await Promise.resolve();
  stop();
  expect(told).toBe(1);
});

/** Which of these tables were announced, and how often. */
async function toldBy(work: () => unknown): Promise<string[]> {
  // A table announced twice stands here twice, so comparing the whole list checks the count as
  // well as the names. It is sorted because the order of the announcements does not matter.
  const told: string[] = [];
  const stops = ['objects', 'materials', 'buy_items'].map(table =>
    onAppTableChange([table], () => told.push(table)),
  );
  await work();
  await Promise.resolve();
  stops.forEach(stop => stop());
  return told.sort();
}

it.each<[string, () => unknown]>([
  ['merging a material', () => mergeMaterials(appDb, cable, wire, seedDeps)],
  ['opening an object to crews', () => openForTeam(appDb, site, seedDeps)],
  ['closing it again', () => closeForTeam(appDb, site)],
  ['letting go of a lost space', () => resetLostSpace(appDb)],
])('%s raises no event for each of its rows', async (_, work) => {
  expect(await toldBy(work)).toEqual(['buy_items', 'materials', 'objects']);
});

it('replaces large books without an event for each row, and tells of the tables once', async () => {
  // The order matters: `startOver` leaves no items, and `undoRestore` has to bring back the 30,000
  // it took away.
  const steps = [
    {replace: startOver, left: 0},
    {replace: undoRestore, left: MANY},
  ];
  for (const {replace, left} of steps) {
    const written = writtenRows(appDb);
    expect(await toldBy(replace)).toEqual(['buy_items', 'materials', 'objects']);
    expect(buyItems()).toEqual([{count: left}]);
    // The count of written rows has to grow across the replacement, and not start again from a
    // lower number with the new books.
    expect(writtenRows(appDb)).toBeGreaterThan(written);
  }
});
