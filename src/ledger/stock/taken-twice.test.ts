/*
 * Plays through devices that write into one ledger apart and then sync, and checks what the user
 * is told when material seems to be taken twice or to be missing. The phone and the desk start
 * with the same primer and glue on one object; each then writes off or moves without the other's
 * entries, and after the sync their messages are compared. A real repeat has to be named on both,
 * while look-alikes have to stay silent. Two tests use a single set of books instead, and ask
 * whether an earlier write-off explains a shortage.
 */
import {expect, test} from 'vitest';
import {auditFindings} from '#/assistant/audit/audit-data';
import {collectInsights} from '#/notify/insights';
import {reportChecks} from '#/reports/screen/data-checks';
import {openReportBooks} from '../../../tests/books/report-books';
import {column, openSyncingBooks} from '../../../tests/sync/syncing-books';
import type {Device} from '../../../tests/sync/three-devices';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {listMaterials} from './materials';
import {createMove} from './moves';
import {issuesOnObject} from './object-issues';
import {overdrawnOn} from './overdrawn';
import {repeatedTaking, usedByOther} from './taken-twice';
import {createManualWriteoff, createManualWriteoffs} from './writeoff-booking';
import {deleteWriteoff, updateWriteoff} from './writeoff-edits';

const DAY = '2026-04-05';

/** On the house lie 30 l of primer and 50 kg of glue. */
async function openDevices() {
  const books = await openSyncingBooks();
  const {site, object} = books;
  const shed = object('Сарай');
  const [primer, glue] = [
    books.material({name: 'Грунтовка', unit: 'л'}),
    books.material({name: 'Клей', unit: 'кг'}),
  ];
  books.buy(primer, 30, 100, site);
  books.buy(glue, 50, 20, site);
  const desk: Device = await books.secondPhone();
  const phone: Device = books;
  // Both clocks start from one moment, so that entries made apart can fall on the same day.
  desk.deps.at(phone.deps.now());
  const sync = async () => {
    // The phone goes twice: first to send its own entries, and again to fetch those that the desk
    // sends after it.
    for (const device of [phone, desk, phone]) await device.sync();
  };
  await sync();
  // Gathers what one device says in its insights, its audit and its report. The last two are
  // narrowed to repeated entries, so an empty list there doesn't mean that nothing else was found.
  // Non-breaking spaces are replaced in the titles so that the expected texts can be typed
  // plainly.
  const told = ({db, deps}: Device) => {
    const now = new Date(deps.now());
    return {
      home: collectInsights(db, now).map(({title}) => title.replaceAll('\u00a0', ' ')),
      hints: collectInsights(db, now).map(({hint}) => hint),
      checked: auditFindings(db).flatMap(({kind, title}) =>
        kind === 'repeated_entry' ? title : [],
      ),
      bill: reportChecks(db, site, {from: DAY, to: DAY}, DAY).filter(text =>
        text.startsWith('Записано'),
      ),
    };
  };
  return {phone, desk, site, shed, primer, glue, sync, told};
}

// The shortage is 21 kg in both cases; the 5 kg on the shed could not cover it and the 60 kg
// could, and the title changes with that.
test.each([
  [5, '«Клей»: списано на 21 кг больше, чем пришло на это устройство'],
  [60, '«Клей» на «Дом»: списано на 21 кг больше, чем там было'],
])(
  'what the desk has used out of the phone’s warehouse is no shortage there, with %i kg on another object',
  async (left, title) => {
    const {phone, desk, site, shed, glue, sync, told} = await openDevices();
    for (const {deps} of [phone, desk]) deps.at(`${DAY}T09:00:00.000Z`);
    // Another customer's doesn't make up for what the desk lacks.
    for (const [object_id, qty] of [
      [null, 40],
      [shed, left],
    ] as const) {
      const items = [{material_id: glue, qty, price: 20_00}];
      createManualPurchase(phone.db, {doc_date: DAY, object_id, items}, phone.deps);
    }
    // The house holds 50 kg, so 21 of the 71 come from the desk's warehouse, which has none: the
    // 40 kg were bought into the phone's.
    createManualWriteoff(desk.db, {material_id: glue, qty: 71, object_id: site}, desk.deps);
    await sync();
    expect(told(desk).home).toEqual([title]);
    const minus = auditFindings(desk.db).filter(({kind}) => kind === 'negative_stock');
    expect(minus).toMatchObject([{amount: -21}]);
    const asked = () =>
      usedByOther(phone.db, [{material_id: glue, qty: 21}]).map(({text}) => text.split(':')[0]);
    expect(asked()).toEqual(['«Клей»']);
    const move = {material_id: glue, qty: 21, to_object_id: site, move_date: DAY};
    // Moving 21 kg from the phone's warehouse to the house makes good what the desk took, so the
    // question goes away at once and stays away after the sync.
    createMove(phone.db, move, phone.deps);
    expect(asked()).toEqual([]);
    await sync();
    expect(asked()).toEqual([]);
    // The house is even after the move, so these 3 kg are short again and the phone is asked anew,
    // until it writes off 3 kg from its own warehouse.
    createManualWriteoff(desk.db, {material_id: glue, qty: 3, object_id: site}, desk.deps);
    await sync();
    expect(asked()).toEqual(['«Клей»']);
    phone.deps.at(`${DAY}T10:00:00.000Z`);
    createManualWriteoff(phone.db, {material_id: glue, qty: 3, object_id: null}, phone.deps);
    expect(asked()).toEqual([]);
  },
);

test('what the warehouse lacks is named on the object that took it, not on the last one that used its own', async () => {
  const {desk, site, shed, glue, sync} = await openDevices();
  // The shed has no glue, so these 10 kg fall on the empty warehouse. The later 12 kg are covered
  // by the 50 kg on the house, which therefore must not be blamed, though it was the last to take
  // any.
  createManualWriteoff(desk.db, {material_id: glue, qty: 10, object_id: shed}, desk.deps);
  desk.deps.at(`${DAY}T10:00:00.000Z`);
  createManualWriteoff(desk.db, {material_id: glue, qty: 12, object_id: site}, desk.deps);
  await sync();
  expect(overdrawnOn(desk.db, shed)).toMatchObject([{id: glue, own_qty: -10}]);
  expect(overdrawnOn(desk.db, site)).toEqual([]);
});

test('leftovers that two devices have written off are named until one write-off of each is gone', async () => {
  const {phone, desk, site, primer, glue, sync, told} = await openDevices();
  const all = [
    {material_id: primer, qty: 30, object_id: site},
    {material_id: glue, qty: 50, object_id: site},
  ];
  createManualWriteoffs(phone.db, all, phone.deps);
  // The desk gives the day outright and the phone leaves it out; the two still have to be
  // recognised as the same taking.
  const dated = all.map(line => ({...line, for_date: DAY}));
  createManualWriteoffs(desk.db, dated, desk.deps);
  await sync();
  for (const device of [phone, desk]) {
    const {home, hints, checked, bill} = told(device);
    // One message covers both materials: the pattern leaves open which is named, and «и ещё 1»
    // stands for the other.
    const twice: unknown = expect.stringMatching(
      /^Записано 2 раза: Списание · .* и ещё 1 · Дом, 05\.04\.2026/,
    );
    expect(home).toContainEqual(twice);
    expect(hints).toContainEqual(expect.stringContaining('Удалите лишнее, закупку не вносите'));
    expect(hints.join()).not.toContain('внесите чек');
    expect(checked).toEqual([twice]);
    expect(bill).toHaveLength(1);
  }
  // The user may do so on each device, before they have met again.
  for (const {db, deps} of [phone, desk]) {
    deps.at('2026-04-05T10:00:00.000Z');
    // The list is read again after each deletion, since deleting one write-off changes what still
    // counts as repeated.
    for (let named = repeatedTaking(db); named.length > 0; named = repeatedTaking(db)) {
      deleteWriteoff(db, (named[0]!.target as {id: string}).id, deps);
    }
  }
  await sync();
  // Each device deleted before hearing of the other's choice. Had they picked different copies,
  // the sync would have removed both; one 30 and one 50 left show that they picked the same ones.
  expect(column(phone.db, 'SELECT qty FROM writeoffs WHERE deleted_at IS NULL')).toEqual([30, 50]);
  for (const device of [phone, desk]) {
    expect(told(device)).toEqual({home: [], hints: [], checked: [], bill: []});
  }
});

test('of what one device has used in its work, and another one written off by hand, no receipt is asked for', async () => {
  const {phone, desk, site, primer, sync, told} = await openDevices();
  // The phone is the opened books themselves, so the cast only brings back the helpers that Device
  // doesn't show.
  const books = phone as Awaited<ReturnType<typeof openSyncingBooks>>;
  const used = {material_id: primer, qty: 30};
  books.work(books.priced('Грунтование', 50_00), 100, DAY, {writeoffs: [used]});
  createManualWriteoff(desk.db, {...used, object_id: site}, desk.deps);
  await sync();
  for (const device of [phone, desk]) {
    const said = told(device).hints.join();
    expect(said).toContain('Удалите лишнее, закупку не вносите');
    expect(said).not.toContain('внесите чек');
  }
});

test('what was written off as used up before the work that has used it is named, and not what was used besides', () => {
  const {db, deps, site, material, buy, priced, work} = openReportBooks(`${DAY}T09:00:00.000Z`);
  const [putty, laying] = [material({name: 'Шпаклёвка', unit: 'кг'}), priced('Шпаклевание', 50_00)];
  const use = (qty: number) => work(laying, 1, DAY, {writeoffs: [{material_id: putty, qty}]});
  const asked = (qty: number) => {
    const cards = new Map(listMaterials(db).map(card => [card.id, card]));
    const [issue] = issuesOnObject(db, site, cards, [{material_id: putty, qty}]);
    return issue?.text.replaceAll('\u00a0', ' ');
  };
  buy(putty, 75, 19_00, site);
  use(50);
  createManualWriteoff(db, {material_id: putty, qty: 25, object_id: site, for_date: DAY}, deps);
  deps.at('2026-04-06T09:00:00.000Z');
  buy(putty, 50, 19_00, site);
  const named =
    '05.04.2026 уже списано 25 кг отдельно от работ. Если это тот же материал, уменьшите';
  // After 75 - 50 - 25 + 50 the object holds 50 kg. Asking for 50 lacks nothing; 75 lacks 25, just
  // what was written off separately; 80 lacks 30, which that write-off doesn't match.
  expect(asked(50)).toBeUndefined();
  expect(asked(75)).toContain(named);
  expect(asked(80)).not.toContain(named);
  // Once the work is really entered the stock is 25 kg short, and the insight has to give the same
  // explanation as the question asked beforehand.
  use(75);
  const [minus] = collectInsights(db, new Date(deps.now())).filter(
    ({kind}) => kind === 'writeoff_no_income',
  );
  expect(minus?.hint.replaceAll('\u00a0', ' ')).toContain(named);
});

test('what another object lacks is no reason to lower a write-off whose object had its material', () => {
  const {db, deps, site, object, material, buy, priced, work} = openReportBooks(
    `${DAY}T09:00:00.000Z`,
  );
  const tap = material({name: 'Кран шаровой', unit: 'шт'});
  const laying = priced('Монтаж крана', 50_00);
  buy(tap, 2, 400_00, site);
  createManualWriteoff(db, {material_id: tap, qty: 2, object_id: site, for_date: DAY}, deps);
  deps.at('2026-04-06T09:00:00.000Z');
  buy(tap, 2, 400_00, site);
  work(laying, 1, '2026-04-06', {writeoffs: [{material_id: tap, qty: 2}]});
  // The first object received 4 taps and used 4. The missing one was taken for «Дача», so the
  // earlier write-off of 2 explains nothing and the advice stays with the receipt.
  createManualWriteoff(db, {material_id: tap, qty: 1, object_id: object('Дача')}, deps);
  const [minus] = auditFindings(db).filter(({kind}) => kind === 'negative_stock');
  expect(minus?.detail).toMatch(/чек/);
  expect(minus?.detail).not.toContain('уже списано');
});

test('leftovers that two devices have carried off an object are named, wherever they went', async () => {
  const {phone, desk, site, shed, primer, sync, told} = await openDevices();
  const move = {material_id: primer, qty: 30, from_object_id: site, move_date: DAY};
  createMove(phone.db, {...move, to_object_id: shed}, phone.deps);
  // The same 30 l leave the house for the shed on one device and for the warehouse on the other;
  // the differing destination must not hide the repeat. The report's list stays empty for moves.
  createMove(desk.db, {...move, to_object_id: null}, desk.deps);
  await sync();
  for (const device of [phone, desk]) {
    expect(told(device)).toMatchObject({
      home: ['Записано 2 раза: Перемещение · Грунтовка 30 л · Дом, 05.04.2026'],
      bill: [],
    });
  }
});

test('what one device takes twice a day, or each on another day, is no mistake', async () => {
  const {phone, desk, site, primer, sync, told} = await openDevices();
  const used = {material_id: primer, qty: 5, object_id: site};
  for (const _ of [1, 2]) createManualWriteoff(phone.db, used, phone.deps);
  // Each desk entry differs from the phone's in one thing, the day or the quantity. Together 5 + 5
  // + 5 + 6 = 21 l stay within the 30 l, so no shortage clouds the result.
  createManualWriteoff(desk.db, {...used, for_date: '2026-04-04'}, desk.deps);
  createManualWriteoff(desk.db, {...used, qty: 6}, desk.deps);
  await sync();
  for (const device of [phone, desk]) expect(told(device).home).toEqual([]);
});

test('what one device has taken twice a day is no mistake either once another one has corrected it', async () => {
  const {phone, desk, site, primer, sync, told} = await openDevices();
  const used = {material_id: primer, qty: 5, object_id: site};
  createManualWriteoff(phone.db, used, phone.deps);
  const wrong = createManualWriteoff(phone.db, {...used, qty: 4}, phone.deps);
  await sync();
  desk.deps.at('2026-04-05T10:00:00.000Z');
  // The correction turns 4 into 5, which leaves two equal write-offs, one of them last changed by
  // the desk. Both were still entered on the phone, so they don't count as taken by two devices.
  updateWriteoff(desk.db, wrong, used, desk.deps);
  await sync();
  for (const device of [phone, desk]) expect(told(device).home).toEqual([]);
});
