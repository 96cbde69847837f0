/*
 * Checks the plain functions behind the write-off forms, without a database: reading typed fields
 * into ledger input, the texts about reusable materials, and the doubts about lines that the
 * assistant proposes. The fixtures are small base objects, and each case changes one field to show
 * which one makes the difference.
 */
import {describe, expect, it, test} from 'vitest';
import type {MatchedLine} from '#/assistant/proposals/proposal';
import type {UseResult} from '#/ledger/stock/reusable';
import type {ProposedLine} from './writeoff-form';
import {
  countDoubts,
  doubtAbout,
  markedText,
  proposedLines,
  readUse,
  readWriteoff,
  reusableText,
  settled,
  withOwnLine,
} from './writeoff-form';

const DAY = '2026-03-10';
/**
 * The quantity is a sum on purpose: it must reach the ledger as 20. The null place is a stock
 * correction, which is valid for a write-off.
 */
const entry = {material_id: 'cable', place: null, qty: '12+8'};

describe('what is handed to the ledger', () => {
  it('is a write-off once it has a material, a place, a quantity above zero and a day', () => {
    const ready = {material_id: 'cable', qty: 20, object_id: null, for_date: DAY};
    expect(readWriteoff(entry, DAY)).toEqual(ready);
    expect(readWriteoff(entry, null)).toBeNull();
    expect(readWriteoff({...entry, material_id: null}, DAY)).toBeNull();
    // Undefined means that no place was chosen yet, and unlike null it is refused.
    expect(readWriteoff({...entry, place: undefined}, DAY)).toBeNull();
    // Besides empty, zero and negative input, '0,0004' is refused although it is above zero as
    // typed, and '1,2,3' because it is no number.
    for (const qty of ['', '0', '-1', '0,0004', '1,2,3']) {
      expect(readWriteoff({...entry, qty}, DAY)).toBeNull();
    }
  });

  // The base entry has a null place, which made a valid write-off above but gives no use.
  it('is a use only on an object', () => {
    const ready = {material_id: 'cable', object_id: 'house', use_date: DAY};
    expect(readUse({...entry, place: 'house'}, DAY)).toEqual(ready);
    expect(readUse(entry, DAY)).toBeNull();
  });
});

test('the texts of a reusable material', () => {
  expect(reusableText({used: 3, capacity: 4, worn: false})).toBe(
    'Многоразовое: использовано на 3 из 4 объектов.',
  );
  expect(reusableText({used: 4, capacity: 4, worn: true})).toBe(
    'Многоразовое: использовано на 4 из 4 объектов - ресурс выбран.',
  );
  // The cost is in kopecks, so 25000 is shown as 250 ₽, with a no-break space before the sign.
  const marked = {id: 'use', created: true, cost: 25000};
  const fresh = {worn: false};
  const text = (result: UseResult, state = fresh) => markedText(result, state, null);
  expect(text(marked)).toBe('В себестоимость объекта - 250\u00a0₽.');
  // A cost of zero has two meanings, told apart by the state: with the resource used up the text
  // says so, otherwise the price is taken to be unknown.
  expect(text({...marked, cost: 0}, {worn: true})).toMatch(/^Ресурс выбран/);
  expect(text({...marked, cost: 0})).toMatch(/^Цена здесь неизвестна/);
  // A use that was already there is reported as such even though its result carries a cost.
  expect(text({...marked, created: false})).toMatch(/^На этом объекте уже отмечено/);
});

describe('a line of the assistant', () => {
  // The tests vary only the material and the confidence, the two values that decide which doubt a
  // line gets.
  const matched = (materialId: string | null, confidence: number): MatchedLine => ({
    name: 'кабель',
    qty: 12.5,
    unit: 'м',
    materialId,
    materialName: null,
    materialUnit: null,
    confidence,
    price: null,
    priceSaid: false,
  });

  it('shows the assistant’s words over what they were taken for', () => {
    const [line] = proposedLines([matched('cable', 0.5)]);
    expect(line).toMatchObject({
      ...{key: 0, wording: 'кабель: 12,5\u00a0м', material_id: 'cable'},
      ...{qty: '12,5', confidence: 0.5},
    });
  });

  // The assistant heard metres, while the card counts in coils, so 12.5 would be booked as 12.5
  // coils. The question stays until the quantity itself is changed.
  it('asks about a quantity in another unit until it is typed anew', () => {
    const cards = [{id: 'cable', name: 'Кабель', unit: 'бухта'}];
    const [line] = proposedLines([matched('cable', 1)]);
    // Changes pass through `settled` first, as they do in the form, because that is what marks a
    // value as the user's own.
    const asked = (changed: Partial<ProposedLine>) =>
      countDoubts([{...line!, ...settled(changed)}], cards);
    expect(asked({})).toEqual([
      '«Кабель», 12,5 бухта: вы сказали «м», на складе «бухта» - пересчитайте количество в бухта.',
    ]);
    expect(asked({qty: '2'})).toEqual([]);
  });

  it('asks for a look until the user has chosen the material', () => {
    // Gives one line for each outcome: a sure match, an unsure one, none found, and a line added
    // by the user, which raises no doubt even though it has no material yet.
    const lines = withOwnLine(
      proposedLines([matched('cable', 1), matched('cable', 0.5), matched(null, 0)]),
    );
    expect(lines.map(doubtAbout)).toEqual([
      null,
      'Похоже - проверьте материал и количество в единицах склада',
      'Не нашёл на складе - выберите материал',
      null,
    ]);
  });
});
