/*
 * Checks that a remark such as "the receipt was not for Лена but for Андрей" leads to the purchase
 * already booked and not to a new one. The told sum goes through recognition into a job, the job
 * is opened as a receipt form, and its first line is looked up in the books. The purchase is then
 * moved or deleted in the ledger, and the same job must count as corrected without being told
 * again.
 */
import {expect, test} from 'vitest';
import {deletePurchase, updatePurchase} from '#/ledger/buying/purchase-edits';
import {addReadJob} from '#/ledger/jobs/jobs';
import type {ToldSum} from '#/ledger/jobs/voice-output-result';
import {VoiceOutputResultSchema} from '#/ledger/jobs/voice-output-result';
import {boughtApart} from '#/recognition/voice/bought-days';
import {siteOfMoney} from '#/recognition/voice/other-object';
import {formOf, toldMoney} from '#/recognition/voice/told-money';
import {openForm} from '#/widgets/forms/form-state';
import {openBooks} from '../../../tests/books/books';
import {RECEIPT, receiptItem} from '../../../tests/server/receipts';
import {correctionOf, isCorrected} from './corrected-purchase';
import {openJobReceipt} from './open-receipt';
import {readReceipt} from './read-receipt';

const [BEFORE, DAY, NEXT] = ['2026-03-09', '2026-03-10', '2026-03-11'];

/** Two receipts of Лена's object stand there, and the next day he tells of one that is Андрей's. */
function openMisplaced() {
  // The shared `hour` keeps the bookings apart in time: the three receipts fall at 10, 11 and 12
  // o'clock, and the first `move` at 18 o'clock the next day, after he has told of it at 15. The
  // last receipt, 6 pieces at 460 ₽ for Лена on 10 March, is the misplaced one. The other two are
  // decoys, one from the day before and one that is Андрей's already.
  const {db, deps, object, material, buy} = openBooks();
  const hers = object('Мира 4', {customer_name: 'Лена'});
  const his = object('Садовая 9', {customer_name: 'Андрей'});
  const card = material({name: 'Ротбанд'});
  let hour = 10;
  const photograph = (doc_date: string, price: number, place = hers) => {
    deps.at(`${doc_date}T${hour++}:00:00.000Z`);
    return buy(card, 6, price, place, {doc_date});
  };
  photograph(BEFORE, 100_00);
  photograph(DAY, 50_00, his);
  const id = photograph(DAY, 460_00);
  deps.at(`${NEXT}T15:00:00.000Z`);
  const move = (purchase: string, object_id: string) => {
    const items = [{material_id: card, qty: 6, price: 460_00}];
    deps.at(`${NEXT}T${5 + hour++}:00:00.000Z`);
    return updatePurchase(db, purchase, {doc_date: DAY, items, object_id}, deps);
  };
  /** Beside the day's work; null where it is to be entered as a new one. */
  const tell = (one: ToldSum) => {
    const answer = {transcript: '', items: [], writeoffs: [], buys: [], warnings: []};
    const result = VoiceOutputResultSchema.parse({...answer, bought: [one]});
    const [entry] = toldMoney(db, result, 'bought', {day: NEXT, objectId: his}, {});
    if (formOf(entry!, 'bought') !== 'amended') return null;
    const object_id = siteOfMoney(db, 'bought', entry!, {id: his})?.id ?? null;
    const said = {created_at: deps.now(), result_json: null};
    return boughtApart(db, said, entry!, {object_id, date: entry!.date}, deps);
  };
  const meant = (job: ReturnType<typeof tell>) => {
    const opened = openJobReceipt(job)!;
    const [line] = openForm(readReceipt(db, opened), opened.day)!.fields.lines;
    return correctionOf(db, line!, 'шт', opened.day);
  };
  return {db, deps, hers, his, id, photograph, move, tell, meant};
}

const paper = {name: 'чек', material_match: null, unit: '', amount: 0, is_correction: true};
const words = 'Чек вчера был не Лене, а Андрею';

// Each case takes away or garbles one clue, and the search must still reach the same purchase on
// 10 March with Андрей's object as its destination. The told sum of 2760 ₽ is 6 × 460 ₽, so it
// agrees with the misplaced receipt.
test.each<[string, Partial<ToldSum>]>([
  ['no line', {items: []}],
  ['a line for it', {items: [{...paper, qty: 0}]}],
  ['a line that counts it', {items: [{...paper, qty: 1, is_correction: false}]}],
  ['no object', {items: [], site: null}],
  ['no day', {items: [], day: null}],
  ['a name that nobody bears', {items: [], words: 'Чек вчера был не Люсе, а Андрею'}],
  ['its sum', {items: [], sum: 2760_00}],
])(
  'a receipt that was for another customer is the one that stands there, told with %s',
  (_, said) => {
    const {his, id, move, tell, meant} = openMisplaced();
    const job = tell({words, day: DAY, site: 'у Андрея', ...said});
    expect(meant(job)).toMatchObject({purchase: id, day: DAY, to: his, isOpen: true});
    move(id, his);
    expect(isCorrected(meant(job)!)).toBe(true);
  },
);

test('of two receipts he finds the wrong one himself, and the other is left alone', () => {
  // Booking another receipt sets the clock back to 10 March, so it has to be put forward again
  // before he tells. Now two of Лена's receipts stand on that day, and nothing in his words
  // decides between them, so the lookup gives null.
  const {deps, hers, his, id, photograph, move, tell, meant} = openMisplaced();
  photograph(DAY, 300_00);
  deps.at(`${NEXT}T15:00:00.000Z`);
  const job = tell({words, day: DAY, site: 'у Андрея', items: []});
  expect(meant(job)).toBeNull();
  // An edit that leaves the purchase with Лена settles nothing. The id that `updatePurchase`
  // returns is the one to go on with, so the second move uses `same` and not `id`.
  const same = move(id, hers);
  expect(meant(job)).toBeNull();
  move(same, his);
  expect(isCorrected(meant(job)!)).toBe(true);
});

test('a misplaced receipt that was deleted is corrected', () => {
  const {db, deps, id, tell, meant} = openMisplaced();
  const job = tell({words, day: DAY, site: 'у Андрея', items: []});
  deps.at(`${NEXT}T19:00:00.000Z`);
  deletePurchase(db, id, deps);
  expect(isCorrected(meant(job)!)).toBe(true);
});

// The opposite boundary: null from `tell` means that the entry is not an amendment. A named
// material or a sum of 3000 ₽ that differs from the 2760 ₽ booked makes it a purchase of its own,
// even with both customers named.
test.each<[string, ToldSum]>([
  ['names nobody', {words: 'в Леруа заехал', items: []}],
  ['names material', {words: 'плитку взял не Лене, а Андрею', items: [{...paper, name: 'Плитка', qty: 5, is_correction: false}]}], // prettier-ignore
  ['has another sum', {words: 'в Леруа три тысячи, не Лене, а Андрею', sum: 3000_00, items: []}],
])('what was bought is new where he %s', (_, said) => {
  expect(openMisplaced().tell(said)).toBeNull();
});

test('a misplaced receipt is found that was told by itself', () => {
  const {db, deps, his, id, meant} = openMisplaced();
  const context = {kind: 'voice_receipt', object_id: his, ctx: {}} as const;
  const tell = (items: object[]) => {
    const result = {...RECEIPT, total: null, doc_date: DAY, transcript: words, items};
    return addReadJob(db, {created_at: deps.now()}, context, result, deps);
  };
  // A dictated receipt may come back with no lines, or with the paper itself read as one unpriced
  // line. Both must lead to the same purchase, and the object of the job is where it should go.
  for (const items of [[], [receiptItem({...paper, qty: 1, price: null})]]) {
    expect(meant(tell(items))).toMatchObject({purchase: id, to: his});
  }
});
