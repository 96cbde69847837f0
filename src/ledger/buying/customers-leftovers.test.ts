/*
 * Checks that returning the customer's leftovers shrinks or deletes the purchases he supplied,
 * while write-offs and the user's own stock stay as they were. Both tests read the result twice:
 * as own and customer's stock on the object, and as the quantities left in his purchases.
 */
import {expect, test} from 'vitest';
import {addGiven} from '#/ledger/crews/reserve';
import {periodWriteoffs} from '#/ledger/bills/period-writeoffs';
import {setObjectStatus} from '#/ledger/objects/objects';
import {expectPlacesMatchCards, livePurchases} from '../../../tests/books/books';
import {editBooks} from '../../../tests/books/edited-books';
import {customersLeftovers, returnToCustomer} from './customers-leftovers';
import {getPurchaseForEdit} from './purchase-edits';

const HIS = {is_customer_supplied: true};

function brought(books: ReturnType<typeof editBooks>) {
  return livePurchases(books.db)
    .filter(purchase => purchase.is_customer_supplied)
    .map(({id}) => getPurchaseForEdit(books.db, id)!.items.map(({qty}) => qty))
    .sort();
}

test('what is left of the customer’s material goes back to him, and what was used stays in the bill', () => {
  const books = editBooks();
  const {db, deps, cable, material, object, buy, writeOff, at, later} = books;
  const site = object();
  buy(5, 100, site);
  buy(200, 0, site, HIS);
  writeOff(150, site);
  const grout = material({name: 'Затирка'});
  const items = [cable, grout].map(material_id => ({material_id, qty: 100, price: 0}));
  buy(0, 0, site, {...HIS, items});
  buy(7, 0, site, HIS);
  writeOff(70, site);
  setObjectStatus(db, site, 'done', deps);
  later();
  returnToCustomer(db, site, deps);
  // He brought 200 + 100 + 7 = 307 of cable and 220 was used, so 87 goes back, from the last
  // purchase first: the 7 is deleted whole, then 80 comes off the 100, leaving 20. The unused
  // grout drops out of that purchase.
  expect([at(cable, site), at(grout, site)]).toEqual([
    [5, 0],
    [0, 0],
  ]);
  expect(brought(books)).toEqual([[20], [200]]);
  expect(customersLeftovers(db, site)).toEqual([]);
  const used = periodWriteoffs(db, site, {from: '2026-03-01', to: '2026-03-31'});
  expect(used.map(({qty, customer_qty}) => [qty, customer_qty])).toEqual([
    [150, 150],
    [70, 70],
  ]);
  expectPlacesMatchCards(db);
});

test('what a crew holds of it goes back to the customer only once the crew has returned it', () => {
  const books = editBooks();
  const {db, deps, cable, object, buy, at} = books;
  const site = object();
  buy(10, 0, site, HIS);
  const given = {object_id: site, material_id: cable, part: 'customer', qty: 4} as const;
  const event = {id: 'g', member_id: 'ivan', ref_id: 'h', source: 'handover'} as const;
  addGiven(db, {...given, ...event}, deps.now());
  returnToCustomer(db, site, deps);
  // Of the 10 he brought the crew holds 4, so only 6 are free to go back and his purchase is cut
  // to 4.
  expect([at(cable, site), brought(books)]).toEqual([[0, 4], [[4]]]);
});
