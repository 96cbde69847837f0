/*
 * Tells one history of a cable twice, in two sets of books: once with a mistake that is mended
 * later, once as it should have been told, and wants the same places, average and costs from both.
 * The table holds these histories as pairs of functions over shared helpers, and one test plays
 * them all. The order of calls within each is what matters, since a purchase or correction entered
 * late has to end up where the right telling has it. The tests after the table cover what doesn't
 * fit that form: merged cards, the trash, and tools whose price is shared among objects.
 */
import {expect, test} from 'vitest';
import {mergeMaterials} from '#/assistant/audit/merge-materials';
import {recostZeroWriteoffs} from '#/ledger/money/home-money';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {deletePurchase, getPurchaseForEdit, splitPurchase} from '#/ledger/buying/purchase-edits';
import {updateMaterial} from '#/ledger/stock/materials';
import {deleteMove, getMove, updateMove} from '#/ledger/stock/moves';
import {createUse} from '#/ledger/stock/reusable';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {deleteWriteoff} from '#/ledger/stock/writeoff-edits';
import {deleteMaterial, deleteObject} from '#/ledger/trash/deletion';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {listTrash} from '#/ledger/trash/trash';
import {expectPlacesMatchCards} from '../../../tests/books/books';
import {editBooks} from '../../../tests/books/edited-books';

function books() {
  const edited = editBooks();
  const {db, deps, cable, object, later, at, card, booked} = edited;
  const [house, dacha] = [object('Дом'), object('Дача')];
  const remove = (purchase: string) => {
    later();
    deletePurchase(db, purchase, deps);
  };
  return {
    ...edited,
    house,
    dacha,
    remove,
    // The purchase is found again as the latest thing in the trash, so nothing else may be deleted
    // between the two steps.
    deleteAndBringBack: (purchase: string) => {
      remove(purchase);
      restoreLatest({db, deps, later});
    },
    recost: () => {
      later();
      recostZeroWriteoffs(db, [cable], deps);
    },
    /** A correction may have left it with nothing to carry. */
    takeBack: (move: string) => {
      later();
      if (getMove(db, move)) deleteMove(db, move, deps);
    },
    // The whole move is saved with another quantity, so it must still stand: with none found,
    // there would be nothing but the quantity to save.
    correctMove: (move: string, qty: number) => {
      later();
      updateMove(db, move, {...getMove(db, move)!, qty}, deps);
    },
    // Places and average are read from the cable's card alone. What was entered on another card
    // shows up there after a merge into this one.
    figures: () => ({
      places: [null, house, dacha].map(place => at(cable, place)[0]),
      average: card(cable)[2],
      costs: booked().map(({cost}) => cost),
    }),
  };
}

type Books = ReturnType<typeof books>;
type Told = (books: Books) => void;

/**
 * A case lists the figures that the right telling must reach, so that two tellings that are wrong
 * alike don't pass.
 */
interface Case {
  withMistake: Told;
  right: Told;
  /** In the warehouse, in «Дом» and at «Дача». */
  places: [number, number, number];
  /**
   * Average and costs may be left out of a case; the two tellings must agree on them all the same.
   */
  average?: number;
  costs?: number[];
}

const CASES: Record<string, Case> = {
  'a used purchase is deleted by mistake': {
    withMistake({buy, writeOff, house, dacha, deleteAndBringBack}) {
      const first = buy(100, 10_000, house);
      writeOff(80, house);
      buy(100, 12_000, dacha);
      // While the purchase is gone, the 80 have no price but that of the later one. Once it is
      // back, 20 at 10,000 and 100 at 12,000 are left, which makes 1,400,000 / 120 = 11,667.
      deleteAndBringBack(first);
    },
    right({buy, writeOff, house, dacha}) {
      buy(100, 10_000, house);
      writeOff(80, house);
      buy(100, 12_000, dacha);
    },
    places: [0, 20, 100],
    average: 11_667,
  },
  'a purchase is deleted by mistake whose material had been moved': {
    withMistake({buy, move, house, dacha, deleteAndBringBack}) {
      const bought = buy(100, 100, dacha);
      move(40, dacha, house);
      // Without the purchase the move has nothing to carry, but it still knows the 40 it was asked
      // for. It has to take them again when the purchase returns, which leaves 60.
      deleteAndBringBack(bought);
    },
    right({buy, move, house, dacha}) {
      buy(100, 100, dacha);
      move(40, dacha, house);
    },
    places: [0, 40, 60],
  },
  'a purchase is entered anew after some was used, and the wrong one deleted': {
    withMistake({buy, writeOff, remove, house}) {
      buy(35, 10_000);
      const wrong = buy(200, 90_000, house);
      writeOff(12, house);
      // Though entered after the write-off, this one takes the place of the wrong purchase in the
      // order. Otherwise the 12 would stay taken from the warehouse and 20 would lie in the house.
      buy(20, 20_000, house);
      remove(wrong);
    },
    right({buy, writeOff, house}) {
      buy(35, 10_000);
      buy(20, 20_000, house);
      // The average is (35 × 10,000 + 20 × 20,000) / 55 = 13,636, rounded before it is multiplied:
      // 12 × 13,636 = 163,632.
      writeOff(12, house);
    },
    places: [35, 8, 0],
    costs: [163_632],
  },
  'a purchase is entered anew before any was used, and the wrong one deleted': {
    withMistake({buy, writeOff, remove, house}) {
      buy(35, 10_000);
      const wrong = buy(200, 90_000, house);
      buy(20, 20_000, house);
      writeOff(12, house);
      remove(wrong);
    },
    right({buy, writeOff, house}) {
      buy(35, 10_000);
      buy(20, 20_000, house);
      writeOff(12, house);
    },
    places: [35, 8, 0],
  },
  'a wrong purchase is deleted after some was used, and entered anew after more was': {
    withMistake({buy, writeOff, remove, house}) {
      buy(35, 10_000);
      writeOff(3, house);
      const wrong = buy(200, 90_000, house);
      writeOff(12, house);
      remove(wrong);
      // At this moment the house has nothing, so these 2 come from the warehouse, as the 12 do
      // since the deletion. The purchase below has to bring both back to the house: 20 - 12 - 2 =
      // 6, and the warehouse keeps 35 - 3 = 32.
      writeOff(2, house);
      buy(20, 20_000, house);
    },
    right({buy, writeOff, house}) {
      buy(35, 10_000);
      writeOff(3, house);
      buy(20, 20_000, house);
      writeOff(12, house);
      writeOff(2, house);
    },
    places: [32, 6, 0],
  },
  'a purchase for the warehouse is deleted after some was used, and entered anew for the object': {
    withMistake({buy, writeOff, remove, house}) {
      buy(35, 10_000);
      const wrong = buy(20, 20_000);
      writeOff(12, house);
      remove(wrong);
      // Quantity and price are those of the deleted purchase and just the place differs, so it
      // counts as the same one entered anew, ahead of the write-off.
      buy(20, 20_000, house);
    },
    right({buy, writeOff, house}) {
      buy(35, 10_000);
      buy(20, 20_000, house);
      writeOff(12, house);
    },
    places: [35, 8, 0],
  },
  'a purchase for the warehouse is deleted, some is used, and it is entered anew for the object': {
    withMistake({buy, writeOff, remove, house}) {
      buy(5, 10_000);
      remove(buy(20, 20_000));
      // The warehouse has 5 for these 12, so the write-off takes more than there is. Once the
      // purchase stands before it, all 12 come from the house and the 5 are untouched.
      writeOff(12, house);
      buy(20, 20_000, house);
    },
    right({buy, writeOff, house}) {
      buy(5, 10_000);
      buy(20, 20_000, house);
      writeOff(12, house);
    },
    places: [5, 8, 0],
  },
  'a purchase for the warehouse was none, and more is bought for an object after its deletion': {
    withMistake({buy, writeOff, remove, house}) {
      buy(35, 10_000);
      const wrong = buy(35, 10_000);
      writeOff(12, house);
      remove(wrong);
      // Quantity, price and place all differ from the deleted purchase, so this one stands for
      // itself, after the write-off. The 12 stay taken from the warehouse, 35 - 12 = 23, and all
      // 20 lie in the house.
      buy(20, 20_000, house);
    },
    right({buy, writeOff, house}) {
      buy(35, 10_000);
      writeOff(12, house);
      buy(20, 20_000, house);
    },
    places: [23, 20, 0],
  },
  'a wrong purchase is deleted, and the right one entered with another day first': {
    withMistake({buy, writeOff, edit, remove, house}) {
      buy(35, 10_000);
      const wrong = buy(200, 90_000, house);
      writeOff(12, house);
      remove(wrong);
      const anew = buy(20, 20_000, house, {doc_date: '2026-03-11'});
      // It is the day that lets the purchase take the place of the deleted one, so the correction
      // of the day has to do what entering it right would have done.
      edit(anew, {doc_date: '2026-03-10'});
    },
    right({buy, writeOff, house}) {
      buy(35, 10_000);
      buy(20, 20_000, house);
      writeOff(12, house);
    },
    places: [35, 8, 0],
  },
  'a purchase is deleted that was none, and more was bought on a later day': {
    withMistake({buy, writeOff, remove, house}) {
      buy(35, 10_000);
      const wrong = buy(200, 10_000, house);
      writeOff(12, house);
      // A purchase of a later day doesn't stand in for the deleted one, even for the same object
      // at the same price: the write-off stays before it and takes its 12 from the warehouse.
      buy(20, 10_000, house, {doc_date: '2026-03-11'});
      remove(wrong);
    },
    right({buy, writeOff, house}) {
      buy(35, 10_000);
      writeOff(12, house);
      buy(20, 10_000, house, {doc_date: '2026-03-11'});
    },
    places: [23, 20, 0],
  },
  'a purchase is deleted by mistake after the next one of its day': {
    withMistake({buy, writeOff, house, deleteAndBringBack}) {
      buy(35, 10_000);
      const first = buy(30, 10_000, house);
      writeOff(12, house);
      buy(20, 20_000, house);
      // With the first purchase away, the second might take its place before the write-off. It has
      // to give that up again, or its 20,000 would raise the cost of the 12 above 12 × 10,000 =
      // 120,000.
      deleteAndBringBack(first);
    },
    right({buy, writeOff, house}) {
      buy(35, 10_000);
      buy(30, 10_000, house);
      writeOff(12, house);
      buy(20, 20_000, house);
    },
    places: [35, 38, 0],
    costs: [120_000],
  },
  'two purchases are deleted by mistake, and come back in the order in which they went': {
    withMistake({db, deps, buy, writeOff, house, remove, later}) {
      const wrong = [30, 10].map(qty => buy(qty, 10_000, house));
      writeOff(12, house);
      buy(20, 20_000, house);
      for (const purchase of wrong.reverse()) remove(purchase);
      // The trash lists the latest deletion first, so the reversed list brings back the 10 before
      // the 30. It is read once, before anything is restored, and so doesn't change under the
      // loop.
      for (const {id} of listTrash(db, deps).reverse()) {
        later();
        restoreFromTrash(db, id, deps);
      }
    },
    right({buy, writeOff, house}) {
      for (const qty of [30, 10]) buy(qty, 10_000, house);
      writeOff(12, house);
      buy(20, 20_000, house);
    },
    places: [0, 48, 0],
    costs: [120_000],
  },
  'the place is corrected, and the needless move taken back': {
    withMistake({buy, move, edit, takeBack, house}) {
      const bought = buy(10, 100);
      const needless = move(10, null, house);
      // Once the purchase lies in the house itself, the warehouse has nothing for the move to
      // carry, and taking it back must not take the 10 out of the house.
      edit(bought, {object_id: house});
      takeBack(needless);
    },
    right: ({buy, house}) => void buy(10, 100, house),
    places: [0, 10, 0],
  },
  'the needless move is taken back, and the place corrected': {
    withMistake({buy, move, edit, takeBack, house, dacha}) {
      buy(20, 100, dacha);
      const bought = buy(50, 100, house);
      takeBack(move(15, house, dacha));
      edit(bought, {object_id: dacha});
    },
    right({buy, dacha}) {
      buy(20, 100, dacha);
      buy(50, 100, dacha);
    },
    places: [0, 0, 70],
  },
  'the place is corrected and was right': {
    withMistake({buy, move, edit, house, dacha}) {
      const bought = buy(15, 100, house);
      move(1, house, dacha);
      // With the purchase at the other object, the move finds nothing to carry. When the place is
      // put right again it must carry its 1 once more, which leaves 14 and 1.
      edit(edit(bought, {object_id: dacha}), {object_id: house});
    },
    right({buy, move, house, dacha}) {
      buy(15, 100, house);
      move(1, house, dacha);
    },
    places: [0, 14, 1],
  },
  'the quantity is corrected first, and the price in a second save': {
    withMistake({buy, writeOff, edit}) {
      buy(10, 100);
      const wrong = buy(100, 1000);
      writeOff(5);
      // The second argument of an edit changes the purchase, the third its line, and the result
      // names the purchase for the next edit. The average ends at (10 × 100 + 10 × 300) / 20 =
      // 200.
      edit(edit(wrong, {}, {qty: 10}), {}, {price: 300});
      writeOff(5);
    },
    right({buy, writeOff}) {
      buy(10, 100);
      buy(10, 300);
      writeOff(5);
      writeOff(5);
    },
    places: [10, 0, 0],
    average: 200,
  },
  'the parts of a split purchase are corrected, the first one last': {
    withMistake({db, deps, cable, buy, writeOff, edit, later, house}) {
      // Used before anything was bought, these 12 are owed. The 10 at 110 and 2 of those at 300 go
      // to cover them, and the average is that of the rest: (8 × 300 + 20 × 50) / 28 = 121.
      writeOff(12);
      const items = [100, 900].map(price => ({material_id: cable, qty: 10, price}));
      const both = buy(1, 1, null, {items});
      buy(20, 50);
      const [, dear] = getPurchaseForEdit(db, both)!.items;
      later();
      // Both parts must keep their order after the split, and their place before the purchase of
      // 20. With the dear part first, 8 at 110 would be left instead of 8 at 300, and the average
      // would differ.
      const [stays, goes] = splitPurchase(db, both, [dear!.id], house, deps);
      edit(goes, {}, {price: 300});
      edit(stays, {}, {price: 110});
    },
    right({buy, writeOff, house}) {
      writeOff(12);
      buy(10, 110);
      buy(10, 300, house);
      buy(20, 50);
    },
    places: [18, 10, 0],
    average: 121,
  },
  'what was used before there was a price is deleted by mistake': {
    withMistake({db, deps, buy, writeOff, later}) {
      const used = writeOff(5);
      buy(20, 100);
      later();
      deleteWriteoff(db, used, deps);
      // The write-off has to come back to its place before the purchase, not to the end of the
      // order.
      restoreLatest({db, deps, later});
    },
    right({buy, writeOff}) {
      writeOff(5);
      buy(20, 100);
    },
    places: [15, 0, 0],
  },
  'the price of a card that has been merged since': {
    withMistake(books) {
      const dear = mergedPipe(books, 900_00);
      // The corrected price must reach a write-off made on the other card before the merge: 30 ×
      // 90_00 = 2_700_00. What is left averages (300 × 60_00 + 10 × 90_00) / 310 = 60_97.
      books.edit(dear, {}, {price: 90_00});
    },
    right: books => void mergedPipe(books, 90_00),
    places: [310, 0, 0],
    average: 60_97,
    costs: [2_700_00],
  },
  'the price that was known only after the material was used': {
    withMistake({buy, writeOff, edit, recost}) {
      writeOff(20);
      const mistyped = buy(100, 4_500_00);
      // This gives the 20 the mistyped price, though they were used before the purchase. The later
      // correction must find that cost and bring it down to 20 × 450_00 = 9_000_00.
      recost();
      buy(80, 500_00);
      edit(mistyped, {}, {price: 450_00});
    },
    right({buy, writeOff, recost}) {
      writeOff(20);
      buy(100, 450_00);
      recost();
      buy(80, 500_00);
    },
    places: [160, 0, 0],
    average: 475_00,
    costs: [9_000_00],
  },
  'a move is corrected of which some has been used': {
    withMistake({buy, move, writeOff, correctMove, house}) {
      buy(200, 100);
      const mistyped = move(150, null, house);
      writeOff(12, house);
      // The 12 were taken from what the move brought, so 15 are still enough for them: 3 stay in
      // the house and 185 in the warehouse.
      correctMove(mistyped, 15);
    },
    right({buy, move, writeOff, house}) {
      buy(200, 100);
      move(15, null, house);
      writeOff(12, house);
    },
    places: [185, 3, 0],
  },
  'a move is corrected that had carried too little': {
    withMistake({buy, move, writeOff, correctMove, house}) {
      buy(200, 100);
      const mistyped = move(15, null, house);
      // The house has 15 of these 20, and the warehouse gives the other 5. After the correction
      // all 20 lie in the house, so the 5 go back: 200 - 150 = 50, and 150 - 20 = 130.
      writeOff(20, house);
      correctMove(mistyped, 150);
    },
    right({buy, move, writeOff, house}) {
      buy(200, 100);
      move(150, null, house);
      writeOff(20, house);
    },
    places: [50, 130, 0],
  },
  'more was moved than lay there, which has been brought since': {
    withMistake({buy, move, correctMove, house}) {
      buy(20, 100);
      const mistyped = move(15, null, house);
      buy(200, 100);
      // When the move was entered, just 20 lay in the warehouse. The correction may also carry
      // what was bought after it, or 150 could not be reached.
      correctMove(mistyped, 150);
    },
    right({buy, move, house}) {
      buy(220, 100);
      move(150, null, house);
    },
    places: [70, 150, 0],
  },
  'a write-off is deleted by mistake, and its place was used by another': {
    withMistake({db, deps, buy, writeOff, later, house}) {
      buy(10, 100, house);
      buy(10, 200);
      const wrong = writeOff(8, house);
      // The first write-off has left 2 in the house, so 6 of these come from the warehouse. Once
      // the first is deleted, this one takes all 8 from the house, and the warehouse has its 10
      // again.
      writeOff(8, house);
      later();
      deleteWriteoff(db, wrong, deps);
    },
    right({buy, writeOff, house}) {
      buy(10, 100, house);
      buy(10, 200);
      writeOff(8, house);
    },
    places: [10, 2, 0],
  },
};

/** Two cards for one pipe, of which the second was bought at this price and used before they were merged. */
function mergedPipe({db, deps, cable, material, buy, later}: Books, price: number): string {
  const double = material({name: 'Кабель ВВГ'});
  buy(300, 60_00);
  // The items replace the quantity and price given before them: 40 are bought, not 1, which with
  // 300 bought and 30 used makes the 310 that the case expects.
  const bought = buy(1, 1, null, {items: [{material_id: double, qty: 40, price}]});
  later();
  createManualWriteoff(db, {material_id: double, qty: 30}, deps);
  later();
  // The first card stays and takes over the records of the second, which is why the figures of the
  // cable show them.
  mergeMaterials(db, cable, double, deps);
  return bought;
}

/** A record of any kind, deleted and brought back. */
function restoreLatest({db, deps, later}: Pick<Books, 'db' | 'deps' | 'later'>): void {
  later();
  restoreFromTrash(db, listTrash(db, deps)[0]!.id, deps);
}

test.each(Object.entries(CASES))('%s', (_, {withMistake, right, ...figures}) => {
  const [mended, entered] = [books(), books()];
  withMistake(mended);
  right(entered);
  expect(mended.figures()).toEqual(entered.figures());
  // Average and costs are checked against the case where it lists them; the line above compares
  // them in any case.
  expect(entered.figures()).toMatchObject(figures);
  expectPlacesMatchCards(mended.db);
});

test('nothing is left of a purchase that was entered twice, and of what was done with it', () => {
  const {db, deps, cable, buy, move, later, house, takeBack} = books();
  const doubled = buy(10, 100);
  const moved = move(10, null, house);
  later();
  deletePurchase(db, doubled, deps);
  // The purchase is gone by now, and the move may be too. The test has no expectation of its own:
  // it passes if the card and the object can be deleted without an error.
  takeBack(moved);
  deleteMaterial(db, cable, deps);
  deleteObject(db, house, deps);
});

test.each([
  ['merged with its own', false],
  ['merged twice since', true],
])(
  'a purchase stands for itself though as much was deleted on a card that was %s',
  (_, isMergedTwice) => {
    const {db, deps, cable, material, house, dacha, later, figures, ...act} = books();
    const twin = material({name: 'Кабель ВВГ'});
    const other = isMergedTwice ? material({name: 'Кабель NYM'}) : twin;
    const deleted = act.buy(1, 1, null, {items: [{material_id: other, qty: 25, price: 20}]});
    if (isMergedTwice) {
      later();
      mergeMaterials(db, twin, other, deps);
    }
    const first = act.buy(18, 100);
    act.writeOff(6, house);
    // As many as were deleted on the other card, but a purchase of its own. Taken for the deleted
    // one, it would stand before the write-off, and the 6 would no longer cost 100 each.
    act.buy(25, 300, dacha);
    act.remove(deleted);
    later();
    mergeMaterials(db, cable, twin, deps);
    const before = figures();
    // A save that changes nothing still goes through the books again, so a purchase wrongly
    // matched since the merge would show here.
    act.edit(first);
    expect(figures()).toEqual(before);
  },
);

test('a purchase that comes back is not carried to an object that has gone since', () => {
  const {db, deps, buy, move, later, house, figures} = books();
  const bought = buy(10, 100);
  move(10, null, house);
  later();
  deletePurchase(db, bought, deps);
  // Read before the object is deleted, since that might then be the first line of the trash.
  const [line] = listTrash(db, deps);
  deleteObject(db, house, deps);
  later();
  // The move that had carried the 10 would take them to an object that is gone, so they have to
  // stay in the warehouse.
  restoreFromTrash(db, line!.id, deps);
  expect(figures().places).toEqual([10, 0, 0]);
});

test.each([
  ['was entered at ten times its price', 120_000, 12_000],
  ['had no price', 0, 12_000],
])('a tool that %s costs what it should', (_, wrong, right) => {
  const {db, deps, material, house, later, edit, ...entered} = books();
  const bit = material({name: 'Коронка', unit: 'шт', is_reusable: true});
  const items = [{material_id: bit, qty: 1, price: wrong}];
  const bought = entered.buy(1, 1, null, {items});
  later();
  createUse(db, {material_id: bit, object_id: house, use_date: '2026-03-10'}, deps);
  edit(bought, {}, {price: right});
  // A card without a resource of its own shares the price among four objects: 12,000 / 4 = 3,000.
  // Where the old share was 0 there is nothing to scale, and the new share is taken as it is.
  expect(getObjectFinance(db, house).material).toBe(3_000);
});

test('a corrected price is shared as it was when the tool was used', () => {
  const {db, deps, material, house, later, edit, ...entered} = books();
  const card = {name: 'Коронка', unit: 'шт', is_consumable: false, is_reusable: true};
  const bit = material(card);
  const items = [{material_id: bit, qty: 1, price: 12_000}];
  const bought = entered.buy(1, 1, null, {items});
  later();
  createUse(db, {material_id: bit, object_id: house, use_date: '2026-03-10'}, deps);
  // The use was entered at 12,000 / 4 = 3,000, and the new resource must not change how it was
  // shared. Its cost is scaled by the change in price, 3,000 × 16,000 / 12,000 = 4,000, and not
  // set to 16,000 / 2.
  updateMaterial(db, bit, {...card, resource_objects: 2}, deps);
  edit(bought, {}, {price: 16_000});
  expect(getObjectFinance(db, house).material).toBe(4_000);
});

test('an object pays the right price of a tool that two cards had there', () => {
  const {db, deps, material, house, later, edit, ...entered} = books();
  const [bit, double] = ['Коронка', 'Коронка 68'].map(name =>
    material({name, unit: 'шт', is_reusable: true}),
  ) as [string, string];
  const buy = (material_id: string, price: number) =>
    entered.buy(1, 1, null, {items: [{material_id, qty: 1, price}]});
  buy(bit, 12_000);
  const mistyped = buy(double, 80_000);
  for (const material_id of [bit, double]) {
    later();
    createUse(db, {material_id, object_id: house, use_date: '2026-03-10'}, deps);
  }
  later();
  mergeMaterials(db, bit, double, deps);
  // The object had used both tools, and the merge leaves it with the cost of both. Just the share
  // of the mistyped one may change: 12,000 / 4 + 8,000 / 4 = 5,000.
  edit(mistyped, {}, {price: 8_000});
  expect(getObjectFinance(db, house).material).toBe(5_000);
});

test('a tool that was bought twice costs what it should once its cards are one', () => {
  const {db, deps, material, house, dacha, later, ...entered} = books();
  const [drill, receipt] = ['Перфоратор Makita', 'Перфоратор Макита HR2470'].map(name =>
    material({name, unit: 'шт', is_reusable: true}),
  ) as [string, string];
  const buy = (material_id: string, price: number) =>
    entered.buy(1, 1, null, {items: [{material_id, qty: 1, price}]});
  const mistyped = buy(drill, 240_000_00);
  for (const object_id of [house, dacha]) {
    later();
    createUse(db, {material_id: drill, object_id, use_date: '2026-03-10'}, deps);
  }
  buy(receipt, 24_000_00);
  later();
  mergeMaterials(db, drill, receipt, deps);
  later();
  // Both uses came before the purchase that remains, and still have to take its price: 24_000_00 /
  // 4 = 6_000_00 for each object.
  deletePurchase(db, mistyped, deps);
  const costs = [house, dacha].map(site => getObjectFinance(db, site).material);
  expect(costs).toEqual([6_000_00, 6_000_00]);
});

test('a tool that was used before it was bought on another card gets that price with the card', () => {
  const {db, deps, material, house, later, ...entered} = books();
  const [drill, receipt] = ['Бур', 'Бур SDS'].map(name =>
    material({name, unit: 'шт', is_reusable: true}),
  ) as [string, string];
  later();
  createUse(db, {material_id: drill, object_id: house, use_date: '2026-03-10'}, deps);
  entered.buy(1, 1, null, {items: [{material_id: receipt, qty: 1, price: 12_000}]});
  later();
  // The use had no price on its own card. The merge alone has to give it one, with no edit after
  // it: 12,000 / 4 = 3,000.
  mergeMaterials(db, drill, receipt, deps);
  expect(getObjectFinance(db, house).material).toBe(3_000);
});
