/*
 * Lets two or three devices with the same books correct the same records apart from one another,
 * syncs them, and checks that they end with one story. The main set-up gives the devices, a table
 * of named corrections (acts) and a summary of the books (story); the tests pick acts by name, set
 * the clock before each, and sync in a chosen order. Corrections of different things must both
 * stand; of rival ones the later stands and a settled clash is recorded. Paint used by a norm has
 * a smaller set-up of its own.
 */
import {describe, expect, test} from 'vitest';
import {addBuyItem} from '#/ledger/buying/buy-list';
import {getPurchaseForEdit, updatePurchase} from '#/ledger/buying/purchase-edits';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {createCashOp, getCashOp, updateCashOp} from '#/ledger/money/cash';
import {getObject, updateObject} from '#/ledger/objects/objects';
import {correctedMaterial} from '#/ledger/output/corrected-material';
import {
  asSaved,
  getOutputForEdit,
  planOutputMove,
  updateOutput,
} from '#/ledger/output/output-edits';
import {correctRecordedPrices} from '#/ledger/output/recorded-price';
import {upsertNorm} from '#/ledger/prices/norms';
import {listObjectPrice, setObjectWorkPrice} from '#/ledger/prices/object-price-list';
import type {MaterialCard} from '#/ledger/stock/materials';
import {getMaterialOrThrow, updateMaterial} from '#/ledger/stock/materials';
import {placeQty} from '#/ledger/stock/places';
import {listTrash} from '#/ledger/trash/trash';
import {recordNow} from '#/ledger/trash/versions';
import {teamHasOutgoing} from '#/sync/capture/state';
import type {SettledClash} from '#/sync/pass/rivals/settled-clashes';
import {settledClashes} from '#/sync/pass/rivals/settled-clashes';
import {diceOf} from '../../../../tests/books/random-bookkeeping';
import {JPEG} from '../../../../tests/server/pictures';
import {stockOnObjects, sumOfRecords} from '../../../../tests/sync/expected-records';
import {column, openSyncingBooks} from '../../../../tests/sync/syncing-books';
import type {Device} from '../../../../tests/sync/three-devices';
import type {SyncingPhone} from '../../../../tests/sync/syncing-phone';
import {seedsToRun} from '../../../../tests/sync/troubles';

const DAY = '2026-03-10';

type Phone = Device & Pick<SyncingPhone, 'files'>;

/**
 * A test picture is the JPEG bytes followed by its name as text, so cutting off the first part
 * gives the name back, whatever uri a device keeps it under.
 */
const nameOf = (photo: Uint8Array) => new TextDecoder().decode(photo.slice(JPEG.length));

/** On the house a washroom with 2 sinks at 4 000 is done, which took 2 siphons of the 10 that were bought. */
async function openDevices() {
  const books = await openSyncingBooks();
  const {db, deps, site, object, material, priced, work} = books;
  const shed = object('Сарай');
  const [siphon, pipe] = [material({name: 'Сифон', unit: 'шт'}), material({name: 'Труба'})];
  const purchase = books.buy(siphon, 10, 100, site);
  books.buy(pipe, 20, 50, site);
  const [sink, tap, boiler] = [
    priced('Раковина', 4000),
    priced('Кран', 900),
    priced('Котёл', 7000),
  ];
  // Works are priced per object, so the shed has its own line for a tap, at 1000 where the house
  // asks 900.
  const tapInShed = priced('Кран', 1000, 'шт', shed);
  const used = {writeoffs: [{material_id: siphon, qty: 2}], photo_uris: [books.photo('sinks')]};
  const output = work(sink, 2, DAY, {...used, note: 'Санузел'});
  const paid = {kind: 'in', category: 'customer_payment', amount: 500, op_date: DAY} as const;
  // Together with the two purchases, 10 × 100 and 20 × 50, the cash amounts start as 500, 1000 and
  // 1000.
  const payment = createCashOp(db, {...paid, object_id: site}, deps);
  const desk = await books.secondPhone();
  for (const device of [books, desk, books]) await device.sync();

  // Lays the change over what this device has saved at that moment, so an act alters nothing but
  // what it names, and several can follow one another. The change is worked out from the saved
  // values, which lets an act add to the items or photos already there.
  const corrects =
    (
      change: (
        saved: ReturnType<typeof asSaved>,
      ) => Partial<ReturnType<typeof asSaved>> | {note: string},
    ) =>
    ({db, deps}: Device) => {
      // The output is asked for through recordNow on each call, not by the id from the set-up,
      // since acts also run after syncs and earlier corrections.
      const id = recordNow(db, 'output', output);
      const saved = getOutputForEdit(db, id)!;
      const input = asSaved(saved);
      updateOutput(db, id, {...input, ...change(input)}, deps);
    };
  const moves = ({db, deps}: Device) => {
    const id = recordNow(db, 'output', output);
    const saved = asSaved(getOutputForEdit(db, id)!);
    // Work already in the shed is left alone, so the random test may draw this act more than once.
    if (saved.object_id === shed) return;
    const plan = planOutputMove(db, saved.items, shed);
    updateOutput(db, id, {...saved, object_id: shed}, deps, plan);
  };
  // Two steps: 5000 goes into the price list, then work recorded at 4000 is put at 5000, which
  // turns 2 sinks from 8000 into 10000.
  const raises = ({db, deps}: Device) => {
    setObjectWorkPrice(db, sink, 5000, deps);
    correctRecordedPrices(db, [{lineIds: [sink], old_price: 4000, price: 5000}], () => deps);
  };
  // The price tells the lines apart: sinks cost 4000, or 5000 once raised, while a tap costs 900
  // or 1000 and keeps its quantity. One siphon goes with each sink, so the write-off gets the same
  // number.
  const sinks = (qty: number) =>
    corrects(({items}) => ({
      items: items.map(line => (line.price > 1000 ? {...line, qty} : line)),
      writeoffs: [{material_id: siphon, qty}],
    }));
  // Goes by the object the output is on now, as a tap added after the move must be the shed's own
  // work at the shed's price.
  const tapOn = (place: string) =>
    place === site
      ? {object_work_id: tap, qty: 1, price: 900}
      : {object_work_id: tapInShed, qty: 1, price: 1000};
  // The picture is made among the phone's files; an act on the desk must find it in the desk's, so
  // the bytes are put there under the same uri.
  const photographed = (name: string, files: Phone['files']) => {
    const uri = books.photo(name);
    files.set(uri, books.files.get(uri)!);
    return uri;
  };
  const photographs = (name: string) => (on: Phone) =>
    corrects(({photo_uris = []}) => ({
      photo_uris: [...photo_uris, photographed(name, on.files)],
    }))(on);
  // Supplier and object fall back to the saved ones, while price and quantity, left over in the
  // rest, go over each item. The purchase has one line, so 10 siphons at 120 come to 1200.
  const buys =
    (change: {
      supplier?: string;
      object_id?: string;
      price?: number;
      qty?: number;
      photo?: string;
    }) =>
    ({db, deps, files}: Phone) => {
      const id = recordNow(db, 'purchase', purchase);
      const {purchase: saved, items, photos} = getPurchaseForEdit(db, id)!;
      const {supplier = saved.supplier, object_id = saved.object_id, photo, ...line} = change;
      const lines = items.map(item => ({...item, ...line}));
      const {doc_date} = saved;
      const photo_uris = photo ? [...photos, photographed(photo, files)] : photos;
      updatePurchase(db, id, {doc_date, object_id, supplier, items: lines, photo_uris}, deps);
    };
  const pays =
    (change: {amount?: number; note?: string; object_id?: string}) =>
    ({db, deps}: Device) => {
      const id = recordNow(db, 'cash', payment);
      updateCashOp(db, id, {...getCashOp(db, id), ...change}, deps);
    };
  const fills = (fields: {address?: string; foreman_name?: string}) => (on: Device) =>
    updateObject(on.db, site, {...getObject(on.db, site)!, ...fields}, on.deps);
  const cards = (card: Partial<MaterialCard>) => (on: Device) =>
    updateMaterial(on.db, siphon, {...getMaterialOrThrow(on.db, siphon), ...card}, on.deps);
  // The names serve as test titles and, through the type Act, as the only words a case may use.
  // Some acts look first at where the output is: the tap is chosen by object, and the boiler,
  // which is priced for the house alone, is not added to work that has moved.
  const acts = {
    '3 sinks': sinks(3),
    '4 sinks': sinks(4),
    'a photo': photographs('a'),
    'another photo': photographs('b'),
    'no photo': corrects(() => ({photo_uris: []})),
    'the room': corrects(() => ({note: 'Санузел 1 этаж'})),
    'a tap, too': corrects(({items, object_id}) => ({
      items: [...items, tapOn(object_id)],
    })),
    'a tap with a siphon': corrects(({items, object_id}) => ({
      items: [...items, tapOn(object_id)],
      writeoffs: [{material_id: siphon, qty: 3}],
    })),
    'a boiler, too': corrects(({items, object_id}) => ({
      items: object_id === site ? [...items, {object_work_id: boiler, qty: 1, price: 7000}] : items,
    })),
    'the day': corrects(() => ({work_date: '2026-03-12'})),
    'the object of the work': moves,
    'the price list and the work': raises,
    'the object of the purchase': buys({object_id: shed}),
    'the supplier': buys({supplier: 'Леруа'}),
    'the receipt': buys({photo: 'receipt'}),
    'the price': buys({price: 120}),
    'another price': buys({price: 130}),
    'the quantity bought': buys({qty: 12}),
    'the amount': pays({amount: 700}),
    'the object of the payment': pays({object_id: shed}),
    'the note': pays({note: 'Аванс'}),
    'the address': fills({address: 'Ленина 12'}),
    'another address': fills({address: 'Мира 1'}),
    'the unit': cards({unit: 'упак'}),
    'the price for the customer': cards({bill_price: 150}),
    'the name': cards({name: 'Сифон латунный'}),
    'the foreman': fills({foreman_name: 'Олег'}),
    'the address and the foreman': fills({address: 'Ленина 12', foreman_name: 'Олег'}),
  } satisfies Record<string, (on: Phone) => unknown>;

  // Records that clash with nothing, to make a sync carry much more than the corrections under
  // test.
  const wishes = ({db, deps}: Device, count: number) => {
    for (let i = 0; i < count; i++) {
      addBuyItem(db, {name: `Клемма ${i}`, object_id: site, who: 'self'}, deps);
    }
  };
  // Sums up the books with no ids or uris in the result, so that the stories of two devices can be
  // compared whole. Amounts, photos and moved records are sorted, so the order of rows makes no
  // difference there.
  const story = ({db, files}: Phone) => {
    const [done] = column(db, 'SELECT id FROM outputs WHERE deleted_at IS NULL');
    const {
      output: {note, total},
      items,
      writeoffs,
      photos,
    } = getOutputForEdit(db, done!)!;
    const {
      purchase: bought,
      items: lines,
      photos: receipts,
    } = getPurchaseForEdit(db, recordNow(db, 'purchase', purchase))!;
    const {address, foreman_name} = getObject(db, site)!;
    const card = getMaterialOrThrow(db, siphon);
    const money = column<number>(
      db,
      'SELECT amount FROM cash_ops WHERE deleted_at IS NULL ORDER BY 1',
    );
    return {
      output: {
        note,
        total,
        qty: items.map(({qty}) => qty),
        used: writeoffs.map(({qty, cost}) => [qty, cost]),
      },
      photos: [...photos, ...receipts].map(uri => nameOf(files.get(uri)!)).sort(),
      moved: column(
        db,
        `SELECT 'output' FROM outputs WHERE object_id = '${shed}' AND deleted_at IS NULL
        UNION ALL SELECT 'purchase' FROM purchases WHERE object_id = '${shed}' AND deleted_at IS NULL
        UNION ALL SELECT kind FROM cash_ops WHERE object_id = '${shed}' AND deleted_at IS NULL
        ORDER BY 1`,
      ),
      outputs: column(db, 'SELECT id FROM outputs WHERE deleted_at IS NULL').length,
      bought: [bought.supplier, bought.total],
      price: lines[0]!.price,
      siphons: placeQty(db, siphon, site).own,
      inShed: placeQty(db, siphon, shed).own,
      money,
      notes: column(db, `SELECT note FROM cash_ops WHERE kind = 'in' AND deleted_at IS NULL`),
      object: [address, foreman_name],
      card: [card.name, card.unit],
    };
  };
  return {...books, devices: {phone: books as Phone, desk: desk as Phone}, acts, wishes, story};
}

type Books = Awaited<ReturnType<typeof openDevices>>;
type Act = keyof Books['acts'];
type Story = ReturnType<Books['story']>;

/**
 * Pairs that must both stand, with the part of the story they lead to. Worked through: 3 sinks at
 * 4000 and a tap at 900 make 12900; the 3 siphons written off cost 300 and leave 7 of 10. A tap
 * joined to moved work costs the shed's 1000, so with 2 sinks it makes 9000. In a purchase, 12
 * siphons at 120 make 1440.
 */
const CASES: [Act, Act, Partial<Story>][] = [
  [
    '3 sinks',
    'the room',
    {output: {note: 'Санузел 1 этаж', total: 12000, qty: [3], used: [[3, 300]]}, siphons: 7},
  ],
  [
    '3 sinks',
    'a tap, too',
    {output: {note: 'Санузел', total: 12900, qty: [3, 1], used: [[3, 300]]}, siphons: 7},
  ],
  ['a photo', 'another photo', {photos: ['a', 'b', 'sinks']}],
  ['a photo', '3 sinks', {photos: ['a', 'sinks'], siphons: 7}],
  ['a photo', 'no photo', {photos: ['a']}],
  ['the receipt', 'the price', {bought: [null, 1200], photos: ['receipt', 'sinks']}],
  ['the supplier', 'the quantity bought', {bought: ['Леруа', 1200], siphons: 10}],
  ['the price', 'the room', {bought: [null, 1200]}],
  [
    'the supplier',
    'the price',
    {
      output: {note: 'Санузел', total: 8000, qty: [2], used: [[2, 240]]},
      ...{bought: ['Леруа', 1200], money: [500, 1000, 1200]},
    },
  ],
  [
    '3 sinks',
    'the object of the work',
    {
      output: {note: 'Санузел', total: 12000, qty: [3], used: [[3, 300]]},
      ...{moved: ['output'], siphons: 7},
    },
  ],
  [
    'a tap, too',
    'the object of the work',
    {output: {note: 'Санузел', total: 9000, qty: [2, 1], used: [[2, 200]]}, moved: ['output']},
  ],
  [
    '3 sinks',
    'the price list and the work',
    {output: {note: 'Санузел', total: 15000, qty: [3], used: [[3, 300]]}},
  ],
  [
    'the quantity bought',
    'the object of the purchase',
    {bought: [null, 1200], moved: ['out', 'purchase']},
  ],
  ['the quantity bought', 'the price', {bought: [null, 1440]}],
  ['the amount', 'the object of the payment', {money: [700, 1000, 1000], moved: ['in']}],
  ['the amount', 'the note', {notes: ['Аванс'], money: [700, 1000, 1000]}],
  ['the address', 'the foreman', {object: ['Ленина 12', 'Олег']}],
  ['the name', 'the unit', {card: ['Сифон латунный', 'упак']}],
];

/** The phone has made its correction an hour before the desk. */
async function correctedByBoth(onPhone: Act, onDesk: Act) {
  const {acts, ...opened} = await openDevices();
  const {phone, desk} = opened.devices;
  phone.deps.at('2026-05-04T10:00:00.000Z');
  acts[onPhone](phone);
  desk.deps.at('2026-05-04T11:00:00.000Z');
  acts[onDesk](desk);
  return opened;
}

// The order of sending is turned round as well, for the outcome has to follow from the corrections
// and their times, not from who reaches the server first.
describe.each([
  ['phone', 'desk'],
  ['desk', 'phone'],
] as const)('the %s sends before the %s', (first, second) => {
  // Each pair also runs with the devices swapped, under the same outcome: where both corrections
  // stand, it mustn't matter which was made first.
  test.each(
    CASES.flatMap(([a, b, outcome]) => [[a, b, outcome] as const, [b, a, outcome] as const]),
  )(
    'the phone corrects %s, an hour later the desk %s: both stand',
    async (onPhone, onDesk, outcome) => {
      const {devices, story} = await correctedByBoth(onPhone, onDesk);
      // The second sender joins the first one's correction to its own; the first has to come again
      // to fetch the result, and the last turn shows that nothing more is left to send.
      for (const name of [first, second, first, second]) {
        expect(await devices[name].sync()).toMatchObject({kind: 'done', result: {pending: 0}});
      }
      expect(story(devices.phone)).toMatchObject({outputs: 1, ...outcome});
      expect(story(devices.desk)).toEqual(story(devices.phone));
      for (const {db, deps} of Object.values(devices)) {
        // A joined correction is no clash: neither device records one, and no replaced version
        // turns up in the trash.
        expect([listTrash(db, deps), settledClashes(db)]).toEqual([[], []]);
      }
    },
  );

  test.each<[Act, Act, Partial<Story>]>([
    [
      '3 sinks',
      'the room',
      {output: {note: 'Санузел 1 этаж', total: 12000, qty: [3], used: [[3, 300]]}},
    ],
    [
      'the supplier',
      'the price',
      {
        output: {note: 'Санузел', total: 8000, qty: [2], used: [[2, 240]]},
        bought: ['Леруа', 1200],
      },
    ],
  ])(
    'the phone corrects %s, the desk %s, and a week of other records comes with it: both stand',
    async (onPhone, onDesk, outcome) => {
      const {devices, story, wishes} = await correctedByBoth(onPhone, onDesk);
      wishes(devices[first], 1000);
      await devices[first].sync();
      for (const name of [second, first, second]) {
        expect(await devices[name].sync()).toMatchObject({kind: 'done', result: {pending: 0}});
      }
      expect(story(devices.phone)).toMatchObject({outputs: 1, ...outcome});
      expect(story(devices.desk)).toEqual(story(devices.phone));
      for (const {db, deps} of Object.values(devices)) {
        expect([listTrash(db, deps), settledClashes(db)]).toEqual([[], []]);
      }
    },
  );

  // A pair need not touch the same field to be disputed: the unit and the price for the customer
  // clash, though the name and the unit, among the cases above, do not.
  test.each<[Act, Act]>([
    ['3 sinks', '4 sinks'],
    ['3 sinks', 'a tap with a siphon'],
    ['a boiler, too', 'the object of the work'],
    ['the address', 'another address'],
    ['the unit', 'the price for the customer'],
    ['the price', 'another price'],
  ])(
    'the phone corrects %s, the desk %s: the later one stands, and the owner is told',
    async (onPhone, onDesk) => {
      const {devices, story} = await correctedByBoth(onPhone, onDesk);
      for (const name of [first, second, first]) {
        expect(await devices[name].sync()).toMatchObject({kind: 'done', result: {pending: 0}});
      }
      expect(story(devices.phone)).toEqual(story(devices.desk));
      // The second sender is the one that meets a rival version, so the clash is recorded there,
      // even when its own correction is the one that stands.
      expect(settledClashes(devices[second].db)).toHaveLength(1);
    },
  );

  // The third entry names a device that must be told besides the second sender; when the phone
  // itself sends second, it is simply checked twice.
  test.each<[Act, Act, told: 'phone'[]]>([
    ['the price list and the work', 'the object of the work', ['phone']],
    ['the object of the work', 'the price list and the work', []],
  ])(
    'the phone corrects %s, the desk %s: it costs what it does there, and the owner is told',
    async (onPhone, onDesk, told) => {
      const {devices, story} = await correctedByBoth(onPhone, onDesk);
      for (const name of [first, second, first, second]) {
        expect(await devices[name].sync()).toMatchObject({kind: 'done', result: {pending: 0}});
      }
      // The raise to 5000 was for the house, so in the shed the 2 sinks still cost 4000 each, 8000
      // together.
      const output = {note: 'Санузел', total: 8000, qty: [2], used: [[2, 200]]};
      expect(story(devices.phone)).toMatchObject({outputs: 1, output, moved: ['output']});
      expect(story(devices.desk)).toEqual(story(devices.phone));
      for (const name of [second, ...told]) {
        const [{differs}] = settledClashes(devices[name].db) as [SettledClash];
        const total = differs.find(([field]) => field === 'total')!;
        // Sorted, the pair is the same whichever total is listed first; sort without a comparator
        // goes by text, which puts 10000 before 8000.
        expect(total.slice(1).sort()).toEqual([10000, 8000]);
      }
    },
  );

  test.each([
    ['few', 0],
    ['many', 201],
  ])(
    'beside a field or record that both have changed, the changes of all others stand: %s',
    async (_, others) => {
      const {devices, acts, story, wishes} = await openDevices();
      const onPhone: Act[] = ['the address and the foreman', '3 sinks', 'the supplier'];
      const onDesk: Act[] = ['another address', '4 sinks', 'the price'];
      // The phone's corrections fall at 10:00, 10:01 and 10:02, the desk's an hour later, so in
      // each dispute the desk has the last word: its address and its 4 sinks. The phone's foreman
      // and supplier, which the desk left alone, must survive beside them.
      for (const [i, does] of [onPhone, onDesk].entries()) {
        const device = [devices.phone, devices.desk][i]!;
        for (const [minute, one] of does.entries()) {
          device.deps.at(`2026-05-04T1${i}:0${minute}:00.000Z`);
          acts[one](device);
        }
      }
      wishes(devices[first], others);
      for (const name of [first, second, first, second]) {
        expect(await devices[name].sync()).toMatchObject({kind: 'done'});
      }
      expect(story(devices.phone)).toMatchObject({
        object: ['Мира 1', 'Олег'],
        output: {qty: [4]},
        bought: ['Леруа', 1200],
      });
      expect(story(devices.desk)).toEqual(story(devices.phone));
    },
  );
});

test.each(seedsToRun('1-4'))(
  'whatever two devices correct without a network, they come to the same books: seed %i',
  async seed => {
    const {devices, acts, story} = await openDevices();
    const dice = diceOf(seed);
    const all = Object.keys(acts) as Act[];
    const both = [devices.phone, devices.desk];
    let now = Date.parse('2026-05-04T10:00:00.000Z');
    for (let turn = 0; turn < 30; turn++) {
      const device = dice.pick(both);
      now += 60_000;
      device.deps.at(new Date(now).toISOString());
      // About three turns in ten are syncs, so several corrections can pile up unsent on either
      // device before they meet.
      if (dice.chance(0.3)) await device.sync(dice.chance(0.5));
      else acts[dice.pick(all)](device);
    }
    for (const device of [...both, ...both]) {
      now += 60_000;
      device.deps.at(new Date(now).toISOString());
      await device.sync(true);
    }
    expect(story(devices.phone)).toMatchObject({outputs: 1});
    expect(story(devices.desk)).toEqual(story(devices.phone));
    const {price, output} = story(devices.phone);
    // All siphons come from one purchase, so whatever was drawn, each write-off must cost its
    // quantity times the price that stands now, as 3 × 120 = 360.
    expect(output.used).toEqual(output.used.map(([qty]) => [qty, qty! * price]));
    for (const {db} of both) {
      expect(teamHasOutgoing(db)).toBe(false);
      // The stock kept for the objects must agree with what the records add up to, or a quantity
      // was lost or counted twice on the way.
      expect(stockOnObjects(db)).toEqual(sumOfRecords(db));
    }
  },
);

// The desk acts before it has fetched what the phone sent, and joins the two in its sync; the
// phone's next correction still rests on its own copy, so three corrections must come together. In
// the second case 12 siphons at 120 make 1440, and the 2 used leave 10.
test.each<[Act, Act, Act, Partial<Story>]>([
  [
    'the room',
    '3 sinks',
    'a tap, too',
    {output: {note: 'Санузел 1 этаж', total: 12900, qty: [3, 1], used: [[3, 300]]}},
  ],
  ['the quantity bought', 'the supplier', 'the price', {bought: ['Леруа', 1440], siphons: 10}],
])(
  'the phone sends %s, the desk joins %s to it, and the phone corrects %s meanwhile: all stand',
  async (sent, joined, meanwhile, outcome) => {
    const {devices, acts, story} = await openDevices();
    const {phone, desk} = devices;
    phone.deps.at('2026-05-04T10:00:00.000Z');
    acts[sent](phone);
    await phone.sync();
    desk.deps.at('2026-05-04T11:00:00.000Z');
    acts[joined](desk);
    await desk.sync();
    phone.deps.at('2026-05-04T12:00:00.000Z');
    acts[meanwhile](phone);
    for (const device of [phone, desk]) expect(await device.sync()).toMatchObject({kind: 'done'});
    expect(story(phone)).toMatchObject({outputs: 1, ...outcome});
    expect(story(desk)).toEqual(story(phone));
  },
);

// A step without an act is a sync, so a case can place syncs between corrections as it likes.
test.each<[string, ['phone' | 'desk', Act | null][]]>([
  [
    'corrected after the move',
    [
      ['desk', 'the object of the work'],
      ['phone', '3 sinks'],
      ['desk', 'the day'],
      ['phone', null],
    ],
  ],
  [
    'corrected again by the other device',
    [
      ['phone', 'the object of the work'],
      ['desk', '3 sinks'],
      ['desk', null],
      ['phone', 'a tap, too'],
      ['phone', null],
      ['desk', 'no photo'],
    ],
  ],
])(
  'moved work takes what two devices say that it has used along just once: %s',
  async (_, steps) => {
    const {devices, acts, story} = await openDevices();
    const {phone, desk} = devices;
    const last = [desk, phone, desk, phone].map(device => [device, null] as const);
    const all = [...steps.map(([name, act]) => [devices[name], act] as const), ...last];
    for (const [minute, [device, act]] of all.entries()) {
      device.deps.at(
        new Date(Date.parse('2026-05-04T10:00:00.000Z') + minute * 60_000).toISOString(),
      );
      if (act) acts[act](device);
      else expect(await device.sync(true)).toMatchObject({kind: 'done'});
    }
    // The work uses 3 siphons of the 10, also after the move, which leaves 7; taking the 2 of the
    // old version along with these 3 would leave 5.
    expect(story(phone)).toMatchObject({outputs: 1, moved: ['output'], siphons: 7});
    expect(story(desk)).toEqual(story(phone));
  },
);

// The last entry is the quantity and cost of the siphons used: at 120 apiece, 2 cost 240 and 4
// cost 480, where the old price would give 200 and 400.
test.each<[string, ['phone' | 'desk', Act | null][], used: number[]]>([
  [
    'at the new price',
    [
      ['phone', 'the object of the work'],
      ['desk', 'no photo'],
      ['phone', 'the day'],
      ['desk', null],
      ['phone', 'the price'],
    ],
    [2, 240],
  ],
  [
    'at the old price',
    [
      ['phone', 'the price'],
      ['desk', 'the object of the purchase'],
      ['desk', '4 sinks'],
      ['phone', 'the supplier'],
      ['desk', null],
    ],
    [4, 480],
  ],
])(
  'work that comes %s costs the new one, also where its stock has to be put right first',
  async (_, steps, used) => {
    const {devices, acts, story} = await openDevices();
    const {phone, desk} = devices;
    const last = [phone, desk, phone, desk].map(device => [device, null] as const);
    const all = [...steps.map(([name, act]) => [devices[name], act] as const), ...last];
    for (const [minute, [device, act]] of all.entries()) {
      device.deps.at(
        new Date(Date.parse('2026-05-04T10:00:00.000Z') + minute * 60_000).toISOString(),
      );
      if (act) acts[act](device);
      else expect(await device.sync()).toMatchObject({kind: 'done'});
    }
    for (const device of [phone, desk]) {
      expect(story(device)).toMatchObject({price: 120, output: {used: [used]}});
    }
  },
);

test('what three devices have corrected of one work stands', async () => {
  const {devices, acts, story, secondPhone} = await openDevices();
  const {phone, desk} = devices;
  const tablet = await secondPhone();
  await tablet.sync();
  const edits: [Phone, Act][] = [
    [phone, 'the room'],
    [tablet, 'a tap, too'],
    [desk, '3 sinks'],
    [phone, 'the day'],
  ];
  for (const [hour, [device, one]] of edits.entries()) {
    device.deps.at(`2026-05-04T1${hour}:00:00.000Z`);
    acts[one](device);
  }
  // The devices send in another order than they corrected in. The tablet ends the first round and
  // so meets the others' work at once; desk and phone need a second turn for what came after
  // theirs.
  for (const device of [desk, phone, tablet, desk, phone]) {
    expect(await device.sync()).toMatchObject({kind: 'done'});
  }
  const output = {note: 'Санузел 1 этаж', total: 12900, qty: [3, 1], used: [[3, 300]]};
  expect(story(phone)).toMatchObject({outputs: 1, output});
  for (const device of [desk, tablet]) expect(story(device)).toEqual(story(phone));
});

test('a price of one of two lines with one material stands beside another correction', async () => {
  const books = await openSyncingBooks();
  const {site} = books;
  const pipe = books.material({name: 'Труба'});
  const lines = [100, 120].map(price => ({material_id: pipe, qty: 5, price}));
  const input = {doc_date: DAY, object_id: site, items: lines};
  const purchase = createManualPurchase(books.db, input, books.deps);
  const desk = await books.secondPhone();
  for (const device of [books, desk]) await device.sync();
  // As ids of one moment, these don't sort as they were drawn.
  let left = 99;
  // One counter serves both devices, so they don't draw the same id; counting down gives the line
  // written later the lower id, 98 after 99.
  const newId = () => `01900000-0000-7000-8002-0000000000${left--}`;
  const corrects = ({db, deps}: Device, change: object) =>
    updatePurchase(db, purchase, {...input, ...change}, {...deps, newId});
  books.deps.at('2026-05-04T10:00:00.000Z');
  corrects(books, {supplier: 'Леруа'});
  desk.deps.at('2026-05-04T11:00:00.000Z');
  // Both lines hold the same material, so the material alone doesn't say which of the phone's
  // lines the new price belongs to: the 100 must stay and the 120 become 130.
  corrects(desk, {items: [lines[0], {...lines[1], price: 130}]});
  for (const device of [books, desk, books]) {
    expect(await device.sync()).toMatchObject({kind: 'done'});
  }
  for (const {db} of [books, desk]) {
    const {purchase: now, items} = getPurchaseForEdit(db, recordNow(db, 'purchase', purchase))!;
    expect([now.supplier, ...items.map(({price}) => price).sort()]).toEqual(['Леруа', 100, 130]);
  }
});

describe('paint that follows the area by its norm', () => {
  /** 10 m² were painted, for which the norm takes 2,5 l. */
  async function openPainted() {
    const books = await openSyncingBooks();
    const {db, deps, site} = books;
    const paint = books.material({name: 'Краска', unit: 'л'});
    books.buy(paint, 100, 400, site);
    const [walls, ceiling] = ['Покраска стен', 'Покраска потолка'].map(name =>
      books.priced(name, 350, 'м²'),
    ) as [string, string];
    // Each work of the price list gets the norm of 0.25 l for 1 m², so walls and ceiling draw on
    // the same paint.
    for (const {work_type_id} of listObjectPrice(db, site)) {
      upsertNorm(db, {work_type_id, material_id: paint, qty_per_unit: 0.25}, deps);
    }
    const writeoffs = [{material_id: paint, qty: 2.5}];
    const output = books.work(walls, 10, DAY, {writeoffs});
    const desk = await books.secondPhone();
    for (const device of [books, desk, books]) await device.sync();
    const corrects =
      (change: (saved: ReturnType<typeof asSaved>) => Partial<ReturnType<typeof asSaved>>) =>
      ({db, deps}: Device) => {
        const saved = getOutputForEdit(db, output)!;
        const input = {...asSaved(saved), ...change(asSaved(saved))};
        updateOutput(db, output, input, deps);
      };
    const paints = (items: {object_work_id: string; qty: number}[]) => (on: Device) =>
      corrects(() => {
        // The paint is worked out from the output as this device has it saved, so this has to run
        // before the new items are written.
        const writeoffs = correctedMaterial(on.db, getOutputForEdit(on.db, output)!, items);
        return {items: items.map(line => ({...line, price: 350})), writeoffs};
      })(on);
    const uses = (qty: number) =>
      corrects(() => ({writeoffs: qty > 0 ? [{material_id: paint, qty}] : []}));
    const walled = (qty: number) => ({object_work_id: walls, qty});
    const acts = {
      'no paint': uses(0),
      '4 l': uses(4),
      '5 l': uses(5),
      '15 m²': paints([walled(15)]),
      '16 m²': paints([walled(16)]),
      'the ceiling, too': paints([walled(10), {object_work_id: ceiling, qty: 6}]),
    };
    const story = ({db}: Device) => {
      const [id] = column(db, 'SELECT id FROM outputs WHERE deleted_at IS NULL');
      const {items, writeoffs} = getOutputForEdit(db, id!)!;
      return [items, writeoffs].map(lines => lines.map(({qty}) => qty));
    };
    return {phone: books, desk, acts, story};
  }
  type Painted = keyof Awaited<ReturnType<typeof openPainted>>['acts'];

  // A quantity typed by hand outlives a change of area, even at 16 m², where the norm gives the
  // very 4 l that were typed. Where both changed only the areas, the paint follows the joined
  // area: 15 and 6 m² take 21 × 0.25 = 5.25 l, a number that neither device had.
  test.each<[Painted, Painted, number[][]]>([
    ['no paint', '15 m²', [[15], []]],
    ['15 m²', 'no paint', [[15], []]],
    ['4 l', '15 m²', [[15], [4]]],
    ['4 l', '16 m²', [[16], [4]]],
    ['15 m²', 'the ceiling, too', [[15, 6], [5.25]]],
  ])('is disputed by nobody: the phone says %s, the desk %s', async (onPhone, onDesk, outcome) => {
    const {phone, desk, acts, story} = await openPainted();
    phone.deps.at('2026-05-04T10:00:00.000Z');
    acts[onPhone](phone);
    desk.deps.at('2026-05-04T11:00:00.000Z');
    acts[onDesk](desk);
    for (const device of [phone, desk, phone, desk]) {
      expect(await device.sync()).toMatchObject({kind: 'done'});
    }
    expect([phone, desk].map(story)).toEqual([outcome, outcome]);
  });

  test('is named where both have typed another quantity', async () => {
    const {phone, desk, acts} = await openPainted();
    phone.deps.at('2026-05-04T10:00:00.000Z');
    acts['4 l'](phone);
    desk.deps.at('2026-05-04T11:00:00.000Z');
    acts['5 l'](desk);
    for (const device of [phone, desk]) await device.sync();
    // The desk syncs second and so learns of the dispute. Its own 5 l comes first, then the
    // phone's 4 l, each with a no-break space before the unit; a plain space would not match.
    const differs = [['used', 'Краска 5\u00a0л', 'Краска 4\u00a0л']];
    expect(settledClashes(desk.db)).toMatchObject([{entity: 'outputs', differs}]);
  });
});
