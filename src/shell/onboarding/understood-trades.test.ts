/*
 * Checks how the server's choice of trades is cut down to the presets on offer and put into words.
 */
import {expect, test} from 'vitest';
import {understoodTrades} from './understood-trades';

const PRESETS = [
  {key: 'electrical', title: 'Электромонтаж'},
  {key: 'plumbing', title: 'Сантехника'},
];

// No preset has the key 'roofs', so it is dropped. Keys keep the order of the answer, while the
// message names the trades in the order of the presets.
test.each([
  {
    presets: ['plumbing', 'roofs', 'electrical'],
    unmatched: null,
    keys: ['plumbing', 'electrical'],
    message: /^Понял: электромонтаж, сантехника\. .*«Дальше»\.$/,
  },
  {
    presets: ['roofs'],
    unmatched: 'кровля',
    keys: [],
    message: /^Подходящего набора не нашёл.* «кровля» - готового набора нет/,
  },
])('of $presets only those with a card are picked', ({keys, message, ...answer}) => {
  const understood = understoodTrades({transcript: '', ...answer}, PRESETS);
  expect(understood.keys).toEqual(keys);
  expect(understood.message).toMatch(message);
});
