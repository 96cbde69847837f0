/*
 * Checks how a told or photographed correction, or a return, finds the purchase it means, and when
 * it counts as done. The tests book purchases into fresh books, turn recognised items into lines
 * with `receiptLines` or `openForm`, and ask `correctionOf` which purchase is meant and what is to
 * stand there. `begunAt` or `withChanged` then ties a line to that purchase, and `openCorrections`
 * lists it until the purchase has been saved, moved or deleted accordingly. Order matters:
 * purchases come before the question, and the test clock is set before steps whose time is
 * compared.
 */
import {sql} from 'drizzle-orm';
import {expect, test} from 'vitest';
import {teamDrafts} from '#/db/schema/team';
import {openBooks} from '../../../tests/books/books';
import {RECEIPT, receiptItem} from '../../../tests/server/receipts';
import {kopecksToInput} from '#/domain';
import {
  deletePurchase,
  getPurchaseForEdit,
  splitPurchase,
  updatePurchase,
} from '#/ledger/buying/purchase-edits';
import {createManualPurchase} from '#/ledger/buying/purchases';
import type {JobContext} from '#/ledger/jobs/jobs';
import {addReadJob, discardJob} from '#/ledger/jobs/jobs';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {purchaseLines, withoutReturned} from '#/entry/purchase/purchase-form';
import {openForm} from '#/widgets/forms/form-state';
import {openPurchase} from '#/entry/purchase/purchase-record';
import {
  begunAt,
  boughtFirst,
  correctionOf,
  isCorrected,
  openCorrections,
  returnedOn,
  withChanged,
} from './corrected-purchase';
import {openJobReceipt} from './open-receipt';
import {readReceipt} from './read-receipt';
import type {ReceiptLine} from './receipt-lines';
import {onCard, receiptLines, takenLines} from './receipt-lines';

type Said = Parameters<typeof receiptItem>[0];

/** Sacks of 30 kilos that were bought on three days. */
function openSacks() {
  const {db, deps, material, buy} = openBooks();
  const card = {id: material({name: 'Клей', unit: 'кг'}), name: 'Клей', unit: 'кг'};
  // The tests ask as of 2026-03-07, so the 90 kilos of the 8th are never eligible: `correctionOf`
  // drops purchases dated after the day it is given. The latest one left is that of the 5th.
  const days = [
    ['2026-03-02', 60],
    ['2026-03-05', 30],
    ['2026-03-08', 90],
  ] as const;
  for (const [doc_date, qty] of days) {
    // Gives the three purchases different creation times. `returnedOn` groups versions of a
    // purchase by `created_at`, so a shared time would add separate purchases together.
    deps.at(`${doc_date}T12:00:00.000Z`);
    buy(card.id, qty, 20_00, null, {doc_date});
  }
  const say = (said: Said, corrects?: ReceiptLine['corrects']) => {
    // A price of 0 stands for no price told, so the old one is kept. `said` is spread last, so a
    // case can override any of these defaults.
    const told = {material_match: card.id, unit: 'кг', is_correction: true, price: 0, ...said};
    const item = receiptItem(told);
    const [line] = receiptLines([item], [card], false);
    // A passed `corrects` replaces the one made by `receiptLines` instead of merging with it, so
    // an old quantity read from `was_qty` is lost unless the case repeats it.
    return {...line!, ...(corrects && {corrects})};
  };
  return {
    db,
    deps,
    card,
    say,
    // Searches again on every call, so a test may change the books between two calls and see the
    // new answer.
    find: (line: ReceiptLine) => correctionOf(db, line, 'кг', '2026-03-07'),
  };
}

// The last column gives day, old and new quantity. A correction looks for the exact old quantity,
// so 60 finds the 2nd; a return looks for the latest purchase that held enough, so 40 skips the 30
// and leaves 60 - 40 = 20. Where nothing fits, as with 100 returned, the latest is offered with
// its quantity unchanged. That also happens when the unit can't be converted or a return has no
// number.
test.each<[string, Said, ReceiptLine['corrects'], [day: string, was: number, is: number]]>([
  ['the last before it', {qty: 25}, undefined, ['2026-03-05', 30, 25]],
  ['that of the quantity he names', {qty: 50, was_qty: 60}, undefined, ['2026-03-02', 60, 50]],
  ['that of which he bought none', {qty: 0, was_qty: 60}, undefined, ['2026-03-02', 60, 0]],
  ['the last, in sacks that only he can count', {qty: 2, was_qty: 1, unit: 'мешок'}, undefined, ['2026-03-05', 30, 30]], // prettier-ignore
  ['the last, where none had so much', {qty: 100}, {isReturn: true}, ['2026-03-05', 30, 30]],
  ['that of the goods', {qty: 40}, {isReturn: true}, ['2026-03-02', 60, 20]],
  ['the last, all of which went back', {qty: 30}, {isReturn: true}, ['2026-03-05', 30, 0]],
  ['the last, where he names no number', {qty: 0}, {isReturn: true}, ['2026-03-05', 30, 30]],
])('a told correction or a return means a purchase: %s', (_, said, corrects, [day, was, is]) => {
  const {say, find} = openSacks();
  const found = find(say(said, corrects))!;
  expect(found).toMatchObject({day, was, is});
  // Also holds where `was` equals `is`: those cases come back with `isOpen`, which alone keeps a
  // correction from counting as done.
  expect(isCorrected(found)).toBe(false);
});

test('goods that were told as taken back from one object come off its purchase, be there a later one elsewhere', () => {
  const {db, deps, material, object, buy} = openBooks();
  const card = {id: material({name: 'Подрозетник', unit: 'шт'}), name: 'Подрозетник', unit: 'шт'};
  const [flat, house] = [object('Мира 14'), object('Лесная 6')];
  // The older purchase goes to the flat and the later one to the house, so a search by date alone
  // would give the house for both.
  buy(card.id, 20, 18_00, flat, {doc_date: '2026-03-02'});
  buy(card.id, 30, 18_00, house, {doc_date: '2026-03-05'});
  const item = receiptItem({price: 18_00, qty: 10, material_match: card.id});
  const [line] = receiptLines([item], [card], false);
  // With a place, a purchase there with at least 10 wins over a later one elsewhere. With `null`
  // every place fits and the latest, that of the house, is taken.
  const from = (place: string | null) =>
    correctionOf(db, {...line!, corrects: {isReturn: true, place}}, 'шт', '2026-03-07')?.place;
  expect([flat, house, null].map(from)).toEqual([flat, house, house]);
  // Uses up the 20 that went to the flat. The answer must stay the same, because the search reads
  // what was bought and not what is left in stock.
  createManualWriteoff(db, {material_id: card.id, qty: 20, object_id: flat}, deps);
  expect(from(flat)).toBe(flat);
});

// The pair is the new quantity and the new price per kilo. A price without a quantity leaves the
// 30 kilos alone. A sum without price or quantity is spread over what was bought: 750.00 / 30 =
// 25.00. A price of 0 keeps the old 20.00.
test.each<[string, Said, [number, number]]>([
  ['both were wrong', {qty: 90, was_qty: 30, price: 7_00}, [90, 7_00]],
  ['only the price was', {qty: 0, price: 25_00}, [30, 25_00]],
  [
    'only the sum was, of which he tells no price',
    {qty: 0, price: null, amount: 750_00},
    [30, 25_00],
  ],
  ['the price was right', {qty: 25, price: 0}, [25, 20_00]],
])('a told price is corrected, too: %s', (_, said, [is, priced]) => {
  const {db, card, say, find} = openSacks();
  const found = find(say(said))!;
  expect(found).toMatchObject({day: '2026-03-05', was: 30, is, price: 20_00, priced});
  // The found figures are handed on as typed text, and the purchase form must open with them
  // already filled in.
  const params = {editId: found.purchase, materialId: card.id, qty: String(is)};
  const opened = openPurchase(db, {...params, price: kopecksToInput(priced)}, '2026-03-07')!;
  expect(opened.start.lines).toMatchObject([{qty: String(is), price: kopecksToInput(priced)}]);
});

test('of a coil that was wrong for one customer, what another one got is left to him', () => {
  const {db, material, object, buy} = openBooks();
  const card = {id: material({name: 'Кабель', unit: 'м'}), name: 'Кабель', unit: 'м'};
  const [shop, place] = [object(), object()];
  // The only purchase so far went to the other customer, so it is found by the last fallback
  // alone. Its 50 metres at 100.00 stay as they are and the correction is open, since the new
  // figures may not be meant for it.
  buy(card.id, 50, 100_00, shop, {doc_date: '2026-03-06'});
  const item = receiptItem({material_match: card.id, unit: 'м', qty: 100, price: 97_00});
  const [line] = receiptLines([item], [card], false);
  const found = () => correctionOf(db, {...line!, corrects: {place}}, 'м', '2026-03-07');
  expect(found()).toMatchObject({is: 50, priced: 100_00, isOpen: true});
  // Dated earlier than the coil of the shop, yet it wins because it stands at the named place. As
  // the only one there on its day it takes the new figures even though no old quantity was told.
  buy(card.id, 70, 100_00, place, {doc_date: '2026-03-02'});
  expect(found()).toMatchObject({was: 70, is: 100, priced: 97_00, isOpen: false});
});

test('what was bought for another customer than he had told keeps its quantity', () => {
  const {db, material, object, buy} = openBooks();
  const card = {id: material({name: 'Клей', unit: 'кг'}), name: 'Клей', unit: 'кг'};
  const [wrong, right] = [object(), object()];
  buy(card.id, 125, 20_00, wrong, {doc_date: '2026-03-06'});
  // A quantity of 0 with an old one of 125 can mean that nothing was bought, or only that it went
  // elsewhere; the place decides which.
  const told = {material_match: card.id, unit: 'кг', qty: 0, was_qty: 125, price: 0};
  const [line] = receiptLines([receiptItem({...told, is_correction: true})], [card], false);
  // Keeps the rest of `corrects`, above all the old quantity of 125, and changes just the place.
  const found = (place: string) =>
    correctionOf(db, {...line!, corrects: {...line!.corrects, place}}, 'кг', '2026-03-07');
  // The 125 match but lie on another object, so the 0 isn't taken for a new quantity. For the
  // object where they do lie, it is.
  expect(found(right)).toMatchObject({was: 125, is: 125, isOpen: true});
  expect(found(wrong)).toMatchObject({was: 125, is: 0, isOpen: false});
});

test('of a purchase that went to another customer as a whole, one way there mends all lines', () => {
  const {db, deps, material, object, buy} = openBooks();
  const [office, right] = [object('Офис'), object('Ленина 12')];
  const cards = ['Линолеум', 'Клей', 'Плинтус'].map(name => ({
    id: material({name}),
    name,
    unit: 'м',
  }));
  // Two purchases for the office on one day: the first holds two of the materials, the second only
  // the third.
  const items = cards.map(({id}) => ({material_id: id, qty: 12, price: 500_00}));
  buy('', 0, 0, office, {items: items.slice(0, 2), doc_date: '2026-03-05'});
  deps.at('2026-03-05T15:00:00.000Z');
  buy('', 0, 0, office, {items: items.slice(2), doc_date: '2026-03-05'});
  deps.at('2026-03-07T12:00:00.000Z');
  // No quantity, price or sum: only such lines are carried along by `withChanged` when one of them
  // goes to its purchase.
  const told = {unit: 'м', qty: 0, price: 0, amount: 0, is_correction: true};
  const said = cards.map(({id}) => receiptItem({...told, material_match: id}));
  const lines = receiptLines(said, cards, false).map(line => {
    return {...line, corrects: {...line.corrects, place: right}};
  });
  // Gives the keys of the lines that still wait, so the test sees which ones are left and not just
  // how many.
  const waiting = (of: readonly ReceiptLine[]) =>
    openCorrections(db, of, cards, '2026-03-07').map(({key}) => key);
  const found = correctionOf(db, lines[0]!, 'м', '2026-03-07')!;
  const changed = begunAt(found, lines[0]!, 'м');
  const begun = withChanged(db, lines, 0, changed, cards, '2026-03-07');
  expect(waiting(begun)).toEqual([0, 1, 2]);
  const moved = {object_id: right, doc_date: '2026-03-05', items: items.slice(0, 2)};
  updatePurchase(db, found.purchase, moved, deps);
  expect(waiting(begun)).toEqual([2]);
});

test.each([
  ['кабель с розетками не на Садовую, а на Мира взял', 'Садовая 12'],
  ['кабель с розетками не Ольге, а Виктору', 'Садовая 12'],
  ['кабель с розетками не Оле, а Виктору', 'Садовая 12'],
  ['кабель с розетками не Люсе, а Виктору', 'Садовая 12'],
  ['кабель с розетками не на склад, а на Мира', null],
])('«%s» means the purchase that stands there, until it has moved', (transcript, wrong) => {
  const {db, deps, object, material, buy} = openBooks();
  const right = object('Квартира Мира 8', {customer_name: 'Виктор'});
  const other = object('Садовая 12', {customer_name: 'Ольга'});
  const cards = ['Кабель', 'Розетка', 'Изолента'].map(name => ({name, id: material({name})}));
  const told = cards.slice(0, 2);
  // A decoy: the cable was also bought for the right object, earlier. Were the place called wrong
  // not looked at first, this purchase would be found, as it stands where the line belongs.
  buy(cards[0]!.id, 50, 89_00, right, {doc_date: '2026-03-11'});
  const lines = cards.map(({id}) => ({material_id: id, qty: 6, price: 89_00}));
  const paper = {doc_date: '2026-03-26', items: lines};
  const id = buy('', 0, 0, wrong && other, paper);
  deps.at('2026-03-26T18:00:00.000Z');
  const none = {unit: 'м', qty: 0, price: 0, amount: 0, is_correction: true};
  const items = told.map(({name, id}) => receiptItem({...none, name, material_match: id}));
  const context = {kind: 'voice_receipt', object_id: right, ctx: {}} as const;
  const before = {...RECEIPT, transcript: 'взял Оле клей', site: 'Оле (Ольге)', items: []};
  // An earlier recording without items. It must not hold the correction back as something that is
  // to be booked first.
  addReadJob(db, {created_at: deps.now()}, context, before, deps);
  const result = {...RECEIPT, doc_date: null, transcript, items};
  const opened = openJobReceipt(addReadJob(db, {created_at: deps.now()}, context, result, deps))!;
  const {fields, opened: read} = openForm(readReceipt(db, opened), opened.day)!;
  const found = correctionOf(db, fields.lines[0]!, 'м', opened.day)!;
  // `to` is set because the purchase stands at a place that he called wrong; it names the object
  // where it belongs.
  expect(found).toMatchObject({purchase: id, to: right});
  const begun = withChanged(db, fields.lines, 0, begunAt(found, fields.lines[0]!, 'м'), read.materials, opened.day); // prettier-ignore
  const waiting = () => openCorrections(db, begun, read.materials, opened.day).length;
  // Saved as it stands, it isn't where it belongs.
  const same = updatePurchase(db, id, {...paper, object_id: wrong && other}, deps);
  // The new version alone would settle both lines, but its place is still the wrong one, so `to`
  // remains and keeps them waiting.
  expect(waiting()).toBe(2);
  deps.at('2026-03-26T19:00:00.000Z');
  // Only the cable and the socket move; the tape, which he didn't name, stays behind. The lines
  // must then follow the part that holds their material.
  const parted = getPurchaseForEdit(db, same)!
    .items.slice(0, 2)
    .map(item => item.id);
  splitPurchase(db, same, parted, right, deps);
  expect(waiting()).toBe(0);
});

test('a material that stands on two lines is corrected as a whole', () => {
  const {db, deps, material} = openBooks();
  const glue = material();
  const line = {material_id: glue, qty: 5, price: 300_00};
  // The two lines hold 10 together. Opened with 5, the form must show one line of 5, or the second
  // would stay beside it and the total would be wrong.
  const editId = createManualPurchase(db, {doc_date: '2026-03-02', items: [line, line]}, deps);
  const opened = openPurchase(db, {editId, materialId: glue, qty: '5'}, '2026-03-07')!;
  expect(opened.start.lines).toMatchObject([{qty: '5'}]);
});

test('sacks that are corrected or given back count as their card does', () => {
  const {card, find} = openSacks();
  const say = (said: Said) => {
    const item = receiptItem({
      material_match: card.id,
      unit: 'мешка',
      is_correction: true,
      ...said,
    });
    // The card knows a pack of 30 kilos, so sacks can be counted here, unlike on the plain card of
    // `openSacks`.
    return receiptLines([item], [{...card, packs: [{name: 'Клей', qty: 30, pack: 30}]}], false)[0]!;
  };
  // Two sacks are 60 kilos, which finds the purchase of the 2nd, and three make 90.
  expect(find(say({qty: 3, was_qty: 2}))).toMatchObject({day: '2026-03-02', was: 60, is: 90});
  // The price of a sack becomes that of a kilo: 750.00 / 30 = 25.00.
  expect(find(say({qty: 0, price: 750_00}))).toMatchObject({was: 30, is: 30, priced: 25_00});
  // Four sacks would be 120 kilos, which no purchase has. An old quantity that fits nothing must
  // not let the new one through, so the latest is shown unchanged and open.
  expect(find(say({qty: 6, was_qty: 4}))).toMatchObject({isOpen: true, was: 30, is: 30});
  // Two sacks given back are 60 kilos. The 30 of the 5th are too few, so all of the purchase of
  // the 2nd went back.
  expect(find({...say({qty: 2}), corrects: {isReturn: true}})).toMatchObject({was: 60, is: 0});
});

test('a price that is corrected per sack is that of the sack again on a card that counts sacks', () => {
  const sacks = {id: 'sacks', name: 'Затирка', unit: 'шт'};
  const packs = [{name: 'Клей', qty: 25, pack: 25}];
  const kilos = {id: 'kilos', name: 'Клей', unit: 'кг', avg_price: 200_00, packs};
  const told = {unit: 'мешок', qty: 0, price: 500_00, is_correction: true};
  const [line] = receiptLines([receiptItem({...told, material_match: 'kilos'})], [kilos], false);
  // 500.00 for a sack of 25 kilos is 20.00 a kilo. Moved to the card that counts pieces, the line
  // must get the 500.00 back, while the quantity stays 0 since none was told.
  expect(line).toMatchObject({qty: '0', price: '20'});
  expect(onCard(line!, 'sacks', [sacks, kilos])).toMatchObject({qty: '0', price: '500'});
});

test('what corrects a purchase is none, and waits until that has the new quantity', () => {
  const {db, card, say, find} = openSacks();
  const line = say({qty: 25});
  const {purchase} = find(line)!;
  // A correction must not be booked as a purchase of its own, or the 25 kilos would be added to
  // the 30.
  expect(takenLines([line])).toEqual([]);
  const waiting = (qty: string) => {
    // Once tied to a purchase, the quantity of a line is what should stand there. The purchase has
    // 30, so 25 waits and 30 is done.
    const begun = {...line, qty, corrects: {purchase}};
    return openCorrections(db, [begun], [card], '2026-03-07').length;
  };
  expect([waiting('25'), waiting('30')]).toEqual([1, 0]);
});

// Both come out as 0 of 30. The second names a place that the purchase hasn't got, but it was
// booked to no object, so that doesn't stop the 0.
test.each<[string, Said, ReceiptLine['corrects']]>([
  ['went back as a whole', {qty: 30}, {isReturn: true}],
  ['was never made', {qty: 0, was_qty: 30}, {was: 30, place: 'site'}],
])('a purchase that %s waits until it is deleted', (_, said, corrects) => {
  const {db, deps, card, say, find} = openSacks();
  const line = say(said, corrects);
  const found = find(line)!;
  const gone = begunAt(found, line, 'кг');
  const waiting = () => openCorrections(db, [gone], [card], '2026-03-07').length;
  expect(waiting()).toBe(1);
  // With the purchase gone, its quantity counts as 0, which is what the line asks for.
  deletePurchase(db, found.purchase, deps);
  expect(waiting()).toBe(0);
});

test('a line that went back whole is corrected once its purchase stands without it', () => {
  const {db, deps, material, buy} = openBooks();
  const [paper, glue] = ['Обои', 'Клей'].map(name => ({id: material({name}), name, unit: 'шт'}));
  const items = [paper!, glue!].map(({id}) => ({material_id: id, qty: 3, price: 900_00}));
  buy('', 0, 0, null, {items, doc_date: '2026-03-05'});
  const [read] = receiptLines([receiptItem({qty: 3, material_match: paper!.id})], [paper!], false);
  const back = {...read!, corrects: {isReturn: true}};
  // Three of three went back, so `is` is 0 for the wallpaper, while the glue of the same purchase
  // must stay.
  const {purchase, is, priced} = correctionOf(db, back, 'шт', '2026-03-07')!;
  const params = {editId: purchase, materialId: paper!.id, qty: String(is)};
  const {start} = openPurchase(db, {...params, price: kopecksToInput(priced)}, '2026-03-07')!;
  // The form opens with the wallpaper at 0; that line has to be dropped before saving, so only the
  // glue is left.
  const left = purchaseLines(withoutReturned(start.lines), false)!;
  expect(left).toMatchObject([{material_id: glue!.id, qty: 3}]);
  // From here on the quantity is what is left, 0, and no longer the 3 that went back.
  const gone = {...back, qty: String(is), corrects: {purchase}};
  const waiting = () => openCorrections(db, [gone], [paper!], '2026-03-07').length;
  expect(waiting()).toBe(1);
  // The new version has no wallpaper. The line still counts as corrected, since a material missing
  // from the purchase is taken as 0.
  updatePurchase(db, purchase, {doc_date: '2026-03-05', items: left}, deps);
  expect(waiting()).toBe(0);
});

test('what was taken off its purchase already is known when its paper is photographed', () => {
  const {db, deps, card, say, find} = openSacks();
  const back = (qty: number) => say({qty}, {isReturn: true});
  // The day is that of the photographed paper: a removal counts from that day on, not before it.
  const known = (qty: number, day = '2026-03-10') => returnedOn(db, back(qty), day);
  // Saves the latest purchase with the given quantity under its old date. The difference to the
  // version before is what was taken off.
  const leave = (qty: number) => {
    const {purchase, day: doc_date} = find(back(1))!;
    const items = [{material_id: card.id, qty, price: 20_00}];
    updatePurchase(db, purchase, {doc_date, items}, deps);
  };
  expect(known(10)).toBeNull();
  deps.at('2026-03-10T12:00:00.000Z');
  leave(20);
  // From 30 to 20 means 10 were taken off on the 10th. The 20 that are left must not be mistaken
  // for a return.
  expect([10, 20].map(qty => known(qty))).toEqual(['2026-03-10', null]);
  deps.at('2026-03-11T12:00:00.000Z');
  leave(15);
  // Each version is compared with the next one: 30 - 20 = 10 on the 10th, 20 - 15 = 5 on the 11th.
  expect([10, 5].map(qty => known(qty))).toEqual(['2026-03-10', '2026-03-11']);
  // Those 10 went on the 10th, before this paper's day, so they belong to another return.
  expect(known(10, '2026-03-11')).toBeNull();
  deps.at('2026-03-11T15:00:00.000Z');
  deletePurchase(db, find(back(1))!.purchase, deps);
  // A deleted purchase has no later version, so the whole of its last 15 counts as taken off.
  expect(known(15)).toBe('2026-03-11');
});

test.each<[string, told: 'alone' | 'with work' | 'on paper', name: string, isMeant: boolean]>([
  ['told by itself', 'alone', 'Кабель 3х1,5', true],
  ['told beside the work', 'with work', 'Кабель 3х1,5', true],
  ['photographed', 'on paper', 'Кабель 3х1,5', true],
  ['told of another cable', 'with work', 'Кабель 3х2,5', false],
])('a correction waits for what was %s, and takes no older purchase', (_, told, name, isMeant) => {
  const {db, deps, object, material, buy} = openBooks();
  const dacha = object('Дача');
  const cards = ['Кабель 3х1,5', 'Кабель 3х2,5'].map(name => ({name, id: material({name})}));
  // An older purchase with exactly the 200 metres that the correction names. It would be taken at
  // once if the unbooked recording of the morning weren't asked first.
  buy(cards[0]!.id, 200, 50_00, null, {doc_date: '2026-03-01'});
  const read = (kind: JobContext['kind'], result: object) => {
    const context = {kind, object_id: dacha, ctx: {}} as const;
    return addReadJob(db, {created_at: deps.now()}, context, result, deps);
  };
  const material_match = cards.find(card => card.name === name)!.id;
  const items = [receiptItem({name, material_match, qty: 200, unit: 'м', price: 60_00})];
  const day = {transcript: '', items: [], writeoffs: [], buys: [], warnings: []};
  deps.at('2026-03-10T08:00:00.000Z');
  // What was bought beside work lies one level deeper, under `bought`, and must be found there as
  // well as in a plain receipt.
  const before =
    told === 'with work'
      ? read('voice_output', {...day, bought: [{words: 'взял две бухты', items}]})
      : read(told === 'alone' ? 'voice_receipt' : 'receipt', {...RECEIPT, items});
  deps.at('2026-03-10T10:00:00.000Z');
  const more = {is_correction: true, was_qty: 200, qty: 300, unit: 'м', price: 0};
  const wrong = receiptItem({...more, name: cards[0]!.name, material_match: cards[0]!.id});
  const correcting = read('voice_receipt', {...RECEIPT, items: [wrong]});
  const opened = openJobReceipt(correcting)!;
  const [line] = openForm(readReceipt(db, opened), opened.day)!.fields.lines;
  // Never both: as long as something told before is to be booked first, `correctionOf` gives
  // nothing.
  const found = () => [boughtFirst(db, line!)?.id, correctionOf(db, line!, 'м', opened.day)?.day];
  expect(found()).toEqual(isMeant ? [before.id, undefined] : [undefined, '2026-03-01']);
  buy(cards[0]!.id, 200, 60_00, dacha, {doc_date: '2026-03-10'});
  // Once the earlier recording is out of the way, the correction must find the purchase of the
  // 10th and no longer that of the 1st.
  discardJob(db, before.id, deps);
  expect(found()).toEqual([undefined, '2026-03-10']);
});

test('the total of a day waits for the part of it that was told before', () => {
  const {db, deps, object, material, buy} = openBooks();
  const [dacha, pipe] = [object('Дача'), material({name: 'Гофра'})];
  const tell = (hour: string, qty: number, more = {}) => {
    deps.at(`2026-03-10T${hour}:00:00.000Z`);
    const line = {name: 'Гофра', material_match: pipe, unit: 'м', price: 15_00, ...more};
    const result = {...RECEIPT, items: [receiptItem({...line, qty})]};
    const context = {kind: 'voice_receipt', object_id: dacha, ctx: {}} as const;
    return addReadJob(db, {created_at: deps.now()}, context, result, deps);
  };
  const part = tell('09', 50);
  const opened = openJobReceipt(tell('18', 100, {is_total: true}))!;
  const [line] = openForm(readReceipt(db, opened), opened.day)!.fields.lines;
  const found = () => correctionOf(db, line!, 'м', opened.day);
  // The 50 told in the morning aren't booked yet, so the evening's total has nothing to correct
  // and points to that recording.
  expect([boughtFirst(db, line!)?.id, found()]).toEqual([part.id, null]);
  discardJob(db, part.id, deps);
  // Still nothing, but for another reason: the recording is gone and no purchase of this material
  // exists.
  expect(found()).toBeNull();
  buy(pipe, 50, 15_00, dacha, {doc_date: opened.day});
  // The total replaces the part: 100 is to stand there, not 50 + 100.
  expect(found()).toMatchObject({was: 50, is: 100});
});

test('a correction of a purchase that its owner has accepted waits for him, and shows what stands there', () => {
  const {db, material, buy, crewObject} = openBooks();
  const card = {id: material(), name: 'Кабель', unit: 'м'};
  buy(card.id, 10, 60_00, crewObject(), {doc_date: '2026-03-05'});
  const hear = (srv: object) => {
    // The inner `json()` stores an object; without it `json_set` would write the text as a string,
    // and its fields couldn't be read.
    const body = sql`json_set(${teamDrafts.body}, '$.srv', json(${JSON.stringify(srv)}))`;
    // Has no condition and so changes all drafts, which is enough as the test books a single
    // purchase.
    db.update(teamDrafts).set({status: 'applied', body}).run();
  };
  hear({owner_rev: 0});
  const told = receiptItem({qty: 7, was_qty: 10, unit: 'м', price: 0, material_match: card.id, is_correction: true}); // prettier-ignore
  const [line] = receiptLines([told], [card], false);
  const found = correctionOf(db, line!, 'м', '2026-03-07')!;
  const figures = {editId: found.purchase, materialId: card.id, qty: String(found.is)};
  // The form is asked for 7 but shows the 10 that stand there, because an accepted purchase can't
  // simply be changed.
  expect(openPurchase(db, figures, '2026-03-07')!.start.lines).toMatchObject([{qty: '10'}]);
  const gone = begunAt(found, line!, 'м');
  const waiting = () => openCorrections(db, [gone], [card], '2026-03-07').length;
  expect(waiting()).toBe(1);
  hear({owner_rev: 0, unaccept_requested_at: '2026-03-07T16:00:00.000Z'});
  // The purchase still has its 10. The line stops waiting because he has asked for the acceptance
  // to be undone, and the next step is the owner's.
  expect(waiting()).toBe(0);
});
