/*
 * Pins down how material names are compared, from the strictest test to the loosest: equal keys
 * from `normalizeName`, then pairs that `duplicates` groups by that key, then pairs that
 * `similarMaterialPairs` finds by words and sizes in any order. The grouping tests build their
 * records with `card` and read the pairs back as joined ids, so the order within a pair is checked
 * too.
 */
import {expect, it, test} from 'vitest';
import {duplicates, normalizeName, pairKey, similarMaterialPairs} from './audit-names';

// A slash or hyphen between digits becomes «~» before other separators are dropped, so «3/4» gives
// «3~4» and never meets «34», while «2 0» does close up to «20». «3-4-5» needs the lookahead in
// that pattern: if the 4 were consumed, the second hyphen would find no digit before it.
test.each([
  ['Кабель ВВГ 3х2,5', 'кабель ВВГ-3x2.5', true],
  ['Щётка «Ёж» (два)', 'щетка еж [ДВА]', true],
  ['Болт 10 - 20', 'Болт 10/20', true],
  ['Болт 3-4-5', 'Болт 3/4/5', true],
  ['Болт 10-20', 'Болт 1020', false],
  ['Труба 3/4', 'Труба 34', false],
  ['Труба ППР 20 мм', 'Труба PPR 20мм', true],
  ['Труба ППР 20 мм', 'Труба PP-R 20 мм', true],
  ['Труба ППР 20', 'Труба PPR 25', false],
  ['Труба ППР 2 0', 'Труба PPR 2/0', false],
  ['Окно ПВХ', 'Окно PVC', true],
  ['Провод ПВС 2х1,5', 'Провод PVC 2х1,5', false],
  ['ВВГнг-LS 3х2,5', 'VVGng-LS 3x2.5', true],
  ['ВВГ 3х2,5', 'VVG 3x25', false],
  ['Кабель ВВГнг(А)-LS 3*1.5', 'Кабель ВВГнг-LS 3×1,5', true],
  ['Кабель ВВГ-нг(A)-LS 3x1.5', 'Кабель ВВГнг-LS 3×1,5', true],
  ['Кабель ВВГнг(А)-LS 3х1,5', 'Кабель ВВГнг-LS 3×15', false],
  ['Кабель ВВГнг(А)-LS 3х1,5', 'Кабель ВВГнг(В)-LS 3×1,5', false],
  ['Кабель КПСнг(А)-FRLS 1х2х0,75', 'Кабель КПСнг-FRLS 1×2×0,75', true],
  ['Автомат C16', 'Автомат С16', true],
  ['Автомат C16', 'Автомат B16', false],
  ['Перчатки S', 'Перчатки C', false],
  ['Штукатурка Кнауф Ротбанд', 'Штукатурка Knauf Rotband', true],
])('«%s» and «%s» are one name: %s', (a, b, equal) => {
  expect(normalizeName(a) === normalizeName(b)).toBe(equal);
});

function card(
  id: string,
  name: string,
  more: {refs?: number; unit?: string; is_reusable?: boolean},
) {
  // `more` is spread last so that a case can override the unit, count or flag that all cards
  // otherwise share; cards that differ in unit or reusability never pair.
  return {id, name, unit: 'м', refs: 0, is_reusable: false, ...more};
}

const ids = (pairs: {id: string}[][]) => pairs.map(pair => pair.map(({id}) => id).join('-'));

it('keeps the duplicate with more references, then the smaller id', () => {
  const cards = [
    card('c', 'Кабель 3x2', {refs: 1}),
    card('b', 'кабель 3х2', {refs: 1}),
    card('a', 'Кабель-3*2', {refs: 0}),
    card('unit', 'Кабель 3x2', {unit: 'шт'}),
    card('tool', 'Кабель 3x2', {is_reusable: true}),
  ];
  // b and c tie at one reference, so the smaller id is kept; a has the smallest id of all but no
  // references, and comes last.
  expect(ids(duplicates(cards))).toEqual(['b-c', 'b-a']);
});

it('pairs materials of the same words and sizes', () => {
  const cards = [
    card('a', 'Кабель медный 3x2,5', {}),
    card('b', 'Медный кабель 3х2.5', {}),
    card('c', 'Кабели медные 3*2,5', {}),
    card('size', 'Кабель медный 3x1,5', {}),
    card('unit', 'Кабель медный 3x2,5', {unit: 'шт'}),
    card('tool', 'Кабель медный 3x2,5', {is_reusable: true}),
    card('numbers', '3x2,5', {}),
    card('more numbers', '3 2,5', {}),
  ];
  // The ids are given in reverse on purpose: `pairKey` sorts them, so this removes a-c. The two
  // cards of bare numbers have no word to go by and stay unpaired, although their sizes agree.
  const skip = new Set([pairKey({id: 'c'}, {id: 'a'})]);
  expect(ids(similarMaterialPairs(cards, skip))).toEqual(['a-b', 'b-c']);
});

// Short groups count to the letter, so C16 is not B16 and «LR+» is not «LR». A unit after a number
// stays in the key, which parts 5 кг from 5 л, but «мм» is dropped.
test.each([
  ['Автомат ABB C16', 'Автомат ABB B16', false],
  ['Муфта 20 НР', 'Муфта 20 ВР', false],
  ['Шпаклёвка Vetonit LR', 'Шпаклёвка Vetonit KR', false],
  ['Кабель ВВГнг 3х1,5', 'Кабель ВВГнг-LS 3х1,5', false],
  ['ВВГнг(А)-LS 3х1,5', 'Кабель ВВГнг-LS 3×1,5', true],
  ['ВВГнг(A)-LS 3*1.5 мм²', 'Кабель ВВГнг-LS 3×1,5', true],
  ['ВВГнг(А)-LS 3х1,5', 'Кабель ВВГнг-LS 3×15', false],
  ['ВВГнг(А)-LS 3х1,5', 'Кабель ВВГнг-LS 3×2,5', false],
  ['ВВГнг(А) 3х1,5', 'Кабель ВВГнг-LS 3×1,5', false],
  ['Кабель медный 3х1,5', 'Провод медный 3х1,5', false],
  ['Кабель ВВГнг 3х1,5', 'ВВГнг кабель 3х1,5', true],
  ['Кабель КГ 3х1,5', 'КГ кабель 3х1,5', true],
  ['Кабель-канал 25х16', 'Канал 25х16', false],
  ['Vetonit LR', 'Vetonit LR+', false],
  ['Краска белая 5 кг', 'Краска белая 5 л', false],
  ['Труба ППР 20', 'Труба ППР 25', false],
  ['Автомат ABB C16', 'АВВ автомат С16', true],
  ['Труба ППР 20 мм', 'PPR труба 20', true],
  ['Саморезы чёрные 3,5х35', 'Саморез черный 3.5x35 мм', true],
  ['Грунтовка глубокая 10л', 'Грунтовка глубокая 10 литров', true],
  ['Плёнка 100 м²', 'Пленка 100м2', true],
])('«%s» and «%s» look like one material: %s', (a, b, alike) => {
  const pairs = similarMaterialPairs([card('a', a, {}), card('b', b, {})], new Set());
  expect(pairs).toHaveLength(alike ? 1 : 0);
});
