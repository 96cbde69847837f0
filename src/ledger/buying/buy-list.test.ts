/*
 * Checks how a list of things to buy shrinks and grows as purchases are entered, corrected, split,
 * deleted and restored. Each test opens its own books, writes wishes with `add`, enters purchases,
 * and then reads back what is open and what is done. The order of events in time is part of what
 * is tested: a wish written after a purchase is not served by it, so the clock in `deps` is moved
 * by hand between steps. Quantities are chosen so that a wrong order of serving, or serving twice,
 * gives other numbers.
 */
import {describe, expect, it, test} from 'vitest';
import {updateMaterial} from '#/ledger/stock/materials';
import {deleteObject} from '#/ledger/trash/deletion';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {listTrash} from '#/ledger/trash/trash';
import {expectRefused, openBooks} from '../../../tests/books/books';
import type {BuyItemInput, BuySide} from './buy-list';
import {
  addBuyItem,
  buyDueBy,
  deleteBuyItem,
  getBuyItem,
  listDoneBuy,
  listOpenBuy,
  lowNotInList,
  openBuyCount,
  setBuyDone,
  unenteredBuy,
  updateBuyItem,
  wantedElsewhere,
} from './buy-list';
import {customerRequestText, selfListText} from './buy-texts';
import {
  deletePurchase,
  getPurchaseForEdit,
  splitPurchase,
  updatePurchase,
  updatePurchases,
} from './purchase-edits';
import type {PurchaseInput, PurchaseItem} from './purchases';
import {createManualPurchase, postPurchase} from './purchases';

function openList() {
  const books = openBooks();
  const {db, deps} = books;
  // Starting from 10 keeps the minute at two digits, as the ISO string needs. It has to stay below
  // 60, so one list has room for 49 items.
  let minute = 10;
  return {
    ...books,
    add: (item: Partial<BuyItemInput>) => {
      // Each item gets a minute of its own, the first 09:11, which gives the lists a definite
      // order. The clock is set, not advanced: after a test has moved it to 10:00, the next `add`
      // takes it back to shortly after nine, and what follows has to set it anew.
      deps.at(`2026-03-10T09:${++minute}:00.000Z`);
      // The empty name stands for an item that has only a material; whatever the test passes
      // overrides both defaults.
      return addBuyItem(db, {name: '', who: 'self', ...item}, deps);
    },
    open: () => listOpenBuy(db).map(item => item.name),
  };
}

describe('an item', () => {
  it('takes the unit of its material, and its name when it has none', () => {
    const {db, deps, material, object, add} = openList();
    const [cable, site] = [material(), object()];
    // The unit given here loses to that of the material, and a note of nothing but a space is
    // stored as null.
    const id = add({material_id: cable, unit: 'шт', note: ' '});
    expect(getBuyItem(db, id)).toMatchObject({name: 'Кабель', unit: 'м', qty: null, note: null});
    // Ticked off before the edit, to show that editing leaves `done_at` as it is. The clock stands
    // still from here on, so `deps.now()` below is still the moment of the tick.
    setBuyDone(db, id, true, deps);
    // No `material_id` is passed, so the edit unties the item from its card. From then on its own
    // name and unit count, both trimmed.
    const edited = {name: ' Щит ', unit: ' шт ', qty: 2, object_id: site, due_date: '2026-03-12'};
    updateBuyItem(db, id, {...edited, who: 'customer'}, deps);
    expect(getBuyItem(db, id)).toEqual({
      ...edited,
      id,
      name: 'Щит',
      unit: 'шт',
      who: 'customer',
      material_id: null,
      object_name: 'Дом',
      note: null,
      created_at: expect.any(String) as string,
      done_at: deps.now(),
      in_warehouse: null,
    });
  });

  // NaN has a row of its own because it is neither above nor below zero: a check for `qty <= 0`
  // would let it through.
  it.each<[Partial<BuyItemInput>, string]>([
    [{name: ' '}, 'Что купить? Выберите материал или напишите название'],
    [{name: 'Щит', qty: 0}, 'Количество должно быть больше нуля'],
    [{name: 'Щит', qty: NaN}, 'Количество должно быть больше нуля'],
    [{name: 'Щит', who: 'customer'}, 'Привезёт заказчик - выберите объект'],
    [{material_id: 'gone'}, 'Материал удалён'],
  ])('%j is refused', (item, message) => {
    const {db, deps, add} = openList();
    const id = add({name: 'Гофра'});
    expectRefused(db, () => add(item), message);
    // An edit has to meet the same rules as a new item. The defaults come before the case, so that
    // each row replaces only the field it is about.
    expectRefused(db, () => updateBuyItem(db, id, {name: '', who: 'self', ...item}, deps), message);
  });

  it('is open until it is done or deleted, and can be opened again', () => {
    const {db, deps, add, open} = openList();
    const [a, b, c] = ['А', 'Б', 'В'].map(name => add({name})) as [string, string, string];
    setBuyDone(db, a, true, deps);
    deleteBuyItem(db, b, deps);
    // A deleted item can't be read by its id any more, whereas one that is ticked off only leaves
    // the open list.
    expect([open(), openBuyCount(db), getBuyItem(db, b)]).toEqual([['В'], 1, null]);
    setBuyDone(db, a, false, deps);
    setBuyDone(db, c, true, deps);
    expect([open(), listDoneBuy(db).map(item => item.name)]).toEqual([['А'], ['В']]);
  });
});

test('the last ten done items are shown, the latest first', () => {
  const {db, deps, add} = openList();
  const names = Array.from({length: 12}, (_, i) => `Вещь ${i}`);
  // `add` moves the clock on for each item, so the twelve have different `done_at` and the latest
  // is well defined.
  for (const name of names) setBuyDone(db, add({name}), true, deps);
  // Of 0 to 11 the items 11 down to 2 are left; the two oldest fall off.
  expect(listDoneBuy(db).map(item => item.name)).toEqual(names.reverse().slice(0, 10));
});

test('what was ticked off alone has no purchase until one of the same thing is entered', () => {
  const {db, deps, material, buy, add} = openList();
  const unentered = () => unenteredBuy(db).map(item => item.name);
  const grout = material({name: 'Затирка белая'});
  // This purchase is entered before the wishes are ticked off, so it must not count as theirs: the
  // grout is still among the unentered ones below.
  buy(grout, 1, 540_00);
  const wishes = [add({name: 'Затирка'}), add({name: 'Ведро'}), add({material_id: material()})];
  // The three are ticked off at one moment, so their order says nothing and the names are sorted
  // before they are compared.
  deps.at('2026-03-10T10:00:00.000Z');
  for (const id of wishes) setBuyDone(db, id, true, deps);
  expect(unentered().sort()).toEqual(['Ведро', 'Затирка', 'Кабель']);
  buy(grout, 2, 540_00);
  expect(unentered().sort()).toEqual(['Ведро', 'Кабель']);
  // A tub has no word in common with the bucket that was wanted. It is `buy_item_id` alone that
  // ties this purchase to the item.
  const items = [{material_id: material({name: 'Тазик'}), qty: 1, price: 100_00}];
  createManualPurchase(db, {doc_date: '2026-03-10', items, buy_item_id: wishes[1]!}, deps);
  expect(unentered()).toEqual(['Кабель']);
  // Another card than the one the item has, yet alike enough by name to count as its purchase.
  buy(material({name: 'Кабель Rexant SL'}), 1, 540_00);
  expect(unentered()).toEqual([]);
  setBuyDone(db, add({name: 'Клей для плитки'}), true, deps);
  // The `add` above has put the clock back, so it is set past the tick again before the purchases
  // are entered.
  deps.at('2026-03-10T11:00:00.000Z');
  // Grout for tiles shares only what it is for with glue for tiles, which is not enough. The tile
  // glue bought next counts, though its words come in another order and form.
  buy(material({name: 'Затирка для плитки'}), 1, 540_00);
  expect(unentered()).toEqual(['Клей для плитки']);
  buy(material({name: 'Плиточный клей Ceresit CM 11'}), 1, 540_00);
  expect(unentered()).toEqual([]);
});

describe('a purchase', () => {
  /** Wishes for one cable, each with its quantity; `open` gives what is left of them. */
  function openWishes() {
    const list = openList();
    const {db, deps, material, object, buy, add} = list;
    const cable = material();
    // Short names for the places, so that expected lists can be read; `stock` is the warehouse,
    // which has no object.
    const places: Record<string, string | null> = {
      house: object(),
      dacha: object('Дача'),
      stock: null,
    };
    // Turns an object's id back into its short name, null into `stock`. It holds only for objects
    // from `places`, so wishes made elsewhere in a test must use these or none.
    const nameOf = (id: string | null) => Object.keys(places).find(name => places[name] === id)!;
    const wish = (place: string, qty: number | null, item: Partial<BuyItemInput> = {}) =>
      add({material_id: cable, object_id: places[place], qty, ...item});
    // Goes on from the present moment by a minute, unlike `add`, which counts its own minutes.
    const later = () => deps.at(new Date(Date.parse(deps.now()) + 60_000).toISOString());
    return {
      ...list,
      cable,
      places,
      wish,
      later,
      bring: (place: string, qty: number, enteredFor?: string, input?: Partial<PurchaseInput>) => {
        // The purchase must be entered after the wishes it is to serve, so the clock moves first.
        later();
        const before = openBuyCount(db);
        const id = buy(cable, qty, 100, places[place], {...input, buy_item_id: enteredFor});
        // Counts the items that have left the open list. One that is served in part stays open
        // with its rest, so 60 brought of 100 gives 0 here.
        return {id, closed: before - openBuyCount(db)};
      },
      left: () => listOpenBuy(db).map(item => [nameOf(item.object_id), item.qty]),
    };
  }

  // The wishes come to 65: 30 for the house, 30 for the dacha and 5 for the warehouse. Of 50
  // brought to the dacha, 30 stay there and 20 go to the house, which still lacks 10. Of 20
  // brought to the warehouse, 5 stay and 15 go to the house. Entered for the house item, 20
  // brought to the dacha go to the house first, and nothing is left for the dacha.
  it.each<[string, [place: string, qty: number], boolean, unknown[]]>([
    [
      'serves its own object first',
      ['dacha', 30],
      false,
      [
        ['house', 30],
        ['stock', 5],
      ],
    ],
    [
      'then the others, and leaves open what it lacks',
      ['dacha', 50],
      false,
      [
        ['house', 10],
        ['stock', 5],
      ],
    ],
    [
      'from the warehouse, too',
      ['stock', 20],
      false,
      [
        ['house', 15],
        ['dacha', 30],
      ],
    ],
    ['serves all when it is enough', ['house', 65], false, []],
    [
      'begins with the item it was entered for',
      ['dacha', 20],
      true,
      [
        ['house', 10],
        ['dacha', 30],
        ['stock', 5],
      ],
    ],
  ])('%s', (_, [place, qty], isForHouse, left) => {
    const books = openWishes();
    const house = books.wish('house', 30);
    books.wish('dacha', 30);
    books.wish('stock', 5);
    books.bring(place, qty, isForHouse ? house : undefined);
    expect(books.left()).toEqual(left);
  });

  it('is noted on the part that it brought', () => {
    const {db, deps, wish, bring, left} = openWishes();
    const item = wish('house', 100, {note: 'ГОСТ', due_date: '2026-03-12'});
    const first = bring('house', 60);
    // The 60 that came become a done item of their own with the same note, while the wish goes on
    // with 40.
    expect([first.closed, left()]).toEqual([0, [['house', 40]]]);
    expect(listDoneBuy(db)).toMatchObject([{name: 'Кабель', qty: 60, note: 'ГОСТ'}]);
    expect([bring('house', 40).closed, left()]).toEqual([1, []]);
    // The id that was given at first stays with the rest, so a link to the wish leads to what was
    // closed last.
    expect(getBuyItem(db, item)).toMatchObject({qty: 40, done_at: deps.now()});
  });

  it('closes what names no quantity once any came to its place, or is left for it', () => {
    const {wish, bring, left} = openWishes();
    wish('house', 10);
    wish('house', null);
    wish('dacha', null);
    // The 10 are used up by the first wish, yet the second one for the house closes too, since
    // something came to its place. The dacha gets nothing, as nothing is left over; the single
    // metre brought next is more than the house wants, so it closes that one.
    expect([bring('house', 10).closed, left()]).toEqual([2, [['dacha', null]]]);
    expect([bring('house', 1).closed, left()]).toEqual([1, []]);
  });

  it('of something else in the place of its item closes that one alone', () => {
    const {material, wish, bring, left, add} = openWishes();
    wish('house', 10);
    const pipe = add({material_id: material({name: 'Труба'}), qty: 10});
    // Here 4 m of cable are bought in the place of a pipe. The pipe closes whole, whatever its
    // quantity, and the cable still counts for the cable that is wanted: 10 - 4 leaves 6 for the
    // house.
    expect(bring('stock', 4, pipe).closed).toBe(1);
    expect(left()).toEqual([['house', 6]]);
  });

  it('by a customer brings only what he was to bring to that object', () => {
    const {wish, bring, left} = openWishes();
    const customer = {who: 'customer'} as const;
    wish('house', 1, customer);
    wish('dacha', 2, customer);
    wish('house', 3);
    // Nine of the ten are left over after the customer's wish for the house, but they serve
    // neither his wish for the dacha nor what we are to buy ourselves.
    const brought = bring('house', 10, undefined, {is_customer_supplied: true});
    expect([brought.closed, left()]).toEqual([
      1,
      [
        ['dacha', 2],
        ['house', 3],
      ],
    ]);
  });

  describe('that is no more what it was', () => {
    it('leaves alone what was ticked off for less, or for something else, when only its price is corrected', () => {
      const {db, deps, cable, material, wish, add, later, left} = openWishes();
      const [less, other] = [wish('stock', 100), add({material_id: material(), qty: 5})];
      later();
      const boughtAt = (price: number) => {
        const items = [{material_id: cable, qty: 60, price}];
        return {doc_date: '2026-03-10', object_id: null, items};
      };
      // Posted without an item to serve; the loop below ties both items to the purchase by hand.
      // So 100 count as done with 60 bought, a state that a later correction has to respect.
      const id = postPurchase(db, boughtAt(100), deps);
      // As earlier versions did for the item that the form was opened for.
      for (const item of [less, other]) setBuyDone(db, item, true, deps, id);
      const done = listDoneBuy(db);
      later();
      updatePurchase(db, id, boughtAt(90), deps);
      // Serving the purchase anew for its 60 would put 40 back on the list. With only the price
      // changed, the done items must stay equal to those read before.
      expect([left(), listDoneBuy(db)]).toEqual([[], done]);
    });

    it('gives back what it was bought in the place of, too', () => {
      const {db, deps, material, buy, wish, later, left} = openWishes();
      const item = wish('house', 10);
      later();
      const pipe = material({name: 'Труба'});
      const id = buy(pipe, 4, 100, null, {buy_item_id: item});
      expect(left()).toEqual([]);
      later();
      const items = [{material_id: pipe, qty: 5, price: 100}];
      const input = {doc_date: '2026-03-10', object_id: null, items};
      // A correction hands back the id that the purchase has from then on; the deletion below
      // needs that one, not the earlier `id`.
      const corrected = updatePurchase(db, id, input, deps);
      expect(left()).toEqual([]);
      later();
      deletePurchase(db, corrected, deps);
      // The wish comes back with its own 10, not with the 4 or 5 pipes that were bought instead.
      expect(left()).toEqual([['house', 10]]);
      later();
      restoreFromTrash(db, listTrash(db, deps)[0]!.id, deps);
      expect(left()).toEqual([]);
    });

    it('gives back what it brought when it is deleted, and brings it again from the trash', () => {
      const {db, deps, wish, bring, later, left} = openWishes();
      wish('house', 30);
      wish('dacha', 70);
      const {id} = bring('dacha', 60);
      const before = [left(), listDoneBuy(db).map(({qty}) => qty)];
      later();
      deletePurchase(db, id, deps);
      const parts = [
        ['house', 30],
        ['dacha', 10],
        ['dacha', 60],
      ];
      // What was brought comes back as an item beside the rest, 60 and 10, not as one of 70. Sets
      // are compared because the place of the returned part in the list is not what matters here.
      expect([new Set(left()), listDoneBuy(db)]).toEqual([new Set(parts), []]);
      later();
      restoreFromTrash(db, listTrash(db, deps)[0]!.id, deps);
      // After the restoration the order counts again: both lists must read just as they did before
      // the deletion.
      expect([left(), listDoneBuy(db).map(({qty}) => qty)]).toEqual(before);
    });

    it('leaves the rest in one line when it is deleted and entered anew', () => {
      const {db, deps, wish, bring, later, left} = openWishes();
      wish('house', 10);
      const {id} = bring('house', 3);
      later();
      deletePurchase(db, id, deps);
      bring('house', 3);
      // The deletion gives back 3 beside the open 7. The new purchase has to take those 3; taken
      // from the 7, they would leave two lines, 4 and 3.
      expect(left()).toEqual([['house', 7]]);
    });

    it('leaves off the list what one of two brought that was deleted by mistake before the other', () => {
      const {db, deps, wish, bring, later, left} = openWishes();
      wish('house', 12);
      const [first, second] = [bring('house', 12), bring('house', 12)];
      later();
      deletePurchase(db, first.id, deps);
      later();
      restoreFromTrash(db, listTrash(db, deps)[0]!.id, deps);
      later();
      // The first purchase is back by now and covers the 12 by itself, so taking away the second
      // must open nothing.
      deletePurchase(db, second.id, deps);
      expect(left()).toEqual([]);
    });

    it('leaves off the list what it had brought while one that was entered twice still stands', () => {
      const {db, deps, wish, bring, later, left} = openWishes();
      wish('house', 12);
      wish('house', null);
      // The first one closes both wishes, so the second finds nothing to serve. It still counts as
      // cover once the first is gone.
      const [first, second] = [bring('house', 12), bring('house', 10)];
      later();
      deletePurchase(db, first.id, deps);
      // The 10 of the second purchase stand in for the 12 that are gone, which leaves 2. The wish
      // without a quantity stays closed, because something still came to its place.
      expect(left()).toEqual([['house', 2]]);
      later();
      restoreFromTrash(db, listTrash(db, deps)[0]!.id, deps);
      expect(left()).toEqual([]);
      later();
      deletePurchase(db, second.id, deps);
      expect(left()).toEqual([]);
    });

    it('has served as much as it says once its quantity is corrected', () => {
      const {db, deps, cable, places, wish, bring, later, left} = openWishes();
      wish('house', 50);
      wish('dacha', 20);
      let {id} = bring('house', 100);
      // Written after the purchase, so it stays open through the corrections below, even where 100
      // would be enough for it too.
      wish('house', 5);
      const correct = (qty: number) => {
        later();
        const items = [{material_id: cable, qty, price: 100}];
        // Each correction starts from the id that the one before it has returned.
        id = updatePurchase(db, id, {doc_date: '2026-03-10', object_id: places.house, items}, deps);
        return left();
      };
      expect(correct(90)).toEqual([['house', 5]]);
      const open = [
        ['house', 40],
        ['dacha', 20],
        ['house', 5],
      ];
      // Ten go to the house, which then lacks 40, and the dacha gets nothing. The same correction
      // runs twice to show that a purchase is not served on top of itself: a second round would
      // leave 30.
      expect([correct(10), correct(10)]).toEqual([open, open]);
      expect(correct(100)).toEqual([['house', 5]]);
    });

    it('leaves open what was wanted once more after an earlier one had brought it', () => {
      const {db, deps, wish, bring, later, left} = openWishes();
      const item = wish('house', 10);
      bring('house', 10);
      later();
      // Opened again by hand, the wish no longer counts as met by the first purchase. That is why
      // the 10 come back once the second is deleted, although the first still stands.
      setBuyDone(db, item, false, deps);
      const {id} = bring('house', 10);
      later();
      deletePurchase(db, id, deps);
      expect(left()).toEqual([['house', 10]]);
    });

    it('serves what it has brought, and not what was picked by mistake, once its material is corrected', () => {
      const {db, deps, material, cable, add, buy, later, open} = openWishes();
      const clip = material({name: 'Клипса', unit: 'шт'});
      for (const material_id of [cable, clip]) add({material_id, qty: 3});
      later();
      const id = buy(clip, 11, 100);
      expect(open()).toEqual(['Кабель']);
      // Eleven would be enough for this one as well as for the 3, but it was written after the
      // purchase and must not be served by a correction of it.
      const more = add({material_id: cable, qty: 1, note: 'ещё'});
      later();
      const correct = (material_id: string, price: number, from: string) => {
        const items = [{material_id, qty: 11, price}];
        return updatePurchase(db, from, {doc_date: '2026-03-10', items}, deps);
      };
      const corrected = correct(cable, 100, id);
      expect(open()).toEqual(['Клипса', 'Кабель']);
      // Both cable items have the same name, so the list of names can't tell which one is open;
      // this checks that it is the later one.
      expect(getBuyItem(db, more)?.done_at).toBeNull();
      // A further correction of the price alone must not hand out the goods once more.
      correct(cable, 90, corrected);
      expect(open()).toEqual(['Клипса', 'Кабель']);
    });

    it('serves no further items when it is made one with another', () => {
      const {db, deps, material, places, cable, wish, add, bring, later, buy} = openWishes();
      const pipe = material({name: 'Труба'});
      const object_id = places.house;
      // Each thing is wanted twice and bought once, so a second pair stays open that a merged
      // purchase could wrongly take.
      for (const _ of [1, 2]) {
        wish('house', 100);
        add({material_id: pipe, qty: 50, object_id});
      }
      const first = bring('house', 100).id;
      later();
      const second = buy(pipe, 50, 100, object_id);
      const left = listOpenBuy(db);
      expect(left.map(({qty}) => qty)).toEqual([100, 50]);
      later();
      const items = [cable, pipe].map((material_id, i) => {
        return {material_id, qty: [100, 50][i]!, price: 100};
      });
      // The merged purchase takes the place of the first, and the second is passed to be removed.
      // Its 100 and 50 have already served one pair, so the other has to stay as it is.
      const whole = {doc_date: '2026-03-10', object_id, items, replaces: first};
      updatePurchases(db, [whole], [second], deps);
      expect(listOpenBuy(db)).toEqual(left);
    });

    it('serves the same items when it is split between two places', () => {
      const {db, deps, material, cable, places, wish, add, later, left} = openWishes();
      const pipe = material({name: 'Труба'});
      wish('house', 10);
      add({material_id: pipe, qty: 2, object_id: places.house});
      const lines = [cable, pipe].map(material_id => ({material_id, qty: 10, price: 100}));
      later();
      const input = {doc_date: '2026-03-10', object_id: places.house, items: lines};
      const purchase = createManualPurchase(db, input, deps);
      later();
      // The second line is the pipe, as lines keep the order in which they were entered. It moves
      // to the warehouse, yet the house's wish for it stays served.
      const [, {id}] = getPurchaseForEdit(db, purchase)!.items as [PurchaseItem, PurchaseItem];
      splitPurchase(db, purchase, [id], null, deps);
      expect([left(), listDoneBuy(db).length]).toEqual([[], 2]);
    });
  });
});

test('what is due comes before what has no day', () => {
  const {db, material, object, buy, add} = openList();
  const glue = material({name: 'Клей', unit: 'уп'});
  add({material_id: glue, qty: 10, object_id: object('Дом')});
  add({material_id: glue, qty: 8, object_id: object('Дача'), due_date: '2026-03-12'});
  buy(glue, 10, 300_00);
  // The 10 serve the dated 8 first, and the remaining 2 bring the other wish down to 8. Served the
  // other way round, 8 would be left as well, so only the missing day tells the two apart.
  expect(listOpenBuy(db)).toMatchObject([{qty: 8, due_date: null}]);
});

test('what was wanted before there was a card is brought by one that has its words', () => {
  const {db, deps, material, buy, add, open} = openList();
  for (const [name, qty] of [
    ['скотч малярный', 3],
    ['Плёнка', null],
    ['Валик', 1],
  ] as const) {
    add({name, qty, unit: 'шт'});
  }
  const tape = material({name: 'Скотч малярный 48 мм', unit: 'шт'});
  const first = buy(tape, 2, 100_00);
  expect(listOpenBuy(db)).toMatchObject([{qty: 1}, {name: 'Плёнка'}, {name: 'Валик'}]);
  // Counted in another unit than the wish, but the wish names no quantity, so it closes all the
  // same.
  buy(material({name: 'Плёнка укрывная 4х5', unit: 'м²'}), 20, 10_00);
  buy(tape, 1, 100_00);
  expect(open()).toEqual(['Валик']);
  deletePurchase(db, first, deps);
  // The 2 that the first purchase brought come back under the name of the card, no longer under
  // the words in which they were wanted.
  expect(open()).toEqual(['Скотч малярный 48 мм', 'Валик']);
});

// The card's name is often too general to decide, so the words of the receipt count as well: a
// colour, a brand or a number of modules. They can also speak against it, as white grout does
// against grey. In the last row 1 of 4 comes, which leaves 3.
test.each<[string, string, string, number, object[]]>([
  ['Затирка серая', 'Затирка', 'Затирка Ceresit CE 33 2 кг серая', 4, []],
  ['Клей Ceresit CM11', 'Клей плиточный', 'Клей плиточный Ceresit CM11 25 кг', 100, []],
  ['Силикон белый', 'Герметик', 'Герметик силиконовый Момент белый 280 мл', 4, []],
  ['Скотч малярный', 'Лента малярная', 'Лента малярная 48мм х 50м', 4, []],
  ['Клей обойный', 'Клей Quelyd', 'Клей Quelyd для виниловых обоев 300г', 4, []],
  ['Щит на 24 модуля', 'Щит', 'Щит распределительный навесной 24 модуля IEK', 4, []],
  ['Автомат на 25 ампер', 'Автомат 25 А', 'Выключатель автоматический 1P 25А C', 4, []],
  ['Бойлер на 80 литров', 'Бойлер', 'Бойлер Ariston 80 л', 4, []],
  ['Затирка серая', 'Затирка', 'Затирка белая', 4, [{name: 'Затирка серая', qty: 4}]],
  ['Затирка серая', 'Затирка', 'Затирка серая', 1, [{qty: 3}]],
])('«%s» is brought by «%s» where the receipt has «%s»', (name, card, written_name, qty, left) => {
  const {db, deps, material, add} = openList();
  add({name, qty: 4, unit: 'кг'});
  const items = [{material_id: material({name: card, unit: 'кг'}), qty, price: 100, written_name}];
  createManualPurchase(db, {doc_date: '2026-03-10', items}, deps);
  expect(listOpenBuy(db)).toMatchObject(left);
  expect(listOpenBuy(db)).toHaveLength(left.length);
});

// The shared word only says what the bought thing is used for or with, so it must not count as the
// thing itself.
test.each([
  ['Плитка', 'Клей для плитки 25 кг'],
  ['Краска', 'Валик для краски'],
  ['Гипсокартон', 'Саморезы по гипсокартону'],
])('«%s» is still wanted once «%s» has come', (name, other) => {
  const {material, buy, add, open} = openList();
  add({name});
  buy(material({name: other, unit: 'шт'}), 2, 100_00);
  expect(open()).toEqual([name]);
});

test('what a purchase doesn’t bring stays as it was written', () => {
  const {db, deps, material, object, buy, add} = openList();
  const [house, dacha] = [object('Дом'), object('Дача')];
  const tiles = {name: 'Плитка', qty: 20, unit: 'м²', object_id: house};
  add({...tiles, who: 'customer'});
  add(tiles);
  const wanted = listOpenBuy(db);
  // Pieces can't be taken off square metres. So 100 tiles brought to the house close the wish for
  // 20 m² whole, and none of its quantity is recalculated.
  const tile = material({name: 'Плитка керамическая', unit: 'шт'});
  buy(tile, 100, 90_00, dacha);
  expect(listOpenBuy(db)).toEqual(wanted);
  const here = buy(tile, 100, 90_00, house);
  // The customer's wish was added first, so it is the one at index 0; our own purchase leaves it
  // open.
  expect(listOpenBuy(db)).toEqual([wanted[0]]);
  deletePurchase(db, here, deps);
  expect(listOpenBuy(db)).toEqual(wanted);
});

test('what is only alike serves no other object, and from the warehouse any', () => {
  const {material, object, buy, add, open} = openList();
  const [house, dacha] = [object('Дом'), object('Дача')];
  add({name: 'Краска', object_id: house});
  const paint = material({name: 'Краска фасадная', unit: 'шт'});
  // Cable of the very same card goes on to other objects, but here only the name is alike, so
  // paint that was brought to one object is not taken for another's.
  buy(paint, 3, 900_00, dacha);
  expect(open()).toEqual(['Краска']);
  buy(paint, 3, 900_00);
  expect(open()).toEqual([]);
});

test('a purchase is told which other objects want what it brings', () => {
  const {db, material, object, add} = openList();
  const [office, house] = [object('Офис'), object('Дом')];
  const [grout, cable] = ['Затирка серая', 'Кабель'].map(name => ({id: material({name}), name}));
  add({name: 'Затирка', object_id: office});
  add({material_id: grout!.id});
  add({name: 'Клей', object_id: office, who: 'customer'});
  add({material_id: cable!.id, object_id: office});
  const told = (place: string | null, card: {id: string | null; name: string}) =>
    wantedElsewhere(db, [card], place);
  // Only the office's wish is told: the grout wanted by its card is for no object. Below, glue is
  // left out because the customer is to bring it, and cable because it is wanted by the same card
  // that is bought.
  expect(told(null, grout!)).toContain('«Затирка» - для «Офис»');
  expect([told(null, {id: null, name: 'Клей плиточный'}), told(house, cable!)]).toEqual([
    null,
    null,
  ]);
});

test('the rest of what was wanted by its name waits on, also where the purchase was entered for it', () => {
  const {db, material, buy, add} = openList();
  const item = add({name: 'Скотч', qty: 10, unit: 'шт'});
  const tape = material({name: 'Скотч малярный', unit: 'шт'});
  // The tape is what was wanted, unlike a pipe replaced by cable, so the link to the item doesn't
  // close it whole: 3 of 10 leave 7.
  buy(tape, 3, 100_00, null, {buy_item_id: item});
  expect([listOpenBuy(db), listDoneBuy(db)]).toMatchObject([[{qty: 7}], [{qty: 3}]]);
});

// A small shortage in metres is let go: 19.8 of 20 closes the wish, 17.6 does not. Pieces are
// exact, so one missing of 20 stays open. The rest has to be rounded, since 20 - 17.6 in floating
// point is slightly less than 2.4.
test.each([
  ['м', 20, 19.8, []],
  ['м', 20, 17.6, [2.4]],
  ['кг', 1.5, 1, [0.5]],
  ['шт', 20, 19, [1]],
])('of what is counted in %s, %d wanted and %d bought leave %j', (unit, qty, came, left) => {
  const {db, material, buy, add} = openList();
  const material_id = material({name: 'Плинтус', unit});
  add({material_id, qty});
  buy(material_id, came, 100_00);
  expect(listOpenBuy(db).map(item => item.qty)).toEqual(left);
});

test('an item goes by the name that its material has now, and goes with its object', () => {
  const {db, deps, material, object, add, open} = openList();
  const [cable, site] = [material(), object()];
  add({material_id: cable, object_id: site, who: 'customer'});
  add({material_id: cable});
  updateMaterial(db, cable, {name: 'Провод', unit: 'м', is_consumable: false}, deps);
  expect(open()).toEqual(['Провод', 'Провод']);
  // Only the item of that object goes with it; the other one, for no object, stays. The counts
  // must leave out the hidden item as well, not just the list.
  deleteObject(db, site, deps);
  expect([open(), openBuyCount(db), buyDueBy(db, '2026-03-11')]).toEqual([
    ['Провод'],
    1,
    {self: 1, customer: 0},
  ]);
  restoreFromTrash(db, listTrash(db, deps)[0]!.id, deps);
  expect(open()).toHaveLength(2);
});

test('material running low is proposed until somebody is to bring it', () => {
  const {db, deps, material, object, add, buy} = openList();
  const cable = material({low_stock_threshold: 5});
  material({name: 'Гофра'});
  // The threshold is set, but nothing has been bought yet, so an empty stock alone proposes
  // nothing.
  expect(lowNotInList(db)).toEqual([]);
  // Exactly as much as the threshold already counts as low.
  buy(cable, 5, 100);
  // Once its only purchase is deleted, the material is again like one that was never bought, and
  // is not proposed.
  deletePurchase(db, buy(material({name: 'Не взяли', low_stock_threshold: 5}), 1, 100), deps);
  expect(lowNotInList(db)).toEqual([{id: cable, name: 'Кабель', unit: 'м'}]);
  const item = add({material_id: cable, who: 'customer', object_id: object()});
  expect(lowNotInList(db)).toEqual([]);
  // Ticking off adds nothing to the stock, so the cable is still low and nobody is to bring it any
  // more.
  setBuyDone(db, item, true, deps);
  expect(lowNotInList(db)).toHaveLength(1);
});

test('the lists to send name the dated items first', () => {
  const {db, object, add} = openList();
  const site = object();
  const textOf = (who: BuySide, today = '2026-03-09') => {
    const [first, ...more] = listOpenBuy(db).filter(item => item.who === who);
    return who === 'self'
      ? selfListText([first!, ...more])
      : customerRequestText([first!, ...more], today);
  };
  add({name: 'Щит', qty: 1, unit: 'шт', note: 'на 12 модулей'});
  add({name: 'Гофра', qty: 1250.5, due_date: '2026-03-10', object_id: site});
  // The dated item comes first although it was added second. A non-breaking space groups the
  // thousands and joins the number to its unit; without a unit nothing follows the number.
  expect(textOf('self')).toBe(
    'Купить:\n- Гофра - 1\u00a0250,5 → Дом\n- Щит - 1\u00a0шт (на 12 модулей)',
  );

  const customer = {who: 'customer', object_id: site} as const;
  add({...customer, name: 'Плитка', qty: 20, unit: 'м²'});
  expect(textOf('customer')).toBe(
    'Для объекта «Дом» нужно привезти:\n- Плитка - 20\u00a0м²\n\nСпасибо!',
  );
  add({...customer, name: 'Клей', due_date: '2026-03-12'});
  add({...customer, name: 'Затирка', due_date: '2026-03-09'});
  // The heading takes the earliest day of the three, and the items follow by day, with the undated
  // one last.
  expect(textOf('customer')).toBe(
    'Для объекта «Дом» нужно привезти к 09.03.2026:\n- Затирка\n- Клей\n- Плитка - 20\u00a0м²\n\nСпасибо!',
  );
  // The earliest day, the 9th, has passed by then, so the heading names none, although the glue is
  // still due on the 12th. The colon in the pattern makes sure of that.
  expect(textOf('customer', '2026-03-10')).toMatch(/^Для объекта «Дом» нужно привезти:/);
});

test('an item is due by its day; without one it always is', () => {
  const {db, deps, object, add} = openList();
  add({name: 'когда-нибудь'});
  add({name: 'завтра', due_date: '2026-03-11'});
  add({name: 'потом', due_date: '2026-03-12'});
  setBuyDone(db, add({name: 'куплено'}), true, deps);
  add({name: 'привезут', who: 'customer', object_id: object(), due_date: '2026-03-01'});
  // The day itself is included, so ours are the undated item and the one for the 11th; the one for
  // the 12th and the one already bought are left out. The customer's is long overdue and still
  // counts.
  expect(buyDueBy(db, '2026-03-11')).toEqual({self: 2, customer: 1});
});
