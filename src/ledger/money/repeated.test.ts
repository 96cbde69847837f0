/*
 * Checks which entries `repeatedEntries` reports as standing more than once in the books, and
 * which lookalikes it leaves alone. Each case opens books of its own, enters payments, purchases
 * or work through the helpers that come with them, and compares the ids these return with the
 * `target` of each finding. A second device is imitated by writing to the tables directly:
 * `other_device` in `teamState`, `elsewhere` on a purchase, or a `teamVersions` row for a record.
 * These marks need the id or the books first, so they follow the opening or the entry, and precede
 * the check. `toMatchObject` compares just the fields given, but the list must have the same
 * length, so an unexpected finding fails a case too.
 */
import {eq} from 'drizzle-orm';
import {expect, it} from 'vitest';
import {purchases} from '#/db/schema/ledger';
import {teamState, teamVersions} from '#/db/schema/team';
import {deletePurchase} from '#/ledger/buying/purchase-edits';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {acceptRepeated, withoutAccepted} from '#/ledger/dismissed-findings';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {openBilledBooks} from '../../../tests/books/billed-books';
import {DAY, openPaid} from '../../../tests/books/paid-books';
import {openWorkBooks} from '../../../tests/books/work-books';
import {createCashOp} from './cash';
import {opLike} from './paid-before';
import {repeatedEntries} from './repeated';

// `amount` is that of one entry and not of them all: 100 pieces at 2000 kopecks make 200 000,
// though the purchase stands twice.
it('names what stands several times alike, with the last of it', () => {
  const {db, house, garage, pay, material, buy} = openPaid();
  const last = [pay(), pay(), pay()].at(-1);
  const [cable, box] = [material(), material()];
  buy(cable, 100, 2000, house);
  const again = buy(cable, 100, 2000, house);
  // From here on each purchase differs from the repeated one in a single respect: the object, the
  // material, the quantity with its price, or the day. If one of these were no longer compared,
  // `times` would rise above 2.
  buy(cable, 100, 2000, garage);
  buy(box, 100, 2000, house);
  // 50 at 4000 is 200 000 again, so an equal sum alone must not make two purchases alike.
  buy(cable, 50, 4000, house);
  buy(cable, 100, 2000, house, {doc_date: '2026-03-01'});
  expect(repeatedEntries(db)).toMatchObject([
    {name: 'Оплата заказчика', times: 3, amount: 497_500, target: {screen: 'payment', id: last}},
    {name: 'Закупка', times: 2, amount: 200_000, target: {screen: 'purchase', id: again}},
  ]);
});

it('names the deliveries of two purchases of a day only once one is typed, too', () => {
  const {db, deps, house, material, pay} = openPaid();
  const delivery = {kind: 'out', category: 'other', amount: 600_00} as const;
  // The prices differ, and each purchase gets a new material, so that the purchases themselves
  // can't be taken for one another. Only their equal deliveries of 600 ₽ are left to be compared.
  for (const [price, now] of [
    [100, '2026-03-10T09:00:00.000Z'],
    [200, '2026-03-10T12:00:00.000Z'],
  ] as const) {
    deps.at(now);
    const expenses = [{...delivery, op_date: DAY, object_id: house}];
    const items = [{material_id: material(), qty: 1, price}];
    createManualPurchase(db, {doc_date: DAY, object_id: house, items, expenses}, deps);
  }
  // Both deliveries came with their purchases, and two purchases may well have cost the same to
  // deliver.
  expect(repeatedEntries(db)).toEqual([]);
  deps.at('2026-03-10T15:00:00.000Z');
  // The same expense, now entered by itself and tied to no purchase, is the one to be opened.
  const typed = pay(delivery);
  expect(repeatedEntries(db)).toMatchObject([{target: {id: typed}}]);
});

// The gap and the rhythm decide: two days apart is taken for a repetition, 28 days apart is not,
// and three purchases on the 7th, 8th and 10th pass for a habit.
it.each<[string, string[], boolean]>([
  ['two evenings later', ['2026-03-08', '2026-03-10'], true],
  ['a month later', ['2026-02-10', '2026-03-10'], false],
  ['every day or two', ['2026-03-07', '2026-03-08', '2026-03-10'], false],
])('names a purchase that was typed again %s: %s', (_, days, isNamed) => {
  const {db, material, buy} = openPaid();
  const cable = material();
  const ids = days.map(doc_date => buy(cable, 100, 51_00, null, {doc_date}));
  // Same material, quantity and day as the first, but 5200 ₽ instead of 5100 ₽. It must neither be
  // counted, as `times` stays 2, nor hide the real repetition.
  buy(cable, 100, 52_00, null, {doc_date: days[0]});
  // `firstDate` is the day of the earliest entry and `date` that of the latest, which is also the
  // one to open.
  const named = {firstDate: days[0], date: days[1], times: 2, target: {id: ids.at(-1)}};
  expect(repeatedEntries(db)).toMatchObject(isNamed ? [named] : []);
});

it('names work that two devices have entered, and no other of that day', () => {
  const {db, object, priced, work} = openWorkBooks();
  const house = object();
  const [chasing, wiring] = [priced(house, 100), priced(house, 200)];
  const enter = (note: string | null, object_work_id: string, qty: number) =>
    work(house, object_work_id, {note, items: [{object_work_id, qty}]});
  // These five entries share a day and an object, and four of them even the work and the quantity.
  // The room, the kind of work or the crew still tells them apart.
  enter('Кухня', chasing, 10);
  enter('Балкон', chasing, 10);
  enter('Балкон', wiring, 5);
  for (const crew of ['Юг', 'Север']) enter(`Бригада «${crew}»: зал`, chasing, 10);
  expect(repeatedEntries(db)).toEqual([]);
  // The lower-case room must match «Балкон» from above. The amount is 10 units at 100, so 1000.
  const again = enter('балкон', chasing, 10);
  expect(repeatedEntries(db)).toMatchObject([
    {name: 'Выработка', times: 2, amount: 1000, target: {screen: 'output', id: again}},
  ]);
  // An entry that names a crew joins the two for the same room that name none. The count rises to
  // 3, but the entry to open stays `again`, not the newest one.
  enter('Бригада «Север»: балкон', chasing, 10);
  expect(repeatedEntries(db)).toMatchObject([{times: 3, target: {id: again}}]);
});

it('leaves to another device what only that one has entered again, and asked about', () => {
  const {db, house, material, buy, priced, work, pay} = openPaid();
  const [cable, chasing] = [material(), priced(house, 100)];
  // The keys are the entity names that go into `teamVersions`, and each pair holds the earlier id
  // first, so that `receive` can mark one side of all three pairs at once.
  const entered = {
    cash_ops: [pay(), pay()],
    purchases: [buy(cable, 10, 20_00, house), buy(cable, 10, 20_00, house)],
    outputs: [work(house, chasing), work(house, chasing)],
  };
  const receive = (at: number) => {
    for (const [entity, ids] of Object.entries(entered))
      db.insert(teamVersions).values({entity, record_id: ids[at]!, revision: 1}).run();
  };
  // With one of each pair received, the two sides come from different devices, and all three pairs
  // are still reported here.
  receive(0);
  expect(repeatedEntries(db)).toHaveLength(3);
  // Now both entries of each pair have come from the other device, so this one has nothing to ask
  // about.
  receive(1);
  expect(repeatedEntries(db)).toEqual([]);
});

it.each<[string, {elsewhere?: number; qty?: number; doc_date?: string}, boolean]>([
  ['on the other device', {}, true],
  ['on this device, too', {elsewhere: 0}, false],
  ['there in another quantity', {qty: 50}, false],
  ['there for another day', {doc_date: '2026-03-09'}, false],
])(
  'names a purchase that stands under another name of its new material: %s',
  (_, {elsewhere = 1, qty = 100, doc_date = DAY}, isNamed) => {
    const {db, house, material, buy} = openPaid();
    // The material names differ only in their ending, and they are separate cards, so a comparison
    // by material id would not find this pair.
    const first = buy(material({name: 'Обои флизелин'}), 100, 20_00, house);
    db.update(purchases)
      .set({elsewhere: elsewhere === 1})
      .where(eq(purchases.id, first))
      .run();
    // Keeps the total at 2000 ₽ whatever the quantity: 100 at 20 ₽, or 50 at 40 ₽. The row with
    // another quantity is therefore turned down by its quantity and not by its sum.
    const price = 2000_00 / qty;
    const id = buy(material({name: 'Обои флизелиновые'}), qty, price, house, {doc_date});
    const named = {name: 'Закупка', times: 2, amount: 2000_00, target: {id}};
    expect(repeatedEntries(db)).toMatchObject(isNamed ? [named] : []);
  },
);

it.each([
  ['', ['Клей плиточный']],
  [', and another name of its material', ['Клей', 'Клей плиточный']],
])('names a receipt that has another shop on the other device%s', (_, names) => {
  const {db, house, material, buy} = openPaid();
  // With one name both purchases use the same card, as `at(-1)` is then the first one, too. With
  // two names the shop and the material differ at once.
  const cards = names.map(name => material({name}));
  const first = buy(cards[0]!, 50, 17_20, house, {supplier: 'Строймаркет'});
  const again = buy(cards.at(-1)!, 50, 17_20, house, {supplier: 'ИП Ковалёв'});
  // Two shops on one device are two receipts. Only the `elsewhere` mark set next turns the same
  // pair into a finding, for 50 at 17.20 ₽, which is 860 ₽.
  expect(repeatedEntries(db)).toEqual([]);
  db.update(purchases).set({elsewhere: true}).where(eq(purchases.id, first)).run();
  expect(repeatedEntries(db)).toMatchObject([{times: 2, amount: 860_00, target: {id: again}}]);
});

it.each<[string, {customers?: string[]; days?: string[]; isAlone?: boolean}, boolean]>([
  ['of one customer', {}, true],
  ['of one customer, by one device', {isAlone: true}, false],
  ['of one customer, as often before', {days: ['2026-03-02', DAY]}, false],
  ['of two customers', {customers: ['Марина', 'Ольга']}, false],
])(
  'names an advance that stands on two objects %s',
  (_, {customers = ['Марина', 'Марина'], days = [DAY], isAlone = false}, isNamed) => {
    const {db, deps, object, pay} = openPaid();
    if (!isAlone) db.update(teamState).set({other_device: 1}).run();
    const sites = customers.map(customer_name => object(undefined, {customer_name}));
    const amount = 40_000_00;
    // The days are the outer loop, so `ids[0]` and `ids[1]` are the first day's payments on the
    // first and the second object. With two days the sum stands four times, and that counts as
    // usual.
    const ids = days.flatMap(op_date => sites.map(object_id => pay({amount, object_id, op_date})));
    // A single payment of the same sum from January must not make it look usual, nor raise
    // `times`.
    pay({amount, object_id: sites[0], op_date: '2026-01-15'});
    const named = {times: 2, amount, alsoOn: sites[0], target: {screen: 'payment', id: ids[1]}};
    expect(repeatedEntries(db)).toMatchObject(isNamed ? [named] : []);
    // The finding opens the payment on the second object, yet it is accepted here under the first,
    // the one in `alsoOn`. Either object has to silence it.
    acceptRepeated(db, {date: DAY, object_id: sites[0]!, amount}, deps);
    expect(withoutAccepted(db, repeatedEntries(db))).toEqual([]);
  },
);

it.each<[string, {by?: boolean; shop?: string | null; qty?: number; doc_date?: string}, boolean]>([
  ['by the other device', {}, true],
  ['by this device', {by: false}, false],
  ['from another shop', {shop: 'Петрович'}, false],
  ['from no known shop', {shop: null}, false],
  ['in another quantity', {qty: 5}, false],
  ['on another day', {doc_date: '2026-03-09'}, false],
])(
  'names a receipt that went to the warehouse, and was booked on an object %s',
  (_, {by = true, shop = 'Леруа', qty = 8, doc_date = DAY}, isNamed) => {
    const {db, house, garage, material, buy} = openPaid();
    const grout = material();
    // Without an object the purchase goes to the warehouse. `shop &&` makes both shops null in the
    // row for no known shop, while in the row for another shop this one stays «Леруа» and only the
    // second changes.
    buy(grout, 8, 200_00, null, {supplier: shop && 'Леруа'});
    // The price follows from the quantity, so the sum is 1600 ₽ in every row: 8 at 200 ₽, or 5 at
    // 320 ₽.
    const id = buy(grout, qty, 1600_00 / qty, house, {supplier: shop, doc_date});
    db.update(purchases).set({elsewhere: by}).where(eq(purchases.id, id)).run();
    const named = {
      ...{name: 'Закупка', times: 2, amount: 1600_00, object_id: house, also: 'на складе'},
      target: {id, object_id: house},
    };
    expect(repeatedEntries(db)).toMatchObject(isNamed ? [named] : []);
    // A third purchase of the same goods and sum, but from another shop and for another object,
    // must neither add a finding nor remove the one there is.
    buy(grout, 8, 200_00, garage, {supplier: 'Метизы'});
    expect(repeatedEntries(db)).toHaveLength(isNamed ? 1 : 0);
  },
);

it.each<[string, {sums?: [number, number]; owed?: number; days?: [string, string]}, boolean]>([
  ['a payment', {}, true],
  ['a payment, the round sum last', {sums: [16_608_00, 16_600_00]}, true],
  ['a payment, each rounded in its own way', {sums: [4_060_00, 4_058_00]}, true],
  ['a payment without its kopecks', {sums: [16_608_34, 16_608_00]}, true],
  ['the very same payment', {sums: [16_608_00, 16_608_00]}, true],
  ['two payments of a larger bill', {owed: 40_000_00}, false],
  ['two payments that differ by more', {sums: [12_000_00, 16_608_00]}, false],
  ['two round payments', {sums: [16_600_00, 16_500_00]}, false],
  ['payments of two days', {days: ['2026-03-09', DAY]}, false],
])(
  'names %s that one device has entered to the rouble, and the other rounded',
  (_, {sums = [16_600_00, 16_608_00], owed = 16_608_00, days = [DAY, DAY]}, isNamed) => {
    const {db, house, priced, work, pay} = openPaid();
    db.update(teamState).set({other_device: 1}).run();
    work(house, priced(house, owed));
    const ids = sums.map((amount, i) => pay({amount, op_date: days[i]}));
    // The smaller sum is named, in whichever order the two were entered: 16 600 ₽ out of 16 600 ₽
    // and 16 608 ₽. For equal sums `lastIndexOf` picks the later payment.
    const named = {
      ...{name: 'Оплата заказчика', times: 2, amount: Math.min(...sums)},
      target: {screen: 'payment', id: ids[sums.lastIndexOf(Math.min(...sums))]},
    };
    expect(repeatedEntries(db)).toMatchObject(isNamed ? [named] : []);
  },
);

it.each<
  [
    string,
    {sum?: number; day?: string; owed?: [number, number]; earlier?: string; note?: string},
    boolean,
  ]
>([
  ['once', {}, true],
  ['once, when that one has owed nothing', {owed: [0, 56_375_80]}, true],
  ['once, rounded down', {owed: [12_891_62, 56_443_52]}, true],
  ['for two days', {day: '2026-03-09'}, false],
  ['days before, in no round sum', {day: '2026-03-09', sum: 56_375_00}, true],
  ['for two customers that owed it', {owed: [56_400_00, 56_375_80]}, false],
  ['for two that owed nothing yet', {owed: [0, 0]}, false],
  ['for two, one of them ahead in a round sum', {sum: 50_000_00, owed: [0, 50_000_00]}, false],
  ['for two, as a usual fee', {earlier: '2026-02-20'}, false],
  ['for two, one of them as an advance', {note: 'Аванс на плитку'}, false],
])(
  'names a payment that stands on the object of another customer, too, where it came %s',
  (
    _,
    {sum: amount = 56_400_00, day = DAY, owed = [40_800_00, 56_375_80], earlier, note},
    isOne,
  ) => {
    // Both orders of entry are tried, because the garage's payment has to be found as the wrong
    // one whether it came first or second.
    for (const isWrongFirst of [true, false]) {
      const {db, deps, house, garage, object, priced, work, pay, payment} = openPaid();
      // `owed` lists the garage first and the house second. In the first row 56 400 ₽ is the
      // house's 56 375.80 ₽ rounded up, and far from the garage's 40 800 ₽, which shows whose
      // money it was.
      const isOwed = [garage, house].map((id, i) => [id, owed[i]!] as const);
      for (const [id, price] of isOwed)
        if (price > 0) work(id, priced(id, price), {work_date: day});
      // The same sum from a third object weeks before makes it a usual fee, which two customers
      // may both have paid.
      if (earlier) pay({amount, op_date: earlier, object_id: object()});
      const [first, second] = isWrongFirst ? [garage, house] : [house, garage];
      const noteOn = (id: string) => (id === garage ? note : undefined);
      const id = pay({amount, object_id: first, op_date: day, note: noteOn(first)});
      const again = {...payment, amount, object_id: second, note: noteOn(second)};
      // Asked while only the first payment is recorded, as the check before saving would be. It
      // has to agree with what `repeatedEntries` says once both are there.
      expect(opLike(db, again)?.id).toBe(isOne ? id : undefined);
      const ids = [id, pay(again)];
      const named = {times: 2, amount, object_id: garage, target: {id: ids[isWrongFirst ? 0 : 1]}};
      expect(repeatedEntries(db)).toMatchObject(isOne ? [named] : []);
      // Accepted under the object entered second, which in one of the two passes is not the object
      // that the finding names.
      acceptRepeated(db, {date: DAY, object_id: second, amount}, deps);
      expect(withoutAccepted(db, repeatedEntries(db))).toEqual([]);
    }
  },
);

it.each<[string, [first: number, again: number], opened: number, undoFirst?: RegExp]>([
  ['the first', [4, 0], 1],
  ['the second', [0, 4], 0],
  ['both', [4, 4], 1, /объедините карточки «Обои флизелин» и «Обои флизелиновые»/],
])(
  'opens the purchase that can be deleted where the material of %s was used',
  (_, used, opened, undoFirst) => {
    const {db, deps, house, material, buy} = openPaid();
    const cards = ['Обои флизелин', 'Обои флизелиновые'].map(name => material({name}));
    const ids = cards.map(id => buy(id, 10, 20_00, house));
    db.update(purchases).set({elsewhere: true}).where(eq(purchases.id, ids[0]!)).run();
    // `used` runs parallel to `cards`: 4 of the 10 bought are written off from a card, which ties
    // down the purchase that brought them.
    for (const [i, qty] of used.entries()) {
      if (qty > 0) createManualWriteoff(db, {material_id: cards[i]!, object_id: house, qty}, deps);
    }
    const [entry] = repeatedEntries(db);
    expect(entry).toMatchObject({target: {id: ids[opened]}});
    // Where nothing has to be undone first, the deletion is really carried out and must not throw.
    // Where both cards were used, neither purchase can simply go, and the advice is to merge the
    // cards.
    if (undoFirst) expect(entry!.undoFirst).toMatch(undoFirst);
    else deletePurchase(db, ids[opened]!, deps);
  },
);

it('tells what to undo where more was used than one of two purchases has brought', () => {
  const {db, deps, house, material, buy} = openPaid();
  const cable = material();
  for (const _ of [1, 2]) buy(cable, 10, 20_00, house);
  // Two purchases brought 20, and 12 are used. Without either of them 10 would remain, 2 too few,
  // so no choice of purchase helps and the advice must come instead.
  createManualWriteoff(db, {material_id: cable, object_id: house, qty: 12}, deps);
  expect(repeatedEntries(db)).toMatchObject([
    {
      undoFirst:
        'Материал уже израсходован. Сначала уменьшите списания. Если они верны, внесите закупку, которой не хватает.',
    },
  ]);
});

it.each<[string, {sums?: number[]; days?: string[]; isAlone?: boolean}, boolean]>([
  ['its parts', {}, true],
  ['other sums', {sums: [18_480_00, 6_660_00, 11_000_00]}, false],
  ['parts of another day', {days: [DAY, '2026-03-09', DAY]}, false],
  ['its parts, by one device', {isAlone: true}, false],
])(
  'names a transfer for two bills that stands there as a whole beside %s',
  (_, {sums = [18_480_00, 6_660_00, 11_820_00], days = [], isAlone = false}, isNamed) => {
    const {db, pay} = openPaid();
    if (!isAlone) db.update(teamState).set({other_device: 1}).run();
    // The first payment is the whole, and it is the one to open: 6 660 ₽ and 11 820 ₽ make 18 480
    // ₽. With 11 000 ₽ the parts come to 17 660 ₽, and nothing is named.
    const [id] = sums.map((amount, i) => pay({amount, op_date: days[i] ?? DAY}));
    const named = {times: 2, amount: sums[0], target: {screen: 'payment', id}};
    expect(repeatedEntries(db)).toMatchObject(isNamed ? [named] : []);
  },
);

it.each<[string, {days: number[]; rooms?: [string, string]; isAlone?: boolean}, boolean]>([
  ['the day before', {days: [20, 21]}, true],
  ['the day before, as told by one device', {days: [20, 21], isAlone: true}, false],
  ['the day before in another room', {days: [20, 21], rooms: ['Коридор', 'Кухня']}, false],
  ['two days before', {days: [19, 21]}, false],
  ['day after day', {days: [19, 20, 21]}, false],
])('names work that stands for %s, too', (_, {days, rooms = [], isAlone = false}, isNamed) => {
  const {db, object, priced, work} = openWorkBooks();
  if (!isAlone) db.update(teamState).set({other_device: 1}).run();
  const house = object();
  const papering = priced(house, 400);
  // Without `rooms` both days are booked for the same corridor. Three days running count as work
  // that went on, so a neighbouring day alone is not enough.
  const ids = days.map((day, i) =>
    work(house, papering, {work_date: `2026-03-${day}`, note: rooms[i] ?? 'Коридор'}),
  );
  const named = {
    ...{name: 'Выработка', times: 2, firstDate: '2026-03-20', date: '2026-03-21'},
    target: {id: ids.at(-1)},
  };
  expect(repeatedEntries(db)).toMatchObject(isNamed ? [named] : []);
});

it.each<
  [
    string,
    {sums?: [there: number, here: number]; unbilled?: number; isHere?: boolean; note?: string},
    boolean,
  ]
>([
  ['the whole bill', {}, true],
  ['the whole bill, entered here', {sums: [39_650_00, 89_650_00]}, true],
  ['the whole bill, with newer work to be billed', {unbilled: 9_923_42}, true],
  ['the rest of the bill', {sums: [50_000_00, 39_650_00]}, false],
  ['the whole bill, by one device', {isHere: true}, false],
  ['the whole bill, as an advance', {note: 'Аванс на плитку'}, false],
])(
  'names what one partner has got himself where it stands beside %s',
  (_, {sums = [89_650_00, 39_650_00], unbilled = 0, isHere = false, note}, isNamed) => {
    const {db, deps, object, report, work} = openBilledBooks();
    db.update(teamState).set({other_device: 1}).run();
    const object_id = object();
    // The bill is for 89 649.09 ₽, and the payment of 89 650 ₽ settles it rounded up. The 39 650 ₽
    // beside it is then a share counted twice, whereas with 50 000 ₽ it makes up exactly that sum,
    // and both payments are real.
    const bill = {sent_at: '2026-03-01T09:00:00.000Z', total_billed: 89_649_09};
    report(object_id, ['2026-02-01', '2026-02-28'], bill);
    // This work is dated after the last day of the bill, so it adds to what the customer owes
    // without being part of the bill.
    if (unbilled) work(object_id, '2026-03-09', unbilled);
    const payment = {kind: 'in', category: 'customer_payment', op_date: DAY, note} as const;
    const ids = sums.map(amount => createCashOp(db, {...payment, object_id, amount}, deps));
    const received = {entity: 'cash_ops', record_id: ids[0]!, revision: 1};
    // Marks the first payment as received from the other device. Reversing `sums` therefore also
    // swaps which device entered the whole.
    if (!isHere) db.insert(teamVersions).values(received).run();
    // The share is the one to open, not the whole, wherever it stands in `sums`.
    const id = ids[sums.indexOf(39_650_00)];
    const named = {times: 2, amount: 39_650_00, target: {screen: 'payment', id}};
    expect(repeatedEntries(db)).toMatchObject(isNamed ? [named] : []);
  },
);
