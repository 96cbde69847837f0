/*
 * Checks the warnings about money that a bill leaves out, on lines made in memory. Each test turns
 * plain facts into report lines, gives them numbers with withUid, sets qty_billed to 0 on what is
 * taken out and matches a part of the text.
 */
import {expect, it} from 'vitest';
import type {ReportLine} from '#/domain';
import {factLines, markAdjusted, overrideLinePrice} from '#/domain';
import {billWarnings, withUid} from './edited-lines';

it('names used material that the customer doesn’t pay, and what is left to the next bill', () => {
  const facts = [100_00, 50_00].map(price => ({name: 'Клей', unit: 'кг', qty: 1, price}));
  const lines = factLines(facts).map((line): ReportLine => ({...line, kind: 'material'}));
  const warned = (includeMaterials: boolean, taken: number) => {
    // The first `taken` lines are billed at 0, so with 1 just the 100 ₽ line is left to the next
    // bill.
    const left = lines.map((line, i) =>
      withUid(i < taken ? markAdjusted({...line, qty_billed: 0}) : line),
    );
    return billWarnings({lines: left, markup: {work: 0, material: 0}, includeMaterials}).join();
  };
  expect(warned(true, 0)).toBe('');
  expect(warned(true, 1)).toContain('не вошло 100');
  // Material that isn't paid for is summed over both lines by its fact: 100 + 50 = 150.
  expect(warned(false, 0)).toContain('(2 поз., 150');
});

it('promises no work of a room that an earlier bill has charged at one price', () => {
  const facts = ['Зал', 'Спальня'].map(zone => ({
    name: 'Дверь',
    unit: 'шт',
    qty: 1,
    price: 1,
    zone,
  }));
  const [hall, bedroom] = factLines(facts).map(withUid);
  const lines = [hall!, markAdjusted({...bedroom!, qty_billed: 0})];
  const [warning] = billWarnings({lines, markup: {work: 0, material: 0}, includeMaterials: true});
  expect(warning).toContain('и комната не выставлена одной ценой');
});

it('promises the rest of a room’s price, and no work that the price includes', () => {
  const row = {zone: 'Ванная', unit: 'шт', qty: 1};
  const [tiling, price] = factLines([
    {...row, name: 'Плитка', price: 15_000_00},
    {...row, name: 'Ванная под ключ', price: 95_000_00},
  ]).map(withUid);
  const lines = [markAdjusted({...tiling!, qty_billed: 0}), overrideLinePrice(price!, 50_000_00)];
  const [warning] = billWarnings({lines, markup: {work: 0, material: 0}, includeMaterials: true});
  // 95 000 − 50 000 = 45 000; the tiling's 15 000 isn't added, as the room's price includes it.
  // The end of the pattern rules out the clause about a room at one price.
  expect(warning).toMatch(/не вошло 45\s000\s₽\. Новый отчёт предложит.* нет в других\.$/);
});
