/*
 * Checks that `explainStock` makes records and stock agree again. Each test enters purchases,
 * moves or write-offs through the helpers, then edits rows directly so that the two differ. After
 * that `explained` runs the repair and gives what lies in the warehouse, the house and the dacha,
 * in that order.
 */
import {eq, isNull, sql} from 'drizzle-orm';
import {expect, test} from 'vitest';
import {materialStock, purchaseItems, stockMoves, writeoffs} from '#/db/schema/ledger';
import {expectPlacesMatchCards} from '../../../tests/books/books';
import {editBooks} from '../../../tests/books/edited-books';
import {explainStock} from './explained-stock';

/** Books of an earlier release, in which stock is not what the records say. */
function oldBooks() {
  const books = editBooks();
  const {db, deps, cable, object, at} = books;
  const [house, dacha] = [object('Дом'), object('Дача')];
  const lies = (place: string | null, own_qty: number) => {
    // The warehouse has null as its place, which `=` would never match.
    const isThere = sql`${materialStock.object_id} is ${place}`;
    db.update(materialStock).set({own_qty}).where(isThere).run();
  };
  const explained = () => {
    explainStock(db, deps);
    expectPlacesMatchCards(db);
    return [null, house, dacha].map(place => at(cable, place)[0]);
  };
  return {...books, house, dacha, lies, explained};
}

test('a move that carried less than it says is shortened, and all stays where it is', () => {
  const {db, buy, move, house, dacha, lies, explained} = oldBooks();
  buy(10, 100);
  buy(5, 100, dacha);
  const shortened = move(8, null, house);
  const emptied = move(4, dacha, house);
  // The first purchase was corrected to 3 m, the second one deleted.
  db.update(purchaseItems).set({qty: 3}).where(eq(purchaseItems.qty, 10)).run();
  db.update(purchaseItems).set({deleted_at: 'then'}).where(eq(purchaseItems.qty, 5)).run();
  db.run(sql`update materials set stock_qty = 3`);
  lies(null, 0);
  lies(house, 3);
  lies(dacha, 0);
  // By the records 8 + 4 = 12 came to the house, where 3 lie, and 4 left the dacha, which had got
  // nothing. The later move gives up its 4 first, then the earlier one 5 of its 8.
  expect(explained()).toEqual([0, 3, 0]);
  const moves = db.select().from(stockMoves).all();
  expect(moves).toMatchObject([
    {id: shortened, qty: 3, asked_qty: 8, deleted_at: null},
    {id: emptied, asked_qty: 4, deleted_at: moves[1]!.updated_at},
  ]);
  // The setting stored by the first run makes this one return at once.
  expect(explained()).toEqual([0, 3, 0]);
});

test('what came to the warehouse although it was bought for an object is used there, and the rest lies there', () => {
  const {db, buy, writeOff, house, lies, explained} = oldBooks();
  buy(100, 100, house);
  writeOff(80, house);
  db.update(writeoffs).set({object_own_qty: 0}).run();
  lies(house, 0);
  db.insert(materialStock)
    .values({...db.select().from(materialStock).get()!, id: 'w', object_id: null, own_qty: 20})
    .run();
  // The records leave 100 too many on the house: the write-off takes 80 of them, and the other 20
  // go there from the warehouse.
  expect(explained()).toEqual([0, 20, 0]);
  expect(db.select().from(writeoffs).where(isNull(writeoffs.deleted_at)).all()).toMatchObject([
    {qty: 80, object_own_qty: 80},
  ]);
});
