/*
 * Follows a receipt from its capture to the books and past later edits, deletion and restoring. A
 * job is queued, settled with a prepared reading, opened with `openJobReceipt`, turned into form
 * fields, checked by `receiptInput` and booked by `postJobReceipt`; proposals of the assistant
 * take a parallel way without a job. Many tests skip the form and build its fields with `entry`.
 * Each test opens books of its own, and where the order of events matters it moves their clock by
 * hand.
 */
import {isNull} from 'drizzle-orm';
import {describe, expect, test} from 'vitest';
import type {Handoff} from '#/assistant/handoffs/handoffs';
import {putHandoff, takeFinished} from '#/assistant/handoffs/handoffs';
import type {MatchedLine} from '#/assistant/proposals/proposal';
import {cashOps, objects, purchasePhotos, purchases} from '#/db/schema/ledger';
import {teamDrafts} from '#/db/schema/team';
import {lineAmount, sumKopecks} from '#/domain';
import {openingPlace} from '#/entry/purchase/opening-place';
import {takePaper} from '#/entry/purchase/taken-receipt';
import {addBuyItem, getBuyItem} from '#/ledger/buying/buy-list';
import {deletePurchase, getPurchaseForEdit, updatePurchase} from '#/ledger/buying/purchase-edits';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {discardJob, enqueueJob, getJob, settleJob, takeJob} from '#/ledger/jobs/jobs';
import {TOO_MUCH, totalToStore} from '#/ledger/limits';
import {createMaterial, listMaterials} from '#/ledger/stock/materials';
import {deleteMaterial} from '#/ledger/trash/deletion';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {listTrash} from '#/ledger/trash/trash';
import {linesTotal} from '#/recognition/jobs/typed-lines';
import type {ReceiptCapture} from '#/recognition/receipts/receipt-jobs';
import {enqueueReceipt} from '#/recognition/receipts/receipt-jobs';
import type {ReceiptResult} from '#/server/formats/receipts';
import {openForm} from '#/widgets/forms/form-state';
import {expectRefused, openBooks} from '../../../tests/books/books';
import {RECEIPT, receiptItem} from '../../../tests/server/receipts';
import {correctionOf} from './corrected-purchase';
import type {OpenedReceipt} from './open-receipt';
import {openJobReceipt, openProposedReceipt, takesFurtherPhoto} from './open-receipt';
import type {ReceiptEntry} from './post-receipt';
import {closeCorrected, postJobReceipt, postProposedReceipt, receiptInput} from './post-receipt';
import {totalDoubts, withDiscount, withRestOfTotal} from './printed-total';
import {keepCorrections, readReceipt} from './read-receipt';
import type {ReceiptLine} from './receipt-lines';
import {atPrice, receiptLines, recounted, repaidLines} from './receipt-lines';

type Books = ReturnType<typeof openBooks>;

/**
 * The line that `entry` fills up from: a test names just the fields that matter to it, and the
 * rest comes from this reading of a dowel, which has no card yet.
 */
const [DOWEL] = receiptLines([receiptItem()], [], false);

/**
 * `head` is spread last, so it can replace the shop, day, place or customer flag. Without it the
 * goods go to the warehouse, as `place` is null.
 */
function entry(lines: Partial<ReceiptLine>[], head: Partial<ReceiptEntry> = {}): ReceiptEntry {
  const start = {supplier: 'База', docDate: '2026-03-10', place: null, fromCustomer: false};
  return {...start, lines: lines.map(line => ({...DOWEL!, ...line})), ...head};
}

/**
 * Takes the place of the recogniser: the job is taken and settled at once, with `result` laid over
 * the sample receipt. It returns the id it was given, so that queueing and settling can be nested
 * in one call.
 */
function recognised({db}: Books, jobId: string, result: Partial<ReceiptResult> = {}): string {
  takeJob(db, jobId, 0);
  settleJob(db, jobId, {status: 'done', result_json: JSON.stringify({...RECEIPT, ...result})});
  return jobId;
}

const captured = (books: Books, capture: ReceiptCapture) =>
  enqueueReceipt(books.db, null, capture, books.deps);

/**
 * Left open at its last field, which tells the kind of operation: the tests append 1 for a
 * purchase and 2 for goods given back.
 */
const CODE = 't=20260309T1415&s=1250.00&fn=9960440300000001&i=4021&fp=0123456789&n=';

describe('opening', () => {
  const eight = Array.from('12345678');
  // Eight photos already fill a receipt, so no further one is taken. A PDF takes none either, nor
  // does a result from `fns`, although that one opens as a document.
  test.each<[ReceiptCapture, ReceiptResult['source'], OpenedReceipt['from'], boolean]>([
    [{photos: ['1']}, 'photo', 'document', true],
    [{photos: ['1'], mode: 'package'}, 'photo', 'package', true],
    [{photos: eight}, 'photo', 'document', false],
    [{pdf: '1.pdf'}, 'photo', 'pdf', false],
    [{qr: 'fn=1'}, 'fns', 'document', false],
  ])('%j read as %s is a %s; a further photo: %s', (capture, source, from, takesPhoto) => {
    const books = openBooks();
    const id = captured(books, capture);
    // A job that is queued but not settled holds no result yet, so there is nothing to open.
    expect(openJobReceipt(getJob(books.db, id))).toBeNull();
    const opened = openJobReceipt(getJob(books.db, recognised(books, id, {source})))!;
    expect([opened.from, takesFurtherPhoto(opened)]).toEqual([from, takesPhoto]);
  });

  // The return is known from the code of the till even without a warning, or from the warning of
  // the model where there is no code. One returned item among bought ones does not make the whole
  // paper a return.
  test.each<[string, ReceiptCapture, string[], boolean]>([
    ['bought', {qr: `${CODE}1`}, ['Итог не читается'], false],
    ['given back by its code', {qr: `${CODE}2`}, [], true],
    ['given back by the word of the model', {photos: ['1']}, ['Это чек возврата'], true],
    ['given back beside what was bought', {photos: ['1']}, ['В чеке есть возврат: клей'], false],
  ])('a receipt of what was %s', (_, capture, warnings, isReturn) => {
    const books = openBooks();
    const id = recognised(books, captured(books, capture), {warnings});
    expect(openJobReceipt(getJob(books.db, id))).toMatchObject({isReturn});
  });

  // A place of null stands for the warehouse. The note comes only with a place that had to be
  // given up, so choosing the warehouse from the start stays silent. The name of an archived
  // object is shown, while a deleted one is just called an object.
  test('a receipt for an object that is no longer in work goes to the warehouse', () => {
    const {db, deps, object} = openBooks();
    const house = object();
    expect(openingPlace(db, house)).toEqual({place: house, note: null});
    expect(openingPlace(db, null)).toEqual({place: null, note: null});
    const archived = openingPlace(db, object('Баня', {status: 'archived'}));
    expect(archived.place).toBeNull();
    expect(archived.note).toMatch(/^«Баня» недоступен \(в архиве\) - чек пойдёт на склад/);
    const deleted = openingPlace(db, object('Гараж', {deleted_at: deps.now()}));
    expect(deleted.note).toMatch(/^Объект недоступен \(удалён\)/);
  });
});

const UNREADABLE = 'Проверьте количество и цену: «Дюбель»';
const NO_PRICE = 'Укажите цену: «Дюбель» (или отметьте «Материал заказчика»)';

// The printed day is used only if it can be true. A year ahead of the photo, a 30 February and a
// missing date all fall back to the day of the capture.
test.each([
  ['2026-03-09', '2026-03-09'],
  ['2062-03-09', '2026-03-10'],
  ['2026-02-30', '2026-03-10'],
  [null, '2026-03-10'],
])('a document of %s, photographed on 10 March, opens with %s', (doc_date, day) => {
  const books = openBooks();
  const id = recognised(books, captured(books, {photos: ['1']}), {doc_date});
  expect(openJobReceipt(getJob(books.db, id))?.day).toBe(day);
});

// The same zero price is judged by where the reading came from: a package or a dictation must be
// given one, a receipt need not. A barcode in the price is a readable number and fails for its
// size, while one in the quantity counts as unreadable. A skipped line is not checked at all, so
// its empty quantity leads to the message that nothing is left to book.
test.each<[string, ReceiptEntry, OpenedReceipt['from'], string]>([
  ['no date', entry([{}], {docDate: null}), 'document', 'Проверьте дату документа'],
  ['no quantity', entry([{qty: '0,0001'}]), 'document', UNREADABLE],
  ['a pasted barcode', entry([{qty: '99999999999999'}]), 'document', UNREADABLE],
  ['a barcode for a price', entry([{price: '4601234567890'}]), 'document', `${TOO_MUCH}: «Дюбель»`],
  ['words for a price', entry([{price: 'сто'}]), 'document', UNREADABLE],
  ['a package without a price', entry([{price: '0'}]), 'package', NO_PRICE],
  ['a dictation without a price', entry([{price: '0'}]), 'voice', NO_PRICE],
  ['nothing taken', entry([{target: 'skip', qty: ''}]), 'document', 'Нет позиций для прихода'],
])('refuses %s', (_, refused, from, message) => {
  expect(() => receiptInput(refused, from)).toThrow(message);
});

// Being the customer's own material outweighs the rule for dictations, since such goods cost him
// nothing here.
test("a price of 0 passes on a receipt, and for the customer's material", () => {
  expect(receiptInput(entry([{price: '0'}]), 'document').items).toHaveLength(1);
  expect(receiptInput(entry([{price: '0'}], {fromCustomer: true}), 'voice').items).toHaveLength(1);
});

// The first quantity is a small calculation: 2+0,5 pieces at 10 ₽ are 25 ₽, or 2500 kopecks. The
// overlong quantity and the empty one are passed over and don't spoil the sum.
test('the sum leaves out the lines that do not read, and is none beyond what money holds', () => {
  const line = (qty: string, price: string) => ({qty, price});
  expect(linesTotal([line('2+0,5', '10'), line('99999999999999', '500'), line('', '1')])).toBe(
    2500,
  );
  // Each line is 5 · 10^15 kopecks, and two of them pass the largest integer that a number holds
  // exactly, about 9 · 10^15. Null is given instead of a figure that may be off.
  expect(linesTotal([line('5000000000', '10000'), line('5000000000', '10000')])).toBeNull();
});

// Ten sacks of 30 kg for 5600 ₽ cost 18,666… ₽ a kilo. At a rounded 18,67 ₽ they would come to
// 5601 ₽, and the extra rouble would have to come off something. Splitting them into 100 kg at
// 18,66 and 200 kg at 18,67 keeps 5600 ₽, so the roller stays at 150 ₽.
test('sacks that are booked as kilos take nothing off the line beside them', () => {
  const items = [
    receiptItem({name: 'Смесь 30 кг', qty: 10, price: 560_00, amount: 5600_00, material_match: 'mix'}),
    receiptItem({name: 'Валик', qty: 1, price: 150_00, amount: 150_00}),
  ];
  const lines = receiptLines(items, [{id: 'mix', name: 'Штукатурка', unit: 'кг'}], false, 5750_00);
  const booked = receiptInput(entry(lines), 'document', 5750_00).items;
  expect(booked.map(({qty, price}) => [qty, price])).toEqual([[100, 18_66], [200, 18_67], [1, 150_00]]);
}); // prettier-ignore

describe('a job', () => {
  // A job that merely corrects closes itself once the books agree with it. Another line still to
  // be booked keeps it open, as closing would lose that line, but a skipped line has nothing to
  // lose.
  test.each<[string, beside: Partial<ReceiptLine>[], isCorrected: boolean, isOver: boolean]>([
    ['all that went back is taken off its purchase', [], true, true],
    ['nothing is taken off yet', [], false, false],
    ['something else was bought', [{}], true, false],
    ['something else is left out', [{target: 'skip'}], true, true],
  ])('that is left without a word is over if %s', (_, beside, isCorrected, isOver) => {
    const books = openBooks();
    const {db, deps, material, buy} = books;
    const id = recognised(books, captured(books, {photos: ['1']}), {doc_date: '2026-03-09'});
    const paper = material({name: 'Обои', unit: 'шт'});
    const purchase = buy(paper, 3, 900_00, null, {doc_date: '2026-03-05'});
    // At this point no corrections are kept, so the call must leave the job open; had it closed,
    // the case in which nothing is taken off yet would fail at the end.
    closeCorrected(db, id, deps);
    const {docDate, ...fields} = entry([
      {target: paper, qty: '2', corrects: {purchase}},
      ...beside,
    ]);
    keepCorrections(db, id, {...fields, date: docDate!}, deps);
    deps.at('2026-03-11T09:00:00.000Z');
    const items = [{material_id: paper, qty: 2, price: 900_00}];
    if (isCorrected) updatePurchase(db, purchase, {doc_date: '2026-03-05', items}, deps);
    closeCorrected(db, id, deps);
    expect(getJob(db, id)!.deleted_at !== null).toBe(isOver);
  });

  test('that corrects a purchase yet to be entered waits for it, though an older one is like that', () => {
    const books = openBooks();
    const {db, deps, material, buy} = books;
    const id = recognised(books, captured(books, {photos: ['1']}), {doc_date: '2026-03-09'});
    const paper = material({name: 'Обои', unit: 'шт'});
    buy(paper, 3, 900_00, null, {doc_date: '2026-03-05'});
    // `corrects` holds just the old quantity of 5 and no purchase. The older purchase of 3 looks
    // like the corrected state already, but it must not be taken for it, or the job would close
    // before the purchase that it means is there.
    const {docDate, ...fields} = entry([{target: paper, qty: '3', price: '0', corrects: {was: 5}}]);
    keepCorrections(db, id, {...fields, date: docDate!}, deps);
    closeCorrected(db, id, deps);
    expect(getJob(db, id)!.deleted_at).toBeNull();
  });

  test('is booked once with its photos, which a later discard leaves alone', () => {
    const books = openBooks();
    const {db, deps} = books;
    const cable = books.material();
    // Something is on the buying list for the same card, so the booking has to tick it off as
    // well.
    const wanted = addBuyItem(db, {name: '', material_id: cable, qty: 50, who: 'self'}, deps);
    const id = recognised(books, captured(books, {photos: ['top.jpg', 'end.jpg']}));
    const lines = [
      {target: cable, qty: '50', price: '62,5'},
      {qty: '10', price: '2'},
      {qty: '30', price: '4', name: 'дюбель '},
      {qty: '1', price: '100', unit: 'уп'},
      {qty: '1', price: '3', consumable: true},
      {name: 'Пакет', target: 'skip'},
    ];
    const post = () => postJobReceipt(db, id, receiptInput(entry(lines), 'document'), deps);
    // The empty list means that no captured file is left over: both photos now belong to the
    // purchase.
    expect(post()).toEqual([]);

    expect(db.select().from(purchases).all()).toMatchObject([
      {total: 336800, source: 'receipt_llm', llm_raw: getJob(db, id)!.result_json},
    ]);
    expect(db.select().from(cashOps).all()).toMatchObject([{amount: 336800}]);
    const photos = db.select().from(purchasePhotos).all();
    expect(photos.map(({uri}) => uri)).toEqual(['top.jpg', 'end.jpg']);
    // «дюбель » in lower case with a trailing space joins the first dowels, giving 40 pieces for
    // 140 ₽, or 3,50 ₽ on average. Another unit or the consumable flag makes a card of its own, so
    // three cards bear the same name.
    const stock = listMaterials(db).map(m => `${m.name} ${m.stock_qty} ${m.unit} ${m.avg_price}`);
    expect(stock.sort()).toEqual([
      'Дюбель 1 уп 10000',
      'Дюбель 1 шт 300',
      'Дюбель 40 шт 350',
      'Кабель 50 м 6250',
    ]);
    expect(getBuyItem(db, wanted)?.done_at).not.toBeNull();

    // The second booking must fail as a whole, so a double tap can't pay or stock the goods twice.
    // Discarding the booked job afterwards must not put it or its photos in the trash.
    expectRefused(db, post, 'Эта запись уже проведена или отброшена');
    discardJob(db, id, deps);
    expect(listTrash(db, deps)).toEqual([]);
  });

  // Checked at both ends: the purchase and the payment must equal the printed total, and the stock
  // must still show the bought quantities, even where a line was split in two to reach the sum.
  test.each([
    ['three pieces for 100 ₽', [[3, 100_00]], 100_00],
    ['a discount on whole prices', [[12, 4188_00], [35, 4200_00]], 8000_00],
    ['a discount and small goods', [[7, 1750_00], [300, 249_00], [2.5, 6600_00]], 8240_00],
    ["the document's own rounding", [[1, 50_01], [3, 49_99]], 100_00],
  ])('is paid to the kopeck: %s', (_, bought, total) => {
    const books = openBooks();
    const {db, deps} = books;
    const items = bought.map(([qty, amount], index) =>
      receiptItem({name: `Товар ${index}`, qty, amount, price: Math.round(amount! / qty!)}),
    );
    const id = recognised(books, captured(books, {photos: ['1']}), {items, total});
    const read = receiptLines(items, [], false, total);
    // The discount is applied only where the total is in doubt, as with 8388 ₽ of goods for 8000
    // ₽. In the other cases the lines go on as read, and `receiptInput` alone settles the odd
    // kopecks.
    const lines = totalDoubts(read, total).length > 0 ? withDiscount(read, total) : read;
    postJobReceipt(db, id, receiptInput(entry(lines), 'document', total), deps);
    expect(db.select().from(purchases).all()).toMatchObject([{total}]);
    expect(db.select().from(cashOps).all()).toMatchObject([{amount: total}]);
    expect(listMaterials(db).map(card => card.stock_qty)).toEqual(bought.map(([qty]) => qty));
  }); // prettier-ignore

  test.each<[string, told: (number | null)[], total: number, typed: string, booked: number[]]>([
    ['the only one', [450_00, null, 45_00, 10_00], 925_00, '', [450_00, 210_00, 45_00, 10_00]],
    ['as their cards cost', [null, null, null, 100_00], 1930_00, '', [900_00, 420_00, 90_00, 100_00]],
    ['one that is new, too', [null, null, null, null], 1000_00, '', [450_00, 210_00, 45_00, 85_00]],
    ['beside a typed price', [0, 0, 0, 0], 679_00, '400', [400_00, 105_00, 22_50, 46_50]],
    ['none, where nothing is left', [750_00, null, 60_00, 50_00], 860_00, '', []],
  ])('that was told with its total leaves the rest of that to what has no price: %s', (_, told, total, typed, booked) => {
    // The cards cost 450 ₽, 2 × 210 ₽ and 45 ₽, together 915 ₽, and the clamp has none. Of 1930 ₽
    // less the told 100 ₽, 1830 ₽ is left, so the three get double their usual price. Of 1000 ₽
    // with nothing told, they keep their usual price and the clamp gets the remaining 85 ₽. With
    // 400 ₽ typed for the siphon, 279 ₽ is left for goods that usually cost 465 ₽: they get half,
    // and the clamp the last 46,50 ₽.
    const books = openBooks();
    const {db, deps, material, buy} = books;
    const items = [['Сифон', 450_00], ['Подводка', 210_00], ['ФУМ', 45_00], ['Хомут']] as const;
    const bought = items.map(([name, before], at) => {
      const card = before ? material({name, unit: 'шт'}) : null;
      if (card) buy(card, 10, before!);
      return receiptItem({name, material_match: card, qty: at === 1 ? 2 : 1, price: told[at]!});
    });
    const context = {kind: 'voice_receipt', object_id: null, ctx: {}} as const;
    const id = enqueueJob(db, {payload_uri: null, context}, deps);
    const opened = openJobReceipt(getJob(db, recognised(books, id, {items: bought, total})))!;
    const {fields, opened: {materials}} = openForm(readReceipt(db, opened), '2026-03-10')!;
    const [siphon, ...others] = fields.lines;
    const first = {...siphon!, ...(typed && atPrice(typed))};
    const lines = withRestOfTotal([first, ...others], total, materials);
    const book = () => receiptInput(entry([...lines]), 'voice', total).items;
    // The told prices use up all 860 ₽, so nothing can be given to the hose, and the booking is
    // refused by its name instead of entering it for nothing.
    if (booked.length === 0) return expect(book).toThrow('Подводка');
    expect(book().map(({price}) => price)).toEqual(booked);
    expect(sumKopecks(book().map(({qty, price}) => lineAmount(qty, price)))).toBe(total);
  }); // prettier-ignore

  test('leaves sacks of what is kept in kilos their part of the told total', () => {
    // The glue is told in sacks, while its card has a price per kilo, and no weight of a sack is
    // known. Taking 4 × 24 ₽ would leave it 96 ₽. So the primer gets its usual 1500 ₽, and the
    // sacks get the remaining 2500 ₽.
    const cards = [
      {id: 'glue', name: 'Клей', unit: 'кг', avg_price: 24_00},
      {id: 'primer', name: 'Грунт', unit: 'шт', avg_price: 1500_00},
    ];
    const told = cards.map(({id, name}, at) =>
      receiptItem({name, material_match: id, qty: [4, 1][at]!, unit: ['мешок', 'шт'][at]!}),
    );
    const lines = receiptLines(told, cards, false).map(line => ({...line, paid: null}));
    const paid = withRestOfTotal(lines, 4000_00, cards).map(({amount}) => amount);
    expect(paid).toEqual([2500_00, 1500_00]);
  });

  test('is shared by what such goods usually cost, where he told one sum for all', () => {
    // There are no cards here, so the usual prices that came with the reading are the measure:
    // 3500 + 300 + 200 = 4000 ₽. The told 4400 ₽ is a tenth more, and each price rises by a tenth.
    const told = [['Кабель', 50, 70_00], ['Подрозетник', 20, 15_00], ['Изолента', 2, 100_00]] as const;
    const items = told.map(([name, qty, usual_price]) =>
      receiptItem({name, qty, price: null, amount: 0, usual_price}),
    );
    const lines = receiptLines(items, [], false).map(line => ({...line, paid: null}));
    const shared = withRestOfTotal(lines, 4400_00, []);
    expect(shared.map(({price}) => price)).toEqual(['77', '16,5', '110']);
  }); // prettier-ignore

  test('keeps its corrections until it is booked, and they follow the books', () => {
    const books = openBooks();
    const {db, deps} = books;
    const [sold, house] = [books.material({name: 'Кабель'}), books.object()];
    const names = ['Кабель', 'Гофра', 'Клипса'].map(name => receiptItem({name, unit: 'м'}));
    const id = recognised(books, captured(books, {photos: ['1']}), {items: names});
    const open = () => openForm(readReceipt(db, openJobReceipt(getJob(db, id))!), '2026-03-10')!;
    const {fields} = open();
    expect(fields.lines.map(({target}) => target)).toEqual([sold, 'new', 'new']);

    const [cable, ...others] = fields.lines;
    // He decides against the card that was found and wants a new one. This choice has to outlive
    // the reopening, although a card of that name still exists.
    const lines = [{...cable!, target: 'new', qty: '7'}, ...others];
    const corrected = {...fields, place: house, date: '09.03.2026', lines};
    expect(keepCorrections(db, id, corrected, deps)).toBe(true);
    deps.at('2026-03-11T08:00:00.000Z');
    // Since he left the other lines alone, they follow the books: a card made meanwhile for the
    // second name is picked up on reopening, and the third name still has none. The archived
    // object is dropped from the draft with a note.
    const pipe = books.material({name: 'Гофра'});
    db.update(objects).set({status: 'archived'}).run();
    const again = open();
    expect(again.fields).toMatchObject({date: '09.03.2026', place: null});
    expect(again.opened.placeNote).toMatch(/в архиве/);
    expect(again.fields.lines.map(({target, qty}) => [target, qty])).toEqual([
      ['new', '7'],
      [pipe, cable!.qty],
      ['new', cable!.qty],
    ]);

    // Once the job is booked, its draft is gone, and a form still open elsewhere can't write one
    // back.
    postJobReceipt(db, id, receiptInput(entry([{}]), 'document'), deps);
    expect(keepCorrections(db, id, corrected, deps)).toBe(false);
    expect(openJobReceipt(getJob(db, id))?.draft).toBeNull();
  });

  test('goes to the card that he has chosen for a printed name before, whatever he calls it', () => {
    const books = openBooks();
    const {db, deps} = books;
    const [fitting, valve] = [books.material({name: 'Фитинг', unit: 'шт'}), books.material()];
    const items = ['Угол PPR 20', 'Кран VALTEC 1/2', 'КЛИПСА Д20'].map((name, at) =>
      receiptItem({name, material_match: at === 1 ? valve : null}),
    );
    // Each call is a full round: a new job with the same names is opened, corrected by hand and
    // booked. It returns the cards proposed before his corrections, so the second round shows what
    // was learned from the first.
    const targets = () => {
      const id = recognised(books, captured(books, {photos: ['1']}), {items});
      const opened = openJobReceipt(getJob(db, id))!;
      const {fields} = openForm(readReceipt(db, opened), '2026-03-10')!;
      const lines = fields.lines.map((line, at) => ({
        ...line,
        ...[{target: fitting}, {}, {name: 'Клипса'}][at],
      }));
      postJobReceipt(db, id, receiptInput(entry(lines), 'document'), deps);
      return fields.lines.map(({target}) => target);
    };
    expect(targets()).toEqual(['new', valve, 'new']);
    // Without the match of the model, the valve can be found the second time only through the
    // earlier booking. The clip was booked under another name than the printed one, and the
    // printed name must lead to that card all the same.
    items[1]!.material_match = null;
    const clip = listMaterials(db).find(({name}) => name === 'Клипса')!;
    expect(targets()).toEqual([fitting, valve, clip.id]);
  });

  test.each([
    ['rounded off', 9254_00],
    ['paid to the kopeck', 9254_50],
  ])('takes delivery for no material later, though the shop’s sum was %s', (_, total) => {
    const books = openBooks();
    const {db, deps, material} = books;
    // Plaster is kept in kilos but bought in sacks, so its line is booked as two rows a kopeck
    // apart. With the pipe that makes three rows of goods, as many as the paper has lines. Pairing
    // them by position would therefore tie the printed delivery to the plaster.
    const [pipe, plaster] = [material({unit: 'шт'}), material({name: 'Штукатурка', unit: 'кг'})];
    const pack = {name: 'Ротбанд 30 кг', qty: 10, unit: 'мешок', price: 475_45};
    const delivery = receiptItem({name: 'Доставка', qty: 1, price: 1300_00});
    const items = [
      receiptItem({name: 'Труба PPR 20', price: 320_00, material_match: pipe}),
      receiptItem({...pack, material_match: plaster}),
      delivery,
    ];
    const read = (result: Partial<ReceiptResult>) => {
      const id = recognised(books, captured(books, {photos: ['1']}), result);
      const {fields} = openForm(readReceipt(db, openJobReceipt(getJob(db, id))!), '2026-03-10')!;
      return {id, lines: fields.lines};
    };
    const {id, lines} = read({items, total});
    const input = receiptInput(entry([...lines]), 'document', total);
    const kilos = input.items.filter(line => line.material_id === plaster);
    expect(kilos).toHaveLength(2);
    postJobReceipt(db, id, input, deps);
    // Neither line has a match from the model this time. The plaster must be known from the first
    // receipt, and delivery must stay an expense, although its price has changed.
    const again = read({items: [receiptItem(pack), {...delivery, amount: 600_00, price: 600_00}]});
    expect(again.lines.map(({target}) => target)).toEqual([plaster, 'expense']);
  });

  test('knows a pack of clamps that was counted before', () => {
    const books = openBooks();
    const {db, deps} = books;
    const clamps = books.material({name: 'Хомут', unit: 'шт'});
    const pack = receiptItem({name: 'Хомут', unit: 'уп', qty: 2, price: 300_00});
    const open = () => {
      const items = [{...pack, material_match: clamps}];
      const id = recognised(books, captured(books, {photos: ['1']}), {items});
      const {fields} = openForm(readReceipt(db, openJobReceipt(getJob(db, id))!), '2026-03-10')!;
      return {id, line: fields.lines[0]!};
    };
    const {id, line} = open();
    expect(line.qty).toBe('2');
    // Two packs at 300 ₽ are counted as 200 clamps, so the 600 ₽ makes 3 ₽ apiece. The next
    // reading again says two packs, and the form must open with the count and price from before.
    const counted = {...line, ...recounted(line, '200', 'шт')};
    postJobReceipt(db, id, receiptInput(entry([counted]), 'document'), deps);
    expect(open().line).toMatchObject({qty: '200', price: '3'});
  });

  // `is_total` means that the 200 m include what was already entered that day. With 100 m booked
  // on the same day it is a correction from 100 to 200, not a further 200 m. A purchase of the day
  // before is no part of that total and is left alone.
  test.each([
    ['on its day', '2026-03-10', 100],
    ['on another day', '2026-03-09', undefined],
  ])('that names the total of the day raises what was bought %s', (_, doc_date, was) => {
    const books = openBooks();
    const {db, deps, object, buy} = books;
    const [cable, house] = [books.material({name: 'Кабель'}), object()];
    buy(cable, 100, 99_00, house, {doc_date});
    const context = {kind: 'voice_receipt', object_id: house, ctx: {}} as const;
    const total = {qty: 200, unit: 'м', price: 99_00, material_match: cable, is_total: true};
    const id = recognised(books, enqueueJob(db, {payload_uri: null, context}, deps), {
      items: [receiptItem(total)],
    });
    const {fields} = openForm(readReceipt(db, openJobReceipt(getJob(db, id))!), '2026-03-10')!;
    const [line] = fields.lines;
    const found = line!.corrects && correctionOf(db, line!, 'м', '2026-03-10');
    expect([found?.was, found?.is]).toEqual(was ? [was, 200] : [undefined, undefined]);
  });

  test('finds for a corrected line the card that has come back from the trash', () => {
    const books = openBooks();
    const {db, deps} = books;
    const cable = books.material({name: 'Кабель'});
    deleteMaterial(db, cable, deps);
    const items = [receiptItem({name: 'Кабель', unit: 'м'})];
    const id = recognised(books, captured(books, {photos: ['1']}), {items});
    const open = () => openForm(readReceipt(db, openJobReceipt(getJob(db, id))!), '2026-03-10')!;
    // The draft is kept while the card is in the trash, so the line is stored as a new material.
    // Creating a card of the same name and unit later gives back the old one with its id, and the
    // reopened line must point to it while the typed shop is kept.
    keepCorrections(db, id, {...open().fields, supplier: 'База'}, deps);
    deps.at('2026-03-11T08:00:00.000Z');
    createMaterial(db, {name: 'Кабель', unit: 'м', is_consumable: false}, deps);
    expect(open().fields).toMatchObject({supplier: 'База', lines: [{target: cable}]});
  });

  test('that the ledger refuses stays, and leaves no new material behind', () => {
    const books = openBooks();
    const id = recognised(books, captured(books, {pdf: '1.pdf'}));
    // `entry` leaves the place empty, and material of a customer needs an object, so the ledger
    // refuses at booking. `receiptInput` lets it pass, as this check is not its own.
    const input = receiptInput(entry([{}], {fromCustomer: true}), 'pdf');
    expectRefused(
      books.db,
      () => postJobReceipt(books.db, id, input, books.deps),
      'Материал заказчика - выберите объект, для которого он привезён',
    );
  });

  test('of a dictation attaches nothing and gives its recording back', () => {
    const books = openBooks();
    const {db, deps} = books;
    const context = {kind: 'voice_receipt', object_id: null, ctx: {}} as const;
    const id = recognised(books, enqueueJob(db, {payload_uri: '1.m4a', context}, deps));
    // The recording is no proof of purchase, so it isn't attached as a photo. Its name is returned
    // instead, as a file that the booking has no use for.
    expect(postJobReceipt(db, id, receiptInput(entry([{}]), 'voice'), deps)).toEqual(['1.m4a']);
    expect(db.select().from(purchases).all()).toMatchObject([
      {source: 'voice_llm', photo_uri: null},
    ]);
  });
});

test("the assistant's proposal opens as a receipt, and two forms of it book once", () => {
  const {db, deps, material} = openBooks();
  const cable = material();
  const unmatched = {materialId: null, materialName: null, materialUnit: null, priceSaid: false};
  const known = {materialId: cable, materialName: 'Кабель', materialUnit: 'м', priceSaid: false};
  // The first line is told with the unit «М.» but takes the spelling of its card. The second has
  // no card and no price, so it opens as a new material at 0 ₽, its confidence raised from 0 to
  // 0,5.
  const lines: MatchedLine[] = [
    {...known, name: 'кабель', qty: 2.5, unit: 'М.', confidence: 1, price: 6000},
    {...unmatched, name: 'щит', qty: 1, unit: 'шт', confidence: 0, price: null},
  ];
  const handoff: Handoff<'receipt'> = {
    id: 'p',
    reason: '',
    kind: 'receipt',
    objectId: null,
    objectName: null,
    lines,
  };
  putHandoff(handoff);
  expect(openProposedReceipt(handoff).result).toMatchObject({
    source: 'voice',
    transcript: null,
    warnings: ['Часть позиций не нашёл на складе - станут новыми материалами, проверьте названия'],
    items: [
      {material_match: cable, unit: 'м', price: 6000, amount: 15000, confidence: 1},
      {material_match: null, unit: 'шт', price: 0, amount: 0, confidence: 0.5},
    ],
  });

  const input = receiptInput(entry([{target: cable}, {target: 'skip'}]), 'voice');
  // Both calls stand for two open forms of one proposal: the first books and gives true, the
  // second finds it finished and gives false without a second purchase. The skipped line isn't
  // counted in the message for the assistant, hence one position.
  const post = () => postProposedReceipt(db, handoff, input, deps);
  expect([post(), post()]).toEqual([true, false]);
  expect(db.select().from(purchases).all()).toMatchObject([
    {source: 'voice_llm', llm_raw: JSON.stringify({assistant: lines})},
  ]);
  expect(takeFinished().get('p')).toBe('позиций 1');
});

test('kopecks that the shop has rounded off come off the goods, and nothing is asked about them', () => {
  const glue = receiptItem({name: 'Клей', qty: 3, price: 333_50});
  const delivery = receiptItem({name: 'Доставка', qty: 1, price: 600_00});
  const lines = receiptLines([glue, delivery], [], false, 1600_00);
  // The lines come to 1600,50 ₽. A total of 1600 ₽ is an ordinary rounding by the shop and raises
  // no doubt, but 1599 ₽ is more than dropped kopecks. The glue bears the 50 kopecks and is stored
  // at 1000 ₽, while delivery stays at its printed 600 ₽.
  expect([1600_00, 1599_00].map(total => totalDoubts(lines, total).length)).toEqual([0, 1]);
  const {items, expenses} = receiptInput(entry(lines), 'document', 1600_00);
  expect([totalToStore(items), expenses![0]!.amount]).toEqual([1000_00, 600_00]);
  // Nothing else could bear them.
  expect(totalDoubts([{...lines[1]!, amount: 600_50, price: '600,5'}], 600_00)).toHaveLength(1);
});

test('delivery and lifting on a receipt are expenses of its object, a drill is one of none, and none lies in a warehouse', () => {
  const books = openBooks();
  const {db, deps, object} = books;
  const [house, flat] = [object('Дом'), object('Квартира')];
  // The names differ by little on purpose: «Подъем на этаж» is a service, although spelt with е,
  // and «Подъёмник» is a thing that goes into stock. The glue and that thing make the 1500 ₽ of
  // goods.
  const items = [
    receiptItem({name: 'Клей', qty: 3, price: 333_33, amount: 1000_00}),
    receiptItem({name: 'Доставка по городу', qty: 1, price: 2900_00}),
    receiptItem({name: 'Подъем на этаж', qty: 1, price: 1600_00}),
    receiptItem({name: 'Подъёмник', qty: 1, price: 500_00}),
    receiptItem({name: 'Дрель', qty: 1, price: 4900_00}),
  ];
  const total = 10900_00;
  const lines = receiptLines(items, [], false, total);
  expect(totalDoubts(lines, total)).toEqual([]);
  const input = receiptInput(entry(lines, {place: house}), 'document', total);
  const id = recognised(books, captured(books, {photos: ['1']}));
  postJobReceipt(db, id, input, deps);
  const paid = () => {
    // Payments that were replaced or taken back stay in the table with `deleted_at` set, so they
    // are filtered out here. Otherwise each edit below would seem to pay again.
    const ops = db.select().from(cashOps).where(isNull(cashOps.deleted_at)).all();
    return ops.map(({amount, note, object_id}) => [amount, note, object_id]).sort();
  };
  // The goods are one payment noted with the shop, and each service or tool is a payment with its
  // own name. The drill has no object wherever the rest goes, as a tool serves more than one job.
  const bookedOn = (place: string | null) => [
    [1500_00, 'База', place],
    [1600_00, 'Подъем на этаж', place],
    [2900_00, 'Доставка по городу', place],
    [4900_00, 'Дрель', null],
  ];
  const booked = bookedOn(house);
  expect(paid()).toEqual(booked);
  expect(listMaterials(db).map(({name}) => name)).toEqual(['Клей', 'Подъёмник']);
  const [told] = db.select().from(purchases).all();
  // Entering the paper over a purchase that already stands must replace its payments and not add
  // to them, so the list has to come out unchanged.
  let corrected = takePaper(db, [told!.id], input, undefined, deps);
  expect(paid()).toEqual(booked);
  // Delivery and lifting must follow the purchase to another object, to the warehouse and back.
  // Each edit returns the id to use next, so `corrected` is carried through the loop.
  for (const object_id of [flat, null, house]) {
    const {purchase, items: lines} = getPurchaseForEdit(db, corrected)!;
    corrected = updatePurchase(db, corrected, {...purchase, items: lines, object_id}, deps);
    expect(paid()).toEqual(bookedOn(object_id));
  }

  deps.at('2026-03-11T09:00:00.000Z');
  deletePurchase(db, corrected, deps);
  expect(paid()).toEqual([]);
  const bringBack = () => restoreFromTrash(db, listTrash(db, deps)[0]!.id, deps);
  // The clock moves on a day before each deletion and restoring, which keeps these events in a
  // clear order. Everything paid must go with the purchase and come back with it, on the same
  // objects.
  deps.at('2026-03-12T09:00:00.000Z');
  const back = bringBack();
  expect(paid()).toEqual(booked);
  deps.at('2026-03-13T09:00:00.000Z');
  deletePurchase(db, back, deps);
  deps.at('2026-03-14T09:00:00.000Z');
  // The same input entered by hand, without a job, has to give the same payments, so the split
  // into goods and expenses doesn't depend on how the receipt came in.
  createManualPurchase(db, input, deps);
  expect(paid()).toEqual(booked);
});

test('a receipt of nothing but a drill is an expense of no object', () => {
  const books = openBooks();
  const {db, deps, object} = books;
  const lines = receiptLines([receiptItem({name: 'Дрель', qty: 1, price: 4900_00})], [], false);
  const input = receiptInput(entry(lines, {place: object()}), 'document', 4900_00);
  const id = recognised(books, captured(books, {photos: ['1']}));
  // With no goods there is no stock to add and the drill is paid as a tool. The photo comes back
  // in the list of files left over, unlike that of a receipt with goods, and the chosen object is
  // not charged.
  expect(postJobReceipt(db, id, input, deps)).toEqual(['1']);
  expect(db.select().from(cashOps).all()).toMatchObject([
    {category: 'tools', amount: 4900_00, note: 'Дрель', object_id: null},
  ]);
  expect(listMaterials(db)).toEqual([]);
});

test('on an owner’s object delivery stands in the purchase that he repays, and a drill does not', () => {
  const books = openBooks();
  const {db, deps, crewObject} = books;
  const items = [
    receiptItem(),
    receiptItem({name: 'Доставка', qty: 1, price: 2900_00}),
    receiptItem({name: 'Дрель', qty: 1, price: 4900_00}),
  ];
  // The owner repays what was bought for his object, so `repaidLines` turns delivery from an
  // expense of its own into a line of the purchase. The drill stays out of what is sent to him, as
  // it remains with the crew.
  const lines = repaidLines(receiptLines(items, [], false));
  const input = receiptInput(entry(lines, {place: crewObject()}), 'document');
  postJobReceipt(db, recognised(books, captured(books, {photos: ['1']})), input, deps);
  const [sent] = db.select().from(teamDrafts).all();
  expect(JSON.parse(sent!.body)).toMatchObject({items: [{name: 'Дюбель'}, {name: 'Доставка'}]});
});
