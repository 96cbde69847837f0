import {describe, expect, test} from 'vitest';
import {stamp} from '#/db/deps';
import {purchasePhotos} from '#/db/schema/ledger';
import {deletePurchase} from '#/ledger/buying/purchase-edits';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {deleteCashOp} from '#/ledger/money/cash';
import {restoreFromTrash} from '#/ledger/trash/restore';
import type {TrashKind} from '#/ledger/trash/trash';
import {listTrash} from '#/ledger/trash/trash';
import {clashingRecord} from '#/sync/capture/state';
import type {Difference} from '#/sync/pass/rivals/settled-clashes';
import {putAwaySettled, settledClashes} from '#/sync/pass/rivals/settled-clashes';
import {expectRefused} from '../../../../tests/books/books';
import {uuid} from '../../../../tests/server/team-replies';
import {column, PUSH} from '../../../../tests/sync/syncing-books';
import {syncingPhone} from '../../../../tests/sync/syncing-phone';
import type {Act, Acts, Device, Story} from '../../../../tests/sync/three-devices';
import {DAY, DONE, openDevices} from '../../../../tests/sync/three-devices';

/**
 * The whole outcome of a sync that waits for the user. It is compared with toEqual, so a result
 * that carried a further field with a value would fail.
 */
const CLASH = {
  kind: 'conflict',
  reason: 'Есть изменения одной записи на телефоне и сервере. Нужна сверка перед синхронизацией.',
};

/**
 * The phone acts at hour 0 and the desk at hour 1; an outcome names just what its row is about.
 * The books begin with 7 m in the warehouse, 10 bought less 3 written off: two purchases of 5 m
 * give 17, one purchase and a use of 2 m give 10. The write-off that both delete returns its 3 m
 * once, which makes 10 and not 13.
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
  [
    ['renames the shed', 'asks 600 in the shed', 'buys for the shed'],
    ['deletes the shed'],
    {shed: ['Баня'], pricesInShed: [600], metres: [7, 4]},
  ],
  [['deletes the shed'], ['bills the shed'], {shed: ['Сарай'], report: ['Навес', 'Щит']}],
  [['bills the shed'], ['deletes the shed'], {shed: ['Сарай'], report: ['Навес', 'Щит']}],
  [['rewrites the report'], ['rewrites the report again'], {report: ['Короб']}],
  [['deletes the report'], ['rewrites the report'], {report: ['Кабель']}],
  [['rewrites the report'], ['deletes the report'], {report: ['Кабель']}],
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
    ['deletes the payment', 'brings back what it deleted last'],
    ['corrects the payment to 3000'],
    {money: [900, 1000, 3000]},
  ],
  [
    ['corrects the purchase to 12 m', 'buys 5 m', 'corrects the purchase to 15 m'],
    ['corrects the purchase to 12 m', 'buys 5 m'],
    {metres: [19, 0], money: [500, 500, 500, 900, 1200]},
  ],
];

/** Of two acts on one record, in either order. */
function laterWins(a: Act, b: Act, [ofA, ofB]: [Partial<Story>, Partial<Story>]): typeof CASES {
  // The second act is always the desk's, an hour later, so its outcome is expected. For 12 m
  // against 15 m the first row ends with 12 m, of which 3 are used: 9 m and 1200; the second with
  // 12 m and 1500.
  return [
    [[b], [a], ofA],
    [[a], [b], ofB],
  ];
}

// Whoever sends second finds the other's change on the server and has to settle it. Running the
// whole table both ways shows that the hours of the changes decide, not the order in which they
// arrive.
describe.each(['phone', 'desk'])('when the %s is the first to send', first => {
  const second = first === 'phone' ? 'desk' : 'phone';

  test.each(CASES)('the phone %j, an hour later the desk %j', async (onPhone, onDesk, outcome) => {
    const {devices, act, story, expectSameEverywhere} = await openDevices();
    act('phone', onPhone, 0);
    act('desk', onDesk, 1);
    // Nothing has been sent before, so the first device has no rival to meet and must get through
    // without a question.
    expect(await devices[first]!.sync()).toMatchObject(DONE);
    const stopped = await devices[second]!.sync();
    // The table doesn't say which rows stop. A row that does must stop over a deletion, and must
    // have the consent that sync(true) gives before it ends.
    if (stopped.kind !== 'done') {
      expect(stopped).toEqual(CLASH);
      expect(clashingRecord(devices[second]!.db)).toMatchObject({deleted: true});
      // Asking again is no consent: a second plain sync has to stop at the same place.
      expect(await devices[second]!.sync()).toEqual(CLASH);
      expect(await devices[second]!.sync(true)).toMatchObject(DONE);
    }
    // The tablet has changed nothing, and the first device only hears how its change fared.
    // Neither may be stopped by a clash that is already settled.
    for (const device of ['tablet', first]) {
      expect(await devices[device]!.sync()).toMatchObject(DONE);
    }
    expect(story(devices.phone!.db)).toMatchObject(outcome);
    expectSameEverywhere();
  });
});

/** What the desk is told. Of a card or a price the phone can't know whether the desk had heard of its own change. */
test.each<[Act, Act, Difference[], isPhoneTold?: boolean]>([
  ['renames the shed', 'deletes the shed', [['deleted', true, false]], false],
  ['corrects the payment to 2000', 'corrects the payment to 3000', [['amount', 3000, 2000]]],
  ['corrects the payment to 2000', 'deletes the payment', [['deleted', true, false]]],
  ['deletes the payment', 'corrects the payment to 3000', [['deleted', false, true]]],
  ['corrects the output to 2 m', 'deletes the output', [['deleted', true, false]]],
  [
    'takes the payment off the house',
    'corrects the payment to 2000',
    [['deleted', false, true]],
    false,
  ],
  [
    'corrects the output to 2 m',
    'corrects the output to 4 m',
    [
      ['total', 1200, 600],
      ['qty', 4, 2],
      ['used', 'Труба 4\u00a0м', 'Труба 2\u00a0м'],
    ],
  ],
  [
    'corrects the purchase to 12 m',
    'corrects the purchase to 15 m',
    [
      ['total', 1500, 1200],
      ['qty', 15, 12],
    ],
  ],
  ['asks 350', 'asks 400', [['price', 400, 350]], false],
])(
  'when the phone %j and the desk %j, both are told what differed, until he puts it away',
  async (onPhone, onDesk, differs, isPhoneTold = true) => {
    // The differences are written as the desk sees them, its own value before the other's. Rows
    // without a fourth item take the default, by which the phone is told as well.
    const {devices, act} = await openDevices();
    const {phone, desk} = devices as Record<'phone' | 'desk', Device>;
    act('phone', [onPhone], 0);
    act('desk', [onDesk], 1);
    // The phone sends, the desk settles and sends, and the phone then hears of it. The last pass
    // of the desk must neither repeat its notice nor lose it.
    for (const device of [phone, desk, phone, desk]) {
      expect(await device.sync()).toMatchObject(DONE);
    }
    // The phone sees the same clash from the other side: the amount that is 3000 here and 2000
    // there on the desk is 2000 here and 3000 there on the phone.
    const mirrored = differs.map(([field, here, there]) => [field, there, here]);
    // Arrays must agree in length, so the empty one demands that the phone has been told nothing,
    // and a single entry that it was told once.
    expect(settledClashes(phone.db)).toMatchObject(isPhoneTold ? [{differs: mirrored}] : []);
    expect(settledClashes(desk.db)).toMatchObject([{differs}]);
    putAwaySettled(desk.db, settledClashes(desk.db)[0]!.id);
    expect(settledClashes(desk.db)).toEqual([]);
  },
);

test.each([
  ['few', 0],
  ['many', 201],
])(
  'a deletion waits for the user beside an edit that would settle itself: %s',
  async (_, others) => {
    const {devices, act, story, wish, expectSameEverywhere} = await openDevices();
    const {phone, desk, tablet} = devices as Record<'phone' | 'desk' | 'tablet', Device>;
    act('phone', ['asks 350', 'corrects the payment to 2000', 'deletes the shed'], 0);
    // These only add to what the sync has to carry. The same clashes have to stop and settle alike
    // with none of them and with 201.
    for (let i = 0; i < others; i++) wish();
    act('desk', ['asks 400', 'corrects the payment to 3000', 'renames the shed'], 1);
    await phone.sync();
    const before = story(desk.db);
    // The price and the payment could be settled without a question, yet the deletion of the shed
    // holds back the whole pass: the books of the desk stay as they were, and no notice is stored
    // for changes that haven't been settled yet.
    for (let time = 0; time < 2; time++) expect(await desk.sync()).toEqual(CLASH);
    expect(story(desk.db)).toEqual(before);
    expect(clashingRecord(desk.db)).toMatchObject({entity: 'objects', deleted: true});
    expect(settledClashes(desk.db)).toEqual([]);

    // With consent everything is settled in one pass. The desk's changes are an hour later, so 400
    // and 3000 stand, and its new name for the shed outlasts the deletion on the phone.
    expect(await desk.sync(true)).toMatchObject(DONE);
    for (const device of [phone, tablet]) await device.sync();
    expect(story(phone.db)).toMatchObject({
      prices: [400],
      money: [900, 1000, 3000],
      shed: ['Баня'],
    });
    expectSameEverywhere();
    // Two entries and no third: the price and the payment are told in this order, while the shed,
    // over which the user was asked, is not among them.
    expect(settledClashes(desk.db)).toMatchObject([{entity: 'object_works'}, {entity: 'cash_ops'}]);
  },
);

// In each row the desk's correction is the later one and stands, so the phone's version, deleted
// or merely corrected, ends up in the trash. The first column picks the lines to look at, since a
// row may also delete a write-off on its way to the purchase.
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
    const {devices, act, story} = await openDevices();
    const {phone, desk} = devices as Record<'phone' | 'desk', Device>;
    act('phone', onPhone, 0);
    act('desk', onDesk, 1);
    // An empty list of acts changes no record. What remains of the call is the hour, which puts
    // both devices past the two changes before they sync.
    act('phone', [], 2);
    act('desk', [], 2);
    for (const device of [phone, desk, phone]) await device.sync(true);
    // Each line keeps the db and deps of the device that listed it, because it has to be restored
    // there.
    const lines = [phone, desk].flatMap(device =>
      listTrash(device.db, device.deps)
        .filter(line => line.kind === kind)
        .map(line => ({...device, line})),
    );
    // One line on both devices together, not one on each: a version that gave way must not be
    // offered twice.
    expect(lines).toHaveLength(1);
    for (const {db, deps, line} of lines) {
      // The corrected record stands in the place of this one. Bringing back the old version as
      // well would count the same payment, output or purchase twice.
      expectRefused(
        db,
        () => restoreFromTrash(db, line.id, deps),
        'Запись уже на месте - её исправили позже',
      );
    }
    expect(story(phone.db)).toMatchObject(outcome);
  },
);

test.each(['phone', 'desk'])(
  'a payment that was corrected both before and after its deletion does not come back from the trash: the %s sends first',
  async first => {
    const {devices, act, story, expectSameEverywhere} = await openDevices();
    const {phone, desk, tablet} = devices as Record<'phone' | 'desk' | 'tablet', Device>;
    // The deletion at hour 1 lies between the corrections at hours 0 and 2. The last of the three
    // is the correction to 3000, so that is what must stand, and the deleted version must stay
    // refused.
    act('desk', ['corrects the payment to 2000'], 0);
    act('phone', ['deletes the payment'], 1);
    act('desk', ['corrects the payment to 3000'], 2);
    act('phone', [], 3);
    const inTurn = first === 'phone' ? [phone, desk] : [desk, phone];
    // In the first round the second device settles what the first has sent; in the next round both
    // hear the result. The tablet comes last and meets only what is settled.
    for (const device of [...inTurn, ...inTurn, tablet]) await device.sync(true);
    const [line] = listTrash(phone.db, phone.deps);
    const refusal = 'Запись уже на месте - её исправили позже';
    expectRefused(phone.db, () => restoreFromTrash(phone.db, line!.id, phone.deps), refusal);
    expect(story(phone.db)).toMatchObject({money: [900, 1000, 3000]});
    expectSameEverywhere();
  },
);

test.each<[Act, Act, Partial<Story>]>([
  ['deletes the payment', 'corrects the payment to 3000', {money: [900, 1000, 3000]}],
  ['deletes the output', 'corrects the output to 4 m', {earned: [1200]}],
  ['deletes the write-off', 'corrects the write-off to 5 m', {metres: [5, 0]}],
  ['deletes the payment', 'deletes the payment', {money: [500, 900, 1000]}],
  ['deletes the output', 'deletes the output', {earned: [300], pipes: [18, 1]}],
])(
  'the phone %j and brings it back before it hears that the desk %j: one stands, a corrected one first',
  async (deletes, corrects, outcome) => {
    const {devices, act, story, expectSameEverywhere} = await openDevices();
    const {phone, desk, tablet} = devices as Record<'phone' | 'desk' | 'tablet', Device>;
    act('phone', [deletes], 0);
    // The deletion has to reach the server before the desk sends its correction. The phone then
    // brings the record back at hour 2 without having synced again, so it can't know of the desk's
    // version.
    await phone.sync();
    act('desk', [corrects], 1);
    await desk.sync(true);
    act('phone', ['brings back what it deleted last'], 2);
    for (const device of [phone, desk, tablet, phone]) {
      expect(await device.sync()).toMatchObject(DONE);
    }
    // The correction stands although the return is later: the 500 of the payment gives way to
    // 3000, and the list has three amounts, not four. Where the desk has only deleted, the
    // returned record stands, once.
    expect(story(desk.db)).toMatchObject(outcome);
    expectSameEverywhere();
  },
);

const BACK: Act = 'brings back what it deleted last';

describe.each(['phone', 'desk'])(
  'what the phone has brought back counts once beside a correction on the desk: the %s sends first',
  first => {
    // The phone's acts fall on hours 0, 1 and 2, and the hour of the desk is set around them. In
    // the third row its 3000 at 2.5 comes after the correction at 2 and wins; in the last it comes
    // at 1.5, between the return and that correction, and loses to 2000.
    test.each<[onPhone: Acts, hour: number, amount: number]>([
      [['corrects the payment to 2000', 'deletes the payment', BACK], 2.5, 3000],
      [['corrects the payment to 2000', 'deletes the payment', BACK], -1, 2000],
      [['deletes the payment', BACK, 'corrects what came back to 2000'], 2.5, 3000],
      [['deletes the payment', BACK, 'corrects what came back to 2000'], 1.5, 2000],
    ])('%j, an hour each, and at hour %d the desk', async (onPhone, hour, amount) => {
      const {devices, act, story, expectSameEverywhere} = await openDevices();
      const {phone, desk, tablet} = devices as Record<'phone' | 'desk' | 'tablet', Device>;
      for (const [at, one] of onPhone.entries()) act('phone', [one], at);
      act('desk', ['corrects the payment to 3000'], hour);
      const inTurn = first === 'phone' ? [phone, desk] : [desk, phone];
      for (const device of [...inTurn, ...inTurn, tablet]) await device.sync(true);
      // Exactly one amount beside 900 and 1000: neither the version that was deleted nor the one
      // that came back may be counted next to the winner.
      expect(story(phone.db)).toMatchObject({money: [900, 1000, amount]});
      expectSameEverywhere();
    });
  },
);

test.each([
  ['the version that had lost', 0],
  ['the version that had stood', 1],
])('of two versions that were deleted one comes back: %s', async (_, first) => {
  const {devices, act, story} = await openDevices();
  const {phone, desk} = devices as Record<'phone' | 'desk', Device>;
  act('phone', ['corrects the payment to 2000'], 0);
  act('desk', ['corrects the payment to 3000'], 1);
  act('desk', [], 2);
  for (const device of [phone, desk, phone]) await device.sync(true);
  // What stands after the settlement is looked up by its amount, so the test doesn't rely on the
  // correction having kept the id of the payment.
  const [standing] = column(desk.db, `SELECT id FROM cash_ops WHERE amount = 3000`);
  deleteCashOp(desk.db, standing!, desk.deps);
  act('desk', [], 3);
  // Sorting by amount puts the 2000 that had lost at index 0 and the 3000 that had stood at index
  // 1. The parameter picks one of them, and 1 - first gives the other.
  const lines = listTrash(desk.db, desk.deps).sort((a, b) => a.amount! - b.amount!);
  expect(lines).toMatchObject([{amount: 2000}, {amount: 3000}]);
  const [chosen, other] = [lines[first]!, lines[1 - first]!];
  const restored = restoreFromTrash(desk.db, chosen.id, desk.deps);
  // Called twice: it has to be refused while the chosen version stands, and to succeed once that
  // one is deleted again.
  const restoreOther = () => restoreFromTrash(desk.db, other.id, desk.deps);
  const refusal = 'Запись уже на месте - её исправили позже';
  expectRefused(desk.db, restoreOther, refusal);
  expect(story(desk.db)).toMatchObject({money: [900, 1000, chosen.amount!]});

  act('desk', [], 4);
  deleteCashOp(desk.db, restored, desk.deps);
  restoreOther();
  expect(story(desk.db)).toMatchObject({money: [900, 1000, other.amount!]});
});

// A metre of output earns 300. When the desk deletes the output of 1 m that the phone has
// corrected to 2 m, the trash must offer the corrected work, 600 and not 300.
test.each<[phone: Acts, desk: Acts, earned: number]>([
  [[], ['deletes the output'], 300],
  [['corrects the output to 2 m'], ['deletes the output'], 600],
  [[], ['corrects the output to 2 m', 'deletes the output'], 600],
])(
  'after %j here work that the desk %j comes back from this trash',
  async (here, there, earned) => {
    const {devices, act, story, expectSameEverywhere} = await openDevices();
    const {phone, desk, tablet} = devices as Record<'phone' | 'desk' | 'tablet', Device>;
    act('phone', here, 0);
    // The desk starts at hour 1, so its deletion is later than whatever the phone has done at hour
    // 0, and holds.
    for (const [at, one] of there.entries()) act('desk', [one], 1 + at);
    for (const device of [phone, desk, phone, tablet]) await device.sync(true);
    expect(story(phone.db)).toMatchObject({earned: [], pipes: [19, 1]});
    expect(listTrash(phone.db, phone.deps)).toMatchObject([{kind: 'output', amount: earned}]);
    // Both bring the work back at the same hour, before either hears of the other. It must still
    // return once.
    for (const name of ['phone', 'desk']) act(name, [BACK], 3);
    for (const device of [phone, desk, tablet, phone, desk]) await device.sync(true);
    // All 19 pipes are in the warehouse while the output is deleted. Work of 600 takes 600 / 300 =
    // 2 of them again and leaves 17; a second copy would take 2 more.
    expect(story(desk.db)).toMatchObject({earned: [earned], pipes: [19 - earned / 300, 1]});
    expect(listTrash(phone.db, phone.deps)).toEqual([]);
    expectSameEverywhere();
  },
);

test('what two devices have deleted comes back whole', async () => {
  const {devices, act, story} = await openDevices();
  const {phone, desk} = devices as Record<'phone' | 'desk', Device>;
  act('phone', ['deletes the write-off', 'deletes the purchase'], 0);
  act('desk', ['deletes the write-off', 'deletes the purchase'], 1);
  for (const device of [phone, desk, phone]) await device.sync(true);
  // The write-off was deleted as well, so the purchase is picked by its kind and not by its
  // position.
  const line = listTrash(phone.db, phone.deps).find(({kind}) => kind === 'purchase')!;
  restoreFromTrash(phone.db, line.id, phone.deps);
  // The purchase returns with its 10 m and its 1000, once, although two devices had deleted it.
  // The write-off stays deleted, so nothing is taken off the 10 m.
  expect(story(phone.db)).toMatchObject({metres: [10, 0], money: [500, 900, 1000]});
});

test.each([['phone'], ['phone', 'desk']])(
  'delivery goes and comes back with its purchase on every device, deleted on %j %s',
  async (...deleting) => {
    const {devices, act, story, site, material, expectSameEverywhere} = await openDevices();
    const {phone, desk} = devices as Record<'phone' | 'desk', Device>;
    // The delivery amounts are larger than anything else in the books, so they are the last two
    // while they stand. Once they are gone, 900 and 1000 take that place.
    const money = () => [phone, desk].map(({db}) => story(db).money.slice(-2));
    const syncAll = async () => {
      // The phone has a second turn to hear what the desk and the tablet have sent after its
      // first.
      for (const name of ['phone', 'desk', 'tablet', 'phone']) await devices[name]!.sync(true);
    };
    const delivery = {kind: 'out', category: 'other', op_date: DAY, object_id: site} as const;
    const expenses = [7000, 8000].map(amount => ({...delivery, amount}));
    const items = [{material_id: material(), qty: 1, price: 100}];
    act('phone', [], 0);
    const bought = {doc_date: DAY, object_id: site, items, expenses};
    // After the first round of syncs the purchase has this id on the desk, too, so both can delete
    // it by the same id.
    const id = createManualPurchase(phone.db, bought, phone.deps);
    await syncAll();
    expect(money()).toEqual([[7000, 8000], [7000, 8000]]);
    deleting.forEach((name, hour) => {
      act(name, [], 1 + hour);
      deletePurchase(devices[name]!.db, id, devices[name]!.deps);
    });
    await syncAll();
    expect(money()).toEqual([[900, 1000], [900, 1000]]);
    // Every device that deleted the purchase brings it back before any of them syncs, so two
    // returns of the same delivery meet on the server.
    for (const name of deleting) act(name, ['brings back what it deleted last'], 4);
    for (const name of deleting) act(name, [], 5);
    await syncAll();
    // If the expenses had come back twice, the last two amounts would be 8000 and 8000.
    expect(money()).toEqual([[7000, 8000], [7000, 8000]]);
    expectSameEverywhere();
  },
); // prettier-ignore

test.each([
  [0, 0.5, {metres: [12, 0], money: [500, 900, 1500]}],
  [0, 2, {metres: [9, 0], money: [500, 900, 1200]}],
  // The clock that had dated the purchase was fast.
  [-1000, 2, {metres: [9, 0], money: [500, 900, 1200]}],
])(
  'of three corrections from hour %d on the latest stands: the last to send made his after %d h',
  async (...given) => {
    const [start, hours, outcome] = given;
    const {devices, act, story, expectSameEverywhere} = await openDevices();
    // The desk corrects an hour after the phone. At 0.5 the tablet falls between them, and the
    // desk's 15 m stand; at 2 it is the latest, and its 12 m stand. A start at -1000 dates all
    // three before the purchase itself, and their own order must still decide.
    act('phone', ['corrects the purchase to 12 m'], start);
    act('desk', ['corrects the purchase to 15 m'], start + 1);
    act('tablet', ['corrects the purchase to 12 m'], start + hours);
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
    // Both act at hour 0, so no price is later than the other. The phone sends first, and its 350
    // is expected to stand; the purchases are separate records and both count: 7 + 5 + 5 = 17.
    act('phone', ['buys 5 m', 'asks 350'], 0);
    act('desk', ['buys 5 m', 'asks 400'], 0);
    await phone.sync();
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
    standIn.faults.dropRequest(PUSH);
    expect(await desk.sync()).toMatchObject({kind: 'retry'});
    // The desk tries again an hour later, but its price was set at hour 0. The time of the new
    // attempt must not make it the later one, so 350 still stands.
    act('desk', [], 1);
    await expectSettled([17, 0], 350);
  });

  test('is settled although another device is quicker', async () => {
    const {phone, desk, standIn, act, expectSettled} = await clashing();
    // While the desk's push is on its way, the phone writes off 2 m and syncs, and only then does
    // the request go on. The desk thus meets a server that has moved since its push was made, and
    // has to finish within the same sync: 17 - 2 = 15 m.
    standIn.faults.add(PUSH, async (request, pass) => {
      act('phone', ['uses 2 m'], 1);
      await phone.sync();
      return pass(request);
    });
    expect(await desk.sync()).toMatchObject(DONE);
    await expectSettled([15, 0], 350);
  });
});

describe('rows that two devices have made for one place', () => {
  // Each act makes a row for a place that holds only one: the price of a work, a day of the drill,
  // the stock of a material in the shed.
  const both: Acts = ['adds a work', 'uses the drill', 'buys for the shed'];

  /** By a new phone, too, which meets both rows at once. */
  async function expectOneOfEach(
    {devices, standIn, story, expectSameEverywhere}: Awaited<ReturnType<typeof openDevices>>,
    names: string[],
  ) {
    devices.fresh = await syncingPhone(standIn);
    for (const name of names) {
      expect(await devices[name]!.sync(), name).toMatchObject({kind: 'done'});
    }
    // One price of 700 and one day of use are left of the two made, but the stock is added up: 4 m
    // from each device make 8 in one row.
    for (const {db} of Object.values(devices)) {
      expect(story(db)).toMatchObject({prices: [300, 700], uses: [DAY], metres: [7, 8]});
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
    // The first device sends its rows while the second's push is held back, so the second must
    // join rows that were not there when it made its request.
    standIn.faults.add(PUSH, async (request, pass) => {
      await devices[first]!.sync();
      return pass(request);
    });
    expect(await devices[second]!.sync()).toMatchObject({kind: 'done'});
    await expectOneOfEach(books, ['fresh', 'tablet', first, second, first, 'tablet', 'fresh']);
  });
});

test.each([
  ['phone', 'desk'],
  ['desk', 'phone'],
])(
  'an object that the phone deletes while the desk buys for it stays: %s sends while %s does',
  async (first, second) => {
    const {devices, act, standIn, story, expectSameEverywhere} = await openDevices();
    act('phone', ['deletes the shed'], 0);
    act('desk', ['buys for the shed'], 1);
    standIn.faults.add(PUSH, async (request, pass) => {
      await devices[first]!.sync();
      return pass(request);
    });
    for (const name of [second, 'phone', 'desk', 'tablet']) {
      expect(await devices[name]!.sync(), name).toMatchObject({kind: 'done'});
    }
    // The shed stays whichever device gets through first, and the price that was deleted along
    // with it is back, too.
    expect(story(devices.desk!.db)).toMatchObject({shed: ['Сарай'], pricesInShed: [500]});
    expectSameEverywhere();
  },
);

test.each([
  ['phone', 'desk'],
  ['desk', 'phone'],
])(
  'an object that the desk deletes after its bill stays deleted: the %s sends first',
  async (...order) => {
    const {devices, act, story, expectSameEverywhere} = await openDevices();
    act('phone', ['bills the shed'], 0);
    // Both know the bill before it is changed, so it is no new record that the desk couldn't have
    // seen when it deleted the shed.
    for (const name of ['phone', 'desk']) await devices[name]!.sync();
    act('phone', ['has the bill accepted'], 1);
    // The bill is deleted by itself at hour 2, after it was accepted at 1 and before the shed goes
    // at 3. The acceptance that arrives from the phone is therefore older than the deletion and
    // must not bring back either.
    act('desk', ['deletes the bill'], 2);
    act('desk', ['deletes the shed'], 3);
    for (const name of [...order, 'tablet', ...order]) {
      expect(await devices[name]!.sync(true)).toMatchObject(DONE);
    }
    expect(story(devices.phone!.db)).toMatchObject({shed: [], report: ['Щит']});
    expectSameEverywhere();
  },
);

test('a place has one stock on the server, although the desk that had sent another is lost', async () => {
  const {devices, act, onServer} = await openDevices();
  act('phone', ['buys for the shed'], 0);
  act('desk', ['buys for the shed'], 1);
  // The desk sends first and never syncs again, so the phone alone has to leave the server with
  // one row for the place.
  for (const name of ['desk', 'phone']) await devices[name]!.sync(true);
  const places = onServer('material_stock')
    .filter(({deleted}) => !deleted)
    .map(({data}) => `${String(data.material_id)} ${String(data.object_id)}`);
  // Deleted rows may remain on the server. Among the others no pair of material and object may
  // occur twice, as the Set would then be shorter than the list.
  expect(places).toEqual([...new Set(places)]);
});

test.each([
  ['another has undone it by then', true, {metres: [7, 0], money: [500, 900, 1000]}],
  ['another has it, too', false, {metres: [12, 0], money: [500, 500, 900, 1000]}],
])("what two devices have booked of a crew's request: %s", async (_, isUndone, outcome) => {
  const {devices, act, acts, photo, story, expectSameEverywhere} = await openDevices();
  const {phone, desk} = devices as Record<'phone' | 'desk', Device>;
  const receipt = photo('чек');
  // The ids come from the request.
  const booked = ({db, deps}: Device) => {
    // The count starts anew with every booking, so the phone and the desk give the same ids to the
    // same rows, as if both had taken them from one request.
    let row = 0;
    const given = {...deps, newId: () => uuid(++row)};
    const purchase_id = acts['buys 5 m']({db, deps: given} as Device);
    if (isUndone) {
      db.insert(purchasePhotos)
        .values({...stamp(given), purchase_id, uri: receipt, position: 0})
        .run();
    }
    return purchase_id;
  };
  act('phone', [], 0);
  const purchase = booked(phone);
  await phone.sync();
  act('desk', [], 1);
  booked(desk);
  if (isUndone) {
    act('phone', [], 2);
    deletePurchase(phone.db, purchase, phone.deps);
    await phone.sync();
  }
  for (const device of [desk, phone, devices.tablet!, desk]) await device.sync(true);
  // One purchase of 5 m is booked however many devices have made it: 7 + 5 = 12 m and a single
  // further 500. If the phone has deleted it before the desk sends, the desk's copy must not
  // revive it, and the 7 m remain.
  expect(story(desk.db)).toMatchObject(outcome);
  expectSameEverywhere();
});
