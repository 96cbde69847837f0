/*
 * Runs the search for things entered twice against books where one work, material or payment
 * stands on two devices. The first three tests write both records into one database through the
 * ordinary create functions and then set by hand the marks that tell whose record it is: a row in
 * team_versions for outputs, the elsewhere flag for purchases. They also set other_device in
 * team_state first. The last test lets three devices sync instead, and compares what the bill
 * checks, the audit and the home insights say on them.
 */
import {eq} from 'drizzle-orm';
import {expect, it} from 'vitest';
import {auditFindings} from '#/assistant/audit/audit-data';
import {purchases} from '#/db/schema/ledger';
import {teamState, teamVersions} from '#/db/schema/team';
import {repeatedId} from '#/domain';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {dismissalOf, hideFinding} from '#/ledger/dismissed-findings';
import {createCashOp} from '#/ledger/money/cash';
import {repeatedEntries, repeatedOn} from '#/ledger/money/repeated';
import {createOutput} from '#/ledger/output/outputs';
import {collectInsights} from '#/notify/insights';
import {reportChecks} from '#/reports/screen/data-checks';
import {openWorkBooks} from '../../tests/books/work-books';
import {openSyncingBooks} from '../../tests/sync/syncing-books';
import type {Device} from '../../tests/sync/three-devices';

const DAY = '2026-03-10';

// A row changes only what it names; by default both records have 4 pieces in «Ванная» and the
// first is the other device's. Where the row gives no note, the second record repeats the room of
// the first. A single piece with no room is not named, because each of two people may have put in
// one.
it.each<[string, {qty?: number; room?: string; note?: string | null; by?: boolean}, boolean]>([
  ['by the other device', {}, true],
  ['by this one', {by: false}, false],
  ['in another quantity', {qty: 5}, false],
  ['in another room', {note: 'Кухня'}, false],
  ['in what he calls otherwise', {note: 'Санузел'}, true],
  ['in the next one like it', {room: 'Санузел 1', note: 'Второй санузел'}, false],
  ['as one piece in no room', {qty: 1, note: null}, false],
])(
  'names one work of several that was entered %s',
  (_, {qty = 4, room: first = 'Ванная', note = first, by = true}, isNamed) => {
    const {db, deps, object, priced} = openWorkBooks();
    db.update(teamState).set({other_device: 1}).run();
    const object_id = object();
    const [point, pipe] = [priced(object_id, 2500_00), priced(object_id, 400_00)];
    const work = (room: string | null, ...lines: [string, number][]) => {
      const items = lines.map(([object_work_id, done]) => ({object_work_id, qty: done}));
      const record = {object_id, work_date: DAY, note: room, items, writeoffs: []};
      return createOutput(db, record, deps);
    };
    // The 22 of pipe make the totals of the two records differ. The line search requires that, so
    // without the pipe this case would not test it. The first record keeps 4 pieces even when the
    // row says 5, which is what makes the quantities differ there.
    const record_id = work(first, [point, qty === 1 ? 1 : 4], [pipe, 22]);
    // The search wants 0 for one record and anything but 0 for the other. The second record gets
    // no version row at all, and that counts as not 0.
    const made_here = by ? 0 : 1;
    db.insert(teamVersions).values({entity: 'outputs', record_id, revision: 1, made_here}).run();
    const id = work(note, [point, qty]);
    // 4 pieces at 2500_00 come to 10_000_00; the pipe is in one record only and adds nothing. The
    // target is the second record, since no crew is named and the later one is chosen.
    const named = {isLine: true, amount: 10_000_00, target: {screen: 'output', id}};
    expect(repeatedEntries(db)).toMatchObject(isNamed ? [named] : []);
    expect(repeatedOn(db, object_id)).toHaveLength(isNamed ? 1 : 0);
    // A bound one day after the work leaves nothing to report.
    expect(repeatedEntries(db, '2026-03-11')).toEqual([]);
  },
);

// Records whose note names a crew sort before those without one, whatever their time, and the last
// after sorting is the target. If that one names a crew too, both do, and nothing is reported.
it.each([
  ['the one that came last, as the other device does', 'Ванная', 'Ванная', 'theirs'],
  ['the own one, as a crew is paid for its record', 'Ванная', 'Бригада «Иван»: Ванная', 'ours'],
  ['none of two that crews are paid for', 'Бригада «Пётр»: Ванная', 'Бригада «Иван»: Ванная', null],
])('leads to %s', (_, note, theirNote, meant) => {
  const {db, deps, object, priced, workType} = openWorkBooks();
  db.update(teamState).set({other_device: 1}).run();
  const object_id = object();
  // Each work costs 100, so 4 of point and 4 of pipe give two lines of 400 with equal sums. Only
  // the work can then tell the two findings apart.
  const [point, pipe, lamp] = ['Точка', 'Труба', 'Лампа'].map(name =>
    priced(object_id, 100, workType(name)),
  ) as [string, string, string];
  const work = (room: string, ...works: string[]) => {
    const items = works.map(object_work_id => ({object_work_id, qty: 4}));
    const record = {object_id, work_date: DAY, note: room, items, writeoffs: []};
    return createOutput(db, record, deps);
  };
  const ours = work(note, point, pipe);
  // The clock moves on so that the other device's record is the later one, which decides the first
  // case.
  deps.at('2026-03-10T19:00:00.000Z');
  // The lamp brings this total to 1200 against 800, as records with equal totals are passed over
  // here.
  const theirs = work(theirNote, point, pipe, lamp);
  db.insert(teamVersions).values({entity: 'outputs', record_id: theirs, revision: 1}).run();
  const found = repeatedEntries(db);
  const id = meant && {ours, theirs}[meant];
  // Two works are shared, so two findings lead to the same record; the lamp has no counterpart.
  expect(found.map(({target}) => target)).toMatchObject(id ? [{id}, {id}] : []);
  // Both works have one sum, and each is answered by itself.
  expect(new Set(found.map(repeatedId)).size).toBe(found.length);
});

it('names the material that one has told of the other’s receipt', () => {
  const {db, deps, object, material} = openWorkBooks();
  db.update(teamState).set({other_device: 1}).run();
  const [glue, grout, object_id] = [material(), material(), object()];
  const buy = (...lines: [string, number, number][]) => {
    const items = lines.map(([material_id, qty, price]) => ({material_id, qty, price}));
    return createManualPurchase(db, {doc_date: DAY, object_id, items}, deps);
  };
  const id = buy([glue, 500, 24_80], [grout, 10, 780_00]);
  const told = buy([glue, 500, 24_80]);
  // Both receipts still count as entered here, so the repeated glue is no finding until one is
  // marked as from elsewhere.
  expect(repeatedEntries(db)).toEqual([]);
  db.update(purchases).set({elsewhere: true}).where(eq(purchases.id, told)).run();
  // 500 of glue at 24_80 make 12_400_00. The grout stands in one receipt only and keeps the totals
  // apart.
  const named = {isLine: true, amount: 12_400_00, records: [id, told], target: {id: told}};
  expect(repeatedEntries(db)).toMatchObject([named]);
});

it('names a work and a payment that two others have entered to whoever bills them, until both are called right', async () => {
  const books = await openSyncingBooks();
  const {site, priced} = books;
  const [point, old] = [priced('Точка', 2500_00), await books.secondPhone()];
  const desk = await books.secondPhone();
  // The first device syncs again at the end, to fetch what the other two sent after its first
  // turn.
  const syncAll = async () => {
    for (const device of [books, old, desk, books]) await device.sync();
  };
  await syncAll();
  const enter = ({db, deps}: Device) => {
    const items = [{object_work_id: point, qty: 4}];
    createOutput(db, {object_id: site, work_date: DAY, items, writeoffs: []}, deps);
    const payment = {kind: 'in', category: 'customer_payment', amount: 5_000_00} as const;
    createCashOp(db, {...payment, op_date: DAY, object_id: site}, deps);
    const fuel = {kind: 'out', category: 'fuel', amount: 2_000_00} as const;
    createCashOp(db, {...fuel, op_date: DAY, object_id: site}, deps);
  };
  // No sync runs between the two, so neither device knows of the other's records while it enters
  // its own.
  for (const device of [old, books]) enter(device);
  await syncAll();
  const twice = ({db}: Device) => auditFindings(db).filter(({kind}) => kind === 'repeated_entry');
  const told = (device: Device) => {
    const {db, deps} = device;
    const bill = reportChecks(db, site, {from: DAY, to: DAY}, DAY);
    const home = collectInsights(db, new Date(deps.now()));
    return {
      bill: bill.filter(text => text.startsWith('Записано 2 раза')).length,
      checked: twice(device).length,
      home: home.filter(({kind}) => kind === 'repeated_payment').length,
    };
  };
  // Work, payment and fuel are all named in the audit and at home, but the bill check tells of two
  // of the three.
  for (const device of [old, books]) expect(told(device)).toEqual({bill: 2, checked: 3, home: 3});
  // The desk entered none of these records: two findings reach its audit and none its home screen.
  expect(told(desk)).toEqual({bill: 2, checked: 2, home: 0});
  // Hiding the two audit findings also silences both lines of the bill check.
  for (const finding of twice(desk)) hideFinding(desk.db, dismissalOf(finding), desk.deps);
  expect(told(desk)).toEqual({bill: 0, checked: 0, home: 0});
});
