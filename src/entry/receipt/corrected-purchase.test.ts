import {expect, test} from 'vitest';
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
import {purchaseLines, purchaseTotal, withoutReturned} from '#/entry/purchase/purchase-form';
import {deleteWithUndo, flushPendingDelete} from '#/ui/undo/pending-delete';
import {followBooks, openForm} from '#/widgets/forms/form-state';
import {openPurchase} from '#/entry/purchase/purchase-record';
import {
  begunAt,
  boughtFirst,
  boughtOfTotal,
  correctionOf,
  isCorrected,
  openCorrections,
  returnedOn,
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
  const days = [
    ['2026-03-02', 60],
    ['2026-03-05', 30],
    ['2026-03-08', 90],
  ] as const;
  for (const [doc_date, qty] of days) {
    deps.at(`${doc_date}T12:00:00.000Z`);
    buy(card.id, qty, 20_00, null, {doc_date});
  }
  const say = (said: Said, corrects?: ReceiptLine['corrects']) => {
    const told = {material_match: card.id, unit: 'кг', is_correction: true, price: 0, ...said};
    const item = receiptItem(told);
    const [line] = receiptLines([item], [card], false);
    return {...line!, ...(corrects && {corrects})};
  };
  return {
    db,
    deps,
    card,
    say,
    find: (line: ReceiptLine) => correctionOf(db, line, 'кг', '2026-03-07'),
  };
}

test.each<[string, Said, ReceiptLine['corrects'], [day: string, was: number, is: number]]>([
  ['the last before it', {qty: 25}, undefined, ['2026-03-05', 30, 25]],
  ['that of the quantity he names', {qty: 50, was_qty: 60}, undefined, ['2026-03-02', 60, 50]],
  ['that of which he bought none', {qty: 0, was_qty: 60}, undefined, ['2026-03-02', 60, 0]],
  ['the last, in sacks', {qty: 2, was_qty: 1, unit: 'мешок'}, undefined, ['2026-03-05', 30, 60]],
  ['that of the goods', {qty: 40}, {isReturn: true}, ['2026-03-02', 60, 20]],
  ['the last, all of which went back', {qty: 30}, {isReturn: true}, ['2026-03-05', 30, 0]],
  ['the last, where he names no number', {qty: 0}, {isReturn: true}, ['2026-03-05', 30, 30]],
])('a told correction or a return means a purchase: %s', (_, said, corrects, [day, was, is]) => {
  const {say, find} = openSacks();
  const found = find(say(said, corrects))!;
  expect(found).toMatchObject({day, was, is});
  expect(isCorrected(found)).toBe(false);
});

test.each<[string, Said, day: string | null]>([
  ['at the price he names', {qty: 3, price: 1850_00}, '2026-03-01'],
  ['of which so much is left', {qty: 3}, '2026-03-02'],
  ['with so much, whatever he names', {qty: 9, price: 1900_00}, '2026-03-03'],
])(
  'of several purchases goods went back from that %s, never from what a customer brought',
  (_, said, day) => {
    const {db, deps, material, object, buy} = openBooks();
    const [site, paper] = [
      object(),
      {id: material({name: 'Обои', unit: 'шт'}), name: 'Обои', unit: 'шт'},
    ];
    const back = () => {
      const [line] = receiptLines(
        [receiptItem({price: 0, ...said, material_match: paper.id})],
        [paper],
        false,
      );
      return correctionOf(db, {...line!, corrects: {isReturn: true}}, 'шт', '2026-03-07');
    };
    buy(paper.id, 12, 0, site, {doc_date: '2026-03-04', is_customer_supplied: true});
    expect(back()).toBeNull();
    buy(paper.id, 8, 1850_00, site, {doc_date: '2026-03-01'});
    buy(paper.id, 8, 1900_00, null, {doc_date: '2026-03-02'});
    buy(paper.id, 10, 1700_00, site, {doc_date: '2026-03-03'});
    createManualWriteoff(db, {material_id: paper.id, qty: 28, object_id: site}, deps);
    expect(back()?.day).toBe(day);
  },
);

test('goods that were told as taken back from one object come off its purchase, be there a later one elsewhere', () => {
  const {db, deps, material, object, buy} = openBooks();
  const card = {id: material({name: 'Подрозетник', unit: 'шт'}), name: 'Подрозетник', unit: 'шт'};
  const [flat, house] = [object('Мира 14'), object('Лесная 6')];
  buy(card.id, 20, 18_00, flat, {doc_date: '2026-03-02'});
  buy(card.id, 30, 18_00, house, {doc_date: '2026-03-05'});
  const item = receiptItem({price: 18_00, qty: 10, material_match: card.id});
  const [line] = receiptLines([item], [card], false);
  const from = (place: string | null) =>
    correctionOf(db, {...line!, corrects: {isReturn: true, place}}, 'шт', '2026-03-07')?.place;
  expect([flat, house, null].map(from)).toEqual([flat, house, house]);
  createManualWriteoff(db, {material_id: card.id, qty: 20, object_id: flat}, deps);
  expect(from(flat)).toBe(flat);
});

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
  const params = {editId: found.purchase, materialId: card.id, qty: String(is)};
  const opened = openPurchase(db, {...params, price: kopecksToInput(priced)}, '2026-03-07')!;
  expect(opened.start.lines).toMatchObject([{qty: String(is), price: kopecksToInput(priced)}]);
});

test.each<[string, is: number, was: number, [was: number, is: number] | null]>([
  ['lowers the last', 90, 120, [90, 60]],
  ['raises the last', 130, 120, [90, 100]],
  ['leaves nothing of the last', 30, 120, [90, 0]],
  ['is none that a purchase happens to have', 30, 200, null],
])(
  'the sum of a day that was bought in two parts is corrected: it %s',
  (_, qty, was_qty, found) => {
    const {db, deps, card, say, find} = openSacks();
    const items = [{material_id: card.id, qty: 90, price: 20_00}];
    createManualPurchase(db, {doc_date: '2026-03-05', items}, deps);
    const {was, is} = find(say({qty, was_qty})) ?? {};
    expect(found ? [was, is] : was).toEqual(found ?? undefined);
  },
);

test('of two places that got as much on one day, the one that he names is corrected', () => {
  const {db, deps, material, object, buy} = openBooks();
  const card = {id: material({name: 'Кабель', unit: 'м'}), name: 'Кабель', unit: 'м'};
  const [day, site] = ['2026-03-05', object()];
  for (const [hour, place] of [null, site, null].entries()) {
    deps.at(`${day}T1${hour}:00:00.000Z`);
    buy(card.id, place ? 100 : 50, 90_00, place, {doc_date: day});
  }
  const item = receiptItem({material_match: card.id, unit: 'м', qty: 150, price: 0});
  const [line] = receiptLines([item], [card], false);
  for (const [place, is] of [
    [null, 100],
    [site, 150],
  ] as const) {
    // prettier-ignore
    const was = boughtOfTotal(db, line!, day, place);
    const found = correctionOf(db, {...line!, corrects: {was, place}}, 'м', day);
    expect([was, found]).toMatchObject([100, {place, is, isMisplaced: false}]);
  }
});

test.each([
  ['the day before is none of it', '2026-03-06', undefined],
  ['that day may be misplaced', '2026-03-07', {was: 50, is: 100, isMisplaced: true}],
])('of a coil that was wrong for one customer, what another one got %s', (_, doc_date, right) => {
  const {db, material, object, buy} = openBooks();
  const card = {id: material({name: 'Кабель', unit: 'м'}), name: 'Кабель', unit: 'м'};
  const [shop, place] = [object(), object()];
  buy(card.id, 50, 100_00, shop, {doc_date});
  const item = receiptItem({material_match: card.id, unit: 'м', qty: 100, price: 97_00});
  const [line] = receiptLines([item], [card], false);
  const found = () => correctionOf(db, {...line!, corrects: {place}}, 'м', '2026-03-07');
  expect(found() ?? undefined).toEqual(right && expect.objectContaining(right));
  buy(card.id, 70, 100_00, null, {doc_date: '2026-03-06'});
  expect(found()?.was).toBe(right?.was ?? 70);
});

test('a material that stands on two lines is corrected as a whole', () => {
  const {db, deps, material} = openBooks();
  const glue = material();
  const line = {material_id: glue, qty: 5, price: 300_00};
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
    return receiptLines([item], [{...card, packs: [{name: 'Клей', qty: 30, pack: 30}]}], false)[0]!;
  };
  expect(find(say({qty: 3, was_qty: 2}))).toMatchObject({day: '2026-03-02', was: 60, is: 90});
  expect(find(say({qty: 0, price: 750_00}))).toMatchObject({was: 30, is: 30, priced: 25_00});
  expect(find(say({qty: 6, was_qty: 4}))).toBeNull();
  expect(find({...say({qty: 2}), corrects: {isReturn: true}})).toMatchObject({was: 60, is: 0});
});

test('what went back to the shop since stays there where the number that was bought is corrected', () => {
  const {db, deps, card, say, find} = openSacks();
  const {purchase} = find(say({qty: 25}))!;
  deps.at('2026-03-09T12:00:00.000Z');
  const items = [{material_id: card.id, qty: 25, price: 20_00}];
  const left = updatePurchase(db, purchase, {doc_date: '2026-03-05', items}, deps);
  const line = say({qty: 33, was_qty: 30});
  expect(find(line)).toMatchObject({purchase: left, was: 25, is: 28});
  expect(find(say({qty: 33, was_qty: 31}))).toBeNull();
});

test('a price that is corrected per sack is that of the sack again on a card that counts sacks', () => {
  const sacks = {id: 'sacks', name: 'Затирка', unit: 'шт'};
  const packs = [{name: 'Клей', qty: 25, pack: 25}];
  const kilos = {id: 'kilos', name: 'Клей', unit: 'кг', avg_price: 200_00, packs};
  const told = {unit: 'мешок', qty: 0, price: 500_00, is_correction: true};
  const [line] = receiptLines([receiptItem({...told, material_match: 'kilos'})], [kilos], false);
  expect(line).toMatchObject({qty: '0', price: '20'});
  expect(onCard(line!, 'sacks', [sacks, kilos])).toMatchObject({qty: '0', price: '500'});
});

test('what corrects a purchase is none, and waits until that has the new quantity', () => {
  const {db, card, say, find} = openSacks();
  const line = say({qty: 25});
  const {purchase} = find(line)!;
  expect(takenLines([line])).toEqual([]);
  const waiting = (qty: string) => {
    const begun = {...line, qty, corrects: {purchase}};
    return openCorrections(db, [begun], [card], '2026-03-07').length;
  };
  expect([waiting('25'), waiting('30')]).toEqual([1, 0]);
});

test('a purchase that was told for another object waits until it lies where he says', () => {
  const {db, deps, material, object, buy} = openBooks();
  const glue = {id: material({name: 'Клей', unit: 'уп'}), name: 'Клей', unit: 'уп'};
  const [office, flat] = [object(), object()];
  const [doc_date, items] = ['2026-03-26', [{material_id: glue.id, qty: 3, price: 330_00}]];
  const wrong = buy(glue.id, 3, 330_00, office, {doc_date});
  const say = (qty: number, corrects: ReceiptLine['corrects']) => {
    const told = receiptItem({qty, price: 0, unit: 'уп', material_match: glue.id});
    return {...receiptLines([told], [glue], false)[0]!, corrects};
  };
  const waiting = (line: ReceiptLine) => openCorrections(db, [line], [glue], doc_date).length;
  for (const qty of [3, 0]) {
    expect([flat, office].map(place => waiting(say(qty, {place})))).toEqual([1, 0]);
  }
  buy(glue.id, 3, 330_00, flat, {doc_date});
  const {purchase, isMisplaced} = correctionOf(db, say(0, {place: flat}), 'уп', doc_date)!;
  expect(purchase).toBe(wrong);
  const begun = say(3, {purchase, isMisplaced, place: flat});
  expect(waiting(begun)).toBe(1);
  const params = {editId: purchase, place: flat};
  expect(openPurchase(db, params, doc_date)!.start.place).toBe(flat);
  deps.at('2026-03-27T11:00:00.000Z');
  // Saved where it was, nothing is corrected.
  const same = updatePurchase(db, purchase, {doc_date, object_id: office, items}, deps);
  expect(waiting(begun)).toBe(1);
  deps.at('2026-03-27T12:00:00.000Z');
  updatePurchase(db, same, {doc_date, object_id: flat, items}, deps);
  expect(waiting(begun)).toBe(0);
});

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
  deletePurchase(db, found.purchase, deps);
  expect(waiting()).toBe(0);
});

test('what one purchase lacks of the goods that went back is taken off the next', () => {
  const {db, deps, card, say, find} = openSacks();
  const back = {...say({qty: 70}), corrects: {isReturn: true}};
  const waiting = (line: ReceiptLine) => openCorrections(db, [line], [card], '2026-03-07').length;
  const first = find(back)!;
  expect(first).toMatchObject({day: '2026-03-05', was: 30, is: 0, left: 40});
  const begun = begunAt(first, back, 'кг');
  expect(find(begun)).toMatchObject({purchase: first.purchase, is: 0});
  const remove = () => deletePurchase(db, first.purchase, deps);
  deleteWithUndo(`purchase-${first.purchase}`, '', remove, () => {});
  const second = find(begun)!;
  expect(second).toMatchObject({day: '2026-03-02', was: 60, is: 20, left: 0});
  flushPendingDelete();
  expect(find(begun)).toEqual(second);
  const going = begunAt(second, begun, 'кг');
  expect([begun, going].map(waiting)).toEqual([1, 1]);
  const items = [{material_id: card.id, qty: 20, price: 20_00}];
  updatePurchase(db, second.purchase, {doc_date: '2026-03-02', items}, deps);
  expect(waiting(going)).toBe(0);
});

test('a line that went back whole is corrected once its purchase stands without it', () => {
  const {db, deps, material, buy} = openBooks();
  const [paper, glue] = ['Обои', 'Клей'].map(name => ({id: material({name}), name, unit: 'шт'}));
  const items = [paper!, glue!].map(({id}) => ({material_id: id, qty: 3, price: 900_00}));
  buy('', 0, 0, null, {items, doc_date: '2026-03-05'});
  const [read] = receiptLines([receiptItem({qty: 3, material_match: paper!.id})], [paper!], false);
  const back = {...read!, corrects: {isReturn: true}};
  const {purchase, is, priced} = correctionOf(db, back, 'шт', '2026-03-07')!;
  const params = {editId: purchase, materialId: paper!.id, qty: String(is)};
  const {start} = openPurchase(db, {...params, price: kopecksToInput(priced)}, '2026-03-07')!;
  const left = purchaseLines(withoutReturned(start.lines), false)!;
  expect(left).toMatchObject([{material_id: glue!.id, qty: 3}]);
  const gone = {...back, qty: String(is), corrects: {purchase}};
  const waiting = () => openCorrections(db, [gone], [paper!], '2026-03-07').length;
  expect(waiting()).toBe(1);
  updatePurchase(db, purchase, {doc_date: '2026-03-05', items: left}, deps);
  expect(waiting()).toBe(0);
});

test('what was taken off its purchase already is known when its paper is photographed', () => {
  const {db, deps, card, say, find} = openSacks();
  const back = (qty: number) => say({qty}, {isReturn: true});
  const known = (qty: number, day = '2026-03-10') => returnedOn(db, back(qty), day);
  const leave = (qty: number) => {
    const {purchase, day: doc_date} = find(back(1))!;
    const items = [{material_id: card.id, qty, price: 20_00}];
    updatePurchase(db, purchase, {doc_date, items}, deps);
  };
  expect(known(10)).toBeNull();
  deps.at('2026-03-10T12:00:00.000Z');
  leave(20);
  expect([10, 20].map(qty => known(qty))).toEqual(['2026-03-10', null]);
  deps.at('2026-03-11T12:00:00.000Z');
  leave(15);
  expect([10, 5].map(qty => known(qty))).toEqual(['2026-03-10', '2026-03-11']);
  expect(known(10, '2026-03-11')).toBeNull();
  deps.at('2026-03-11T15:00:00.000Z');
  deletePurchase(db, find(back(1))!.purchase, deps);
  expect(known(15)).toBe('2026-03-11');
});

test.each([
  ['one coil that turns out shorter cost what was paid for it', 1, 49, 5200_00],
  ['two coils that turn out shorter cost what was paid for them', 2, 98, 10_400_00],
  ['a third coil cost as much as the others', 2, 300, 15_600_00],
])('%s', (_, coils, right, total) => {
  const {db, deps, material} = openBooks();
  const card = {id: material({name: 'Кабель', unit: 'м'}), name: 'Кабель', unit: 'м'};
  const coil = {name: 'Кабель', unit: 'бухта', price: null};
  const told = receiptItem({...coil, qty: coils, amount: coils * 5200_00});
  const llm_raw = JSON.stringify({...RECEIPT, items: [told]});
  const items = [{material_id: card.id, qty: coils * 100, price: 52_00}];
  const bought = {doc_date: '2026-03-05', items, source: 'voice_llm', llm_raw} as const;
  createManualPurchase(db, bought, deps);
  const item = receiptItem({material_match: card.id, unit: 'м', qty: right, price: 0});
  const corrected = {...item, is_correction: true, was_qty: coils * 100};
  const [line] = receiptLines([corrected], [card], false);
  const found = correctionOf(db, line!, 'м', '2026-03-07')!;
  const {qty, price} = begunAt(found, line!, 'м');
  const params = {editId: found.purchase, materialId: card.id, qty, price};
  const {lines} = openPurchase(db, params, '2026-03-07')!.start;
  expect(purchaseTotal(lines, false)).toBe(total);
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
  buy(cards[0]!.id, 200, 50_00, null, {doc_date: '2026-03-01'});
  const read = (kind: JobContext['kind'], result: object) => {
    const context = {kind, object_id: dacha, ctx: {}} as const;
    return addReadJob(db, {created_at: deps.now()}, context, result, deps);
  };
  const material_match = cards.find(card => card.name === name)!.id;
  const items = [receiptItem({name, material_match, qty: 200, unit: 'м', price: 60_00})];
  const day = {transcript: '', items: [], writeoffs: [], buys: [], warnings: []};
  deps.at('2026-03-10T08:00:00.000Z');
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
  const found = () => [boughtFirst(db, line!)?.id, correctionOf(db, line!, 'м', opened.day)?.day];
  expect(found()).toEqual(isMeant ? [before.id, undefined] : [undefined, '2026-03-01']);
  buy(cards[0]!.id, 200, 60_00, dacha, {doc_date: '2026-03-10'});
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
  expect([boughtFirst(db, line!)?.id, found()]).toEqual([part.id, null]);
  discardJob(db, part.id, deps);
  expect(found()).toBeNull();
  buy(pipe, 50, 15_00, dacha, {doc_date: opened.day});
  expect(found()).toMatchObject({was: 50, is: 100});
});

test('the total of a day is bought once what was told before went to another customer', () => {
  const {db, deps, object, material, buy} = openBooks();
  const [dacha, flat, pipe] = [object('Дача'), object(), material({name: 'Гофра'})];
  const tell = (hour: string, object_id: string, more = {}) => {
    deps.at(`2026-03-10T${hour}:00:00.000Z`);
    const items = [receiptItem({name: 'Гофра', material_match: pipe, unit: 'м', qty: 50, ...more})];
    const context = {kind: 'voice_receipt', object_id, ctx: {}} as const;
    return addReadJob(db, {created_at: deps.now()}, context, {...RECEIPT, items}, deps);
  };
  const before = tell('09', flat);
  const opened = openJobReceipt(tell('18', dacha, {is_total: true}))!;
  const read = readReceipt(db, opened);
  const form = openForm(read, opened.day)!;
  const taken = () => takenLines(followBooks(db, form, read, opened.day).fields.lines).length;
  expect(taken()).toBe(0);
  discardJob(db, before.id, deps);
  // It may have been booked as another material.
  expect(taken()).toBe(0);
  deps.at('2026-03-10T19:00:00.000Z');
  buy(pipe, 50, 15_00, flat, {doc_date: opened.day});
  expect(taken()).toBe(1);
});

test('of what was bought for another object only that goes there, and not all of its receipt', () => {
  const {db, deps, material, object, buy} = openBooks();
  const [coil, breaker] = ['Кабель', 'Автомат'].map(name => ({
    id: material({name}),
    name,
    unit: 'м',
  }));
  const [flat, shop] = [object(), object()];
  const doc_date = '2026-03-26';
  const items = [coil, breaker].map(card => ({material_id: card!.id, qty: 10, price: 96_00}));
  const purchase = buy(coil!.id, 0, 0, flat, {doc_date, items});
  const told = receiptItem({qty: 0, price: 0, unit: 'м', material_match: coil!.id});
  const corrects = {purchase, isMisplaced: true, place: shop};
  const line = {...receiptLines([told], [coil!], false)[0]!, qty: '10', corrects};
  const open = (editId: string) =>
    openPurchase(db, {editId, place: shop, materialId: coil!.id}, doc_date)!;
  expect(open(purchase)).toMatchObject({start: {place: flat}, astray: {id: coil!.id, place: shop}});
  const [first] = getPurchaseForEdit(db, purchase)!.items;
  deps.at('2026-03-27T11:00:00.000Z');
  const parts = splitPurchase(db, purchase, [first!.id], shop, deps);
  const waiting = [line, {...line, qty: '12'}];
  expect(openCorrections(db, waiting, [coil!], doc_date)).toEqual(waiting.slice(1));
  // What is alone on its receipt takes that along.
  expect(open(parts[1])).toMatchObject({start: {place: shop}, astray: null});
});
