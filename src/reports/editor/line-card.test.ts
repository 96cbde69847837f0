/*
 * Checks what the card of a report line shows and how typed text becomes a billed quantity or
 * price. The sample lines are spread from one socket line, so each differs from it just in the
 * fields it names. The card cases flatten the result of lineControls into one string. The field
 * cases pass texts through openLine, followLine and settleTexts, then compare the two texts and
 * the out flag.
 */
import {describe, expect, it, test} from 'vitest';
import type {ReportLine} from '#/domain';
import {extraLine, factLines, overrideLinePrice} from '#/domain';
import {
  followLine,
  lineCaption,
  lineControls,
  openLine,
  setPriceText,
  setQtyText,
  settleTexts,
} from './line-card';

/**
 * Prices are in kopecks, so 100_00 is 100 ₽. The cast to a tuple makes the first line a ReportLine
 * that can't be undefined.
 */
const [socket] = factLines([{name: 'Розетка', unit: 'шт', qty: 2, price: 100_00}]) as [ReportLine];
const cable: ReportLine = {...socket, kind: 'material', name: 'Кабель'};
const fromStock: ReportLine = {...cable, stock: true, writeoff_ids: ['a']};
/**
 * The price is marked as overridden, yet no own-price control is expected: a reusable line has no
 * markup to go back to.
 */
const drill: ReportLine = {...cable, stock: true, reusable: true, price_overridden: true};
const onlyBilled: ReportLine = {...cable, stock: true, qty_fact: 0, price_fact: 0};

/**
 * Formatted sums hold non-breaking spaces; with plain ones the expected texts can be typed as
 * usual.
 */
const plain = (text: string) => text.replaceAll('\u00a0', ' ');

/** The controls of a card in one line, as they stand on it. */
function controls(line: ReportLine, percent = 0, out = false): string {
  const {ownPrice, removal, inReport, amount} = lineControls(line, percent, out);
  // Notes are cut at 34 characters, which end inside the wording that work and material share.
  const price = ownPrice && ('button' in ownPrice ? ownPrice.button : ownPrice.note.slice(0, 34));
  return plain([price, inReport?.label, removal, amount].filter(Boolean).join(' | '));
}

describe('the card of', () => {
  // A line that is in the report has either the «В отчёте» switch or a removal. The removal takes
  // over once the line has no fact, comes from stock or holds output_ids.
  test.each<[string, ReportLine, string, string]>([
    ['a work', socket, 'по факту: 2 шт × 100 ₽', 'В отчёте | 200 ₽'],
    [
      'a work that took in added work',
      {...socket, output_ids: ['a']},
      'по факту: 2 шт × 100 ₽',
      'Убрать строку | 200 ₽',
    ],
    [
      'material written off here',
      fromStock,
      'со склада · списано на объект: 2 шт',
      'Убрать и вернуть на склад | 200 ₽',
    ],
    ['material only billed', onlyBilled, 'со склада · без списания', 'Убрать строку | 200 ₽'],
    ['a drill', drill, 'многоразовое · себестоимость объекту 100 ₽', 'Убрать строку | 200 ₽'],
    ['a charge', extraLine('Выезд', 'усл', 1, 5_00), 'сверх учёта', 'Убрать строку | 5 ₽'],
    [
      'a charge in percent',
      extraLine('Доставка', 'усл', 1, 5_00, 12.5),
      'сверх учёта · 12,5 % от материалов в отчёте',
      'Убрать строку | 5 ₽',
    ],
    [
      'material without a fact',
      {...onlyBilled, stock: false},
      'добавлено вручную',
      'Убрать строку | 200 ₽',
    ],
  ])('%s', (_, line, caption, shown) => {
    expect(plain(lineCaption(line))).toBe(caption);
    expect(controls(line)).toBe(shown);
  });

  // Out of the report the amount is gone, and so is a removal that would only drop the line. The
  // removal of fromStock stays, because its writeoff_ids still tie it to the stock.
  it('a line left out brings it back, and still gives back what it took from the stock', () => {
    expect(controls(socket, 0, true)).toBe('Строка убрана из отчёта');
    expect(controls(drill, 0, true)).toBe('Строка убрана из отчёта');
    expect(controls(fromStock, 0, true)).toBe(
      'Строка убрана из отчёта | Убрать и вернуть на склад',
    );
  });

  it('a line with a price of its own leads back to the markup, where there is one', () => {
    const own = overrideLinePrice(socket, 1_00);
    expect(controls(own)).toMatch(/^Своя цена - вернуть по факту \|/);
    expect(controls(own, 12.5)).toMatch(/^Своя цена - вернуть наценку \+12,5 % \|/);
    expect(controls({...own, price_fact: 0})).toMatch(/^Своя цена. Наценку считать не от ч/);
    // So has a room of earlier days.
    const earlier = {...own, source_id: 'socket', qty_fact: 0};
    // The line has no quantity in fact, but its markup base must not be 0, or the note would stand
    // here instead of the button.
    expect(controls(earlier)).toMatch(/^Своя цена - вернуть по факту \|/);
  });
});

// Reading rounds to three decimals before comparing with the billed 2: «1,2345» gives 1.235,
// «0,0004» gives 0 and is taken as a change, while «2,0» equals what is billed and gives null.
test.each([
  ['1,2345', {qty_billed: 1.235, is_adjusted: true}],
  ['0,0004', {qty_billed: 0}],
  ['2,0', null],
  ['-1', null],
  ['1,', null],
  ['', null],
])('a quantity typed as «%s»', (text, changed) => {
  expect(setQtyText(socket, text)).toEqual(changed && expect.objectContaining(changed));
});

// Unlike a quantity, a price may be negative. «100» is already billed, and «1,234» is finer than a
// kopeck, so both give null.
test.each([
  ['120,5', 120_50],
  ['-5', -5_00],
  ['100', null],
  ['1,234', null],
])('a price typed as «%s»', (text, price) => {
  const own = price !== null && {price_billed: price, price_overridden: true};
  expect(setPriceText(socket, text)).toEqual(own ? expect.objectContaining(own) : null);
});

describe('the fields of a card', () => {
  const shown = ({qty, price, out}: ReturnType<typeof openLine>) => [qty, price, out];
  const typed = (texts: Partial<ReturnType<typeof openLine>>) => ({...openLine(socket), ...texts});

  it('keep a text that reads as the new value, and take over any other change', () => {
    const half = {...socket, qty_billed: 1.5, price_billed: 150_00};
    // «1,50» reads as the new 1.5 and is kept; the price text still reads 100 while 150 is billed,
    // so it is replaced.
    expect(shown(followLine(typed({qty: '1,50'}), half))).toEqual(['1,50', '150', false]);
    const dearer = {...socket, price_billed: 110_00};
    // «1,» doesn't read as a number, but it survives because the quantity itself hasn't changed.
    expect(shown(followLine(typed({qty: '1,'}), dearer))).toEqual(['1,', '110', false]);
  });

  it('stay while a 0 is typed, and go when the line is taken out', () => {
    const none = {...socket, qty_billed: 0};
    // A typed 0 already matches the new quantity, so the out flag stays false and the field
    // doesn't vanish under the cursor. In the next case the text is still «2», so the text and the
    // flag are both taken anew.
    expect(shown(followLine(typed({qty: '0'}), none))).toEqual(['0', '100', false]);
    expect(shown(followLine(typed({}), none))).toEqual(['0', '100', true]);
    expect(shown(openLine(none))).toEqual(['0', '100', true]);
    expect(shown(followLine(openLine(none), socket))).toEqual(['2', '100', false]);
  });

  it('show what is billed once they are left', () => {
    // An empty quantity doesn't read and falls back to «2»; «100,00» reads as the billed price and
    // keeps its form.
    expect(shown(settleTexts(typed({qty: '', price: '100,00'})))).toEqual(['2', '100,00', false]);
  });
});
