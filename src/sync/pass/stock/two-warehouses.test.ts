/*
 * Two devices with a warehouse each share one account, and these tests check what each of them
 * shows of the other's material: quantities, costs, warnings and whether another device is known
 * at all. Most tests start from openDevices, enter something on one side, look at it before a sync
 * to see what that device can tell alone, then call meet and look at both sides again. Results are
 * usually pairs with the phone first and the desk second. Money is in hundredths, so 30_00 is 30
 * ₽. The last three tests leave the warehouses aside and follow how a device learns of others and
 * forgets them.
 */
import {expect, test} from 'vitest';
import type {Database} from '#/db/database';
import {lowNotInList} from '#/ledger/buying/buy-list';
import {deletePurchase, getPurchaseForEdit, updatePurchase} from '#/ledger/buying/purchase-edits';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {getOutputForEdit, planOutputMove, updateOutput} from '#/ledger/output/output-edits';
import {createObject} from '#/ledger/objects/objects';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {hadOtherDevice, hasOtherDevice} from '#/ledger/stock/elsewhere';
import {createMaterial, listMaterials} from '#/ledger/stock/materials';
import {createMove} from '#/ledger/stock/moves';
import {issuesOnObject} from '#/ledger/stock/object-issues';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {deleteWriteoff, getWriteoff, updateWriteoff} from '#/ledger/stock/writeoff-edits';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {listTrash} from '#/ledger/trash/trash';
import {placeQty} from '#/ledger/stock/places';
import {startLines} from '#/reports/lines/draft-lines';
import {homeInsights} from '#/notify/insights';
import {lyingMaterial} from '#/reports/lines/lying-material';
import {stockValue} from '#/shell/warehouse/material-groups';
import {takeCopy} from '../../../../tests/backup/copies';
import {column, openSyncingBooks} from '../../../../tests/sync/syncing-books';
import {OWNER, syncingPhone} from '../../../../tests/sync/syncing-phone';
import type {Device} from '../../../../tests/sync/three-devices';

const DAY = '2026-04-06';

/** Glue was bought for the desk's warehouse, of which the phone hears nothing. */
async function openDevices() {
  // Both devices sync twice, since the phone's first sync comes before the desk has sent anything.
  // The site exists on the desk only after this.
  const phone = await openSyncingBooks();
  const {site} = phone;
  const desk = await phone.secondPhone();
  for (const device of [phone, desk, phone, desk]) await device.sync();
  let minute = 0;
  // Moves the given device's clock on and hands over its deps. The minute counter is shared, so an
  // entry on one device is later than the previous one on the other, and costs that depend on
  // order come out the same on each run. It counts within one hour, so one test has room for 60
  // calls.
  const later = ({deps}: Device) => {
    deps.at(`${DAY}T10:${String(minute++).padStart(2, '0')}:00.000Z`);
    return deps;
  };
  // The material and the first purchase share this one minute, ahead of whatever a test enters
  // afterwards.
  later(desk);
  const card = {name: 'Клей', unit: 'кг', is_consumable: false};
  const glue = createMaterial(desk.db, card, desk.deps);
  const items = (price: number) => [{material_id: glue, qty: 20, price}];
  // No object is named, so the 20 kg at 30 ₽ go to the desk's own warehouse. The sums in the tests
  // below start from these 20 kg.
  const bought = createManualPurchase(desk.db, {doc_date: DAY, items: items(30_00)}, desk.deps);
  return {
    ...{phone, desk, site, glue, later},
    // Writes glue off on the site on the given device. Nothing has to lie there: several tests use
    // this to drive a warehouse below zero.
    use: (device: Device, qty: number): void => {
      const used = {material_id: glue, object_id: site, qty};
      createManualWriteoff(device.db, used, later(device));
    },
    /** For its own warehouse. */
    buy: (device: Device, price: number): void => {
      const input = {doc_date: DAY, items: items(price)};
      createManualPurchase(device.db, input, later(device));
    },
    // Always entered on the desk, and without a source object, so the quantity leaves the desk's
    // warehouse: after bring(10) it holds 10 of its 20 kg.
    bring: (qty: number): void => {
      const move = {material_id: glue, to_object_id: site, qty, move_date: DAY};
      createMove(desk.db, move, later(desk));
    },
    // Rewrites the first purchase with the same 20 kg at another price. Purchases made later by
    // buy keep theirs.
    correct: (price: number): void => {
      const {purchase} = getPurchaseForEdit(desk.db, bought)!;
      updatePurchase(desk.db, bought, {...purchase, items: items(price)}, later(desk));
    },
    // Two rounds, so that what the desk works out from the phone's entries in the first round gets
    // back to the phone in the second. Each sync must also end with nothing pending, so a record
    // that can't be sent fails the test here rather than in a later comparison.
    meet: async (): Promise<void> => {
      for (const device of [phone, desk, phone, desk]) {
        later(device);
        expect(await device.sync()).toMatchObject({kind: 'done', result: {pending: 0}});
      }
    },
    // Costs of the live writeoffs, the phone's list first. They are sorted by quantity, not by
    // time, so tests give their writeoffs different quantities to tell them apart.
    costs: () =>
      [phone, desk].map(({db}) =>
        column<number>(db, 'SELECT cost FROM writeoffs WHERE deleted_at IS NULL ORDER BY qty'),
      ),
    // Texts of the warnings for a planned writeoff on the site. Their no-break spaces become plain
    // ones, so the expected strings can be typed as usual.
    issues: (db: Database, qty: number) => {
      const cards = new Map(listMaterials(db).map(material => [material.id, material]));
      return issuesOnObject(db, site, cards, [{material_id: glue, qty}]).map(({text}) =>
        text.replaceAll('\u00a0', ' '),
      );
    },
  };
}

/**
 * Without a full stop, because it is used in two ways: continued by MAYBE_THERE where the material
 * is missing, and closed with a stop where only the price is unknown.
 */
const ELSEWHERE =
  'Возможно, закупка внесена на другом вашем устройстве: тогда второй раз её не вносите';
const MAYBE_THERE = `${ELSEWHERE}, а там переместите материал на объект. Если её нет и там, внесите чек.`;

// The phone never hears of the purchase, but the desk's writeoff of 2 kg for 60_00 tells it 30 ₽ a
// kg. So its own 3 kg cost 90_00 before any sync, and the sync changes nothing.
test('what is used of the other device’s warehouse costs at once what the records tell', async () => {
  const {phone, desk, site, glue, use, meet, costs, issues} = await openDevices();
  use(desk, 2);
  await meet();
  expect(issues(phone.db, 3)).toEqual([
    `«Клей»: на объекте и складе 0 кг, списываете 3. ${MAYBE_THERE}`,
  ]);
  use(phone, 3);
  expect(costs()).toEqual([[60_00, 90_00], [60_00]]);
  await meet();
  expect(costs()).toEqual([
    [60_00, 90_00],
    [60_00, 90_00],
  ]);
  // Both devices have to agree on the object as well: 60_00 and 90_00 make 150_00, and over 5 kg
  // that is 30_00 a kg.
  const period = {from: DAY, to: DAY};
  for (const {db} of [phone, desk]) {
    expect(getObjectFinance(db, site).material).toBe(150_00);
    expect(startLines(db, site, period)).toMatchObject([{source_id: glue, price_fact: 30_00}]);
  }
  // What is owed is worth nothing.
  expect(stockValue(listMaterials(phone.db))).toBe(0);
});

// The desk has no pipe of its own, yet stays silent while the 100 m may lie in the phone's
// warehouse. Once it buys 3 m for itself, that stock is below the threshold of 10 and the pipe is
// named.
test('what may lie in the other device’s warehouse doesn’t run low here', async () => {
  const {phone, desk, site, later, meet} = await openDevices();
  const card = {name: 'Труба', unit: 'м', is_consumable: false, low_stock_threshold: 10};
  const pipe = createMaterial(phone.db, card, later(phone));
  const buy = (device: Device, qty: number, object_id: string | null) => {
    const items = [{material_id: pipe, qty, price: 80_00}];
    createManualPurchase(device.db, {doc_date: DAY, object_id, items}, later(device));
  };
  buy(phone, 100, null);
  buy(phone, 2, site);
  await meet();
  expect(lowNotInList(desk.db)).toEqual([]);
  buy(desk, 3, null);
  expect(lowNotInList(desk.db)).toMatchObject([{id: pipe}]);
});

// The phone has written off 10 kg on the site with nothing in its warehouse. The 2 kg it bought
// for the shed must not turn the 10 into 8.
test('home says all that the warehouse of this device lacks, though some lies on another object', async () => {
  const {phone, desk, glue, later, use, bring, meet} = await openDevices();
  use(desk, 1);
  await meet();
  const shed = createObject(phone.db, {name: 'Сарай'}, later(phone));
  const items = [{material_id: glue, qty: 2, price: 30_00}];
  const receipt = {doc_date: DAY, object_id: shed, items};
  createManualPurchase(phone.db, receipt, later(phone));
  use(phone, 10);
  const titles = () =>
    homeInsights(phone.db, new Date(phone.deps.now())).cards.flatMap(({kind, title}) =>
      kind === 'writeoff_no_income' ? title.replaceAll('\u00a0', ' ') : [],
    );
  expect(titles()).toEqual(['«Клей»: списано на 10 кг больше, чем пришло на это устройство']);
  // The desk now brings to the site just what the phone lacked there, and after the sync the card
  // is gone.
  bring(10);
  await meet();
  expect(titles()).toEqual([]);
});

// The desk uses 25 kg out of 20, so it lacks 5 when the phone moves 5 kg to the same site. Until
// the devices meet, the phone sees material lying there and has to say that the other device has
// already written it off.
test('what was moved here for work of the other device isn’t to be written off again', async () => {
  const {phone, desk, site, glue, later, use, buy, meet} = await openDevices();
  use(desk, 20);
  use(desk, 5);
  await meet();
  buy(phone, 30_00);
  const named = () => lyingMaterial(phone.db, site, {from: DAY, to: DAY}).map(({text}) => text);
  expect(named()).toEqual([]);
  const move = {material_id: glue, to_object_id: site, qty: 5, move_date: DAY};
  createMove(phone.db, move, later(phone));
  expect(named()).toEqual([
    expect.stringMatching(/его уже списало другое ваше устройство: .* спишите/),
  ]);
  await meet();
  expect(named()).toEqual([]);
});

type Name = 'phone' | 'desk';

// The columns say who enters and deletes the wrong purchase, who uses the material, and when the
// deletion happens relative to the right purchase. The last column says who enters the right
// purchase; left out, it is the device that deletes.
test.each<[string, deletes: Name, uses: Name, order: 'first' | 'last' | 'meanwhile', buys?: Name]>([
  ['where the material was used', 'desk', 'desk', 'last'],
  ['on the other device', 'desk', 'phone', 'last'],
  ['on the other device, whose warehouse has none', 'phone', 'desk', 'last'],
  ['before that is entered', 'desk', 'desk', 'first'],
  ['on the other device before that is entered', 'desk', 'phone', 'first'],
  ['before the other device enters it', 'desk', 'desk', 'first', 'phone'],
  ['while the other device enters it', 'desk', 'desk', 'meanwhile', 'phone'],
  ['while the other device, which has used it, enters it', 'desk', 'phone', 'meanwhile', 'phone'],
])(
  'a wrong purchase deleted %s leaves the right one used',
  async (_, deletes, uses, order, buys = deletes) => {
    const {site, glue, use, meet, later, ...devices} = await openDevices();
    const buy = (device: Device, qty: number) => {
      const items = [{material_id: glue, qty, price: 30_00}];
      return createManualPurchase(
        device.db,
        {doc_date: DAY, object_id: site, items},
        later(device),
      );
    };
    // One kilogram from the desk's warehouse lies on the site beforehand, which leaves 19 there.
    // It shows whether the deletion disturbs stock that came another way.
    devices.bring(1);
    await meet();
    const wrong = buy(devices[deletes], 200);
    await meet();
    use(devices[uses], 13);
    await meet();
    const remove = () => deletePurchase(devices[deletes].db, wrong, later(devices[deletes]));
    // With 'first' the deletion is synced before the right purchase is entered. With 'meanwhile'
    // that sync is skipped, so a purchase on the other device is entered while the wrong one still
    // stands there. With 'last' both purchases stand until the deletion.
    if (order !== 'last') remove();
    if (order !== 'meanwhile') await meet();
    buy(devices[buys], 20);
    if (order === 'last') remove();
    await meet();
    // In each order the wrong 200 kg leave no trace: 1 brought and 20 bought less 13 used makes 8
    // on the site, and the desk's warehouse keeps its 19.
    for (const {db} of [devices.phone, devices.desk]) expect(placeQty(db, glue, site).own).toBe(8);
    expect(placeQty(devices.desk.db, glue, null).own).toBe(19);
  },
);

test.each(['phone', 'desk'] as const)(
  'what the desk has brought for work of the phone is not taken from its warehouse once the %s moves that',
  async moves => {
    const {glue, bring, meet, later, phone, desk} = await openDevices();
    // Created before the first meet, so that the desk knows the object too when it is the one to
    // move the work there.
    const other = phone.object('Дача');
    const wiring = phone.priced('Кабель', 100, 'м');
    bring(10);
    await meet();
    const writeoffs = [{material_id: glue, qty: 10}];
    // The work uses up all 10 kg that the desk has brought to the site, so nothing is left there
    // when the work moves to the other object.
    const output = phone.work(wiring, 5, DAY, {writeoffs});
    await meet();
    const device = {phone, desk}[moves];
    const {db} = device;
    const {output: old, items} = getOutputForEdit(db, output)!;
    const input = {...old, object_id: other, items, writeoffs};
    updateOutput(db, output, input, later(device), planOutputMove(db, items, other));
    await meet();
    // The glue goes along with the work. Were it taken anew from a warehouse, the desk would drop
    // from 10 to 0 or the phone to -10.
    expect([phone, desk].map(one => placeQty(one.db, glue, null).own)).toEqual([0, 10]);
  },
);

// Here the phone has heard only of a move, which carries no price, and of no writeoff to derive
// one from. Its own writeoff therefore costs 0 until the desk, which knows the purchase, fills in
// 30_00. From that record the phone then prices the next 2 kg itself.
test('a price that no record tells comes with the other device, and then holds here, too', async () => {
  const {phone, use, bring, meet, costs, issues} = await openDevices();
  bring(10);
  await meet();
  expect(issues(phone.db, 1)).toEqual([`«Клей»: цена здесь неизвестна. ${ELSEWHERE}.`]);
  use(phone, 1);
  expect(costs()).toEqual([[0], []]);
  await meet();
  expect(costs()).toEqual([[30_00], [30_00]]);
  expect(issues(phone.db, 2)).toEqual([]);
  use(phone, 2);
  expect(costs()[0]).toEqual([30_00, 60_00]);
});

// The glue reaches the site either straight from the warehouse or through another object in two
// moves. The costs must be the same, so the price has to survive the stop in between.
test.each([null, 'Сарай'])(
  'what the other device’s warehouse has given costs what that one knows, whoever uses it: by way of %s',
  async way => {
    const {phone, desk, site, glue, use, buy, bring, correct, meet, later, costs} =
      await openDevices();
    const other = way && phone.object(way);
    const move = {material_id: glue, qty: 10, move_date: DAY};
    // Brings the new object to the desk, which names it in its moves.
    await meet();
    const carry = () => {
      if (!other) return bring(10);
      createMove(desk.db, {...move, to_object_id: other}, later(desk));
      createMove(desk.db, {...move, from_object_id: other, to_object_id: site}, later(desk));
    };
    carry();
    use(desk, 1);
    await meet();
    buy(desk, 69_00);
    carry();
    use(phone, 2);
    // The phone can't know yet of the purchase at 69 ₽, so it goes by the 30 ₽ of the desk's
    // earlier writeoff: 2 kg for 60_00. The sync below lets the desk replace that.
    expect(costs()[0]).toEqual([30_00, 60_00]);
    await meet();
    // Now there are 19 kg at 30 ₽ and 20 kg at 69 ₽.
    expect(costs()).toEqual([
      [30_00, 100_00],
      [30_00, 100_00],
    ]);
    use(phone, 3);
    expect(costs()[0]).toEqual([30_00, 100_00, 150_00]);
    // With the first purchase at 69 ₽ as well, both lots cost the same, and the three writeoffs
    // become 1, 2 and 3 times 69_00, including those the phone entered.
    correct(69_00);
    await meet();
    expect(costs()).toEqual([
      [69_00, 138_00, 207_00],
      [69_00, 138_00, 207_00],
    ]);
  },
);

// The 10 kg brought have no known price on the phone. Counted as free, they would pull the average
// below the 40 ₽ paid here; instead 8 kg cost 320_00 until the desk makes it 8 × 30 ₽.
test('what was brought from the other device’s warehouse doesn’t cheapen what is bought here', async () => {
  const {phone, use, buy, bring, meet, costs} = await openDevices();
  bring(10);
  await meet();
  buy(phone, 40_00);
  use(phone, 8);
  expect(costs()[0]).toEqual([320_00]);
  await meet();
  // The other device knows what it was worth.
  expect(costs()).toEqual([[240_00], [240_00]]);
  // The next 9 kg are again priced at the phone's own 40 ₽, making 360_00, while the cost that the
  // desk has settled stays.
  use(phone, 9);
  expect(costs()[0]).toEqual([240_00, 360_00]);
});

// A correction from 30 ₽ to 3 ₽ has to reach writeoffs of both devices that are already priced,
// and the phone's next 4 kg must follow the new price, not the one it learned first.
test('a price that was mistyped there is corrected here', async () => {
  const {phone, desk, use, correct, meet, costs} = await openDevices();
  use(desk, 1);
  await meet();
  use(phone, 2);
  await meet();
  correct(3_00);
  await meet();
  use(phone, 4);
  await meet();
  const right = [3_00, 6_00, 12_00];
  expect(costs()).toEqual([right, right]);
});

// The phone has its own glue at 18 ₽, so a restored writeoff could easily be priced from that: 5
// kg would cost 90_00 instead of 150_00. Changing it to 4 kg must still count at the desk's 30 ₽,
// giving 120_00.
test('what is deleted and brought back here keeps the price that it had there', async () => {
  const {phone, desk, use, meet, costs, buy} = await openDevices();
  use(desk, 1);
  await meet();
  buy(phone, 18_00);
  use(desk, 5);
  await meet();
  const [id] = column(phone.db, 'SELECT id FROM writeoffs WHERE qty = 5');
  deleteWriteoff(phone.db, id!, phone.deps);
  await meet();
  const restored = restoreFromTrash(phone.db, listTrash(phone.db, phone.deps)[0]!.id, phone.deps);
  await meet();
  const before = [30_00, 150_00];
  expect(costs()).toEqual([before, before]);
  const {material_id, object_id} = getWriteoff(phone.db, restored);
  updateWriteoff(phone.db, restored, {material_id, object_id, qty: 4}, phone.deps);
  await meet();
  const after = [30_00, 120_00];
  expect(costs()).toEqual([after, after]);
});

test('a purchase that is deleted and brought back here leaves alone what was used there', async () => {
  const {phone, desk, use, meet, costs, buy, later} = await openDevices();
  use(desk, 1);
  await meet();
  buy(phone, 18_00);
  use(desk, 5);
  await meet();
  const costsThere = [30_00, 150_00];
  const right = [costsThere, costsThere];
  expect(costs()).toEqual(right);
  // The phone holds just its own purchase at 18 ₽, as the desk's never reaches it, so the first id
  // is the right one.
  const [id] = column(phone.db, 'SELECT id FROM purchases');
  deletePurchase(phone.db, id!, later(phone));
  // Checked before any sync: the deletion and the restoring recompute costs on the phone at once,
  // and neither may touch what the desk's warehouse gave.
  expect(costs()).toEqual(right);
  restoreFromTrash(phone.db, listTrash(phone.db, phone.deps)[0]!.id, later(phone));
  expect(costs()).toEqual(right);
  await meet();
  expect(costs()).toEqual(right);
});

test.each(['before', 'after'])(
  'what this device lacked and the other one has brought to the object %s its use is taken from there',
  async when => {
    const {phone, desk, site, glue, use, meet, bring, later} = await openDevices();
    // Four quantities in a fixed order: the phone's warehouse, the site on the phone, the desk's
    // warehouse, the site on the desk. The two site figures should agree after a sync.
    const lying = () =>
      [phone, desk].flatMap(({db}) => [null, site].map(place => placeQty(db, glue, place).own));
    use(desk, 1);
    await meet();
    // Not synced yet, so the phone writes off its 8 kg without knowing that 10 kg are on the site.
    if (when === 'before') bring(10);
    use(phone, 8);
    await meet();
    if (when === 'after') {
      // The phone's warehouse owes the 8 kg until something is brought. Then 8 of the 10 kg pay
      // that debt and 2 stay on the site, the same end as when the glue came first.
      expect(lying()).toEqual([-8, 0, 19, 0]);
      bring(10);
      await meet();
    }
    const right = [0, 2, 9, 2];
    expect(lying()).toEqual(right);
    // Whoever corrects something earlier, it stays so.
    for (const [device, qty] of [
      [desk, 2],
      [phone, 3],
    ] as const) {
      // Below 8 kg there is just the desk's writeoff, first of 1 kg and then of 2, so the phone's
      // own 8 kg stay out of the correction.
      const [id] = column(
        device.db,
        'SELECT id FROM writeoffs WHERE qty < 8 AND deleted_at IS NULL',
      );
      const used = {material_id: glue, object_id: site, qty};
      updateWriteoff(device.db, id!, used, later(device));
      await meet();
    }
    // The small writeoff grew from 1 to 3 kg, and the 2 kg more came from the desk's warehouse: 9
    // became 7. The 2 kg on the site aren't touched, whichever device made the change.
    expect(lying()).toEqual([0, 2, 7, 2]);
  },
);

test('what the desk has brought for a use of the phone stays used there, though the desk lacks some later', async () => {
  const {phone, desk, site, glue, use, bring, meet, later} = await openDevices();
  use(desk, 1);
  await meet();
  use(phone, 8);
  await meet();
  bring(10);
  await meet();
  const shed = createObject(desk.db, {name: 'Сарай'}, later(desk));
  // The desk has 9 kg left and uses 12 on another object, so it lacks 3. It must not make up for
  // them with the 8 kg that already went to the phone's use.
  createManualWriteoff(desk.db, {material_id: glue, object_id: shed, qty: 12}, later(desk));
  use(phone, 1);
  await meet();
  const lying = () =>
    [phone, desk].flatMap(({db}) => [null, site].map(place => placeQty(db, glue, place).own));
  expect(lying()).toEqual([0, 1, -3, 1]);
  // One more round must leave the server as it is. If each device kept recomputing the other's
  // rows, they would send changes back and forth without end.
  const known = phone.onServer();
  await meet();
  expect(phone.onServer()).toEqual(known);
});

// At first all four writeoffs cost 30 ₽ a kg. The phone's late purchase at 50 ₽ reprices its own 3
// and 5 kg to 150_00 and 250_00, while the desk's 2 and 4 kg keep 60_00 and 120_00.
test('a late receipt pays for what was taken of its own warehouse, and for nothing else', async () => {
  const {phone, desk, use, meet, costs, buy} = await openDevices();
  for (const [device, qty] of [
    [desk, 2],
    [phone, 3],
    [desk, 4],
    [phone, 5],
  ] as const) {
    use(device, qty);
    await meet();
  }
  expect(costs()[0]).toEqual([60_00, 90_00, 120_00, 150_00]);
  buy(phone, 50_00);
  await meet();
  const right = [60_00, 150_00, 120_00, 250_00];
  expect(costs()).toEqual([right, right]);
});

test('a phone alone has no other device, though it hears of its own records again after a restore', async () => {
  const phone = await openSyncingBooks();
  const {db, site, material, buy, sync} = phone;
  // Taken before the purchase, so after the restore the phone gets its own purchase back from the
  // server. Those records come from outside but must not count as another device's.
  const restore = takeCopy(db);
  buy(material(), 10, 100, site);
  await sync();
  restore();
  for (let twice = 0; twice < 2; twice++) expect(await sync()).toMatchObject({kind: 'done'});
  expect([column(db, 'SELECT qty FROM purchase_items'), hasOtherDevice(db)]).toEqual([[10], false]);

  const desk = await phone.secondPhone();
  for (const device of [desk, phone]) await device.sync();
  expect([phone, desk].map(device => hasOtherDevice(device.db))).toEqual([true, true]);
  // Copies the database and puts the copy straight back: what is known of the other device is part
  // of the copy.
  takeCopy(db)();
  expect(hasOtherDevice(db)).toBe(true);
});

test('a copy on a new phone knows that others have written to its account, and takes none for in use', async () => {
  const books = await openSyncingBooks();
  // Taken before the first sync, so it carries nothing about other writers. The later copy does,
  // and that is what sets the two answers apart.
  const ofNoAccount = takeCopy(books.db);
  await books.sync();
  const phone = await syncingPhone(books.standIn);
  ofNoAccount(phone.db);
  expect(hadOtherDevice(phone.db)).toBe(false);
  takeCopy(books.db)(phone.db);
  expect(hadOtherDevice(phone.db)).toBe(true);
  await phone.signIn(OWNER);
  expect(await phone.sync()).toMatchObject({kind: 'done'});
  // The account has been written to by the device that the copy came from, which stays true for
  // good, but nothing shows that device to be still in use.
  expect([hadOtherDevice(phone.db), hasOtherDevice(phone.db)]).toEqual([true, false]);
});

test('a new phone soon forgets the one that it replaces, and a desk that is in use stays known', async () => {
  const old = await openSyncingBooks();
  await old.sync();
  const phone = await old.secondPhone();
  const begun = Date.parse(old.deps.now());
  // Days count from the start, not from the previous call, so calls must go in rising order. Each
  // one syncs first, as the answer is read after a sync at that time.
  const inUseAfter = async (days: number) => {
    phone.deps.at(new Date(begun + days * 86_400_000).toISOString());
    expect(await phone.sync()).toMatchObject({kind: 'done'});
    return hasOtherDevice(phone.db);
  };
  expect([await inUseAfter(0), await inUseAfter(6), await inUseAfter(8)]).toEqual([
    true,
    true,
    false,
  ]);
  // A write on day 9 makes the old device known again, and for longer than its first sync did: it
  // still counts 41 days later, and no more after 51.
  old.deps.at(new Date(begun + 9 * 86_400_000).toISOString());
  old.buy(old.material(), 10, 100, old.site);
  await old.sync();
  expect([await inUseAfter(10), await inUseAfter(50), await inUseAfter(60)]).toEqual([
    true,
    true,
    false,
  ]);
});
