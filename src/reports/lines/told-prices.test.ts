/*
 * Bills one flat for tiles whose price is an average over purchases for two flats, then changes
 * the books and checks what a new version of the bill would ask for. openFlats builds the books
 * and sends the bill, and hands back helpers that share its database and clock. Each case runs one
 * change through them and reads the outcome with asked, as quantity × price in roubles. That
 * reading also saves the new lines into the bill, so a second call tells whether the bill has
 * settled.
 */
import {expect, it} from 'vitest';
import {linesToStore} from '#/domain';
import {deletePurchase, getPurchaseForEdit, updatePurchase} from '#/ledger/buying/purchase-edits';
import type {PurchaseLine} from '#/ledger/buying/purchases';
import {createMove} from '#/ledger/stock/moves';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {updateWriteoff} from '#/ledger/stock/writeoff-edits';
import {createReport, liveReport, saveSentEdits} from '#/reports/records/records';
import {sendReport} from '#/reports/sending/sent-reports';
import {MARCH, openReportBooks} from '../../../tests/books/report-books';
import {startLines} from './draft-lines';
import {changedReports, draftToStore} from './report-changes';

/** 60 m² of tiles at 1 200 ₽ for one flat, then 24 at 1 000 ₽ for another, whose bill has some at 1 142,86 ₽. */
function openFlats(qty = 22) {
  const books = openReportBooks();
  const {db, deps, site, object, material, buy, priced, work} = books;
  const other = object('Садовая');
  const tile = material({name: 'Плитка', unit: 'м²'});
  // Together 60 × 1 200 + 24 × 1 000 = 96 000 ₽ for 84 m², so a square metre comes to 1 142,86 ₽
  // in the bill, whichever flat it was bought for.
  const [theirs, own] = [buy(tile, 60, 1_200_00, other), buy(tile, 24, 1_000_00, site)];
  work(priced('Укладка', 450_00), 20);
  const use = {material_id: tile, qty, object_id: site, for_date: '2026-03-10'};
  // The tiles have to be written off before the report is created, as its lines are drawn from the
  // books at that moment.
  const laid = createManualWriteoff(db, use, deps);
  const id = createReport(db, site, period => startLines(db, site, period), deps, MARCH);
  const lines = linesToStore(startLines(db, site, MARCH), true);
  sendReport(db, id, {period: MARCH, lines, format: 'pdf'}, deps);
  // The clock moves past the sending, so whatever a case does next is booked after the customer's
  // bill.
  deps.at('2026-04-06T09:00:00.000Z');
  return {
    ...books,
    ...{other, tile, theirs, own},
    correct: (purchaseId: string, change: Partial<PurchaseLine>) => {
      const {purchase, items, photos} = getPurchaseForEdit(db, purchaseId)!;
      const lines = items.map(item => ({...item, ...change}));
      // The result serves as the purchase id for a further correction: one case passes it straight
      // back in with an empty change, which saves the same lines again.
      return updatePurchase(db, purchaseId, {...purchase, items: lines, photo_uris: photos}, deps);
    },
    correctLaid: (qty: number) => updateWriteoff(db, laid, {...use, qty}, deps),
    carryOver: (qty: number) => {
      const places = {from_object_id: other, to_object_id: site};
      createMove(db, {material_id: tile, qty, ...places, move_date: '2026-04-06'}, deps);
    },
    /** What is asked for the tiles, if a new version is. */
    asked: () => {
      // This has to be read before the save below, which would settle the very change it looks
      // for.
      const change = changedReports(db, site).find(({isSaved}) => !isSaved);
      const anew = draftToStore(db, liveReport(db, id));
      saveSentEdits(db, id, anew, deps);
      const tiles = anew.filter(line => line.kind === 'material');
      const prices = tiles.map(line => `${line.qty_billed} × ${line.price_billed / 100}`).join();
      return change ? prices : `${prices} as sent`;
    },
  };
}

it.each<[string, (flats: ReturnType<typeof openFlats>) => void, string]>([
  [
    'leftovers of the other flat go back to the shop',
    ({correct, theirs}) => correct(theirs, {qty: 44}),
    '22 × 1142.86 as sent',
  ],
  [
    'all of the other flat goes back',
    ({db, deps, theirs}) => deletePurchase(db, theirs, deps),
    '22 × 1142.86 as sent',
  ],
  [
    'its own leftovers go back',
    ({correct, own}) => correct(own, {qty: 22}),
    '22 × 1142.86 as sent',
  ],
  [
    'the price of the other flat is corrected',
    ({correct, theirs}) => correct(theirs, {price: 1_300_00}),
    '22 × 1142.86 as sent',
  ],
  [
    'the price of the other flat had a digit too few',
    ({correct, theirs}) => correct(theirs, {price: 12_000_00}),
    '22 × 8857.14',
  ],
  [
    'its own price is corrected',
    ({correct, own}) => correct(own, {price: 1_100_00}),
    '22 × 1171.43',
  ],
  [
    'its own price is corrected, and then the supplier',
    ({correct, own}) => correct(correct(own, {price: 1_100_00}), {}),
    '22 × 1171.43',
  ],
  [
    'more is bought at another price',
    ({buy, tile, site}) => buy(tile, 10, 1_500_00, site),
    '22 × 1142.86 as sent',
  ],
  [
    'leftovers of the other flat are carried there',
    ({carryOver}) => carryOver(5),
    '22 × 1142.86 as sent',
  ],
  [
    'some had come from the other flat, and their price is corrected',
    ({carryOver, correct, theirs}) => {
      // The move comes first: with 5 m² carried over, the other flat's correction counts here, (60
      // × 1 300 + 24 × 1 000) / 84 = 1 214,29 ₽. Without it the same correction leaves the bill as
      // sent.
      carryOver(5);
      correct(theirs, {price: 1_300_00});
    },
    '22 × 1214.29',
  ],
  [
    'leftovers of the other flat go back, and one more was laid here',
    ({correct, theirs, correctLaid}) => {
      correct(theirs, {qty: 44});
      correctLaid(23);
    },
    '23 × 1142.86',
  ],
  [
    'its own price is corrected, and grout that was forgotten makes up for it',
    ({db, deps, site, material, buy, correct, own}) => {
      // The tiles drop to (72 000 + 21 600) / 84 = 1 114,29 ₽, about 629 ₽ less for 22 m², while
      // the grout adds 650 ₽. The total hardly moves, yet both lines are asked for.
      correct(own, {price: 900_00});
      const material_id = material({name: 'Затирка'});
      buy(material_id, 1, 650_00, site);
      createManualWriteoff(
        db,
        {material_id, qty: 1, object_id: site, for_date: '2026-03-10'},
        deps,
      );
    },
    '22 × 1114.29,1 × 650',
  ],
])('%s', (_, happen, tiles) => {
  const flats = openFlats();
  happen(flats);
  expect(flats.asked()).toBe(tiles);
  // Once the user has followed the books, they ask for nothing more.
  expect(flats.asked()).toBe(`${tiles.replace(' as sent', '')} as sent`);
});

it('asks for the price of tiles that were laid before they were bought, if they were for this flat', () => {
  const late = (place: 'site' | 'other') => {
    // 100 m² are laid with 84 bought, so 16 are still without a purchase when the bill goes out at
    // the average of the 84.
    const flats = openFlats(100);
    flats.buy(flats.tile, 20, 1_500_00, flats[place]);
    return flats.asked();
  };
  // 16 of the 20 late metres fill the gap: (96 000 + 16 × 1 500) / 100 = 1 200 ₽. Averaging all
  // 104 m² would give 1 211,54 ₽ instead.
  expect(late('site')).toBe('100 × 1200');
  expect(late('other')).toBe('100 × 1142.86 as sent');
});
