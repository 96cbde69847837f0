/*
 * Checks when an entry about to be booked is recognised as one that already stands in the books,
 * and whether the match is called 'receipt', 'told', 'similar', 'part' or nothing at all. Most
 * cases open fresh books through one fixture, book a first purchase by some route, move the clock
 * on, and then ask bookedBefore about a second entry together with the job it came from. A job
 * that is to count as read has to be taken and then settled with its JSON before it is asked
 * about. Some cases go on to hand the match to takeForBooked or takePaper and look at photos,
 * stock and trash afterwards. Amounts are integers in kopecks, so 125000 stands for 1250.00.
 */
import {isNull} from 'drizzle-orm';
import {expect, test} from 'vitest';
import {purchaseItems, purchases} from '#/db/schema/ledger';
import {postJobReceipt} from '#/entry/receipt/post-receipt';
import {
  deletePurchase,
  getPurchaseForEdit,
  splitPurchase,
  updatePurchase,
} from '#/ledger/buying/purchase-edits';
import {bookedBefore} from '#/ledger/buying/booked-before';
import type {PurchaseInput, PurchaseLine} from '#/ledger/buying/purchases';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {discardJob, enqueueJob, getJob, settleJob, takeJob} from '#/ledger/jobs/jobs';
import {totalToStore} from '#/ledger/limits';
import {repeatedEntries} from '#/ledger/money/repeated';
import {listTrash} from '#/ledger/trash/trash';
import {enqueueCode, enqueueInstead, enqueueReceipt} from '#/recognition/receipts/receipt-jobs';
import {openBooks} from '../../../tests/books/books';
import {RECEIPT} from '../../../tests/server/receipts';
import {savePurchase} from './purchase-record';
import {takeForBooked, takePaper} from './taken-receipt';

/**
 * The day in t and the sum in s agree with the default entry of the fixture, 9 March and 1250.00.
 * The digits 4021 occur once in the string, so a test can swap them to get the code of another
 * receipt with the same day and sum.
 */
const CODE = 't=20260309T1415&s=1250.00&fn=9960440300000001&i=4021&fp=0123456789&n=1';
/**
 * The part of savePurchase's second argument that stays the same here; book adds the jobId to it.
 */
const BY_HAND = {edited: null, buyId: null};

/**
 * Partial spreads over the union, so an override may be a fragment of RECEIPT or an object with a
 * day and a total. The second member is what admits a null doc_date, the mark of a day that could
 * not be read.
 */
type Printed = Partial<typeof RECEIPT | {doc_date: string | null; total: number}>;

/** The receipt of one purchase: twenty metres of cable for 1 250 ₽. */
function pocket() {
  // The clock starts on the morning after the default purchase day, 9 March. Cases move it with
  // deps.at when the order of booking and recording matters.
  const books = openBooks('2026-03-10T08:00:00.000Z');
  const {db, deps} = books;
  const [cable, tape] = [books.material(), books.material({name: 'Изолента', unit: 'шт'})];
  // The default lines come to 18 × 6250 + 1 × 12500 = 125000, the same total that read prints on a
  // receipt. A case that replaces the items changes the booked sum but not the printed one, unless
  // it also passes a total.
  const input = (values: Partial<PurchaseInput> = {}): PurchaseInput => ({
    doc_date: '2026-03-09',
    supplier: 'База',
    items: [
      {material_id: cable, qty: 18, price: 6250},
      {material_id: tape, qty: 1, price: 12500},
    ],
    ...values,
  });
  // Brings a queued job to the state of a finished reading and returns its id, so that calls can
  // be nested. The job is taken first and settled second.
  const read = (jobId: string, source: 'fns' | 'photo' = 'photo', printed: Printed = {}) => {
    takeJob(db, jobId, 0);
    // The overrides are spread last, so a case can replace the day or the total; whatever it
    // leaves out comes from RECEIPT and the default 125000.
    const result_json = JSON.stringify({...RECEIPT, source, total: 125000, ...printed});
    settleJob(db, jobId, {status: 'done', result_json});
    return jobId;
  };
  // A scanned code whose lookup failed: the job remains with its code but has no result. It serves
  // as a road of its own and as the job that a photo then replaces.
  const unread = () => {
    const jobId = enqueueCode(db, null, CODE, deps);
    takeJob(db, jobId, 0);
    settleJob(db, jobId, {status: 'failed'});
    return jobId;
  };
  /** Each gives the job from which the receipt is entered. */
  const roads = {
    // A code is read with the source 'fns' and a photo with 'photo'. Two roads ignore overrides,
    // and 'by hand' gives null because no job stands behind it.
    code: (printed?: Printed) => read(enqueueCode(db, null, CODE, deps), 'fns', printed),
    photo: (printed?: Printed) =>
      read(enqueueReceipt(db, null, {photos: ['1']}, deps), 'photo', printed),
    'photo after the code': () =>
      read(enqueueInstead(db, unread(), null, {photos: ['1']}, deps).jobId),
    'by hand after the code': unread,
    'by hand': () => null,
  };
  // Books an entry the way its job allows and then discards the job. The discarding comes last
  // because both ways of booking are given the job's id.
  const book = (jobId: string | null, entry: PurchaseInput) => {
    // Only a job that is done has a reading to post. One that failed, or was never read, goes
    // through savePurchase with its id, as does an entry with no job at all.
    if (jobId && getJob(db, jobId)?.status === 'done') postJobReceipt(db, jobId, entry, deps);
    else savePurchase(db, {...BY_HAND, jobId}, entry, deps);
    if (jobId) discardJob(db, jobId, deps);
  };
  // Reduces the answer to its first purchase, or null. The kind of match is lost here, so cases
  // that care about it call bookedBefore themselves.
  const found = (jobId: string | null, entry: PurchaseInput) =>
    bookedBefore(db, entry, jobId ? getJob(db, jobId) : null)?.purchases[0] ?? null;
  return {...books, cable, tape, input, roads, book, found};
}

/**
 * Taken from the keys of the fixture, so a misspelt road in a table doesn't compile.
 */
type Road = keyof ReturnType<typeof pocket>['roads'];
/**
 * The type checks that each name is a road, not that all roads are listed: a new one in the
 * fixture must be added here too.
 */
const ROADS: Road[] = [
  'code',
  'photo',
  'photo after the code',
  'by hand after the code',
  'by hand',
];

// Five first roads times five second ones give 25 cases, including each road followed by itself.
// The const assertion keeps every pair a tuple, so both arguments stay typed as roads.
test.each(ROADS.flatMap(first => ROADS.map(again => [first, again] as const)))(
  'a receipt that was entered by %s is known again by %s',
  (first, again) => {
    const {input, roads, book, found} = pocket();
    const job = roads[first]();
    // Asked before anything is booked, so a waiting job must not be found as its own earlier
    // purchase.
    expect(found(job, input())).toBeNull();
    // The shop is booked in another spelling than the one asked about later. The match has to
    // survive that, and the supplier in the answer shows that the booked purchase came back and
    // not the entry.
    book(job, input({supplier: 'ООО "БАЗА"'}));
    expect(found(roads[again](), input())).toMatchObject({total: 125000, supplier: 'ООО "БАЗА"'});
  },
);

test('a read one is known by its printed sum whatever was corrected, and leads to what stands now', () => {
  const {db, deps, input, roads, book, found} = pocket();
  book(roads.code({doc_date: '2026-03-09'}), input());
  const {id} = found(roads.code(), input())!;
  // Day, shop and lines all differ from the paper now, and the booked sum falls from 125000 to 18
  // × 6250 = 112500. What still ties the purchase to its paper is what was read from it.
  const corrected = input({doc_date: '2026-03-08', supplier: 'Рынок', items: [input().items[0]!]});
  deps.at('2026-03-10T09:00:00.000Z');
  // The id to expect from here on is the one updatePurchase returns; the lookup must lead to that
  // and not to the purchase as first booked.
  const now = updatePurchase(db, id, corrected, deps);
  expect(found(roads.code(), input())?.id).toBe(now);
  // The sum is the same, but another day is both printed and entered, so this is another receipt.
  // It comes by photo because the code would lead to the purchase whatever the day.
  const other = {doc_date: '2026-03-07'};
  expect(found(roads.photo(other), input(other))).toBeNull();
  // Once the purchase is deleted, even its own code finds nothing, and the receipt can be entered
  // anew.
  deletePurchase(db, now, deps);
  expect(found(roads.code(), input())).toBeNull();
});

test.each<[string, Partial<PurchaseInput>, string | null, string]>([
  ['the same material', {}, '2026-03-09', 'receipt'],
  ['a day that does not read', {}, null, 'similar'],
  ['other material from another shop', {supplier: 'Рынок'}, '2026-03-09', 'similar'],
])('of two papers of one day and sum, the second with %s', (_, other, printed, what) => {
  const {db, deps, material, input, roads, book} = pocket();
  book(roads.photo({doc_date: '2026-03-09'}), input());
  // 50 × 2500 is again 125000, so the two papers agree in day and sum and differ only in shop and
  // goods.
  const glue = {material_id: material({name: 'Клей', unit: 'кг'}), qty: 50, price: 25_00};
  // Spreading an undefined value adds nothing, so the lines are swapped only in the case that
  // names another supplier.
  const entry = input({...other, ...(other.supplier && {items: [glue]})});
  deps.at('2026-03-10T12:00:00.000Z');
  // The day printed on the second paper varies while the entry keeps 9 March. With null the sum
  // and goods still agree, but nothing on the paper confirms the day, hence 'similar' and not
  // 'receipt'.
  const job = getJob(db, roads.photo({doc_date: printed}));
  expect(bookedBefore(db, entry, job)?.what).toBe(what);
});

test('a receipt without a day that reads is not just any purchase of the week', () => {
  const {deps, input, material, roads, book, found} = pocket();
  book(roads.photo({doc_date: null}), input());
  // 3 × 45000 = 135000, so this entry shares neither sum, shop nor goods with the booked one, and
  // its day is four days later. An unread day in the books must not make it match.
  const paint = {material_id: material({name: 'Краска', unit: 'л'}), qty: 3, price: 450_00};
  deps.at('2026-03-13T12:00:00.000Z');
  const other = {doc_date: '2026-03-13', supplier: 'Рынок'};
  expect(found(null, input({...other, items: [paint]}))).toBeNull();
  // Here the printed total is 125000 again. Since the booked paper's day never read, the equal sum
  // is enough, though day and shop differ.
  expect(found(roads.photo(other), input(other))).not.toBeNull();
});

test.each([
  ['of another receipt for the same is another purchase', '4022', undefined],
  ['that is scanned again is known', '4021', 'receipt'],
])('a code %s', (_, number, what) => {
  const {db, deps, input, roads, book} = pocket();
  book(roads.code({doc_date: '2026-03-09'}), input());
  deps.at('2026-03-10T12:00:00.000Z');
  // Replacing 4021 by itself leaves the code as it was, which is the case of the same receipt
  // scanned twice.
  const id = enqueueCode(db, null, CODE.replace('4021', number), deps);
  takeJob(db, id, 0);
  const [first] = db.select().from(purchases).all();
  // The second job gets the very reading stored with the first purchase, so the number in the code
  // is the sole difference between the two cases.
  settleJob(db, id, {status: 'done', result_json: first!.llm_raw});
  expect(bookedBefore(db, input(), getJob(db, id))?.what).toBe(what);
  book(id, input());
  // The entry is booked whatever the answer was. The list of repeats has to agree with the
  // question: one repeat for the same code, none for another number.
  expect(repeatedEntries(db)).toHaveLength(what ? 1 : 0);
});

test.each([
  ['that comes first is corrected by the whole one', 2, true, 'told'],
  ['that comes second has nothing new', 2, false, 'receipt'],
  ['with one line alone may be of another purchase', 1, true, undefined],
  ['with one line alone may be another purchase', 1, false, undefined],
])('a photo with its lower end cut off %s', (_, shared, isCutFirst, what) => {
  const {db, deps, material, input, roads, book} = pocket();
  const tap = {material_id: material({name: 'Кран', unit: 'шт'}), qty: 4, price: 350_00};
  const whole = input({items: [...input().items, tap]});
  const cut = input({items: whole.items.slice(0, shared)});
  const [first, second] = isCutFirst ? [cut, whole] : [whole, cut];
  // Each photo prints the sum of its own lines, so the cut one and the whole one never agree by
  // total and have to be matched by their goods.
  const photo = ({items, doc_date}: PurchaseInput) =>
    roads.photo({doc_date, total: totalToStore(items)});
  book(photo(first), first);
  deps.at('2026-03-10T12:00:00.000Z');
  // With two shared lines the order decides: a whole receipt after a cut one brings something new
  // and is 'told', while a cut one after the whole is plain 'receipt'. A single shared line is too
  // little either way.
  expect(bookedBefore(db, second, getJob(db, photo(second)))?.what).toBe(what);
});

test('a paper of which two lines in three were left out is the same when it is photographed again', () => {
  const {db, deps, material, input, roads, book} = pocket();
  const {items} = input();
  // One line of 112500 is booked from a paper that prints 125000, so the booked sum alone would
  // not lead back to it.
  book(roads.photo({doc_date: '2026-03-09'}), input({items: items.slice(0, 1)}));
  deps.at('2026-03-10T12:00:00.000Z');
  // The second reading has three lines that add up to 145000, which matches neither sum. The
  // printed 125000, the same on both photos, is what identifies the paper.
  const glue = {material_id: material({name: 'Клей', unit: 'кг'}), qty: 5, price: 40_00};
  const again = getJob(db, roads.photo({doc_date: '2026-03-09'}));
  expect(bookedBefore(db, input({items: [...items, glue]}), again)?.what).toBe('receipt');
});

test('a typed one whose lines went to two places is not corrected by its photo, which has both', () => {
  const {db, deps, material, object, input, roads, book} = pocket();
  const tap = {material_id: material({name: 'Кран', unit: 'шт'}), qty: 4, price: 350_00};
  const whole = input({items: [...input().items, tap]});
  book(null, {...whole, photo_uris: ['1']});
  const [typed] = db.select().from(purchases).all();
  // Takes the last stored line, to be moved to another object. After the split the lines stand in
  // two purchases, and neither holds the full 265000 any more.
  const line = db.select().from(purchaseItems).all().at(-1)!;
  deps.at('2026-03-10T09:00:00.000Z');
  splitPurchase(db, typed!.id, [line.id], object(), deps);
  const again = roads.photo({doc_date: whole.doc_date, total: totalToStore(whole.items)});
  // Both parts together hold everything the photo shows, so there is nothing to correct: the
  // answer must be 'receipt' and not 'told'.
  expect(bookedBefore(db, whole, getJob(db, again))?.what).toBe('receipt');
});

test('a photographed one is known by its printed total, though its lines went to two places', () => {
  const {db, deps, object, input, roads, book, found} = pocket();
  book(roads.photo(), input());
  const {id} = found(null, input())!;
  const [line] = db.select().from(purchaseItems).all();
  deps.at('2026-03-10T09:00:00.000Z');
  // The two lines, 112500 and 12500, now stand in separate purchases. Neither comes to 125000, yet
  // the total printed on the photo still has to find them.
  splitPurchase(db, id, [line!.id], object(), deps);
  expect(found(roads.photo(), input())).not.toBeNull();
});

test('one that a crew has sent is known by its paper, though it names the crew and no shop', () => {
  const {db, deps, input, roads, found} = pocket();
  // The supplier here is a crew, so the shop on the paper can't agree with it; day and sum have to
  // be enough.
  const sent = input({supplier: 'Бригада «Север»', photo_uris: ['a'], cash_out: false});
  createManualPurchase(db, sent, deps);
  expect(found(roads.photo(), input({supplier: 'Леруа Мерлен'}))).not.toBeNull();
});

/**
 * In tables the first argument is often a word such as 'cable' and no real id, because a table is
 * built before the books are opened. Cases that book such lines first exchange the word for the
 * card's id.
 */
const line = (material_id: string, qty: number, price: number) => ({material_id, qty, price});

// A changed day or a changed shop alone still leads to a question. Another sum, 12500 against
// 125000, doesn't, nor does an equal sum when day and material both differ.
test.each<[string, Partial<PurchaseInput>, boolean]>([
  ['day', {doc_date: '2026-03-08'}, true],
  ['supplier', {supplier: 'Рынок'}, true],
  ['sum', {items: [{material_id: 'tape', qty: 1, price: 12500}]}, false],
  ['day and material', {doc_date: '2026-03-08', items: [line('box', 1, 1250_00)]}, false],
])('asks about what is typed again with another %s', (_, other, isAsked) => {
  const {input, book, found} = pocket();
  book(null, input());
  expect(found(null, input(other)) !== null).toBe(isAsked);
});

test.each<[string, [card: string, qty: number, price: number][]]>([
  ['the same again', [['primer', 10, 75_00]]],
  [
    'it and more',
    [
      ['primer', 10, 75_00],
      ['paint', 20, 390_00],
    ],
  ],
  ['other goods for one sum', [['paint', 3, 250_00]]],
])('what is typed of another shop on the same day is another purchase: %s', (_, items) => {
  const {db, deps, material, buy} = openBooks();
  const cards: Record<string, string> = {
    primer: material({name: 'Грунтовка'}),
    paint: material({name: 'Краска'}),
  };
  // 10 × 7500 = 75000. The third case, 3 × 25000, has that very sum with other goods, so an equal
  // sum on one day must not be enough across two shops.
  buy(cards.primer!, 10, 75_00, null, {supplier: 'Петрович'});
  const typed = items.map(([card, qty, price]) => line(cards[card]!, qty, price));
  const input = {doc_date: '2026-03-10', supplier: 'Леруа', items: typed};
  expect(bookedBefore(db, input)).toBeNull();
  createManualPurchase(db, input, deps);
  // The second purchase is booked as well, to show that the later search for repeats is as quiet
  // about it as the question before booking.
  expect(repeatedEntries(db)).toEqual([]);
});

test('what runs short is bought again in the next shop, and no repeat of noon’s receipt', () => {
  const {cable, input, roads, book, found} = pocket();
  book(roads.photo(), input());
  // 30 of the cable against 18 booked, and 60000 against 125000: neither amount nor sum agrees. In
  // the same shop it is still asked about, in another it counts as a purchase of its own.
  const items = [{material_id: cable, qty: 30, price: 20_00}];
  expect(found(null, input({items}))).not.toBeNull();
  expect(found(null, input({items, supplier: 'Рынок'}))).toBeNull();
});

test('asks about what was typed before its price was known', () => {
  const {input, book, found} = pocket();
  // With every price at zero the booked total is zero too, so the later entry with prices can be
  // matched only by its goods and amounts.
  const items = input().items.map(line => ({...line, price: 0}));
  book(null, input({items}));
  expect(found(null, input())).not.toBeNull();
});

test.each<[Road, Road, string[]]>([
  ['by hand', 'photo', ['1']],
  ['code', 'photo after the code', ['1']],
  ['photo', 'photo', ['1']],
  ['photo', 'code', ['1']],
  ['by hand', 'code', []],
])('entered by %s and taken for booked by %s, it has the photos %j', (first, again, photos) => {
  const {db, deps, cable, input, roads, book, found, card} = pocket();
  book(roads[first](), input());
  // The state of the cable's card is kept for the last check: taking a paper for booked may add
  // its photo but must not count the goods a second time.
  const before = card(cable);
  // None of the second roads in the table is 'by hand', so the job is never null here.
  const job = roads[again]()!;
  deps.at('2026-03-10T09:00:00.000Z');
  takeForBooked(db, job, found(job, input())!.id, deps);
  discardJob(db, job, deps);
  // The purchase is looked up afresh, so the check doesn't depend on its id having stayed the
  // same.
  const {id} = found(null, input())!;
  expect(getPurchaseForEdit(db, id)?.photos).toEqual(photos);
  expect(card(cable)).toEqual(before);
});

test('what was told with a thing more and taken for booked can be brought back', () => {
  const {db, deps, input, book, found} = pocket();
  book(null, input());
  const context = {kind: 'voice_receipt', object_id: null, ctx: {}} as const;
  // The recording is queued and never read, so nobody has seen what else it may say. That is why
  // it has to be found in the trash once it was taken for the booked purchase.
  const told = enqueueJob(db, {payload_uri: null, context}, deps);
  takeForBooked(db, told, found(null, input())!.id, deps);
  expect(listTrash(db, deps)).toMatchObject([{kind: 'job'}]);
});

test('a paper that only looked like the booked one and was taken for it can be brought back', () => {
  const {db, deps, input, roads, book, found} = pocket();
  book(roads.photo({doc_date: '2026-03-09'}), input());
  // With no day on the paper the match is a likeness and no certainty, so here too the job must
  // stay in the trash for bringing back.
  const undated = roads.photo({doc_date: null});
  takeForBooked(db, undated, found(undated, input())!.id, deps);
  expect(listTrash(db, deps)).toMatchObject([{kind: 'job'}]);
});

test('the label of what is booked is taken for no document of it', () => {
  const {db, deps, input, book, found} = pocket();
  book(null, input());
  // The mode 'package' marks the photo as one of a label. Taking it for booked returns the same
  // purchase and adds no photo, while an ordinary receipt photo would be attached.
  const label = enqueueReceipt(db, null, {photos: ['1'], mode: 'package'}, deps);
  const purchase = found(label, input())!.id;
  expect(takeForBooked(db, label, purchase, deps)).toBe(purchase);
  expect(getPurchaseForEdit(db, purchase)?.photos).toEqual([]);
});

test.each([
  ['days later', '2026-03-14', {}, true],
  ['long after', '2026-05-10', {}, false],
  ['with another sum', '2026-03-10', {items: [{material_id: 'tape', qty: 1, price: 12500}]}, false],
])('a paper whose day does not read is known %s: %s', (_, doc_date, other, isKnown) => {
  const {db, deps, input, book} = pocket();
  const photographed = (printed: string | null) => {
    const id = enqueueReceipt(db, null, {photos: ['1']}, deps);
    takeJob(db, id, 0);
    // Unlike the fixture's roads, this keeps the total that RECEIPT itself has and varies the
    // printed day alone.
    const result_json = JSON.stringify({...RECEIPT, doc_date: printed});
    settleJob(db, id, {status: 'done', result_json});
    return id;
  };
  const ask = (printed: string | null) =>
    bookedBefore(db, input({doc_date, ...other}), getJob(db, photographed(printed)));
  book(photographed('2026-03-09'), input());
  expect(ask(null) !== null).toBe(isKnown);
  // The same entry with a day that reads is never a match, as that day differs from 9 March. The
  // tolerance of a few days belongs to papers without a day.
  expect(ask(doc_date)).toBeNull();
});

// The goods come to 125000, so a total of 275000 leaves 150000 for the delivery. A total equal to
// the order's gives 'receipt' instead, a week's distance breaks the match, and so does 20 metres
// of cable in place of 18, which leaves only the tape alike.
test.each([
  ['the next day with its delivery', '2026-03-10', 18, 1, 2750_00, 'told'],
  ['the next day, unless as much was bought again', '2026-03-10', 18, 1, 1250_00, 'receipt'],
  ['a week later, and as much again', '2026-03-16', 18, 1, 2750_00, undefined],
  ['the next day, of which only one thing is alike', '2026-03-10', 20, 1, 2750_00, undefined],
])('the receipt of what was ordered comes %s', (_, doc_date, qty, tapes, total, what) => {
  const {db, input, roads, book} = pocket();
  book(roads.photo({doc_date: '2026-03-09'}), input({supplier: 'База (заказ)'}));
  const [cable, tape] = input().items as [PurchaseLine, PurchaseLine];
  const items = [{...cable, qty}, {...tape, qty: tapes}]; // prettier-ignore
  const job = roads.photo({doc_date, total});
  const before = bookedBefore(db, input({doc_date, items}), getJob(db, job));
  expect(before?.what).toBe(what);
});

// The bath costs 2200000. A total of 2320000 leaves 120000 over for delivery and points to the
// order, whereas the bare price on the next day may be a second bath: one line is weaker evidence
// than two.
test.each([
  ['with its delivery is that of its order', 23_200_00, 'told'],
  ['alone may have been bought again', 22_000_00, undefined],
])('one bath on the receipt of the next day %s', (_, total, what) => {
  const {db, material, input, roads, book} = pocket();
  const bath = {material_id: material({name: 'Ванна', unit: 'шт'}), qty: 1, price: 22_000_00};
  const ordered = input({items: [bath]});
  book(roads.photo({doc_date: '2026-03-09', total: 22_000_00}), ordered);
  const job = getJob(db, roads.photo({doc_date: '2026-03-10', total}));
  expect(bookedBefore(db, {...ordered, doc_date: '2026-03-10'}, job)?.what).toBe(what);
});

test.each([
  ['its price typed from the shelf', 62_50, 'told'],
  ['another price', 40_00, 'told'],
] as const)(
  'a label that was photographed at noon is no receipt: the evening’s has it, with %s',
  (_, price, what) => {
    const {db, deps, cable, input, roads, book} = pocket();
    const id = enqueueReceipt(db, null, {photos: ['1'], mode: 'package'}, deps);
    takeJob(db, id, 0);
    // A label has no total, so the reading is settled with null. The job still counts as done, and
    // book posts it like a receipt.
    settleJob(db, id, {status: 'done', result_json: JSON.stringify({...RECEIPT, total: null})});
    const label = input({
      supplier: null,
      items: [{material_id: cable, qty: 18, price}],
      photo_uris: ['1'],
    });
    book(id, label);
    const before = bookedBefore(db, input(), getJob(db, roads.photo({doc_date: '2026-03-09'})));
    // The label's purchase comes to 18 × 6250 = 112500 or 18 × 4000 = 72000, neither of which is
    // the receipt's 125000. Although it has a photo, it is 'told', so the evening's receipt may
    // still replace it.
    expect(before).toMatchObject({what, purchases: [{total: totalToStore(label.items)}]});
  },
);

test.each([
  [true, false],
  [false, true],
])('one receipt is no purchase of his own and the customer’s: %s, %s', (first, again) => {
  const {object, input, roads, book, found} = pocket();
  const printed = {doc_date: '2026-03-09'};
  // The function reads house, which is declared on the next line. That works because it is first
  // called after the declaration has run.
  const of = (is_customer_supplied: boolean) => input({object_id: house, is_customer_supplied});
  const house = object();
  book(roads.photo(printed), of(first));
  // One paper is recognised although the entry says the opposite about who paid, and the answer
  // carries what was booked. On another day, as asked below, that difference is enough to make it
  // another purchase.
  expect(found(roads.photo(printed), of(again))).toMatchObject({is_customer_supplied: first});
  const later = {...of(again), doc_date: '2026-03-08'};
  expect(found(roads.photo({doc_date: '2026-03-08'}), later)).toBeNull();
});

// The paper has 125000. One line of 2 × 65000 = 130000 passes as that sum rounded, even in another
// shop, but a list of two materials adding up to the same 130000 doesn't. 17 × 6000 = 102000
// passes because the cable is nearly the 18 metres on the paper.
test.each<[string, Partial<PurchaseInput>, boolean]>([
  ['rounded metres', {items: [line('cable', 17, 60_00)]}, true],
  ['a round sum and no material', {items: [line('box', 2, 650_00)]}, true],
  ['more of a material for another sum', {items: [line('tape', 2, 450_00)]}, false],
  ['other material for another sum', {items: [line('box', 2, 450_00)]}, false],
  [
    'a list of other material for a round sum',
    {items: [line('tape', 10, 50_00), line('box', 4, 200_00)]},
    false,
  ],
  ['a round sum in another shop', {supplier: 'Рынок', items: [line('box', 2, 650_00)]}, true],
])('a purchase that was told with %s is asked about at its paper', (_, told, isAsked) => {
  const {db, deps, cable, tape, material, input, roads, book} = pocket();
  const cards: Record<string, string> = {cable, tape, box: material({name: 'Короб'})};
  const items = told.items!.map(line => ({...line, material_id: cards[line.material_id!]!}));
  const paper = input({doc_date: '2026-03-10'});
  book(null, input({...told, items}));
  deps.at('2026-03-10T12:00:00.000Z');
  expect(bookedBefore(db, paper, getJob(db, roads.photo())) !== null).toBe(isAsked);
});

// 130000 is a round figure for 125000. 4 × 33000 and 22 × 6000 both give 132000, about as much but
// not round, and don't count, even where the material is the same.
test.each<[string, card: string, qty: number, price: number, isAsked: boolean]>([
  ['its sum in round figures', 'box', 1, 1300_00, true],
  ['other material for about as much', 'box', 4, 330_00, false],
  ['more of its material for about as much', 'cable', 22, 60_00, false],
])('what is typed the day after a receipt may be that: %s', (_, name, qty, price, isAsked) => {
  const {cable, material, input, roads, book, found} = pocket();
  book(roads.photo({doc_date: '2026-03-09'}), input());
  const card = name === 'cable' ? cable : material({name: 'Короб'});
  const typed = {doc_date: '2026-03-10', supplier: null, items: [line(card, qty, price)]};
  expect(found(null, typed) !== null).toBe(isAsked);
});

test.each<[string, day: string, supplier: string | null, isHere: boolean, isAsked: boolean]>([
  ['in another shop, for another object', '2026-03-10', 'Рынок', false, false],
  ['a week later, for another object', '2026-03-16', null, false, false],
  ['the day after, for another object', '2026-03-10', null, false, true],
  ['a week later, for the same object', '2026-03-16', null, true, true],
])(
  'as much of a material as on a receipt, for about its sum %s',
  (_, day, shop, isHere, isAsked) => {
    const {cable, object, input, roads, book, found} = pocket();
    const [house, flat] = [object(), object()];
    book(roads.photo({doc_date: '2026-03-09'}), input({object_id: house}));
    // 18 × 6500 = 117000 lies near the receipt's 125000, and the amount is exact. Another shop
    // rules the match out; another object does so a week later but not on the next day.
    const items = [line(cable, 18, 65_00)];
    const typed = {doc_date: day, supplier: shop, object_id: isHere ? house : flat, items};
    expect(found(null, typed) !== null).toBe(isAsked);
  },
);

test.each<[string, Road | 'voice', Road | 'voice', Partial<PurchaseInput>, boolean]>([
  ['the paper of what was told the day before', 'voice', 'photo', {}, true],
  ['what was told of a paper that is booked', 'code', 'voice', {}, true],
  ['two papers', 'code', 'photo', {}, false],
  ['what was typed twice', 'by hand', 'by hand', {}, false],
  ['a purchase three days later', 'voice', 'photo', {doc_date: '2026-03-13'}, false],
])('asks of %s, rounded and without a line: %s', (_, first, again, other, isAsked) => {
  const {db, deps, cable, input, roads, book} = pocket();
  const jobOf = (road: Road | 'voice', {doc_date, items}: PurchaseInput) => {
    // The printed day and total are taken from the entry itself, so each paper agrees with what is
    // entered from it.
    if (road !== 'voice') return roads[road]({doc_date, total: totalToStore(items)});
    const context = {kind: 'voice_receipt', object_id: null, ctx: {}} as const;
    const id = enqueueJob(db, {payload_uri: null, context}, deps);
    takeJob(db, id, 0);
    settleJob(db, id, {status: 'done', result_json: JSON.stringify(RECEIPT)});
    return id;
  };
  const told = input({
    doc_date: '2026-03-10',
    items: [{material_id: cable, qty: 18, price: 60_00}],
  });
  // The told version has 18 × 6000 = 108000, no tape, and the day after the paper's. It is booked
  // first or asked about second, depending on which side was the recording.
  const [one, two] = first === 'voice' ? [told, input()] : [input(), told];
  book(jobOf(first, one), one);
  deps.at('2026-03-10T12:00:00.000Z');
  const entry = {...two, ...other};
  const job = jobOf(again, entry);
  const found = bookedBefore(db, entry, job ? getJob(db, job) : null);
  expect(found !== null).toBe(isAsked);
});

test.each<Road>(['photo', 'code'])(
  'a told purchase becomes what its paper says, read by %s, with whatever was forgotten',
  road => {
    const {db, deps, cable, input, roads, book, card} = pocket();
    book(null, input({supplier: null, items: [{material_id: cable, qty: 18, price: 60_00}]}));
    deps.at('2026-03-10T12:00:00.000Z');
    const job = roads[road]()!;
    const {what, purchases: told} = bookedBefore(db, input(), getJob(db, job))!;
    expect(what).toBe('told');
    // The told purchase is handed over by its id, and the paper's entry takes its place.
    takePaper(db, [told[0].id], input(), job, deps);
    const live = db.select().from(purchases).where(isNull(purchases.deleted_at)).all();
    expect(live).toMatchObject([{supplier: input().supplier, total: totalToStore(input().items)}]);
    // The cable must stand at 18 and not at 36: the told line is replaced by the paper's, not
    // added to.
    expect(card(cable)[0]).toBe(input().items.find(line => line.material_id === cable)!.qty);
  },
);

test('a purchase that was told twice while both recordings waited is asked about', () => {
  const {db, deps, input, book} = pocket();
  const context = {kind: 'voice_receipt', object_id: null, ctx: {}} as const;
  // Both recordings are queued before the clock moves, so the purchase is booked later than the
  // second one was made. Whoever spoke the second time could not have seen it in the books.
  const [first, again] = [1, 2].map(() => enqueueJob(db, {payload_uri: null, context}, deps));
  deps.at('2026-03-10T12:00:00.000Z');
  book(first!, input());
  expect(bookedBefore(db, input({doc_date: '2026-03-10'}), getJob(db, again!))).not.toBeNull();
});

test.each<[string, said: string, card: string, day: string, isAsked: boolean]>([
  ['of it on the next', '2026-03-10', 'cement', '2026-03-09', true],
  ['of it on the same', '2026-03-09', 'cement', '2026-03-09', false],
  ['of the next', '2026-03-10', 'cement', '2026-03-10', false],
  ['of other material on the next', '2026-03-10', 'tape', '2026-03-09', false],
])(
  'a purchase that was told is asked about once more is told %s day',
  (_, said, name, doc_date, isAsked) => {
    const {db, deps, material} = openBooks('2026-03-09T08:00:00.000Z');
    const cards: Record<string, string> = {cement: material(), tape: material({name: 'Изолента'})};
    const tell = (day: string, qty: number, card: string, bought: string) => {
      // The clock is set before the job is queued, so the job bears the day on which the purchase
      // was told. That day and the day of buying are separate columns of the table.
      deps.at(`${day}T12:00:00.000Z`);
      const context = {kind: 'voice_receipt', object_id: null, ctx: {}} as const;
      const id = enqueueJob(db, {payload_uri: null, context}, deps);
      takeJob(db, id, 0);
      const result_json = JSON.stringify({...RECEIPT, doc_date: day});
      settleJob(db, id, {status: 'done', result_json});
      return {id, input: {doc_date: bought, items: [line(cards[card]!, qty, 500_00)]}};
    };
    // The amounts are 5 and 15, so an equal amount can't be what leads to the question. It is
    // asked when the same material, bought on the same day, is told of again a day later.
    const first = tell('2026-03-09', 5, 'cement', '2026-03-09');
    const again = tell(said, 15, name, doc_date);
    // Both have waited for a network.
    deps.at('2026-03-10T18:00:00.000Z');
    postJobReceipt(db, first.id, first.input, deps);
    expect(bookedBefore(db, again.input, getJob(db, again.id)) !== null).toBe(isAsked);
  },
); // prettier-ignore

test('a purchase that is told again with one thing more or less is asked about, and a further one isn’t', () => {
  const {db, deps, material, buy} = openBooks();
  const [glue, primer] = [material({name: 'Клей'}), material({name: 'Грунтовка'})];
  buy(glue, 6, 650_00);
  const input = (...items: [string, number][]) => ({
    doc_date: '2026-03-10',
    items: items.map(([material_id, qty]) => ({material_id, qty, price: 650_00})),
  });
  const ask = (...items: [string, number][]) => bookedBefore(db, input(...items))?.what;
  const context = {kind: 'voice_receipt', object_id: null, ctx: {}} as const;
  const told = getJob(db, enqueueJob(db, {payload_uri: null, context}, deps));
  const more = input([glue, 6], [primer, 1]);
  // Only what is told again is offered to be added to the purchase.
  expect([null, told].map(job => bookedBefore(db, more, job)?.what)).toEqual(['similar', 'part']);
  // Less of the glue, or the primer that was never booked, is a further purchase.
  expect([ask([glue, 2]), ask([primer, 1])]).toEqual([undefined, undefined]);
  // Books a purchase with both materials, after which the primer alone repeats one line of it and
  // is asked about.
  buy(primer, 1, 650_00, null, {
    items: [glue, primer].map(material_id => ({material_id, qty: 1, price: 650_00})),
  });
  expect(ask([primer, 1])).toBe('similar');
});

// Distinct earlier days are what count: two of them make a habit. Two purchases on one day count
// once, and one on the entry's own day doesn't add to the habit, so both of those cases are still
// asked about.
test.each<[string, string[], string, boolean]>([
  ['a second time', ['2026-03-05'], '2026-03-09', true],
  ['a third time', ['2026-03-05', '2026-03-07'], '2026-03-09', false],
  ['each week', ['2026-02-23', '2026-03-02'], '2026-03-09', false],
  ['a second time on one of its days', ['2026-03-07', '2026-03-09'], '2026-03-09', true],
  ['twice on one day before', ['2026-03-07', '2026-03-07'], '2026-03-09', true],
])('what is typed alike %s is a habit or a repeat', (_, days, doc_date, isAsked) => {
  const {input, book, found} = pocket();
  for (const day of days) book(null, input({doc_date: day}));
  expect(found(null, input({doc_date})) !== null).toBe(isAsked);
});

test.each<[string, more: boolean, other: Partial<PurchaseInput>, price: number, isAsked: boolean]>([
  ['alone', false, {}, 180_00, true],
  ['as a line of several', true, {}, 180_00, true],
  ['in another shop', true, {supplier: 'Рынок'}, 180_00, false],
  ['for another price', true, {}, 190_00, false],
])('what was typed %s is known again under another name', (_, more, other, price, isAsked) => {
  const {db, material, buy} = openBooks();
  const [bought, again, screws] = ['Гипрок', 'Лист ГКЛ', 'Саморез'].map(name => material({name}));
  const items = [line(bought!, 24, 180_00), ...(more ? [line(screws!, 500, 2_00)] : [])];
  // The options replace the single line by a list when there is more than one thing. The screws
  // add 500 × 200 = 100000, so in that case the totals differ and the line of 24 × 18000 has to be
  // recognised by itself.
  buy(bought!, 24, 180_00, null, {supplier: 'ЭТМ', items});
  const typed = {doc_date: '2026-03-10', supplier: 'ЭТМ', items: [line(again!, 24, price)]};
  expect(bookedBefore(db, {...typed, ...other}) !== null).toBe(isAsked);
});

// One piece at an equal price is weak evidence and needs the same day as well; three pieces at
// that price are enough two days later.
test.each([
  ['one piece on another day', 1, '2026-03-12', false],
  ['one piece on its day', 1, '2026-03-10', true],
  ['several on another day', 3, '2026-03-12', true],
])(
  'of a purchase of %s another thing at that price may be a repeat: %s',
  (_, qty, day, isAsked) => {
    const {db, material, buy} = openBooks();
    const [hose, siphon] = ['Подводка', 'Сифон'].map(name => material({name}));
    buy(hose!, qty, 600_00, null, {doc_date: '2026-03-10'});
    const typed = {doc_date: day, items: [line(siphon!, qty, 600_00)]};
    expect(bookedBefore(db, typed) !== null).toBe(isAsked);
  },
);

test('packs that were told are known on a paper that counts what they hold', () => {
  const {db, material, buy, input, roads} = pocket();
  const laminate = material({name: 'Ламинат', unit: 'уп'});
  const told = buy(laminate, 8, 1200_00, null, {doc_date: '2026-03-09', source: 'voice_llm'});
  const card = {name: 'Ламинат Kronospan 2,2 м2', unit: 'м²', is_consumable: false};
  // 17.6 m² at 2.2 m² a pack make the 8 packs that were told, and 2.2 × 53636 is close to the
  // 120000 told for a pack. The line has a new card and no id, so the match must go through name,
  // amount and pack.
  const printed = {new_material: card, qty: 17.6, price: 536_36, pack: 2.2};
  const entry = input({items: [printed, {...input().items[0]!, qty: 56}]});
  // The lines come to about 943994 + 56 × 6250 = 1293994, which the paper rounds to 1294000. The
  // told packs are 960000 and only part of that, so the totals can't make the match.
  const job = getJob(db, roads.photo({doc_date: '2026-03-09', total: 12_940_00}));
  expect(bookedBefore(db, entry, job)).toMatchObject({what: 'told', purchases: [{id: told}]});
});
