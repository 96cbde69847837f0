/*
 * Checks the audit against real ledger records: each test opens fresh books, enters purchases,
 * works, payments or moves through the ledger's own functions, and then reads the findings or the
 * data collected for them. Direct table updates stand for states that those functions would not
 * produce here. Many tests add records that must stay silent beside the one that must be found, so
 * an exact list proves both sides of a rule. Money is in hundredths of a rouble, which is why
 * amounts are written like `5060_00`. Tests that depend on the age of a record move the clock with
 * `deps.at` between entries.
 */
import {eq} from 'drizzle-orm';
import {describe, expect, it} from 'vitest';
import {objects, purchases, writeoffs} from '#/db/schema/ledger';
import {setSetting} from '#/db/settings';
import {qtyWithUnit} from '#/domain';
import {
  deletePurchase,
  getPurchaseForEdit,
  splitPurchase,
  updatePurchase,
} from '#/ledger/buying/purchase-edits';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {acceptPrices} from '#/ledger/dismissed-findings';
import {OWNER_PRICES} from '#/ledger/crews/links';
import {createCashOp} from '#/ledger/money/cash';
import type {ObjectInput} from '#/ledger/objects/objects';
import {createObject} from '#/ledger/objects/objects';
import {deleteOutput} from '#/ledger/output/output-edits';
import {deleteNorm, listNorms, upsertNorm} from '#/ledger/prices/norms';
import {removeObjectWork, setObjectWorkPrice} from '#/ledger/prices/object-price-list';
import {setWorkTypePrice} from '#/ledger/prices/work-types';
import {createMove} from '#/ledger/stock/moves';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {noteOtherDevice} from '#/sync/capture/state';
import {expectRefused} from '../../../tests/books/books';
import {editBooks} from '../../../tests/books/edited-books';
import {openWorkBooks} from '../../../tests/books/work-books';
import {receiptItem, RECEIPT} from '../../../tests/server/receipts';
import {auditFindings, collectAuditData} from './audit-data';
import {applyAuditFix} from './audit-fixes';
import {priceDoubts} from './audited-purchases';

describe('what the audit looks over', () => {
  // The pipe has three references: a line of `late`, `early` and the later purchase, while the
  // deleted one does not count. The cable has three as well: two lines of `late` and the
  // write-off, which leave 2 + 2 - 1 = 3 in stock.
  it('counts live references only, and lists records as they were entered', () => {
    const {db, deps, object, material, buy, workType, priced} = openWorkBooks();
    const [pipe, cable] = [material(), material()];
    const items = [cable, pipe, cable].map(material_id => ({material_id, qty: 2, price: 500}));
    const late = buy(cable, 0, 0, null, {items, doc_date: '2026-03-09'});
    const early = buy(pipe, 1, 500, null, {doc_date: '2026-03-01'});
    // Without a `where` this changes both purchases that exist so far. It has to come before the
    // next ones, whose totals must stay right so that they are missing from `data.purchases`.
    db.update(purchases).set({total: 9000}).run();
    buy(pipe, 1, 500);
    deletePurchase(db, buy(pipe, 1, 500), deps);
    createManualWriteoff(db, {material_id: cable, qty: 1}, deps);
    const work = workType();
    priced(object(), 100, work);
    // The removed line used the same work type, so `refs: 1` below shows that just the remaining
    // line is counted.
    removeObjectWork(db, priced(object(), 100, work), deps);
    const data = collectAuditData(db);
    expect(data.materials).toMatchObject([
      {id: pipe, refs: 3},
      {id: cable, refs: 3, stock_qty: 3},
    ]);
    // Several purchase lines carry the price 500, yet it is listed once for each material.
    expect(data.usualPrices).toEqual(new Map([pipe, cable].map(id => [id, [500]])));
    expect(data.workTypes).toMatchObject([{id: work, refs: 1}]);
    expect(data.purchases).toMatchObject([{id: late, total: 9000}, {id: early}]);
    // The cable stands on two separate lines with the pipe between them; they are neither merged
    // nor reordered.
    expect(data.purchases[0]!.items).toEqual(items);
  });

  // The rows change one thing at a time against «Дом Петрова», «Лесная 1». Letter case, double
  // spaces and a comma in the address make no difference, and a missing address does not
  // contradict a known one. Seven days apart still counts as a twin, eight does not.
  it.each<[string, Partial<ObjectInput>, days: number, isFound: boolean]>([
    ['of one name', {name: 'дом  петрова'}, 0, true],
    ['days later', {address: 'Лесная, 1'}, 7, true],
    ['weeks later', {}, 8, false],
    ['at another address', {address: 'Лесная, 3'}, 0, false],
    ['of another name', {name: 'Дом Иванова'}, 0, false],
  ])('finds an object that two devices have created: %s', (_, fields, days, isFound) => {
    const {db, deps, crewObject} = openWorkBooks('2026-03-10T09:00:00.000Z');
    crewObject();
    const house = {name: 'Дом Петрова', address: 'Лесная 1'};
    createObject(db, house, deps);
    // The second object is entered an hour later in the day than the books were opened, so the row
    // with 7 days is really 7 days and 1 hour apart and must still be found.
    deps.at(`2026-03-${10 + days}T10:00:00.000Z`);
    const id = createObject(db, {...house, address: null, ...fields}, deps);
    const found = () => auditFindings(db).map(({kind, target}) => ({kind, target}));
    // Two similar objects are no finding while the books know of one device. `noteOtherDevice` is
    // what turns the rule on, and the finding then points at the object created later.
    expect(found()).toEqual([]);
    noteOtherDevice(db, deps.now(), deps.now());
    const twin = {kind: 'duplicate_object', target: {screen: 'object', id}};
    expect(found()).toEqual(isFound ? [twin] : []);
  });

  // The closed «Дача» was billed 700 ₽ and received 2 × 450 = 900 ₽, so it is listed. «Баня» is
  // closed with 500 ₽ on both sides, and «Дом» has received money but is still in work, so neither
  // may appear among `data.objects`.
  it('takes the prices of objects in work, and the money of closed ones that was paid too much', () => {
    const {db, deps, object, workType, priced, work} = openWorkBooks();
    const house = object('Дом', {created_at: '2026-01-01T00:00:00.000Z'});
    const closed = object('Дача', {status: 'done', created_at: '2026-02-01T00:00:00.000Z'});
    const garage = object('Гараж');
    for (const name of ['Штроба', 'Розетка']) priced(house, 100, workType(name));
    priced(garage);
    work(closed, priced(closed, 700_00));
    const settled = object('Баня', {status: 'done'});
    work(settled, priced(settled, 500_00));
    const payment = {kind: 'in', category: 'customer_payment', op_date: '2026-03-10'} as const;
    const twins = [1, 2].map(() =>
      createCashOp(db, {...payment, amount: 450_00, object_id: closed}, deps),
    );
    createCashOp(db, {...payment, amount: 900_00, object_id: house}, deps);
    createCashOp(db, {...payment, amount: 500_00, object_id: settled}, deps);
    const data = collectAuditData(db);
    // The works of «Дом» were priced in the opposite order, so this also holds the order by name
    // within an object. «Дача» and «Баня» have prices too, but closed objects are left out.
    expect(data.objectPrices.map(line => `${line.object_name} ${line.name}`)).toEqual([
      'Гараж Штроба',
      'Дом Розетка',
      'Дом Штроба',
    ]);
    expect(data.objects).toMatchObject([
      {id: closed, status: 'done', billed: 700_00, received: 900_00},
    ]);
    // Whichever of them a device has heard of first.
    expect(data.objects[0]!.payments.map(({id}) => id)).toEqual(twins.reverse());
  });

  // With 1000 as the usual price, 1490 is 49% above it and passes, while 1520 is 52% above it and
  // is reported. The limit for a wrong sum is checked to a single kopeck further down.
  it('finds the purchases with a wrong sum or a strange price among many, by the rules’ own limits', () => {
    const {db, material, buy} = openWorkBooks();
    const cable = material();
    const [fair] = [buy(cable, 100, 1000), buy(cable, 90, 1000)];
    // Tiny quantities add prices to compare without adding noticeable sums; the fractions of a
    // kopeck they produce must not count as a wrong total.
    [1000, 1000, 1490, 1520].forEach((price, i) => buy(cable, 0.001 * (i + 1), price));
    const sum = (id: string, total: number) =>
      db.update(purchases).set({total}).where(eq(purchases.id, id)).run();
    const kinds = () => auditFindings(db).map(finding => finding.kind);
    expect(kinds()).toEqual(['purchase_price_outlier']);
    // The lines make 100 × 1000 = 100,000. A total 100 kopecks above that is tolerated, and 101 is
    // the first difference that is reported.
    sum(fair, 100_100);
    expect(kinds()).toEqual(['purchase_price_outlier']);
    sum(fair, 100_101);
    expect(kinds()).toEqual(['receipt_sum_mismatch', 'purchase_price_outlier']);
  });

  // Each purchase is booked with the raw text that was read from its receipt, and the audit
  // compares the printed total in that text with the booked lines. The default lines make 4 × 104
  // + 900 = 1316 ₽.
  it('finds a receipt whose booked lines miss what was printed', () => {
    const {db, deps, object, material, buy} = openWorkBooks();
    const [pipe, tap] = [material(), material({name: 'Кран'})];
    const lines = [
      {material_id: pipe, qty: 4, price: 104_00},
      {material_id: tap, qty: 1, price: 900_00},
    ];
    const read = (total: number | null, items = lines) =>
      JSON.stringify({total, items: items.map(({qty, price}) => ({name: 'Труба', qty, price}))});
    const book = (llm_raw: string, items = lines) =>
      buy(pipe, 0, 0, null, {source: 'receipt_llm', llm_raw, items});
    // Looks at this one kind of finding, so doubts about the prices of the same lines cannot
    // disturb the expectations.
    const told = () =>
      auditFindings(db).flatMap(({kind, detail}) =>
        kind === 'receipt_sum_mismatch' ? detail : [],
      );
    // The first receipt matches its lines exactly. The next two give nothing to compare with, as
    // one has no total and the other is cut off in the middle of its JSON; unreadable text must be
    // passed over without throwing.
    book(read(1316_00));
    book(read(null));
    book('{"total": ');
    // A line was left out on purpose.
    book(read(5060_00), lines.slice(1));
    // So was one beside sacks that became kilos, and no price of a kilo makes their sum.
    const kilos = [18_66, 18_67].map((price, i) => ({
      material_id: pipe,
      qty: 100 * (i + 1),
      price,
    }));
    // The lines make 100 × 18.66 + 200 × 18.67 = 5600 ₽ against 5609 ₽ printed. Their quantities
    // and prices also differ from the printed ones, and the gap is not reported.
    book(read(5609_00), kilos);
    expect(told()).toEqual([]);
    // Both printed lines are booked just as they were read, yet they make 1316 ₽ of 5060 ₽, so
    // here something was misread. The patterns use `\s` because the space between thousands need
    // not be an ordinary one.
    const misread = book(read(5060_00));
    expect(told()).toEqual([
      expect.stringMatching(/^Итог 5\s060 ₽, по позициям 1\s316 ₽\. Проверьте количество/),
    ]);
    const {purchase, items} = getPurchaseForEdit(db, misread)!;
    // Forty pieces instead of four close the gap: 40 × 104 + 900 = 5060 ₽.
    const whole = items.map(line => ({...line, qty: line.qty === 4 ? 40 : line.qty}));
    const mended = updatePurchase(db, misread, {...purchase, items: whole}, deps);
    expect(told()).toEqual([]);
    const [first] = getPurchaseForEdit(db, mended)!.items;
    // Splitting leaves each purchase with a part of the receipt's sum. Neither part may be held
    // against the full printed total on its own.
    splitPurchase(db, mended, [first!.id], object(), deps);
    expect(told()).toEqual([]);

    const glue = [{material_id: pipe, qty: 10, price: 640_00}];
    const paper = read(6400_00, glue);
    const bought = book(paper, glue);
    // After a correction from 10 to 8 the lines make 5120 ₽ of the printed 6400 ₽. A purchase that
    // was lowered by hand, as after a return, is not a misread receipt.
    const returned = {...getPurchaseForEdit(db, bought)!.purchase, items: [{...glue[0]!, qty: 8}]};
    updatePurchase(db, bought, returned, deps);
    // The trailing space leaves the JSON meaning the same but makes the text a different one, so
    // these purchases are not taken for parts of the receipt above. Together 7 + 3 = 10 pieces
    // make the printed 6400 ₽, though neither does alone.
    const shared = `${paper} `;
    for (const qty of [7, 3]) book(shared, [{...glue[0]!, qty}]);
    expect(told()).toEqual([]);

    const recounted = book(`${shared} `, glue);
    // A correction upwards gets no such pardon: 30 × 640 = 19,200 ₽ is more than the receipt could
    // have cost.
    const more = {...getPurchaseForEdit(db, recounted)!.purchase, items: [{...glue[0]!, qty: 30}]};
    updatePurchase(db, recounted, more, deps);
    expect(told()).toEqual([expect.stringMatching(/^Итог 6\s400 ₽, по позициям 19\s200 ₽/)]);
  });

  // The tiles cost 10 × 1192 = 11,920 ₽ of the printed 13,120 ₽, which leaves 1200 ₽ unexplained.
  // An expense clears the finding when both its amount and its day fit: the first has the wrong
  // day, the second the wrong amount.
  it('knows delivery that was not read on a receipt by its expense of that day', () => {
    const {db, deps, material, buy} = openWorkBooks();
    const items = [{material_id: material(), qty: 10, price: 1192_00}];
    const llm_raw = JSON.stringify({total: 13120_00, items: [{name: 'Плитка', qty: 10}]});
    buy('', 0, 0, null, {source: 'receipt_llm', llm_raw, items, doc_date: '2026-03-10'});
    const spend = (amount: number, op_date: string) =>
      createCashOp(db, {kind: 'out', category: 'other', amount, op_date}, deps);
    spend(1200_00, '2026-03-09');
    spend(1300_00, '2026-03-10');
    expect(auditFindings(db).map(({kind}) => kind)).toEqual(['receipt_sum_mismatch']);
    spend(1200_00, '2026-03-10');
    expect(auditFindings(db)).toEqual([]);
  });

  // The usual price is the middle one of 60, 70, 80, 85 and 850, which is 80 ₽, and 850 is 962.5%
  // above it, shown as 963. A mean would be dragged up by the mistake itself.
  it('names the one mistyped price, and none of the right ones', () => {
    const {db, object, material, buy} = openWorkBooks();
    const pipe = material();
    for (const price of [60_00, 80_00, 70_00, 85_00]) buy(pipe, 10, price);
    const mistyped = buy(pipe, 50, 850_00);
    // Material supplied by the customer must neither be reported for its low price nor enter the
    // comparison; with it the middle would move from 80 to 75 ₽.
    buy(pipe, 10, 10_00, object(), {is_customer_supplied: true});
    const told = auditFindings(db).map(({title, detail, target}) => [title, detail, target]);
    expect(told).toEqual([
      [
        expect.stringContaining('в закупке отличается от обычной на 963'),
        expect.stringMatching(/^В закупке 850\s₽, обычная 80\s₽ за м\./),
        {screen: 'purchase', id: mistyped, object_id: null},
      ],
    ]);
  });

  // The two older purchases hold the mistake, a price per sack entered as one per kilo, so the new
  // price of 18 ₽ must not be blamed for differing from them. The question at the entry and the
  // later finding have to give the same advice.
  it('takes no right price for the mistake where sacks were entered as kilos before', () => {
    const {db, deps, material, buy} = openWorkBooks();
    const glue = material({name: 'Клей', unit: 'кг'});
    const [first, second] = [buy(glue, 10, 450_00), buy(glue, 2, 450_00)];
    const right = {doc_date: '2026-03-10', items: [{material_id: glue, qty: 50, price: 18_00}]};
    const {slips: asked, earlier} = priceDoubts(db, right);
    // Both older purchases have the same wrong price, so the test leaves open which of them is
    // offered for correction.
    expect([first, second]).toContain(earlier?.id);
    // A price of 440 ₽ agrees with the older 450 ₽, so there is no earlier mistake to point to.
    expect(
      priceDoubts(db, {...right, items: [{...right.items[0]!, price: 440_00}]}).earlier,
    ).toBeNull();
    createManualPurchase(db, right, deps);
    const [found, ...others] = auditFindings(db);
    for (const text of [...asked, found?.detail]) {
      expect(text).toMatch(/Если 450\s₽ - цена упаковки, ошибка в закупке с этой ценой/);
    }
    // Two purchases are wrong, so the finding leads to the material's card. Once one of them is
    // corrected below, it can name the single purchase that remains.
    expect([asked.length, others.length, found?.target]).toEqual([
      1,
      0,
      {screen: 'material', id: glue},
    ]);
    // The correction keeps the sum: 10 sacks at 450 ₽ and 250 kg at 18 ₽ are both 4500 ₽.
    updatePurchase(db, first, {...right, items: [{...right.items[0]!, qty: 250}]}, deps);
    expect(auditFindings(db).map(({target}) => target)).toEqual([
      {screen: 'purchase', id: second, object_id: null},
    ]);
  });

  // A past price serves for comparison only if somebody really stated it. One sum over two
  // unpriced lines had to be divided somehow, so 20 ₽ proves nothing there. With a single line the
  // sum gives the price, 1000 / 50 = 20 ₽. With no price and no sum in what was told, the price
  // was typed in.
  it.each([
    ['shared out of one sum', 2, null, 1000_00, 0],
    ['named by the sum', 1, null, 1000_00, 1],
    ['named', 2, 20_00, 1000_00, 1],
    ['typed', 2, null, null, 1],
  ])('asks about a price far from one that was %s', (_, lines, price, total, asked) => {
    const {db, deps, material} = openWorkBooks();
    const dowel = material({name: 'Дюбель', unit: 'шт'});
    const items = Array.from({length: lines}, () => receiptItem({qty: 50, price}));
    const told = {...RECEIPT, total, items};
    const source = {source: 'voice_llm', llm_raw: JSON.stringify(told)} as const;
    const bought = (paid: number) => {
      return {doc_date: '2026-03-10', items: [{material_id: dowel, qty: 50, price: paid}]};
    };
    createManualPurchase(db, {...bought(20_00), ...source}, deps);
    // The new price of 3 ₽ is far below 20 ₽, so the number of questions shows whether the older
    // price was relied on.
    expect(priceDoubts(db, bought(3_00)).slips).toHaveLength(asked);
  });

  it('doubts no price again that was called right at the entry, and still every other one', () => {
    const {db, deps, material, buy} = openWorkBooks();
    const paper = material({name: 'Обои', unit: 'рул'});
    const found = () => auditFindings(db).map(({detail}) => detail.replaceAll('\u00a0', ' '));
    // Follows one price from the doubt at the entry to its acceptance: it is still reported after
    // booking and goes away only when the `prices` of that doubt are accepted. This shows that
    // what `priceDoubts` returns fits what the audit looks for.
    const buyDespite = (price: number) => {
      const input = {doc_date: '2026-03-10', items: [{material_id: paper, qty: 6, price}]};
      const {prices} = priceDoubts(db, input);
      expect(prices).not.toEqual([]);
      createManualPurchase(db, input, deps);
      expect(found()).toHaveLength(1);
      acceptPrices(db, prices, deps);
      expect(found()).toEqual([]);
    };
    buy(paper, 6, 950_00);
    buyDespite(5600_00);
    // A rise of either, and the dear one as the usual one.
    for (const price of [5750_00, 990_00, 5610_00, 5620_00]) buy(paper, 6, price);
    expect(found()).toEqual([]);
    // The seven prices in order are 95, 950, 990, 5600, 5610, 5620 and 5750, so the middle one is
    // the accepted 5600 ₽. Having accepted that price must not silence a new one that is far too
    // low.
    buy(paper, 6, 95_00);
    expect(found()).toEqual([expect.stringContaining('В закупке 95 ₽, обычная 5 600 ₽')]);
    // Another part of the same card.
    buy(paper, 6, 2100_00);
    expect(found()).toHaveLength(1);
  });

  // 22 units are written off before their receipt is entered, and the rows vary what that receipt
  // then says. A quantity of 4 m² is doubted as a count of rolls, but 4.2 cannot be one. Pieces
  // are doubted at 22 / 2 = 11 times as many used, not at 22 / 4 = 5.5. An earlier purchase at
  // nearly the same price settles the unit and removes the question.
  it.each([
    ['rolls for fewer m² than were used', 'м²', 4, 1600_00, [], 1],
    ['as much as was used', 'м²', 22, 290_00, [], 0],
    ['a part of it at the usual price', 'м²', 4, 300_00, [290_00], 0],
    ['a part that no packs make', 'м²', 4.2, 300_00, [], 0],
    ['pieces', 'шт', 4, 300_00, [], 0],
    ['packs for many times as many pieces', 'шт', 2, 350_00, [], 1],
    ['two pieces more at their usual price', 'шт', 2, 350_00, [340_00], 0],
  ])('asks about a late receipt of %s', (_, unit, qty, price, before, asked) => {
    const {db, deps, object, material, buy} = openWorkBooks();
    const paper = material({name: 'Обои флизелиновые', unit});
    for (const paid of before) buy(paper, 1, paid);
    createManualWriteoff(db, {material_id: paper, qty: 22, object_id: object()}, deps);
    const {slips} = priceDoubts(db, {
      doc_date: '2026-03-11',
      items: [{material_id: paper, qty, price}],
    });
    expect(slips).toHaveLength(asked);
    // The rows that ask have no earlier purchase, so nothing was in stock and the full 22 is what
    // was used beyond it.
    const [bought, used] = [qty, 22].map(some => qtyWithUnit(some, unit));
    const said = `куплено ${bought}, а сверх остатка уже списано ${used}`;
    if (asked > 0) expect(slips[0]).toContain(said);
  });

  // One output out of four is expected. The others have a write-off of their own, are deleted, or
  // belong to a deleted object and a work type whose norm was removed.
  it('knows which recorded work without write-offs has live norms', () => {
    const {db, deps, object, material, workType, priced, work} = openWorkBooks();
    const [house, gone, cable] = [object(), object(), material()];
    const [once, normed] = [workType('Монтаж'), workType('Прокладка')];
    for (const work_type_id of [once, normed]) {
      upsertNorm(db, {work_type_id, material_id: cable, qty_per_unit: 1}, deps);
    }
    deleteNorm(db, listNorms(db)[0]!.id, deps);
    const line = priced(house, 100, normed);
    work(house, line, {writeoffs: [{material_id: cable, qty: 1}]});
    work(house, line, {work_date: '2026-03-01'});
    deleteOutput(db, work(house, line), deps);
    work(gone, priced(gone, 100, once));
    // The object is marked as deleted directly in the table, so its output stays in the books and
    // must be left out by the query itself.
    db.update(objects).set({deleted_at: deps.now()}).where(eq(objects.id, gone)).run();
    expect(collectAuditData(db).outputs).toMatchObject([
      {object_name: 'Дом', work_date: '2026-03-01'},
    ]);
  });

  // A reusable material gives no reason to expect a write-off, so the second work is never missed.
  // A consumable one does until `consumables_mode` becomes `monthly_sum`, and then only the work
  // with the ordinary material remains.
  it('misses no write-off that the norms of the work never propose', () => {
    const {db, deps, object, material, workType, priced, work} = openWorkBooks();
    const house = object();
    const cards = [{is_consumable: true}, {is_reusable: true}, {}];
    const [consumed, , used] = cards.map(card => {
      const work_type_id = workType();
      upsertNorm(db, {work_type_id, material_id: material(card), qty_per_unit: 1}, deps);
      return work(house, priced(house, 100, work_type_id));
    });
    const missed = () => collectAuditData(db).outputs.map(output => output.id);
    expect(missed()).toEqual([consumed, used]);
    setSetting(db, 'consumables_mode', 'monthly_sum', deps);
    expect(missed()).toEqual([used]);
  });

  it('misses nothing where the material was written off by hand, nor by a norm made since', () => {
    const {db, deps, object, material, workType, priced, work} = openWorkBooks(
      '2026-03-10T10:00:00.000Z',
    );
    const [house, other, cable, work_type_id] = [object(), object(), material(), workType()];
    const line = priced(house, 100, work_type_id);
    work(house, line);
    // The norm is a day younger than the first work, so that work could not have followed it and
    // must not be reported afterwards.
    deps.at('2026-03-11T10:00:00.000Z');
    upsertNorm(db, {work_type_id, material_id: cable, qty_per_unit: 1}, deps);
    const missed = () => collectAuditData(db).outputs.map(output => output.work_date);
    expect(missed()).toEqual([]);
    for (const work_date of ['2026-03-11', '2026-03-12']) work(house, line, {work_date});
    const spend = (object_id: string, for_date: string) =>
      createManualWriteoff(db, {material_id: cable, qty: 1, object_id, for_date}, deps);
    // The write-off of the 11th went to another object and excuses nothing here, while the one of
    // the 12th matches both object and day. That leaves the 11th as missed.
    spend(other, '2026-03-11');
    spend(house, '2026-03-12');
    expect(missed()).toEqual(['2026-03-11']);
  });

  // The purchase put 10 m on «Дом», but the write-off for «Дача» drew on the warehouse and left it
  // at -4 m. The stock on the other object must not hide this, and the finding proposes moving
  // exactly the 4 m that are lacking.
  it('names what the warehouse owes also while more of it lies on an object', () => {
    const {db, deps, object, cable, buy, writeOff} = editBooks();
    const [house, other] = [object('Дом'), object('Дача')];
    buy(10, 100, house);
    writeOff(4, other);
    const found = () => auditFindings(db).filter(({kind}) => kind === 'negative_stock');
    expect(found()).toMatchObject([
      {
        amount: -4,
        title: 'Минус на складе: «Кабель» \u22124\u00a0м',
        detail: expect.stringContaining('переместите на склад') as string,
        target: {screen: 'to_warehouse', material_id: cable, qty: 4},
      },
    ]);
    // With a second device known, the missing record may simply not have arrived yet, so the
    // advice has to mention that too.
    noteOtherDevice(db, deps.now(), deps.now());
    expect(found()[0]!.detail).toContain('внесена на другом вашем устройстве');
    const way = {from_object_id: house, to_object_id: null, move_date: '2026-03-10'};
    createMove(db, {material_id: cable, qty: 4, ...way}, deps);
    expect(found()).toEqual([]);
  });

  // Of 6 bought 4 were used, and lowering the purchase to 3 leaves -1. Asking for another receipt
  // would be wrong advice, so the text points to the write-off and its date instead.
  it('asks for no receipt of what went back to the shop after its use', () => {
    const {db, buy, writeOff, edit} = editBooks();
    const id = buy(6, 100);
    writeOff(4);
    edit(id, {}, {qty: 3});
    const details = auditFindings(db).flatMap(({kind, detail}) =>
      kind === 'negative_stock' ? detail : [],
    );
    expect(details).toEqual([expect.stringMatching(/уменьшите и списание от 10\.03\.2026\.$/)]);
  });

  it('has one entry for an object and a day without work, but with write-offs made by hand', () => {
    const {db, deps, object, material, priced, work} = openWorkBooks();
    const [house, material_id] = [object(), material()];
    const spend = (for_date: string, others = {}) =>
      createManualWriteoff(db, {material_id, qty: 1, object_id: house, for_date, ...others}, deps);
    // This write-off came with the work and is not a manual one.
    work(house, priced(house), {writeoffs: [{material_id, qty: 1}]});
    for (const day of ['2026-03-10', '2026-03-02', '2026-03-10']) spend(day);
    // These three must stay out: one has no object, one came from a report, and one is of a
    // reusable material.
    spend('2026-03-03', {object_id: null});
    spend('2026-03-04', {from_report: true});
    spend('2026-03-06', {material_id: material({name: 'Бур', is_reusable: true})});
    // Without `for_date` the day comes from the moment of entry, in local time. East of Greenwich
    // by more than an hour and a half, the ISO string still names the last day of February, while
    // 1 March is expected. Months count from zero here, so 2 is March.
    const atNight = {for_date: null, created_at: new Date(2026, 2, 1, 1, 30).toISOString()};
    db.update(writeoffs)
      .set(atNight)
      .where(eq(writeoffs.id, spend('2026-03-05')))
      .run();
    expect(collectAuditData(db).manualWriteoffs).toMatchObject([
      {object_id: house, object_name: 'Дом', date: '2026-03-01'},
      {date: '2026-03-02'},
    ]);
  });
});

describe('a fix', () => {
  // Sets up four independent faults: twin materials, twin work types, a write-off without cost and
  // an object price of 50 below the default. The fixes are applied in the listed order, and after
  // each one the rest must be exactly what was found at the start, so no fix may disturb a later
  // one or cause a new finding.
  it('takes its finding away', () => {
    const {db, deps, object, material, buy, workType, priced} = openWorkBooks();
    const [cable] = [material(), material()];
    buy(cable, 10, 500);
    createManualWriteoff(db, {material_id: cable, qty: 1}, deps);
    // As another device has entered it, which knew no price.
    db.update(writeoffs).set({cost: 0}).run();
    priced(object(), 50);
    workType();
    const findings = auditFindings(db);
    expect(findings.map(finding => finding.fix?.op)).toEqual([
      'merge_materials',
      'merge_work_types',
      'recost_zero',
      'raise_object_price',
    ]);
    for (const [index, {fix}] of findings.entries()) {
      applyAuditFix(db, fix!, deps);
      expect(auditFindings(db)).toEqual(findings.slice(index + 1));
    }
  });

  // What counts is which price is newer. The 70 ₽... of the object was set after the default and
  // is taken as deliberate; a default of 200 set a day later makes the object's price the outdated
  // one.
  it('is not advised for a price that was corrected on the object, until the default one changes', () => {
    const {db, deps, object, workType, priced} = openWorkBooks('2026-03-10T10:00:00.000Z');
    const work = workType();
    const line = priced(object(), 100, work);
    deps.at('2026-03-11T10:00:00.000Z');
    setObjectWorkPrice(db, line, 70, deps);
    expect(auditFindings(db)).toEqual([]);
    deps.at('2026-03-12T10:00:00.000Z');
    setWorkTypePrice(db, work, 200, deps);
    expect(auditFindings(db)).toMatchObject([{fix: {op: 'raise_object_price', price: 200}}]);
  });

  // A newer object price is normally respected, but 10 against a default of 100 is a tenfold gap.
  // Either could be the slip, so the finding carries both sides in `mistyped` and no ready `fix`.
  it('lets the user say which of two prices is mistyped where that of the object is the newer one', () => {
    const {db, deps, object, priced} = openWorkBooks('2026-03-10T10:00:00.000Z');
    const line = priced(object(), 100);
    deps.at('2026-03-11T10:00:00.000Z');
    setObjectWorkPrice(db, line, 10, deps);
    const [finding, ...others] = auditFindings(db);
    expect(finding!.mistyped).toEqual({object_work_id: line, default_price: 100});
    expect([finding!.fix, others]).toEqual([undefined, []]);
  });

  it("is not advised for a price that the crew's customer sets, and is refused there", () => {
    const {db, deps, crewObject, priced} = openWorkBooks();
    const object_work_id = priced(crewObject(), 50);
    expect(auditFindings(db)).toEqual([]);
    // Built by hand, since the audit does not offer it here. The refusal must therefore come from
    // applying the fix and not merely from its absence in the list.
    const fix = {op: 'raise_object_price', object_work_id, price: 100} as const;
    expectRefused(db, () => applyAuditFix(db, fix, deps), OWNER_PRICES);
  });
});

// Here the write-off is charged to the object itself, so the shortage of 4 m is reported there and
// not at the warehouse. The 10 m on the first object are named as the source, and moving 4 of them
// clears the finding.
it('names what an owner’s object lacks on a phone that knows of no move there, and where it lies', () => {
  const {db, deps, crewObject, material, buy} = openWorkBooks();
  const [first, next] = [crewObject(), crewObject()];
  const cable = material();
  buy(cable, 10, 100, first);
  const use = {material_id: cable, qty: 4, object_id: next};
  createManualWriteoff(db, use, {...deps, byOwner: true});
  const found = () => auditFindings(db).filter(({kind}) => kind === 'negative_stock');
  expect(found()).toMatchObject([
    {
      title: 'Минус на объекте «Объект бригады»: «Кабель» \u22124\u00a0м',
      detail: expect.stringContaining('лежит 10\u00a0м: переместите его сюда') as string,
    },
  ]);
  const places = {from_object_id: first, to_object_id: next};
  createMove(db, {material_id: cable, qty: 4, ...places, move_date: '2026-03-10'}, deps);
  expect(found()).toEqual([]);
});
