/*
 * Pins the exact Russian texts and tones into which margin figures are turned, with no database
 * behind them. Amounts go in as whole kopecks, so 500 reads as 5 ₽. The cases for a period lay
 * their few figures over one that is all zeros, so whatever differs in the result comes from those
 * figures alone.
 */
import {expect, it, test} from 'vitest';
import type {HomeMoney} from './home-money';
import {marginCells, marginExplanation, marginNotes, objectMarginNote} from './margin-texts';

/**
 * Typed as the whole HomeMoney, so a field that becomes required there needs a zero here before
 * this compiles.
 */
const QUIET: HomeMoney = {
  earned: 0,
  material: 0,
  consumables: 0,
  labor: 0,
  margin: 0,
  cashIn: 0,
  cashOut: 0,
  reported: 0,
  notReported: 0,
  billedExtra: 0,
  billedMaterial: 0,
  revenue: 0,
  owed: 0,
  advances: 0,
  openAdvances: 0,
  unbilled: 0,
  brigadePending: 0,
  brigadeToReport: 0,
};

const shown = (money: Partial<HomeMoney>) =>
  marginCells({...QUIET, ...money}).map(({label, value, tone}) => `${label}: ${value} ${tone}`);

it('shows spending below zero and income in its colour only when there is any', () => {
  expect(shown({})).toEqual([
    'выручка: 0\u00a0₽ neutral',
    'материал списан: 0\u00a0₽ neutral',
    'поступило: 0\u00a0₽ neutral',
    'потрачено: 0\u00a0₽ neutral',
  ]);
  // 100 + 50 kopecks merge into −1,50 ₽, and the label changes because there are consumables.
  // Money spent stays neutral even above zero.
  expect(shown({revenue: 500, material: 100, consumables: 50, cashIn: 200, cashOut: 300})).toEqual([
    'выручка: 5\u00a0₽ plus',
    'материал и расходка: \u22121,50\u00a0₽ minus',
    'поступило: 2\u00a0₽ plus',
    'потрачено: 3\u00a0₽ neutral',
  ]);
});

it('mentions crews and consumables only when they cost something', () => {
  const row = {id: 'o', name: 'Дом', revenue: 500, material: 0, labor: 0, margin: 500};
  expect(objectMarginNote(row)).toBe('выручка 5\u00a0₽ · материал 0\u00a0₽');
  expect(objectMarginNote({...row, labor: 100})).toBe(
    'выручка 5\u00a0₽ · материал 0\u00a0₽ · бригадам 1\u00a0₽',
  );
  const house = {id: '1', name: 'Дом', revenue: 0, material: 300, labor: 0, margin: -300};
  expect(marginNotes({...QUIET, material: 300}, [house])).toEqual([]);
  // 500 in the period less 300 on the only object leaves 200, which is 2 ₽; at 300 nothing is left
  // and no note appears.
  expect(marginNotes({...QUIET, material: 500}, [house])).toEqual([
    'Списано со склада без объекта: \u22122\u00a0₽ - в итоге периода.',
  ]);
  expect(marginNotes({...QUIET, labor: 100, consumables: 200}, [])).toEqual([
    'Бригадам (труд): \u22121\u00a0₽ - по принятым записям, в маржу. Выплаты бригадам - только в «потрачено».',
    'Расходка суммой (2\u00a0₽) - в итоге периода, по объектам не делится.',
  ]);
});

test('the explanation ends with what the figures on the screen cover', () => {
  const [month, object] = [marginExplanation('month'), marginExplanation('object')];
  expect(month.split('\n\n')).toHaveLength(5);
  // The four rules are common to both scopes, and only the fifth paragraph differs.
  expect(month.split('\n\n').slice(0, 4)).toEqual(object.split('\n\n').slice(0, 4));
  expect(month.split('\n\n')[4]).toMatch(/^На Главной - за текущий месяц\./);
  expect(object.split('\n\n')[4]).toMatch(/^В объекте - за всё время\./);
});
