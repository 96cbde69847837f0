/*
 * Plays clashing edits on the devices of one owner against a shared server and checks where all of
 * them end up. A test takes a fresh set of devices with equal books, sets each device's clock as
 * it lets it act offline, syncs the devices in a chosen order and compares what is left. The clock
 * of the act decides which version of a record stands, not the order of sending, while quantities
 * from separate purchases and uses add up. A plain sync may stop at a clash, and passing true lets
 * it settle. The tables of cases name acts by their keys, so acts, expected story and final
 * comparison come from the same set-up.
 */
import {sql} from 'drizzle-orm';
import {describe, expect, test} from 'vitest';
import type {Database} from '#/db/database';
import {deleteBuyItem, updateBuyItem} from '#/ledger/buying/buy-list';
import {deletePurchase, updatePurchase} from '#/ledger/buying/purchase-edits';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {createCashOp, deleteCashOp, updateCashOp} from '#/ledger/money/cash';
import {renameObject} from '#/ledger/objects/objects';
import {deleteOutput, updateOutput} from '#/ledger/output/output-edits';
import {createOutput} from '#/ledger/output/outputs';
import {addKnownWorkToObject, setObjectWorkPrice} from '#/ledger/prices/object-price-list';
import {createWorkType} from '#/ledger/prices/work-types';
import {createMove, updateMove} from '#/ledger/stock/moves';
import {placeQty} from '#/ledger/stock/places';
import {createUse} from '#/ledger/stock/reusable';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {deleteWriteoff, updateWriteoff} from '#/ledger/stock/writeoff-edits';
import {deleteObject} from '#/ledger/trash/deletion';
import {restoreFromTrash} from '#/ledger/trash/restore';
import type {TrashKind} from '#/ledger/trash/trash';
import {listTrash} from '#/ledger/trash/trash';
import {createReport, deleteDraft, saveDraft} from '#/reports/records/records';
import {teamHasOutgoing} from '#/sync/capture/state';
import {expectRefused} from '../../../tests/books/books';
import {liveInScope, liveOnServer} from '../../../tests/sync/expected-records';
import {column, openSyncingBooks, PULL, PUSH} from '../../../tests/sync/syncing-books';
import type {SyncingPhone} from '../../../tests/sync/syncing-phone';
import {syncingPhone} from '../../../tests/sync/syncing-phone';

/**
 * The phone is the whole set of books while desk and tablet are bare devices, so acts and syncs
 * rely on these three members only.
 */
type Device = Pick<SyncingPhone, 'db' | 'deps' | 'sync'>;

const DAY = '2026-03-10';
const PERIOD = {from: '2026-03-01', to: '2026-03-31'};
/**
 * Compared with toEqual, so a stopped sync has to give exactly this kind and reason and no further
 * fields.
 */
const CLASH = {
  kind: 'conflict',
  reason: 'Есть изменения одной записи на телефоне и сервере. Нужна сверка перед синхронизацией.',
};
/**
 * Used with toMatchObject, so the summary may hold more, such as the cursor. Both counts must be
 * 0: nothing left to send and nothing set aside.
 */
const DONE = {kind: 'done', result: {pending: 0, quarantined: 0}};

/**
 * Lines differ in the name alone, which is how a story tells whose rewriting of the report stands.
 */
const reportLine = (name: string) => ({
  kind: 'work' as const,
  ...{name, unit: 'шт', qty_fact: 1, qty_billed: 1, price_fact: 100, price_billed: 100},
  is_adjusted: false,
});

/** An owner's phone, the browser on his desk and his tablet, which hold the same. */
async function openDevices() {
  // All books are made on the first phone before the other devices exist. The expected numbers in
  // the tables start from these amounts, so a change here shifts many of them.
  const books = await openSyncingBooks();
  const {db, deps, site, material, buy, priced, wish} = books;
  const cable = material();
  const drill = material({name: 'Бур', unit: 'шт', is_reusable: true});
  const purchase = buy(cable, 10, 100, site);
  // Leaves 10 - 3 = 7 m of cable on the site, the start of nearly every figure for metres.
  const writeoff = createManualWriteoff(db, {material_id: cable, object_id: site, qty: 3}, deps);
  const line = priced('Розетка', 300);
  const wanted = wish();
  const report = createReport(db, site, () => [reportLine('Щит')], deps);
  const shed = books.object('Сарай');
  buy(drill, 1, 900, site);
  // A work that no price list has yet travels with the line of another object.
  const work = createWorkType(db, {name: 'Щит', unit: 'шт', default_price: 500}, deps);
  addKnownWorkToObject(db, shed, work, 500, deps);
  const garage = books.object('Гараж');
  const pipe = material({name: 'Труба'});
  buy(pipe, 20, 0, site);
  // One quantity drives both halves of an output: done(2) earns 2 * 300 = 600 and takes 2 of the
  // pipe. It serves for creating and for correcting, as a correction passes the whole input again.
  const done = (qty: number) => ({
    ...{object_id: site, work_date: DAY, items: [{object_work_id: line, qty}]},
    writeoffs: [{material_id: pipe, qty}],
  });
  const output = createOutput(db, done(1), deps);
  const paid = (amount: number) => ({
    ...{kind: 'in' as const, category: 'customer_payment' as const, op_date: DAY},
    ...{amount, object_id: site},
  });
  const payment = createCashOp(db, paid(500), deps);
  const carried = (qty: number) => ({
    ...{material_id: pipe, from_object_id: site, to_object_id: garage, qty, move_date: DAY},
  });
  // After the output of 1 and this move of 1, the site holds 20 - 1 - 1 = 18 of the pipe and the
  // garage 1. The pipe cost 0 and adds no amount to the expected money.
  const move = createMove(db, carried(1), deps);

  const [desk, tablet] = [await books.secondPhone(), await books.secondPhone()];
  const devices: Record<string, Device> = {phone: books, desk, tablet};
  // The phone goes first because it alone has made the records. From here on the devices share one
  // starting point, and whatever they do before the next sync is unknown to the others.
  for (const device of [books, desk, tablet, books, desk]) await device.sync();

  // The input of a purchase of cable at 100. For a correction it replaces the whole purchase:
  // bought(12) turns 10 m into 12, which leaves 12 - 3 = 9 on the site and an amount of 1200.
  const bought = (qty: number, object_id = site) => ({
    ...{doc_date: DAY, object_id},
    items: [{material_id: cable, qty, price: 100}],
  });
  const taken = (qty: number) => ({material_id: cable, object_id: site, qty});
  /** By device, what each record has become there. */
  const versions = new Map<string, string>();
  // Makes an act out of an update function that returns an id. The next correction on the same
  // device has to start from that id, so each device's latest one is kept in `versions`.
  function corrects<Input>(
    update: (db: Database, id: string, input: Input, deps: Device['deps']) => string,
    record: string,
    input: Input,
  ) {
    return ({db, deps}: Device) => {
      // An act is given the device without its name, so its place among the devices, found by the
      // database, stands for it. Devices added later come last and leave the earlier places as
      // they are.
      const key = `${Object.values(devices).findIndex(device => device.db === db)} ${record}`;
      // With no entry the id from the set-up is used. When the phone corrects the purchase to 12 m
      // and then to 15 m, the second call gets the id the first one returned. The deleting acts
      // don't look here: they take the ids from the set-up and suit a device that hasn't corrected
      // the record before.
      versions.set(key, update(db, versions.get(key) ?? record, input, deps));
    };
  }
  const rewrite = (name: string) => (on: Device) =>
    saveDraft(on.db, report, {period: PERIOD, lines: [reportLine(name)]}, on.deps);
  // Each act changes the database of the device it is given and sends nothing. `satisfies` keeps
  // the keys as literal names, so a misspelt act in a table of cases fails the type check.
  const acts = {
    'buys 5 m': ({db, deps}) => createManualPurchase(db, bought(5), deps),
    'uses 2 m': ({db, deps}) =>
      createManualWriteoff(db, {material_id: cable, object_id: site, qty: 2}, deps),
    'deletes the write-off': ({db, deps}) => deleteWriteoff(db, writeoff, deps),
    'deletes the purchase': ({db, deps}) => deletePurchase(db, purchase, deps),
    'corrects the purchase to 1 m': corrects(updatePurchase, purchase, bought(1)),
    'corrects the purchase to 2 m': corrects(updatePurchase, purchase, bought(2)),
    'corrects the purchase to 12 m': corrects(updatePurchase, purchase, bought(12)),
    'corrects the purchase to 15 m': corrects(updatePurchase, purchase, bought(15)),
    'corrects the payment to 2000': corrects(updateCashOp, payment, paid(2000)),
    'corrects the payment to 3000': corrects(updateCashOp, payment, paid(3000)),
    'deletes the payment': ({db, deps}) => deleteCashOp(db, payment, deps),
    'corrects the output to 2 m': corrects(updateOutput, output, done(2)),
    'corrects the output to 4 m': corrects(updateOutput, output, done(4)),
    'deletes the output': ({db, deps}) => deleteOutput(db, output, deps),
    'corrects the write-off to 4 m': corrects(updateWriteoff, writeoff, taken(4)),
    'corrects the write-off to 5 m': corrects(updateWriteoff, writeoff, taken(5)),
    'corrects the move to 2 m': corrects(updateMove, move, carried(2)),
    'corrects the move to 3 m': corrects(updateMove, move, carried(3)),
    'buys for the shed': ({db, deps}) => createManualPurchase(db, bought(4, shed), deps),
    'deletes the shed': ({db, deps}) => deleteObject(db, shed, deps),
    'renames the shed': ({db, deps}) => renameObject(db, shed, 'Баня', deps),
    'asks 350': ({db, deps}) => setObjectWorkPrice(db, line, 350, deps),
    'asks 400': ({db, deps}) => setObjectWorkPrice(db, line, 400, deps),
    'adds a work': ({db, deps}) => addKnownWorkToObject(db, site, work, 700, deps),
    'uses the drill': ({db, deps}) =>
      createUse(db, {material_id: drill, object_id: site, use_date: DAY}, deps),
    'changes the wish': ({db, deps}) =>
      updateBuyItem(db, wanted, {name: 'Скобы', object_id: site, who: 'self'}, deps),
    'deletes the wish': ({db, deps}) => deleteBuyItem(db, wanted, deps),
    'rewrites the report': rewrite('Кабель'),
    'rewrites the report again': rewrite('Короб'),
    'deletes the report': ({db, deps}) => deleteDraft(db, report, deps),
  } satisfies Record<string, (on: Device) => unknown>;

  /** The devices' clocks are an hour apart, unless they show the same time. */
  function act(name: string, does: readonly (keyof typeof acts)[], hours: number): void {
    // The clock is set before the acts, as they take their time from the device's deps. Hours may
    // be a fraction: 0.5 gives 09:30. With an empty list of acts only the clock moves.
    const device = devices[name]!;
    device.deps.at(
      new Date(Date.parse('2026-04-06T09:00:00.000Z') + hours * 3_600_000).toISOString(),
    );
    for (const one of does) acts[one](device);
  }

  // Counts the own quantity alone, in the order of the places given. By default that is cable on
  // the site and in the shed, so [7, 4] means 7 m and 4 m.
  const metres = (db: Database, of = cable, places = [site, shed]) =>
    places.map(place => placeQty(db, of, place).own);
  // Sorted by value and not by age, so expected lists must be in ascending order. The table may
  // also be a subquery, which narrows the rows before the deleted ones are dropped.
  const live = (db: Database, columns: string, table: string) =>
    column<string | number>(
      db,
      `SELECT ${columns} FROM ${table} WHERE deleted_at IS NULL ORDER BY 1`,
    );
  // What a user would see on one device, without ids or versions, since those differ with the
  // order of sending. Amounts carry no sign here: the payment of 500 stands beside the purchases
  // of 900 and 1000.
  const story = (db: Database) => ({
    metres: metres(db),
    pipes: metres(db, pipe, [site, garage]),
    money: live(db, 'amount', 'cash_ops'),
    earned: live(db, 'total', 'outputs'),
    shed: live(db, 'name', `(SELECT * FROM objects WHERE id = '${shed}')`),
    prices: live(db, 'price', `(SELECT * FROM object_works WHERE object_id = '${site}')`),
    wishes: live(db, 'name', 'buy_items'),
    report: live(db, 'name', 'report_lines'),
    uses: live(db, 'use_date', 'material_uses'),
  });

  // Call it after the last sync of a test: a device that hasn't yet received the latest changes
  // fails it. It reads `devices` at the time of the call, so a device a test has added is checked
  // too.
  function expectSameEverywhere(): void {
    const onServer = liveOnServer(books.onServer(), () => null);
    for (const [name, {db}] of Object.entries(devices)) {
      // Comes before the comparison so that an unsent change is reported as such and not as a
      // difference in records.
      expect(teamHasOutgoing(db), `outbox of ${name}`).toBe(false);
      expect(
        liveInScope(db, () => null, onServer),
        name,
      ).toEqual(onServer);
    }
  }
  return {...books, devices, acts, act, story, expectSameEverywhere};
}

/**
 * Both types are derived from the set-up, so a new act or a new field of the story needs no second
 * list.
 */
type Acts = (keyof Awaited<ReturnType<typeof openDevices>>['acts'])[];
type Story = ReturnType<Awaited<ReturnType<typeof openDevices>>['story']>;

/**
 * The phone acts first and the desk an hour later, so of two versions of one record the desk's
 * stands. Separate records all count: two purchases of 5 m give 7 + 5 + 5 = 17. An outcome names
 * just the fields that matter to the case, but a list in it must match in full, length included.
 * In the last case the desk's 12 m beats the phone's 15 m and both extra purchases stay: 12 + 5 +
 * 5 - 3 = 19.
 */
const CASES: [phone: Acts, desk: Acts, Partial<Story>][] = [
  [['buys 5 m'], ['buys 5 m'], {metres: [17, 0]}],
  [['buys 5 m'], ['uses 2 m'], {metres: [10, 0]}],
  [['buys for the shed'], ['buys for the shed'], {metres: [7, 8]}],
  [['deletes the write-off'], ['deletes the write-off'], {metres: [10, 0]}],
  [['deletes the write-off', 'buys 5 m'], ['uses 2 m'], {metres: [13, 0]}],
  [['asks 350'], ['asks 400'], {prices: [400]}],
  [['adds a work'], ['adds a work'], {prices: [300, 700]}],
  [['uses the drill'], ['uses the drill'], {uses: [DAY]}],
  [['changes the wish'], ['deletes the wish'], {wishes: []}],
  [['deletes the wish'], ['changes the wish'], {wishes: ['Скобы']}],
  [['deletes the shed'], ['renames the shed'], {shed: ['Баня']}],
  [['renames the shed'], ['deletes the shed'], {shed: []}],
  [['deletes the shed'], ['buys for the shed'], {shed: ['Сарай'], metres: [7, 4]}],
  [['rewrites the report'], ['rewrites the report again'], {report: ['Короб']}],
  [['deletes the report'], ['rewrites the report'], {report: ['Кабель']}],
  [['rewrites the report'], ['deletes the report'], {report: []}],
  ...laterWins('corrects the purchase to 12 m', 'corrects the purchase to 15 m', [
    {metres: [9, 0], money: [500, 900, 1200]},
    {metres: [12, 0], money: [500, 900, 1500]},
  ]),
  [
    ['corrects the purchase to 15 m'],
    ['deletes the write-off', 'deletes the purchase'],
    {metres: [0, 0], money: [500, 900]},
  ],
  [
    ['deletes the write-off', 'deletes the purchase'],
    ['corrects the purchase to 15 m'],
    {metres: [15, 0], money: [500, 900, 1500]},
  ],
  // Of the 3 m that were used, each leaves another part to the warehouse.
  [[], ['corrects the purchase to 2 m'], {metres: [0, 0], money: [200, 500, 900]}],
  ...laterWins('corrects the purchase to 1 m', 'corrects the purchase to 2 m', [
    {metres: [0, 0], money: [100, 500, 900]},
    {metres: [0, 0], money: [200, 500, 900]},
  ]),
  ...laterWins('corrects the payment to 2000', 'corrects the payment to 3000', [
    {money: [900, 1000, 2000]},
    {money: [900, 1000, 3000]},
  ]),
  ...laterWins('corrects the payment to 2000', 'deletes the payment', [
    {money: [900, 1000, 2000]},
    {money: [900, 1000]},
  ]),
  ...laterWins('corrects the output to 2 m', 'corrects the output to 4 m', [
    {pipes: [17, 1], earned: [600]},
    {pipes: [15, 1], earned: [1200]},
  ]),
  ...laterWins('corrects the output to 2 m', 'deletes the output', [
    {pipes: [17, 1], earned: [600]},
    {pipes: [19, 1], earned: []},
  ]),
  ...laterWins('corrects the write-off to 4 m', 'corrects the write-off to 5 m', [
    {metres: [6, 0]},
    {metres: [5, 0]},
  ]),
  ...laterWins('corrects the move to 2 m', 'corrects the move to 3 m', [
    {pipes: [17, 2]},
    {pipes: [16, 3]},
  ]),
  [
    ['corrects the purchase to 12 m', 'buys 5 m', 'corrects the purchase to 15 m'],
    ['corrects the purchase to 12 m', 'buys 5 m'],
    {metres: [19, 0], money: [500, 500, 500, 900, 1200]},
  ],
];

type Act = Acts[number];

/** Of two acts on one record, in either order. */
function laterWins(a: Act, b: Act, [ofA, ofB]: [Partial<Story>, Partial<Story>]): typeof CASES {
  // The second place is the desk's, an hour later, so the act there gives the outcome: with `a` on
  // the desk it is `ofA`. CASES calls this above its declaration, which works because function
  // declarations are hoisted; a const arrow function would throw while the module loads.
  return [
    [[b], [a], ofA],
    [[a], [b], ofB],
  ];
}

// Every case runs with either device sending first and expects the same outcome. That shows that
// the time of the act decides and not the order of arrival.
describe.each(['phone', 'desk'])('when the %s is the first to send', first => {
  const second = first === 'phone' ? 'desk' : 'phone';

  test.each(CASES)('the phone %j, an hour later the desk %j', async (onPhone, onDesk, outcome) => {
    const {devices, act, story, expectSameEverywhere} = await openDevices();
    act('phone', onPhone, 0);
    act('desk', onDesk, 1);
    expect(await devices[first]!.sync()).toMatchObject(DONE);
    // Not every pair clashes, so the second device may finish at once or stop. Both are allowed
    // here; the outcome below is checked either way.
    const stopped = await devices[second]!.sync();
    if (stopped.kind !== 'done') {
      expect(stopped).toEqual(CLASH);
      // Without consent a second try has to stop in the same way, so stopping by itself must
      // settle nothing. Only the call with true may go through.
      expect(await devices[second]!.sync()).toEqual(CLASH);
      expect(await devices[second]!.sync(true)).toMatchObject(DONE);
    }
    // The tablet has changed nothing and the first sender hasn't seen the settlement yet. Both
    // must take it in without a clash of their own.
    for (const device of ['tablet', first]) {
      expect(await devices[device]!.sync()).toMatchObject(DONE);
    }
    // One story is enough, as the next check holds the live records of each device against the
    // server's.
    expect(story(devices.phone!.db)).toMatchObject(outcome);
    expectSameEverywhere();
  });
});

test.each<[TrashKind, phone: Acts, desk: Acts, Partial<Story>]>([
  ['cash', ['deletes the payment'], ['corrects the payment to 2000'], {money: [900, 1000, 2000]}],
  [
    'cash',
    ['corrects the payment to 3000'],
    ['corrects the payment to 2000'],
    {money: [900, 1000, 2000]},
  ],
  ['output', ['deletes the output'], ['corrects the output to 2 m'], {earned: [600]}],
  ['writeoff', ['deletes the write-off'], ['corrects the write-off to 4 m'], {metres: [6, 0]}],
  [
    'purchase',
    ['deletes the write-off', 'deletes the purchase'],
    ['corrects the purchase to 15 m'],
    {money: [500, 900, 1500]},
  ],
  [
    'purchase',
    ['corrects the purchase to 12 m'],
    ['corrects the purchase to 15 m'],
    {money: [500, 900, 1500]},
  ],
])(
  'the %s that %j has put in the trash stays there after %j',
  async (kind, onPhone, onDesk, outcome) => {
    // Here the phone's act always loses to the desk's later correction, so the trash offers a
    // version whose record is standing again in a newer form.
    const {devices, act, story} = await openDevices();
    const {phone, desk} = devices as Record<'phone' | 'desk', Device>;
    act('phone', onPhone, 0);
    act('desk', onDesk, 1);
    // Moves both clocks past the two acts without a change, so that settling and restoring happen
    // later than either.
    act('phone', [], 2);
    act('desk', [], 2);
    // The phone sends, the desk settles against it, and the phone then receives the result. The
    // outcome of each sync isn't checked here, only what it leaves behind.
    for (const device of [phone, desk, phone]) await device.sync(true);
    // Keeps the device with each of its lines, because restoring has to run on the database in
    // which the line was found.
    const lines = [phone, desk].flatMap(device =>
      listTrash(device.db, device.deps)
        .filter(line => line.kind === kind)
        .map(line => ({...device, line})),
    );
    // Counted over both devices together: the version that lost is listed once, and the one that
    // stands not at all.
    expect(lines).toHaveLength(1);
    for (const {db, deps, line} of lines) {
      expectRefused(
        db,
        () => restoreFromTrash(db, line.id, deps),
        'Запись уже на месте - её исправили позже',
      );
    }
    expect(story(phone.db)).toMatchObject(outcome);
  },
);

test.each([
  ['the version that had lost', 0],
  ['the version that had stood', 1],
])('of two versions that were deleted one comes back: %s', async (_, first) => {
  // The parameter `first` is an index into the trash sorted by amount: 0 picks the 2000 that lost
  // to the later correction, 1 the 3000 that stood.
  const {devices, act, story} = await openDevices();
  const {phone, desk} = devices as Record<'phone' | 'desk', Device>;
  act('phone', ['corrects the payment to 2000'], 0);
  act('desk', ['corrects the payment to 3000'], 1);
  act('desk', [], 2);
  for (const device of [phone, desk, phone]) await device.sync(true);
  // Looked up by its amount because a correction returns an id of its own, which the set-up
  // doesn't hand out.
  const [standing] = column(desk.db, `SELECT id FROM cash_ops WHERE amount = 3000`);
  deleteCashOp(desk.db, standing!, desk.deps);
  act('desk', [], 3);
  // Sorting gives 2000 the index 0 and 3000 the index 1, which `first` and `1 - first` below rely
  // on.
  const lines = listTrash(desk.db, desk.deps).sort((a, b) => a.amount! - b.amount!);
  expect(lines).toMatchObject([{amount: 2000}, {amount: 3000}]);
  const [chosen, other] = [lines[first]!, lines[1 - first]!];
  const restored = restoreFromTrash(desk.db, chosen.id, desk.deps);
  // Kept as a function because it is called twice: it must be refused while the chosen version
  // stands, and succeed once that one is deleted.
  const restoreOther = () => restoreFromTrash(desk.db, other.id, desk.deps);
  const refusal = 'Запись уже на месте - её исправили позже';
  expectRefused(desk.db, restoreOther, refusal);
  expect(story(desk.db)).toMatchObject({money: [900, 1000, chosen.amount!]});

  act('desk', [], 4);
  // Takes the id that restoring returned. With this version gone no other stands in the way, so
  // the second one may come back.
  deleteCashOp(desk.db, restored, desk.deps);
  restoreOther();
  expect(story(desk.db)).toMatchObject({money: [900, 1000, other.amount!]});
});

test('what two devices have deleted comes back whole', async () => {
  const {devices, act, story} = await openDevices();
  const {phone, desk} = devices as Record<'phone' | 'desk', Device>;
  act('phone', ['deletes the write-off', 'deletes the purchase'], 0);
  act('desk', ['deletes the write-off', 'deletes the purchase'], 1);
  // Both devices have deleted the same two records, and the two deletions must settle into one
  // that can be undone.
  for (const device of [phone, desk, phone]) await device.sync(true);
  const line = listTrash(phone.db, phone.deps).find(({kind}) => kind === 'purchase')!;
  restoreFromTrash(phone.db, line.id, phone.deps);
  // Only the purchase is restored. The write-off stays deleted, so the full 10 m are there and not
  // 7, and the purchase counts once, not once for each device.
  expect(story(phone.db)).toMatchObject({metres: [10, 0], money: [500, 900, 1000]});
});

// The tablet sends last in both cases. At 0.5 h its 12 m is older than the desk's 15 m from 1 h,
// so 15 - 3 = 12 m remain; at 2 h it is the latest and leaves 12 - 3 = 9 m.
test.each([
  [0.5, {metres: [12, 0], money: [500, 900, 1500]}],
  [2, {metres: [9, 0], money: [500, 900, 1200]}],
])(
  'of three corrections the latest stands: the last to send made his after %d h',
  async (...given) => {
    const [hours, outcome] = given;
    const {devices, act, story, expectSameEverywhere} = await openDevices();
    act('phone', ['corrects the purchase to 12 m'], 0);
    act('desk', ['corrects the purchase to 15 m'], 1);
    act('tablet', ['corrects the purchase to 12 m'], hours);
    // After the tablet has sent, desk and phone sync once more to receive what was settled last.
    for (const name of ['phone', 'desk', 'tablet', 'desk', 'phone']) {
      expect(await devices[name]!.sync(true)).toMatchObject(DONE);
    }
    expect(story(devices.phone!.db)).toMatchObject(outcome);
    expectSameEverywhere();
  },
);

describe('what both have bought, at the same time by their clocks', () => {
  async function clashing() {
    const books = await openDevices();
    const {devices, act} = books;
    const {phone, desk} = devices as Record<'phone' | 'desk', Device>;
    // Both act at hour 0, so the clock can't tell the two prices apart. The tests below expect
    // 350, the price that reached the server first, while both purchases count.
    act('phone', ['buys 5 m', 'asks 350'], 0);
    act('desk', ['buys 5 m', 'asks 400'], 0);
    await phone.sync();
    expect(await desk.sync()).toEqual(CLASH);
    // Syncs without consent, so the settlement begun by the test must hold and may not be asked
    // for again. The desk goes first to finish its own part before the others receive it.
    const expectSettled = async (metres: number[], price: number) => {
      for (const name of ['desk', 'tablet', 'phone']) {
        expect(await devices[name]!.sync()).toMatchObject(DONE);
      }
      expect(books.story(desk.db)).toMatchObject({metres, prices: [price]});
      books.expectSameEverywhere();
    };
    return {...books, phone, desk, expectSettled};
  }

  test('is settled by the next pass when the network was lost', async () => {
    const {desk, standIn, act, expectSettled} = await clashing();
    // Consent is given in a pass that fails for want of an answer. The plain sync of the desk that
    // follows has to complete it nevertheless.
    standIn.faults.dropRequest(PULL);
    expect(await desk.sync(true)).toMatchObject({kind: 'retry'});
    act('desk', [], 1);
    await expectSettled([17, 0], 350);
  });

  test('is settled although another device is quicker', async () => {
    const {phone, desk, standIn, act, expectSettled} = await clashing();
    // While the desk's batch is on its way, the phone uses 2 m and syncs ahead of it. The desk
    // must cope within the same call and count that use too: 7 + 5 + 5 - 2 = 15.
    standIn.faults.add(PUSH, async (request, pass) => {
      act('phone', ['uses 2 m'], 1);
      await phone.sync();
      return pass(request);
    });
    expect(await desk.sync(true)).toMatchObject(DONE);
    await expectSettled([15, 0], 350);
  });

  test('is settled on a phone that an earlier release has synced', async () => {
    const {desk, expectSettled} = await clashing();
    // Emptied between the clash and the settlement, so the desk can't draw on what this table held
    // and must still reach 7 + 5 + 5 = 17.
    desk.db.run(sql`DELETE FROM _team_stock`);
    expect(await desk.sync(true)).toMatchObject(DONE);
    await expectSettled([17, 0], 350);
  });
});

describe('rows that two devices have made for one place', () => {
  // On each device these acts make a new row for the same work on the same site and for the same
  // drill. Left unjoined, the price 700 and the day of use would appear twice.
  const both: Acts = ['adds a work', 'uses the drill'];

  /** By a new phone, too, which meets both rows at once. */
  async function expectOneOfEach(
    {devices, standIn, story, expectSameEverywhere}: Awaited<ReturnType<typeof openDevices>>,
    names: string[],
  ) {
    // Joins the shared record of devices, so the loop over all stories and the final comparison
    // include it.
    devices.fresh = await syncingPhone(standIn);
    for (const name of names) {
      // No consent is passed, so such twins must be joined without stopping at a clash. The counts
      // are left open midway; the last check demands empty outboxes.
      expect(await devices[name]!.sync(), name).toMatchObject({kind: 'done'});
    }
    for (const {db} of Object.values(devices)) {
      expect(story(db)).toMatchObject({prices: [300, 700], uses: [DAY]});
    }
    expectSameEverywhere();
  }

  test('are joined by the one that sends later', async () => {
    const books = await openDevices();
    books.act('phone', both, 0);
    books.act('desk', both, 1);
    await expectOneOfEach(books, ['phone', 'desk', 'tablet', 'phone', 'fresh']);
  });

  test.each([
    ['phone', 'desk'],
    ['desk', 'phone'],
  ])('are joined when %s sends while %s does', async (first, second) => {
    const books = await openDevices();
    const {devices, act, standIn} = books;
    act('phone', both, 0);
    act('desk', both, 1);
    // The second device has already pulled when the first one's rows reach the server, so it
    // learns of the twins only after its own batch was built.
    standIn.faults.add(PUSH, async (request, pass) => {
      await devices[first]!.sync();
      return pass(request);
    });
    expect(await devices[second]!.sync()).toMatchObject({kind: 'done'});
    // The new phone and the tablet sync early, amid the joining, and again at the end, because the
    // devices between them may still send changes that they have to receive.
    await expectOneOfEach(books, ['fresh', 'tablet', first, second, first, 'tablet', 'fresh']);
  });
});
