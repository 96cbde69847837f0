/*
 * Checks what onlyHere, onlyHereText and uncopiedWarning tell the user about records that would go
 * with the phone. Each test opens a set of books, enters records through the ledger's own
 * functions, then moves three things: the sync with the account, the recorded delivery of a copy,
 * and the clock. The order matters, because onlyHere answers null before the books have a space in
 * the account, an empty list once a copy covers them, and names only in between.
 */
import {expect, test} from 'vitest';
import {addBuyItem, setBuyDone} from '#/ledger/buying/buy-list';
import {setSetting} from '#/db/settings';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {createCashOp} from '#/ledger/money/cash';
import {createObject} from '#/ledger/objects/objects';
import {createWorkType} from '#/ledger/prices/work-types';
import {createMaterial} from '#/ledger/stock/materials';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {writeTeamState} from '#/sync/capture/state';
import {changeRow} from '#/db/change-row';
import {reports} from '#/db/schema/records';
import {noteHeard} from '#/ledger/crews/heard';
import {extraLine, formatMoment} from '#/domain';
import {getReportHead} from '#/reports/records/records';
import {rightAfter} from '#/reports/sending/link-answers';
import {saveSentReport} from '#/reports/sending/sent-reports';
import {openSyncingBooks} from '../../tests/sync/syncing-books';
import {SPACE, workingMember} from '../../tests/team/member-books';
import {markKeySaved, storeConsent} from './cloud/cloud-settings';
import {captureBackupSnapshot, recordBackupDelivered} from './due';
import {onlyHere, onlyHereText, uncopiedWarning} from './only-here';

type Books = Awaited<ReturnType<typeof openSyncingBooks>>;

/**
 * Without an object_id it counts as a general expense; the tests spread one in to tie it to an
 * object. The category matters too: on a crew's object, customer_payment would be left out of the
 * names.
 */
const expense = {
  kind: 'out',
  category: 'fuel',
  amount: 500_00,
  op_date: '2026-03-10',
} as const;
/**
 * onlyHere pushes this name after those of its table, so it stands last in an expected list.
 */
const UNSENT = 'ещё не отправленные изменения';

test.each<[string, (books: Books) => unknown, string[]]>([
  [
    'an expense of an object',
    ({db, deps, site}) => createCashOp(db, {...expense, object_id: site}, deps),
    [UNSENT],
  ],
  [
    'a general expense',
    ({db, deps}) => createCashOp(db, expense, deps),
    ['общие доходы и расходы'],
  ],
  ['a purchase for the warehouse', ({buy, material}) => buy(material(), 5, 100), ['склад']],
  [
    'what an object has used and the warehouse never had',
    ({db, deps, site, material}) =>
      createManualWriteoff(db, {material_id: material(), object_id: site, qty: 5}, deps),
    [UNSENT],
  ],
  ['a wish without an object', ({wish}) => wish('Клеммы', null), ['список «Купить» без объекта']],
  [
    'one that is ticked off',
    ({db, deps, wish}) => setBuyDone(db, wish('Клеммы', null), true, deps),
    [],
  ],
  [
    'a new object and a work of the price list',
    ({db, deps}) => {
      // The expected names follow the order of the table in onlyHere, not the order of entry.
      createObject(db, {name: 'Гараж'}, deps);
      createWorkType(db, {name: 'Штроба', unit: 'м', default_price: 0}, deps);
    },
    ['новые объекты', 'прайс'],
  ],
])('%s', async (_, enter, names) => {
  const books = await openSyncingBooks();
  const {db, deps, sync} = books;
  // Null means all of the books, as there is no space yet; the empty list after the sync means
  // nothing would be lost.
  expect(onlyHere(db)).toBeNull();
  await sync();
  expect([onlyHere(db), onlyHereText(db)]).toEqual([[], '']);
  enter(books);
  // A warehouse purchase can match two rows of the table, both named «склад»; the name is still
  // expected once.
  expect(onlyHere(db)).toEqual(names);

  // The snapshot is captured after the entry and so covers it, which empties the list without
  // another sync.
  recordBackupDelivered(db, 'local', captureBackupSnapshot(db, deps.now()), deps);
  expect(onlyHere(db)).toEqual([]);
});

test('after a copy only what is newer is lost with the phone', async () => {
  const {db, deps, sync, later} = await openSyncingBooks();
  createCashOp(db, expense, deps);
  expect(onlyHereText(db)).toBe('Все данные хранятся только на этом телефоне.');
  recordBackupDelivered(db, 'cloud', captureBackupSnapshot(db, deps.now()), deps);
  expect(onlyHereText(db)).toBe('');
  // Taken before the clock moves, since both later sentences must name the moment of the copy, not
  // the present.
  const copied = formatMoment(deps.now());
  later(3600);
  createCashOp(db, expense, deps);
  expect(onlyHereText(db)).toBe(`Что внесено после ${copied}, есть только на этом телефоне.`);
  await sync();
  expect(onlyHereText(db)).toBe(
    `В аккаунте - записи по объектам, только на этом телефоне - общие доходы и расходы. Что было до ${copied}, есть и в копии.`,
  );
});

test('what the owner of a crew has refused, or never gets', async () => {
  const {db, deps, site, standIn, work, pass} = await workingMember();
  writeTeamState(db, {space: SPACE, space_confirmed: 1});
  work(10);
  // It comes back with its purchase, on a new phone, too.
  const material_id = createMaterial(db, {name: 'Клей', unit: 'шт', is_consumable: false}, deps);
  // The object_id keeps this purchase out of «склад», and cash records with a purchase_id are left
  // out of both cash entries.
  const items = [{material_id, qty: 1, price: 220_00}];
  createManualPurchase(db, {doc_date: '2026-03-10', object_id: site, items}, deps);
  await pass();
  expect(onlyHere(db)).toEqual([]);

  createCashOp(db, {...expense, object_id: site}, deps);
  addBuyItem(db, {name: 'Клеммы', object_id: site, who: 'self', note: null}, deps);
  // Set only after the first pass has gone through, so that work(10) is delivered and work(11)
  // stays unsent.
  standIn.faults.answer(/^POST .*\/requests$/, 422, {detail: 'Такого дня нет'});
  work(11);
  await pass();
  expect(onlyHere(db)).toEqual([
    'свои доходы и расходы на объектах бригад',
    'список «Купить» объектов бригад',
    UNSENT,
  ]);
});

test('a copy on the server saves nothing before the user has its key', async () => {
  const {db, deps, sync, later} = await openSyncingBooks();
  await sync();
  createCashOp(db, expense, deps);
  storeConsent(db, deps);
  setSetting(db, 'cloud_backup_key', 'key', deps);
  markKeySaved(db, false, deps);
  recordBackupDelivered(db, 'cloud', captureBackupSnapshot(db, deps.now()), deps);
  const lost = ['общие доходы и расходы'];
  expect(onlyHere(db)).toEqual(lost);
  // 4.1 days are reported as 4.
  later(4.1 * 86_400);
  expect(uncopiedWarning(db, deps.now())).toEqual({days: 4, names: lost});
  // The same delivery counts from here on, with no new copy made.
  markKeySaved(db, true, deps);
  expect([onlyHere(db), uncopiedWarning(db, deps.now())]).toEqual([[], null]);
});

test.each<[string, (books: Books) => unknown, [days: number, lost: string[]] | null]>([
  [
    'an expense of an object that waits for a network',
    ({db, deps, site}) => createCashOp(db, {...expense, object_id: site}, deps),
    [4, [UNSENT]],
  ],
  ['a purchase for the warehouse', ({buy, material}) => buy(material(), 5, 100), [4, ['склад']]],
  ['a wish that the account has', ({sync, wish}) => (wish(), sync()), null],
  [
    'what a customer has answered to a bill',
    async ({db, deps, site, sync}) => {
      const period = {from: '2026-03-01', to: '2026-03-31'};
      const lines = [extraLine('Вынос мусора', 'шт', 1, 3000_00)];
      const sent = {objectId: site, period, lines, format: 'link'} as const;
      const id = saveSentReport(db, sent, deps);
      await sync();
      // The answer is dated just after the bill, not by the clock, and noteHeard wraps the change.
      // onlyHereSince skips changes marked as heard, so no days are counted for it.
      const updated_at = rightAfter(getReportHead(db, id)!);
      const accepted = {accepted_at: deps.now(), accepted_by: 'Ольга', updated_at};
      noteHeard(db, id, () => changeRow(db, reports, id, accepted));
    },
    null,
  ],
])('the warning counts the days of what is only here: %s', async (_, enter, expected) => {
  const books = await openSyncingBooks();
  const {db, deps, sync, later} = books;
  const DAY = 86_400;
  recordBackupDelivered(db, 'local', captureBackupSnapshot(db, deps.now()), deps);
  // Makes the copy itself 30 days old, so that a null warning below can only come from the age of
  // what is missing.
  later(30 * DAY);
  books.wish();
  await sync();
  const warning = () => {
    const found = uncopiedWarning(db, deps.now());
    return found && [found.days, found.names];
  };
  // Awaited because some cases sync within their entry.
  await enter(books);
  expect(warning()).toBeNull();
  later(3.9 * DAY);
  expect(warning()).toBeNull();
  // The entry is now 4.1 days old and the copy 34.1; the warning takes the smaller count, 4.
  later(0.2 * DAY);
  expect(warning()).toEqual(expected);
});
