/*
 * Checks how lines said to the assistant become the starting values of a form, against a fresh set
 * of books for each case. Object checks and missing works come first, then the matching of names,
 * units and prices to materials, and last the two prefills built on such matching. The receipt
 * case feeds the output of matchLines into receiptPrefill, so it covers both steps together.
 */
import {expect, test} from 'vitest';
import {openWorkBooks} from '../../../tests/books/work-books';
import {buyPrefill, draftObject, matchLines, pullWorks, receiptPrefill} from './prefill';

/**
 * The cable has a purchase behind it, so its average price is 6000 kopecks; the drill is reusable
 * and was never bought, so it has no average to offer.
 */
function stocked() {
  const books = openWorkBooks();
  const cable = books.material({name: 'Кабель ВВГ', unit: 'м.'});
  const drill = books.material({
    name: 'Перфоратор',
    unit: 'шт',
    is_reusable: true,
    resource_objects: 5,
  });
  books.buy(cable, 10, 6000);
  return {...books, cable, drill};
}

test('a form writes to an object in work only, and pulls the works that its own list lacks', () => {
  const {db, object, crewObject, workType, priced} = openWorkBooks();
  const house = object();
  priced(house);
  const workTypeId = workType('Розетка');
  // An empty id means that no object is asked for and gives null, while an id that is not in the
  // books throws.
  expect(draftObject(db, '')).toBeNull();
  expect(draftObject(db, house)).toEqual({id: house, name: 'Дом'});
  expect(() => draftObject(db, 'x')).toThrow('Объекта x нет - возьмите id из list_objects');
  expect(() => draftObject(db, object('Баня', {status: 'done'}))).toThrow(
    'Объект «Баня» завершён или в архиве - записывать на него нельзя',
  );
  expect(pullWorks(db, house)).toEqual([{workTypeId, name: 'Розетка', unit: 'м', price: 100}]);
  expect(() => pullWorks(db, crewObject())).toThrow(expect.objectContaining({name: 'DomainError'}));
});

// Confidence stays 1 only when the unit agrees and no price was said. «М» agrees with «м.», but
// «шт» does not and caps it at 0.6. A said price caps it too, even 0, which is kept as a price and
// not replaced by the average. Without a material the confidence is 0, yet a said price lifts it
// to 0.6: 1.005 rubles become 101 kopecks. A write-off ignores said prices and passes over
// reusable materials.
test.each([
  ['receipt', ' кабель ввг ', 'М', undefined, ['Кабель ВВГ', 'М', 1, 6000]],
  ['receipt', 'Кабель ВВГ', ' ', undefined, ['Кабель ВВГ', 'м.', 1, 6000]],
  ['receipt', 'Кабель ВВГ', 'метров', undefined, ['Кабель ВВГ', 'метров', 1, 6000]],
  ['receipt', 'Кабель ВВГ', 'шт', undefined, ['Кабель ВВГ', 'шт', 0.6, 6000]],
  ['receipt', 'Кабель ВВГ', 'м', 150, ['Кабель ВВГ', 'м', 0.6, 15_000]],
  ['receipt', 'Кабель ВВГ', 'м', 0, ['Кабель ВВГ', 'м', 0.6, 0]],
  ['receipt', 'Гипс', '', undefined, [null, 'шт', 0, null]],
  ['receipt', 'Гипс', 'кг', 1.005, [null, 'кг', 0.6, 101]],
  ['receipt', 'Перфоратор', 'шт', undefined, ['Перфоратор', 'шт', 1, null]],
  ['writeoff', 'Перфоратор', 'шт', undefined, [null, 'шт', 0, null]],
  ['writeoff', 'Кабель ВВГ', 'м', 150, ['Кабель ВВГ', 'м', 1, null]],
] as const)('%s of «%s» in «%s» at %s', (purpose, name, unit, price_rub, expected) => {
  const line = matchLines(stocked().db, [{name, qty: 2, unit, price_rub}], purpose)[0]!;
  expect([line.materialName, line.unit, line.confidence, line.price]).toEqual(expected);
  expect(line.priceSaid).toBe(purpose === 'receipt' && price_rub !== undefined);
});

test('the receipt form is warned of lines without a material', () => {
  const said = ['Кабель ВВГ', 'Гипс'].map(name => ({name, qty: 2, unit: 'м'}));
  const lines = matchLines(stocked().db, said, 'receipt');
  const bought = {supplier: 'Климат-Опт', doc_date: '2026-03-09'};
  // The matched line takes the material's own spelling «м.» and 2 × 6000 = 12_000; the unmatched
  // one has no price, so its amount is 0 and its confidence of 0 becomes 0.5.
  expect(receiptPrefill({lines, ...bought})).toMatchObject({
    ...bought,
    warnings: [expect.stringContaining('не нашёл на складе')],
    items: [
      {unit: 'м.', amount: 12_000, confidence: 1},
      {unit: 'м', amount: 0, confidence: 0.5},
    ],
  });
  expect(receiptPrefill({lines: lines.slice(0, 1)}).warnings).toEqual([]);
});

test('an item to buy takes a material by its very name, in whatever unit, and no day that has passed', () => {
  const {db, cable, drill} = stocked();
  const said = [
    {name: 'Кабель ВВГ', qty: 2.5, unit: 'м'},
    {name: 'Кабель ВВГ', unit: 'бухта'},
    {name: 'Кабель'},
    {name: 'Перфоратор', unit: ' ', who: 'customer' as const},
  ];
  // A unit that disagrees, «бухта», keeps the material but moves into the note, and the material's
  // own unit takes its place. «Кабель» is only part of a name, so it is tied to nothing.
  expect(buyPrefill(db, said, '2026-03-10', '2026-03-10')).toMatchObject([
    {material_id: cable, qty: '2,5', who: 'self', due_date: '2026-03-10'},
    {material_id: cable, qty: '', unit: 'м.', note: 'бухта'},
    {material_id: null, qty: '', unit: null},
    {material_id: drill, who: 'customer'},
  ]);
  // The day before today is dropped, whereas today itself was kept above.
  expect(buyPrefill(db, said, '2026-03-09', '2026-03-10')[0]?.due_date).toBeNull();
});
