/*
 * Checks that three readers of the books value unbilled work alike when a price for a whole room
 * stands beside ordinary work. The six sums go into a set, so one reader that differs fails the
 * case.
 */
import {expect, test} from 'vitest';
import {getHomeMoney} from '#/ledger/money/home-money';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {openReportBooks} from '../../../tests/books/report-books';
import {unbilledParts} from './billed-work';

// Sums are in hundredths. The tiles make 40 × 1,500.00 = 60,000.00 in «Санузел»: a price named for
// that room or for the flat takes them in, while one for «Кухня» comes on top, 180,000.00 +
// 60,000.00 = 240,000.00.
test.each([
  ['that price alone', 'Санузел под ключ', 180_000_00, 'Санузел', 180_000_00],
  ['that price alone, recorded with that of another', 'Санузел под ключ', 180_000_00, 'Кухня', 180_000_00], // prettier-ignore
  ['that of the whole flat alone', 'Квартира под ключ', 180_000_00, 'Кухня', 180_000_00],
  ['the price of another one besides', 'Кухня под ключ', 180_000_00, 'Кухня', 240_000_00],
  ['a part that is done turn-key', 'Дверь под ключ', 15_000_00, 'Санузел', 75_000_00],
  ['its metres, while it has no price yet', 'Санузел под ключ', 0, 'Санузел', 60_000_00],
])('work without a bill brings %s', (_, name, price, note, expected) => {
  const {db, site, priced, work} = openReportBooks('2026-05-06T09:00:00.000Z');
  work(priced('Плитка', 1_500_00, 'м²'), 40, '2026-04-20', {note: 'Санузел'});
  work(priced(name, price), 1, '2026-05-04', {note});
  const {unbilled, margin} = getObjectFinance(db, site);
  const [part] = unbilledParts(db, [site]).get(site)!;
  const year = getHomeMoney(db, {from: '2026-01-01', to: '2026-12-31'});
  const sums = [unbilled, margin, part!.work, year.unbilled, year.notReported, year.margin];
  expect(new Set(sums)).toEqual(new Set([expected]));
});
