/*
 * Runs a crew's requests (work, write-off, purchase) through acceptance by the owner and checks
 * what the ledger then holds. A typical test opens fresh books, builds a request with `work`,
 * `writeoff` or `purchase`, applies it, and compares stock by place, figures, record ids or the
 * error. Refusals are checked against a full snapshot, so a half-booked request would show.
 * Expected ids are derived from the request's id, since two devices of one owner must arrive at
 * the same rows. Where the outcome depends on other requests, these are first put into the feed
 * with `storeFeed`.
 */
import {eq} from 'drizzle-orm';
import {describe, expect, test} from 'vitest';
import {mergeWorkTypes} from '#/assistant/audit/merge-works';
import {cashOps, materialUses, purchases, writeoffs} from '#/db/schema/ledger';
import {addBuyItem, listOpenBuy} from '#/ledger/buying/buy-list';
import {getPurchaseForEdit, updatePurchase} from '#/ledger/buying/purchase-edits';
import {dropWriteoffGiven, givenRowsOf} from '#/ledger/crews/reserve';
import {createObject} from '#/ledger/objects/objects';
import {getOutputForEdit} from '#/ledger/output/output-edits';
import {
  addObjectWork,
  listObjectPrice,
  setObjectWorkPrice,
} from '#/ledger/prices/object-price-list';
import {listMaterials} from '#/ledger/stock/materials';
import {createMove} from '#/ledger/stock/moves';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {UPDATE_APP_TO_APPLY} from '#/server/formats/team/requests';
import {openForTeam} from '#/sync/capture/opening';
import {uuid5} from '#/sync/name-ids';
import {everything, expectPlacesMatchCards} from '../../../../tests/books/books';
import {uuid} from '../../../../tests/server/team-replies';
import type {OwnerBooks} from '../../../../tests/team/owner-books';
import {itemLine, openOwnerBooks, storeFeed} from '../../../../tests/team/owner-books';
import {pendingInbox} from '#/team/owner/inbox/waiting';
import {dropFromJournal} from './journal';
import {knownChoices, noteChoices} from './known-choices';
import {MATERIAL_LINE} from './request-terms';
import {atPricesOfDay} from './prices-of-day';

/**
 * Indexes start at 0, so `times(3, n => n)` gives 0, 1, 2; ids and file names built from them can
 * be predicted in the expectations.
 */
const times = <T>(count: number, make: (index: number) => T) =>
  Array.from({length: count}, (_, index) => make(index));
const photos = (count: number) => times(count, n => ({id: uuid(n), mime: 'image/jpeg', size: 4}));
/**
 * Without `ref` the line only names the cable, as taken from the object; with `ref` it names the
 * card itself, which the tests use for material handed to the crew.
 */
const cableOf = (qty: number, ref?: string) => ({name: 'Кабель', unit: 'м', qty, ref});

/**
 * `failure` may name just some fields of the error, such as `line` or `purchaseId`. The snapshot
 * is taken before the attempt and compared after it, so this catches both a wrong reason and rows
 * that outlive the rolled-back transaction.
 */
async function expectUntouched({db, apply}: OwnerBooks, request: OwnerRequest, failure: object) {
  const before = everything(db);
  await expect(apply(request)).rejects.toMatchObject({name: 'DomainError', ...failure});
  expect(everything(db)).toEqual(before);
}

// The owner's other device may enter the same request with an earlier release. So each row keeps its place in
// the list of ids: one more or in between, and both devices' purchases stand.
test('each row of a purchase takes the same id in every release', async () => {
  const {purchase, apply, cable} = openOwnerBooks();
  // Two lines of one material stay two rows; merging them would shift the id of whatever is drawn
  // after them.
  const lines = [itemLine({name: 'Кабель'}), itemLine({name: 'Кабель'})];
  const request = purchase({lines, paid_by: 'owner', brigade: null, files: photos(2)});
  const records = await apply(request, {0: {existing: cable}, 1: {existing: cable}});
  // Turns an id back into its place by trying the first 120 seeds; -1 would mean that the id was
  // not derived from this request at all.
  const placeOf = (id: string) =>
    times(120, n => uuid5(request.id, `team-request:${n}`)).indexOf(id);
  // The list is grouped by entity, while the number shows when the id was drawn: the purchase
  // takes 0, its two photos 1 and 2, the items 3 and 4, the cash 5. Drawing items before photos
  // would keep the rows but change their ids.
  expect(records.map(({entity, id}) => `${placeOf(id)} ${entity}`)).toEqual([
    '0 purchases',
    '3 purchase_items',
    '4 purchase_items',
    '1 purchase_photos',
    '2 purchase_photos',
    '5 cash_ops',
  ]);
});

test("a work enters the books once, at the owner's price, with material, photos and labour", async () => {
  const {db, work, apply, figures, at, cable, house} = openOwnerBooks();
  const request = work({note: ' кухня ', files: photos(1), materials: [cableOf(12)]});

  // Both calls start before either has finished. They are queued, so the second finds the journal
  // row of the first and returns its records instead of booking again.
  const [records, again] = await Promise.all([apply(request), apply(request)]);

  // One output, one item, one photo and one write-off use places 0 to 3 without a gap.
  expect(records).toEqual(
    ['outputs', 'output_items', 'output_photos', 'writeoffs'].map((entity, index) => ({
      entity,
      id: uuid5(request.id, `team-request:${index}`),
    })),
  );
  expect(again).toEqual(records);
  // Material is 12 m at 50.00, which makes 600.00; the 900.00 earned is the owner's price for 10
  // units at 90.00.
  expect(figures()).toEqual({earned: 900_00, material: 600_00, labor: 540_00});
  expect(at(cable, house)).toEqual([88, 0]);
  // The note is trimmed and put behind the crew's name, and the photo's address is the one
  // returned by `saveFile`.
  expect(getOutputForEdit(db, records[0]!.id)).toMatchObject({
    output: {work_date: '2026-03-09', note: 'Бригада «Электрики»: кухня'},
    photos: [`file:///team/requests/${uuid(0)}.jpg`],
  });
});

test('work that was done before a rise is shown and billed at the price of its day', async () => {
  const {db, deps, work, apply, house, figures} = openOwnerBooks();
  const [chasing] = listObjectPrice(db, house);
  await apply(work());
  // The clock is moved before the price is set, so that the rise belongs to 12 March and work
  // dated earlier keeps 90.00.
  deps.at('2026-03-12T08:00:00.000Z');
  setObjectWorkPrice(db, chasing!.object_work_id, 99_00, deps);
  // Both requests carry the new price, 10 at 99.00, as if sent after the rise. Only their dates
  // differ, so the expected 900.00 for the earlier one must come from the price history and not
  // from the line.
  const lines = work().lines.map(line => ({...line, owner_price: 99_00, owner_amount: 990_00}));
  const [before, after] = ['2026-03-10', '2026-03-12'].map(date => work({date, lines}));
  await storeFeed(db, [before!, after!]);
  expect(pendingInbox(db, house).map(row => row.amount)).toEqual([900_00, 990_00]);
  await apply(before!);
  await apply(after!);
  // The first work was booked before the rise, the second is dated before it, the third on its
  // day: 900.00 + 900.00 + 990.00.
  expect(figures().earned).toBe(900_00 + 900_00 + 990_00);
  // Its page goes on naming what it was booked at.
  const [booked] = atPricesOfDay(db, [{...before!, status: 'applied'}]);
  // The request still says 99.00 here; the line shown is rewritten to the 90.00 it was booked at.
  expect(booked!.lines).toMatchObject([{owner_price: 90_00, owner_amount: 900_00}]);
});

// 100 m lie on the house, 20 of them with the crew. A work and a write-off use 5 m of the given cable
// and so many of the crew's; a purchase brings 10 m.
test.each([
  ['compensate', 'work', {}, 10, 85],
  ['compensate', 'writeoff', {}, 10, 85],
  ['compensate', 'purchase', {}, 0, 110],
  ['compensate', 'purchase', {customer: true}, 0, 100],
  ['member', 'work', {}, 10, 95],
  ['member', 'writeoff', {}, 10, 95],
  ['member', 'purchase', {consent: true}, 0, 100],
  ['member', 'purchase', {record_entity: null}, 0, 110],
  ['given_only', 'work', {}, 10, 85],
  ['given_only', 'work', {}, 300, 15],
  ['given_only', 'writeoff', {}, 300, 15],
  ['given_only', 'purchase', {}, 0, 100],
  ['given_only', 'purchase', {consent: true}, 0, 110],
] as const)('under %s a %s %j of %d m leaves %d m', async (terms, kind, changes, qty, left) => {
  const books = openOwnerBooks();
  const {cable, house} = books;
  // Handing over changes who holds the cable, not where it lies: the house still has 100 m, of
  // which 80 are free for lines that only name it.
  books.hand(20);
  // A work lists its material apart from its lines, while a write-off's lines are the material,
  // hence the two shapes for the same 5 m given and `qty` m named.
  const content = {
    work: {materials: [cableOf(5, cable), cableOf(qty)]},
    writeoff: {lines: [itemLine({ref: cable, given: true, qty: 5}), itemLine({qty})]},
    purchase: {},
  }[kind];

  await books.apply(books[kind]({material_terms: terms, ...content, ...changes}));

  // Under `compensate` a work takes 5 and 10, leaving 85. Under `member` the named 10 are the
  // crew's own cost, leaving 95. Under `given_only` a claim of 300 takes just the 80 that are
  // free, so 100 - 5 - 80 = 15 stay, and these are the crew's.
  expect(books.at(cable, house)).toEqual([left, 0]);
  expect(books.at(cable, null)).toEqual([500, 0]);
  // Only a fall below the first 100 m is a cost: 85 left means 15 m at 50.00, or 750.00, while a
  // purchase that raises the stock gives 0.
  expect(books.figures().material).toBe(Math.max(0, 100 - left) * 50_00);
  // Named lines must not eat into what the crew holds, even when they ask for 300 m; only the
  // given 5 m reduce the 20.
  expect(books.held().own).toBe(kind === 'purchase' ? 20 : 15);
  expect(books.db.select().from(cashOps).all()).toEqual([]);
  expectPlacesMatchCards(books.db);
});

describe('material', () => {
  // Follows one repaid purchase of 30 m through three later requests until nothing of it remains.
  test('that was repaid is used up first once the crew bears the cost, and no other of the owner', async () => {
    const {purchase, work, writeoff, apply, at, cable, house, hand} = openOwnerBooks();
    const own = {material_terms: 'member'} as const;
    await apply(purchase({lines: [itemLine({qty: 30})]}));
    await apply(work({materials: [cableOf(12)]}));
    hand(5);
    // 100 + 30 - 12 = 118. The 5 m just handed over still lie on the house, so they do not lower
    // the figure.
    expect(at(cable, house)).toEqual([118, 0]);

    // The earlier work used 12 of the 30 repaid, so 18 remain. The named 10 come out of these and
    // the given 5 out of what was handed over: 118 - 15 = 103, with 8 repaid metres left.
    await apply(work({...own, materials: [cableOf(5, cable), cableOf(10)]}));
    expect(at(cable, house)).toEqual([103, 0]);
    // The two lines share the 8 m that remain: the first takes 6, the second only 2, giving 95. If
    // each line looked at the rest afresh, 12 would go.
    await apply(writeoff({...own, lines: [itemLine({qty: 6}), itemLine({qty: 6})]}));
    expect(at(cable, house)).toEqual([95, 0]);
    // Nothing repaid is left, so the request is accepted without a row, although 95 m still lie on
    // the house.
    await apply(writeoff({...own, lines: [itemLine({qty: 6})]}));
    expect(at(cable, house)).toEqual([95, 0]);
  });

  test('that was repaid later than the crew has worked is left to later work', async () => {
    const {purchase, writeoff, apply, at, cable, house} = openOwnerBooks();
    await apply(purchase({date: '2026-03-09', lines: [itemLine({qty: 30})]}));
    const own = {material_terms: 'member'} as const;
    // On 8 March the purchase of the 9th had not happened yet, so nothing is booked and the stock
    // stays at 100 + 30.
    expect(await apply(writeoff({...own, date: '2026-03-08'}))).toEqual([]);
    expect(at(cable, house)).toEqual([130, 0]);
    // The same day is enough: 10 of the repaid 30 m are taken and 120 stay.
    await apply(writeoff({...own, date: '2026-03-09'}));
    expect(at(cable, house)).toEqual([120, 0]);
  });

  // As above: earlier releases book nothing else under these terms.
  test.each(['work', 'writeoff'] as const)(
    'that was given takes the same ids in every release, whatever of a %s was repaid',
    async kind => {
      // Books one and the same request in new books, with or without a repaid purchase before it,
      // and returns the ids of the write-offs of 5 m. That quantity singles out the given line, as
      // the other line asks for 10.
      const idsWith = async (repaid: number) => {
        const books = openOwnerBooks();
        const {db, purchase, apply, hand, cable} = books;
        if (repaid > 0) await apply(purchase({lines: [itemLine({qty: repaid})]}));
        hand(5);
        const content = {
          work: {materials: [cableOf(10), cableOf(5, cable)]},
          writeoff: {lines: [itemLine(), itemLine({ref: cable, given: true, qty: 5})]},
        }[kind];
        // The id is fixed because row ids are derived from it; two requests with ids of their own
        // could not be compared.
        const request = books[kind]({id: uuid(50), material_terms: 'member', ...content});
        await apply(request);
        return db
          .select()
          .from(writeoffs)
          .where(eq(writeoffs.qty, 5))
          .all()
          .map(({id}) => id);
      };
      // With 30 m repaid the named line is booked as well, with 0 it is not. The ids agree only if
      // the given line draws first, although `content` puts it second.
      expect(await idsWith(30)).toEqual(await idsWith(0));
    },
  );

  test("given material is the customer's first, and its rows come back when only the records survived", async () => {
    const {db, buy, hand, held, writeoff, apply, at, cable, house} = openOwnerBooks();
    // 4 m of the customer's cable join the owner's 100 m on the house; 3 of them and 10 of the
    // owner's are then handed to the crew.
    buy(cable, 4, 0, house, {is_customer_supplied: true});
    hand(3, 'customer');
    hand(10);
    const given = (qty: number) => itemLine({ref: cable, given: true, qty});
    // `apply_gen` 2 stands for an acceptance repeated after earlier ones were undone; the
    // generation becomes part of the ids, so they cannot clash with those of the earlier rounds.
    const request = writeoff({apply_gen: 2, lines: [given(2), given(5), itemLine({qty: 3})]});

    const records = await apply(request);

    const rows = givenRowsOf(db, request.id);
    // The customer's 3 m go first: line one takes 2, line two takes the last 1 and fills up with 4
    // of the owner's. The second line therefore leaves two rows, and the last number of an id
    // counts rows, not lines.
    expect(rows.map(({id, part, qty}) => [id, part, qty])).toEqual([
      [uuid5(request.id, 'given:2:0'), 'customer', -2],
      [uuid5(request.id, 'given:2:1'), 'customer', -1],
      [uuid5(request.id, 'given:2:2'), 'own', -4],
    ]);
    expect(records[0]!.id).toBe(uuid5(request.id, 'team-request:2:0'));
    // The crew keeps 10 - 4 = 6 m of the owner's and none of the customer's. On the house 104 m
    // less the 10 used make 94.
    expect([held(), at(cable, house)]).toEqual([{own: 6, customer: 0}, [94, 0]]);

    // The first round loses just the journal, the second also the rows of given material. Both
    // times the write-offs are found by their ids and adopted, so the stock stays at 94 and equal
    // rows are rebuilt.
    for (const loseGiven of [false, true]) {
      dropFromJournal(db, request.id);
      if (loseGiven) dropWriteoffGiven(db, request.id);
      expect(await apply(request)).toEqual(records);
      expect(givenRowsOf(db, request.id)).toEqual(rows);
      expect(at(cable, house)).toEqual([94, 0]);
    }
  });

  // Lines of one request must see what the lines before them have planned, though nothing is
  // written until the plan is complete.
  test('two lines never take the same stock, nor what another crew holds', async () => {
    const books = openOwnerBooks();
    books.hand(8);
    books.hand(30, 'own', uuid(7));
    const given = cableOf(5, books.cable);
    // The crew holds 8 m: the first line leaves 3, too few for the second 5. The 30 m of the other
    // crew do not count.
    await expectUntouched(books, books.work({materials: [given, given]}), {
      message:
        'Не хватает выданного бригаде «Кабель»: у неё 3\u00a0м, списано 5. Передайте материал или поправьте запись',
    });
    // Of 100 m, 8 and 30 are held by crews, which leaves 62 free. The first line takes 40, so the
    // second finds 22, and the first must not remain booked.
    await expectUntouched(books, books.work({materials: [cableOf(40), cableOf(40)]}), {
      message:
        'Не хватает «Кабель» на объекте: свободно 22\u00a0м (без выданного бригаде), бригада списала 40. Бригаде выдано 8\u00a0м: пусть спишет выданное, закупку не вносите',
    });
  });

  test('a purchase is asked for only if the material lies nowhere', async () => {
    const books = openOwnerBooks();
    const {db, deps, cable, work, apply} = books;
    // One metre more than the 100 on the house, so the shortage depends on this object while the
    // 500 m in the store decide the advice.
    const use = () => apply(work({materials: [cableOf(101)]}));
    await expect(use()).rejects.toThrow(/На складе лежит 500\sм: переместите на объект, закупку/);
    // Without `object_id` this empties the store; only then does the message ask for new stock to
    // be entered on the object.
    createManualWriteoff(db, {material_id: cable, qty: 500}, deps);
    await expect(use()).rejects.toThrow('Со склада не списывается - оформите приход на объект');
  });

  test('a crew corrects what the owner has used of its purchase, and nothing is moved for it', async () => {
    const {db, deps, cable, house, object, buy, purchase, writeoff, apply} = openOwnerBooks();
    // Cable on another object would normally lead to the advice to move it. The 5 m are here to
    // show that the crew's own purchase takes precedence in the message.
    buy(cable, 5, 50_00, object('Дача'));
    await apply(purchase({lines: [itemLine({qty: 40})]}));
    for (const [object_id, qty] of [
      [house, 130],
      [null, 500],
    ] as const) {
      // 100 + 40 - 130 leaves 10 m on the house and the store is emptied, so the crew's claim to
      // the 40 m it bought falls short because of the owner's own write-offs.
      createManualWriteoff(db, {material_id: cable, object_id, qty}, deps);
    }
    await expect(apply(writeoff({lines: [itemLine({qty: 40})]}))).rejects.toThrow(
      'свободно 10\u00a0м (без выданного бригаде), бригада списала 40. Купленное бригадой списывали и вы: отмените приёмку, и пусть она исправит количество',
    );
  });

  test('a name that fits no card, or several, waits for the choice of the owner', async () => {
    const books = openOwnerBooks();
    const {work, writeoff, purchase, apply, cable} = books;
    const wire = {name: 'Провод', unit: 'м', qty: 4};
    // The first name differs from the card only in case and outer spaces and must be found; the
    // second has no card, so the error concerns it alone.
    const unknown = work({materials: [{...cableOf(1), name: ' КАБЕЛЬ '}, wire]});
    // The materials of a work are numbered apart from its work lines: the second one is 101. In a
    // write-off or purchase the number is simply the index, as with 0 below.
    await expectUntouched(books, unknown, {
      line: 101,
      message: 'Нужен выбор материала: в справочнике нет «Провод» (м)',
    });
    await apply(unknown, {101: {existing: cable}});
    // Under `given_only` an unknown name needs no choice: there is nothing of the owner's to take,
    // so the request passes with no row.
    expect(await apply(writeoff({lines: [itemLine(wire)], material_terms: 'given_only'}))).toEqual(
      [],
    );

    // This second card differs only in case, so the name now fits both and may not be settled by
    // picking one.
    books.material({name: 'кабель'});
    for (const request of [writeoff(), purchase()]) {
      const message = 'Нужен выбор материала: в справочнике несколько «Кабель»';
      await expectUntouched(books, request, {line: 0, message});
    }
    await apply(purchase(), {0: {existing: cable}});
    // 100 less the 1 and 4 m of the work, plus the 10 m bought.
    expect(books.at(cable, books.house)).toEqual([105, 0]);
  });

  // The columns are the name, the quantity used, what is left after both requests, and how the
  // message opens: once for stock that is short, once for a card that is missing.
  test.each([
    ['Кабель', 105, 5, /^Не хватает «Кабель» на объекте: свободно 100.*, бригада списала 105/],
    ['Провод', 10, 0, /^В справочнике нет «Провод» \(м\)/],
  ])('%s that the crew has bought comes with its purchase, not by hand', async (...row) => {
    const [name, qty, left, lack] = row;
    const books = openOwnerBooks();
    const {db, purchase, work, apply, house} = books;
    const bought = purchase({status: 'pending', lines: [itemLine({name})]});
    const request = work({materials: [{name, unit: 'м', qty}]});
    await storeFeed(db, [request, bought]);
    const advice = '. Он в закупке бригады от 09.03.2026 - примите и её';
    // The advice must close the message, hence the `$`; the part before it varies with the row.
    const message = expect.stringMatching(new RegExp(`${lack.source}${advice}$`)) as string;
    await expectUntouched(books, request, {purchaseId: bought.id, message});

    // Accepting the purchase brings 10 m, after which the unchanged request goes through: 110 -
    // 105 leaves 5 of the cable, 10 - 10 leaves none of the new material.
    await apply({...bought, status: 'approved'});
    await apply(request);
    const card = listMaterials(db).find(material => material.name === name)!;
    expect(books.at(card.id, house)).toEqual([left, 0]);
  });

  test('that the crew calls otherwise comes with its purchase, too', async () => {
    const books = openOwnerBooks();
    const {db, deps, purchase, work, apply, cable, house} = books;
    const wire = {name: 'ВВГ', unit: 'м'};
    const bought = purchase({status: 'pending', lines: [itemLine(wire)]});
    const request = work({materials: [{...wire, qty: 105}]});
    // The choice is kept under the first material line of the work. No card is called by the
    // crew's name, so only this choice links the name to the cable.
    noteChoices(db, request, {[MATERIAL_LINE]: {existing: cable}}, deps);
    await storeFeed(db, [request, bought]);
    // The choices are read again on each call, as the owner's screen would have them at that
    // moment.
    const use = () => apply(request, knownChoices(db, request));
    await expect(use()).rejects.toMatchObject({purchaseId: bought.id});

    // The purchase has no choice noted for itself; it reuses the one made for the work because the
    // name is the same. So its 10 m land on the cable: 110 - 105 = 5.
    await apply({...bought, status: 'approved'}, knownChoices(db, bought));
    await use();
    expect(books.at(cable, house)).toEqual([5, 0]);
  });

  test('that a crew has bought for its last object is accepted there before it is asked for here', async () => {
    const books = openOwnerBooks();
    const {db, deps, purchase, work, apply, house} = books;
    const garage = createObject(db, {name: 'Гараж'}, deps);
    // A request for an object that is not open to crews is refused, so the garage has to be opened
    // before its purchase can be accepted.
    openForTeam(db, garage, deps);
    const line = itemLine({name: 'Краска', unit: 'л'});
    const bought = purchase({status: 'pending', object_id: garage, lines: [line]});
    const request = work({materials: [{name: 'Краска', unit: 'л', qty: 2}]});
    await storeFeed(db, [request, bought]);
    const advice = 'Он в закупке бригады от 09.03.2026 на объект «Гараж» - примите и её';
    const message = `В справочнике нет «Краска» (л). ${advice}`;
    // The purchase belongs to another object, so the message names that object too.
    await expectUntouched(books, request, {purchaseId: bought.id, message});

    await apply({...bought, status: 'approved'});
    // Acceptance puts the 10 l in the garage, not here. The obstacle changes from a missing card
    // to the wrong place, and so does the advice.
    await expect(apply(request)).rejects.toThrow(
      /На объекте «Гараж» лежит 10\sл: переместите сюда/,
    );
    const paint = listMaterials(db).find(({name}) => name === 'Краска')!.id;
    const carried = {material_id: paint, from_object_id: garage, to_object_id: house, qty: 2};
    createMove(db, {...carried, move_date: '2026-03-10'}, deps);
    await apply(request);
    // 2 of the 10 l were moved and used: 8 stay in the garage, none on the house.
    expect([garage, house].map(place => books.at(paint, place)[0])).toEqual([8, 0]);
  });

  // The last column is what lies on the house at the end, with `null` for no card at all. If he
  // repays, 10 - 8 or 110 - 108 leaves 2; if not, the new material never gets a card and the cable
  // gives just the 100 m there are.
  test.each([
    [true, 'Маяк', 8, 2],
    [false, 'Маяк', 8, null],
    [true, 'Кабель', 108, 2],
    [false, 'Кабель', 108, 0],
  ])(
    'that the owner may yet repay (he does: %s) is written off whichever he accepts first: %s',
    async (consent, name, qty, left) => {
      const books = openOwnerBooks();
      const {db, purchase, work, apply, house} = books;
      const terms = {material_terms: 'given_only'} as const;
      const bought = purchase({...terms, status: 'pending', lines: [itemLine({name})]});
      const request = work({...terms, materials: [{name, unit: 'м', qty}]});
      await storeFeed(db, [request, bought]);
      // Under `given_only` a shortage alone does not stop a request. It waits here because the
      // open decision on the purchase changes how much there is to take.
      await expectUntouched(books, request, {purchaseId: bought.id});

      const decided = {...bought, status: 'approved', consent} as const;
      // The feed must hold the decision as well, or the purchase would still count as pending when
      // the work is applied.
      await storeFeed(db, [request, decided]);
      await apply(decided);
      await apply(request);
      const card = listMaterials(db).find(material => material.name === name);
      expect(card ? books.at(card.id, house)[0] : null).toBe(left);
    },
  );

  test('what another owner has handed over is not what the crew names', async () => {
    const {db, handedOver, purchase, writeoff, apply, at, house} = openOwnerBooks();
    const line = itemLine({name: 'Труба', qty: 3});
    // A card of the same name that came from another owner. If names matched it, the purchase
    // would land on that card and no own one would be found below.
    const foreign = handedOver({name: 'Труба'});
    await apply(purchase({lines: [line]}));
    const own = listMaterials(db).find(({name, id}) => name === 'Труба' && id !== foreign)!;
    expect(at(own.id, house)).toEqual([3, 0]);
    await apply(writeoff({lines: [line]}));
    expect(at(own.id, house)).toEqual([0, 0]);
  });

  test('a write-off of reusable material is a use, once on an object', async () => {
    const {db, material, buy, writeoff, apply} = openOwnerBooks();
    const drill = {name: 'Бур', unit: 'шт'};
    // A price of 1000.00 spread over 10 objects makes 100.00 a use, which is the cost expected
    // below.
    buy(material({...drill, is_reusable: true, resource_objects: 10}), 1, 1000_00);
    const lines = [itemLine({...drill, qty: 1})];

    await apply(writeoff({lines: [...lines, itemLine()]}));

    // The drill is already in use on this object, so the second request adds nothing and this is
    // no error.
    expect(await apply(writeoff({lines}))).toEqual([]);
    expect(db.select().from(materialUses).all()).toMatchObject([
      {use_date: '2026-03-09', cost: 100_00, output_id: null},
    ]);
    expect(db.select().from(writeoffs).all()).toMatchObject([{qty: 10, for_date: '2026-03-09'}]);
  });
});

describe('a purchase', () => {
  test("makes one card for one new name, and takes the owner's cash only if he paid", async () => {
    const {db, purchase, apply} = openOwnerBooks();
    // The first two names differ in case and spaces only and share one new card with 10 + 10; the
    // third equals an existing card, but the choice below asks for a new one.
    const lines = ['Гофра  20', ' гофра 20', 'Кабель'].map(name => itemLine({name}));
    const choices = {2: {create: {name: 'Кабель ВВГ', unit: 'м'}}};

    await apply(purchase({lines, paid_by: 'owner', brigade: null}), choices);

    // The old cable card keeps its 600, that is 100 on the house and 500 in the store, which
    // proves that the choice overruled the matching name.
    expect(listMaterials(db).map(({name, stock_qty}) => [name, stock_qty])).toEqual([
      ['Гофра  20', 20],
      ['Кабель', 600],
      ['Кабель ВВГ', 10],
    ]);
    expect(db.select().from(cashOps).all()).toMatchObject([{amount: 1800_00, note: 'Бригада'}]);
    expect(db.select().from(purchases).all().at(-1)).toMatchObject({no_document: true});
  });

  test('takes off the buy list what the crew has bought', async () => {
    const {db, deps, purchase, apply, cable, house} = openOwnerBooks();
    const item = {name: '', material_id: cable, object_id: house, who: 'self'} as const;
    // The list asks for 25 m and the crew brings 10, so 15 stay open.
    addBuyItem(db, {...item, qty: 25}, deps);
    await apply(purchase({lines: [itemLine({name: 'Кабель', qty: 10})]}));
    expect(listOpenBuy(db)).toMatchObject([{qty: 15}]);
  });

  test('new to one phone gives the purchase no other ids than on another that has it', async () => {
    const [first, second] = [openOwnerBooks(), openOwnerBooks()];
    const lines = ['Провод', 'Гофра'].map(name => itemLine({name}));
    const request = first.purchase({lines, paid_by: 'owner'});
    // One of the two names already has a card in the second books, so they create one card fewer.
    // Ids drawn for cards must not push those of the purchase.
    second.buy(second.material({name: 'Провод'}), 1, 10_00, second.house);
    const idsIn = async (books: OwnerBooks) =>
      (await books.apply(request)).filter(({entity}) => /^purchase|^cash/.test(entity));

    const ids = await idsIn(first);
    // One purchase, two items and one cash row.
    expect(ids).toHaveLength(4);
    expect(await idsIn(second)).toEqual(ids);
  });

  test('of the largest size draws 102 ids; a larger one leaves nothing behind', async () => {
    const books = openOwnerBooks();
    const ofSize = (count: number) =>
      books.purchase({
        paid_by: 'owner',
        lines: times(count, n => itemLine({name: `Материал ${n}`})),
        files: photos(10),
      });
    // Tried first, on the same books, so that leftovers would spoil the acceptance that follows. A
    // new material costs three ids and the purchase, its ten photos and the cash another 12: 30
    // lines need 102, 37 would need 123.
    await expectUntouched(books, ofSize(37), {message: 'Заявка слишком большая для проводки'});
    expect(await books.apply(ofSize(30))).toHaveLength(102);
  });
});

test.each<[string, 'work' | 'writeoff' | 'purchase', Partial<OwnerRequest>]>([
  [UPDATE_APP_TO_APPLY, 'work', {record_entity: 'cash_ops'}],
  ['В заявке нет объекта или даты', 'work', {date: null}],
  ['Объект заявки не открыт бригадам на этом телефоне', 'work', {object_id: uuid(5)}],
  ['В списании бригады нет материала', 'writeoff', {lines: [itemLine({name: null})]}],
  ['Заявка не создала записей', 'writeoff', {lines: []}],
  [
    'У нового материала заявки нет названия или единицы',
    'purchase',
    {lines: [itemLine({unit: ' '})]},
  ],
])('refuses with "%s"', (message, kind, changes) => {
  // Each row changes a valid request in one respect, so that the message can be traced to that
  // change.
  const books = openOwnerBooks();
  return expectUntouched(books, books[kind](changes), {message});
});

test('a new acceptance waits until the earlier one has left the books', async () => {
  const books = openOwnerBooks();
  const request = books.work();
  await books.apply(request);
  const message = 'Приёмку отменили: прежние записи ещё откатываются - повторите через минуту';
  // The journal still holds the first acceptance, which is of a lower generation. Returning its
  // records would report success for rows that are about to go.
  await expectUntouched(books, {...request, apply_gen: 1}, {message});
});

test('a work that was merged into another while it waited enters the books as that one', async () => {
  const {db, deps, house, work, apply, figures} = openOwnerBooks();
  addObjectWork(db, house, {name: 'Штробление', unit: 'м', price: 100_00}, deps);
  const [dropped, kept] = listObjectPrice(db, house);
  // The request still refers to the type that is merged away, so its line has to be led to the one
  // that stays.
  mergeWorkTypes(db, kept!.work_type_id, dropped!.work_type_id, deps);

  await apply(work());

  // 10 units at the 100.00 of the remaining work; the labour stays at the 540.00 of the request.
  expect(figures()).toMatchObject({earned: 1000_00, labor: 540_00});
});

test('a purchase that the crew paid takes no cash when the owner fills in its prices', async () => {
  const {db, deps, cable, purchase, apply} = openOwnerBooks();
  // The crew sent no prices, so the purchase is first booked at zero and a cash row could only
  // arise from the later edit.
  const request = purchase({lines: [itemLine({price: 0, amount: 0})], total: 0});
  await storeFeed(db, [request]);
  const [made] = await apply(request);

  const {doc_date, object_id} = getPurchaseForEdit(db, made!.id)!.purchase;
  const items = [{material_id: cable, qty: 10, price: 60_00}];
  updatePurchase(db, made!.id, {doc_date, object_id, items}, deps);

  // Filling in 10 at 60.00 gives the purchase a value, yet the owner paid nothing, so who paid
  // must still be known after the edit.
  expect(db.select().from(cashOps).all()).toEqual([]);
});
