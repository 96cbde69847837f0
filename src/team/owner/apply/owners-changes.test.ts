/*
 * Checks that a crew's request which is accepted, changed by the owner, undone and accepted anew
 * comes back with the owner's changes, while what the crew has corrected since is taken from the
 * crew. `open` sets up the books with one request for work, a purchase or a write-off, and hands
 * out the steps as closures over that request and a clock. The tests accept, change, undo and
 * accept again, in that order, and then compare what stands in the ledger. Several go round twice,
 * because the second round starts from a record that already carries a restored change.
 */
import {isNull} from 'drizzle-orm';
import {expect, test} from 'vitest';
import {writeoffs} from '#/db/schema/ledger';
import {addBuyItem, listOpenBuy} from '#/ledger/buying/buy-list';
import {getPurchaseForEdit, updatePurchase} from '#/ledger/buying/purchase-edits';
import type {PurchaseInput} from '#/ledger/buying/purchases';
import {reserveOf} from '#/ledger/crews/reserve';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {getObject} from '#/ledger/objects/objects';
import {
  asSaved,
  getOutputForEdit,
  planOutputMove,
  updateOutput,
} from '#/ledger/output/output-edits';
import type {OutputInput} from '#/ledger/output/outputs';
import {getOutputDetails, listOutputs} from '#/ledger/output/outputs';
import {addObjectWork} from '#/ledger/prices/object-price-list';
import {getMaterialOrThrow} from '#/ledger/stock/materials';
import {placeQty} from '#/ledger/stock/places';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {updateWriteoff} from '#/ledger/stock/writeoff-edits';
import {deleteMaterial, deleteObject} from '#/ledger/trash/deletion';
import type {OwnerRequest, RequestItemLine} from '#/server/formats/team/requests';
import {revisionId} from '#/sync/name-ids';
import {reverseLocal} from '#/team/owner/inbox/reversal';
import {expectPlacesMatchCards, livePurchases} from '../../../../tests/books/books';
import {uuid} from '../../../../tests/server/team-replies';
import {itemLine, openOwnerBooks} from '../../../../tests/team/owner-books';

type Books = ReturnType<typeof open>;

/** In what an undone record comes back: in its own request, or in another one, as after it was declined. */
const WAYS = ['corrected', 'sent again'] as const;

/**
 * Shared by the revisions of the request: each gets an `id` of its own, derived from this and its
 * number, while `record_id` stays the same.
 */
const RECORD = uuid(50);

/** The crew's work took 5 m of cable. The owner has wire in the house, foam that he never bought, and a garage. */
function open(
  way: (typeof WAYS)[number] = 'corrected',
  kind: 'work' | 'purchase' | 'writeoff' = 'work',
) {
  const books = openOwnerBooks();
  const {db, deps, cable, house, material, buy, object} = books;
  const [wire, foam] = ['Провод', 'Пена'].map(name => material({name}));
  buy(wire!, 100, 30_00, house);
  const garage = object('Гараж');
  const revision = (rev: number) => ({id: revisionId(RECORD, rev), record_id: RECORD, rev});
  const materials = [{name: 'Кабель', unit: 'м', ref: null, qty: 5}];
  // Materials are added for work alone; for the other kinds the spread of `false` adds nothing.
  let request = books[kind]({...revision(1), ...(kind === 'work' && {materials})});
  let hour = 10;
  // Moves the clock on by an hour with each call, from 10:00 on 11 March, so that steps never
  // share a moment. The hour goes into the text unpadded and with no roll-over to the next day, so
  // a test has room for 14 calls, up to 23:00.
  const later = () => deps.at(`2026-03-11T${hour++}:00:00.000Z`);
  // Looked up afresh on each call, since an edit or a new acceptance may leave the work under
  // another id. It needs a live work in the books.
  const saved = () => getOutputForEdit(db, listOutputs(db)[0]!.id)!;

  return {
    ...{...books, wire: wire!, foam: foam!, garage},
    // The merged request is kept, so corrections add up: a later `accept()` without changes sends
    // the last corrected state again, not the first one.
    accept: (changes: Partial<OwnerRequest> = {}) =>
      books.apply((request = {...request, ...changes})),
    change: (changes: Partial<OutputInput>): void => {
      later();
      const {output, items} = saved();
      // The later spread wins: the owner's changes go over the lines as saved, and those over the
      // bare row. A list in `changes` replaces the whole saved list.
      const input = {...output, ...asSaved(saved()), ...changes};
      const isThere = input.object_id === output.object_id;
      const moves = isThere ? [] : planOutputMove(db, items, input.object_id);
      updateOutput(db, output.id, input, deps, moves);
    },
    // Takes back the current acceptance and prepares the request for the next one. When corrected,
    // it keeps its id and `apply_gen` goes from 0 to 1; when sent again, it becomes rev 2 with a
    // new id and its `apply_gen` is left alone. The clock moves before and after, which sets the
    // undo apart from its neighbours.
    undo: async (): Promise<void> => {
      later();
      const gen = request.apply_gen ?? 0;
      await reverseLocal(db, request.id, gen, deps);
      const next = way === 'corrected' ? {apply_gen: gen + 1} : revision(request.rev! + 1);
      request = {...request, ...next};
      later();
    },
    atPrice: (price: number) => ({items: asSaved(saved()).items.map(line => ({...line, price}))}),
    // Names instead of ids, as ids differ from one acceptance to the next. `price` is that of the
    // first work line only.
    stands: () => {
      const {id, object_id, work_date, note} = listOutputs(db)[0]!;
      const {items, writeoffs} = getOutputDetails(db, id);
      const used = writeoffs.map(({name, qty}) => `${name} ${qty}`);
      const works = items.map(({name, qty}) => `${name} ${qty}`);
      const tools = saved().tools.map(id => getMaterialOrThrow(db, id).name);
      const {photos} = saved();
      return {object_id, work_date, note, price: items[0]!.price, works, used, tools, photos};
    },
    // What must not drift when work is undone and accepted anew: where the cable lies (house,
    // garage, and `null` for no object), how much is held in reserve at the house, and the money
    // of both objects.
    figures: () => ({
      lies: [house, garage, null].map(place => placeQty(db, cable, place)),
      held: reserveOf(db, house, cable),
      money: [house, garage].map(place => {
        const {earned, material, labor} = getObjectFinance(db, place);
        return {earned, material, labor};
      }),
    }),
  };
}

const photo = (n: number) => ({id: String(n), mime: 'image/jpeg', size: 4});
const line = (name: string, qty: number) => ({name, unit: 'м', ref: null, qty});

/**
 * A row holds the name, what happens between the first acceptance and the last undo, the crew's
 * correction, and the fields expected. An empty correction sends the same again. `toMatchObject`
 * compares arrays in full, so `used: ['Провод 6']` also proves that the cable is gone.
 */
const CASES: [string, (books: Books) => unknown, Partial<OwnerRequest>, object][] = [
  [
    'material that he has replaced stays out',
    ({change, wire}) => change({writeoffs: [{material_id: wire, qty: 6}]}),
    {date: '2026-03-08'},
    {used: ['Провод 6'], work_date: '2026-03-08'},
  ],
  [
    'how much of a material he has counted stays, where the crew says nothing new of it',
    ({cable, foam, change}) => {
      // The crew sent 5 m of cable and sends 5 again, so the owner's 7 stays; the foam is his own
      // addition and keeps its 2. The wire is new from the crew and comes in with its 3.
      const used = {[cable]: 7, [foam]: 2};
      change({writeoffs: Object.entries(used).map(([material_id, qty]) => ({material_id, qty}))});
    },
    {materials: [line('Кабель', 5), line('Провод', 3)]},
    {used: ['Провод 3', 'Кабель 7', 'Пена 2']},
  ],
  [
    'a work that he has added stays there',
    ({db, deps, garage, change, atPrice}) => {
      const socket = {name: 'Розетка', unit: 'шт', price: 350_00} as const;
      const added = {object_work_id: addObjectWork(db, garage, socket, deps), qty: 2};
      change({object_id: garage});
      // Must follow the move: each object has price lines of its own, and `atPrice` has to read
      // those that the work has in the garage.
      change({items: [...atPrice(90_00).items, added]});
    },
    {},
    {works: ['Штроба 10', 'Розетка 2']},
  ],
  [
    'a tool that he has added stays there, but none that the crew has taken off',
    async ({material, cable, accept, undo, change}) => {
      const [drill, panel] = ['Бур', 'Щит'].map(name => material({name, is_reusable: true}));
      await undo();
      await accept({materials: [line('Кабель', 5), line('Бур', 1)]});
      // The drill came with the crew's last acceptance and is missing from its correction, so it
      // goes. The panel was never sent by the crew, so it counts as the owner's and stays.
      change({writeoffs: [cable, drill!, panel!].map(material_id => ({material_id, qty: 1}))});
    },
    {materials: [line('Кабель', 5)]},
    {tools: ['Щит']},
  ],
  ['what he did for free stays free', ({change, atPrice}) => change(atPrice(0)), {}, {price: 0}],
  [
    'what the crew has corrected before is its own to correct once more',
    async ({undo, accept}) => {
      // The comparison is with the latest acceptance. Measured against the first, which had no
      // wire, the wire would pass for the owner's addition and would wrongly stay.
      await undo();
      await accept({date: '2026-03-08', materials: [line('Кабель', 5), line('Провод', 3)]});
    },
    {date: '2026-03-09', materials: [line('Кабель', 5)]},
    {used: ['Кабель 5'], work_date: '2026-03-09'},
  ],
  [
    'a photo stays there that he has added, beside those that the crew sends now',
    async ({change, undo, accept}) => {
      await undo();
      await accept({files: [photo(1)]});
      change({photo_uris: ['file:///team/requests/1.jpg', 'file:///photos/own.jpg']});
    },
    {files: [photo(2)]},
    {photos: ['file:///team/requests/2.jpg', 'file:///photos/own.jpg']},
  ],
  [
    'his note stays',
    ({change}) => change({note: 'Ванная'}),
    {date: '2026-03-08'},
    {note: 'Ванная'},
  ],
];

test.each(WAYS.flatMap(way => CASES.map(([name, ...row]) => [way, name, ...row] as const)))(
  'of work that is %s and accepted anew %s',
  async (way, _, act, correction, expected) => {
    const books = open(way);
    await books.accept();
    // Awaited because some cases undo and accept once more themselves; without it the next undo
    // would overlap with theirs.
    await act(books);
    await books.undo();
    await books.accept(correction);
    expect(books.stands()).toMatchObject(expected);
  },
);

// A deleted object cannot be restored, so the work falls back to the one that the crew names, the
// house. The foam has no live card any more and is left out before the materials are merged.
test('work can be accepted anew though the object and the material that the owner gave it are deleted', async () => {
  const {db, deps, house, garage, foam, accept, change, undo, stands} = open();
  await accept();
  change({object_id: garage, writeoffs: [{material_id: foam, qty: 1}]});
  await undo();
  deleteObject(db, garage, deps);
  deleteMaterial(db, foam, deps);
  await accept();
  expect(stands()).toMatchObject({object_id: house});
});

test.each([
  ['that the crew was handed', 20],
  ['of the object', 0],
])(
  'work on another object, with material %s, costs and takes the same once it is accepted anew',
  async (_, handed) => {
    const {cable, garage, hand, accept, change, undo, figures} = open();
    if (handed > 0) hand(handed);
    await accept(handed > 0 ? {materials: [{...line('Кабель', 5), ref: cable}]} : {});
    change({object_id: garage});
    // Taken after the move, so the owner's version is the measure and not the crew's first one.
    const before = figures();
    for (let times = 0; times < 2; times++) {
      await undo();
      await accept();
      expect(figures()).toEqual(before);
    }
  },
);

const bought = (changes: Partial<RequestItemLine>) => ({lines: [itemLine(changes)]});

// A row holds what is kept, the request as sent, the owner's change, the correction and the
// result. A price that the crew left at 0 is filled from the owner's line if he kept the quantity:
// 10 at 5500 makes 55000. Quantities and lines are the crew's, since it is paid by them: his 9 of
// cable and 9 of foam give way to its 10 of cable.
test.each(
  WAYS.flatMap(way =>
    (
      [
        [
          'the price that he has filled in',
          bought({price: 0}),
          ({cable}) => ({items: [{material_id: cable, qty: 10, price: 55_00}]}),
          {date: '2026-03-08'},
          {doc_date: '2026-03-08', lines: ['Кабель 10 5500'], total: 550_00},
        ],
        [
          'its object, its shop and its receipt',
          {files: [photo(1)]},
          ({garage}) => ({
            ...{object_id: garage, supplier: 'Рынок'},
            photo_uris: ['file:///team/requests/1.jpg', 'file:///receipts/own.jpg'],
          }),
          bought({qty: 12}),
          {
            ...{place: 'Гараж', supplier: 'Рынок', lines: ['Кабель 12 6000']},
            photos: ['file:///team/requests/1.jpg', 'file:///receipts/own.jpg'],
          },
        ],
        [
          'that it is the customer’s',
          {},
          () => ({is_customer_supplied: true}),
          bought({qty: 12}),
          {is_customer_supplied: true, lines: ['Кабель 12 0']},
        ],
        [
          'no line by which the crew is not paid',
          {},
          ({cable, foam}) => ({
            items: [cable, foam].map(material_id => ({material_id, qty: 9, price: 55_00})),
          }),
          {},
          {lines: ['Кабель 10 6000']},
        ],
      ] as [
        string,
        Partial<OwnerRequest>,
        (books: Books) => Partial<PurchaseInput>,
        Partial<OwnerRequest>,
        object,
      ][]
    ).map(row => [way, ...row] as const),
  ),
)(
  'a purchase that is %s and accepted anew keeps %s',
  async (way, _, sent, change, correction, expected) => {
    const books = open(way, 'purchase');
    const {db, deps, accept, undo} = books;
    await accept(sent);
    const stands = () => {
      const {purchase, items, photos} = getPurchaseForEdit(db, livePurchases(db)[0]!.id)!;
      const lines = items.map(({material_id, qty, price}) =>
        [getMaterialOrThrow(db, material_id).name, qty, price].join(' '),
      );
      return {...purchase, place: getObject(db, purchase.object_id!)!.name, lines, photos};
    };
    // One hour before the first undo, which `later` puts at 10:00, so the owner's edit falls
    // between acceptance and undo.
    deps.at('2026-03-11T09:00:00.000Z');
    const {id} = stands();
    const {purchase, items} = getPurchaseForEdit(db, id)!;
    updatePurchase(db, id, {...purchase, items, ...change(books)}, deps);
    for (let times = 0; times < 2; times++) {
      await undo();
      await accept(correction);
      expect(stands()).toMatchObject(expected);
      expectPlacesMatchCards(db);
    }
  },
);

test.each(WAYS)('a write-off that is %s and accepted anew keeps its object and day', async way => {
  const {db, deps, cable, garage, at, accept, undo} = open(way, 'writeoff');
  await accept();
  deps.at('2026-03-11T09:00:00.000Z');
  const stands = () => db.select().from(writeoffs).where(isNull(writeoffs.deleted_at)).all();
  const change = {material_id: cable, qty: 10, object_id: garage, for_date: '2026-03-07'};
  updateWriteoff(db, stands()[0]!.id, change, deps);
  const before = [at(cable, garage), at(cable, null)];
  // The crew's quantity wins while the owner's object and day stay. The round ends on 10, the
  // quantity behind `before`, so that the stock can be compared afterwards.
  for (const qty of [12, 10]) {
    await undo();
    await accept(bought({qty}));
    expect(stands()).toMatchObject([{...change, qty}]);
  }
  expect([at(cable, garage), at(cable, null)]).toEqual(before);
});

test.each(WAYS)(
  'a purchase that he has moved serves there what it did, once it is %s and accepted anew',
  async way => {
    const {db, deps, garage, material, buy, at, accept, undo} = open(way, 'purchase');
    const glue = material({name: 'Клей', unit: 'кг'});
    buy(glue, 39, 40_00, null);
    const item = {name: '', material_id: glue, object_id: garage, who: 'self'} as const;
    addBuyItem(db, {...item, qty: 75}, deps);
    const lines = [itemLine({name: 'Клей', unit: 'кг', qty: 60})];
    deps.at('2026-03-10T10:00:00.000Z');
    await accept({lines});
    deps.at('2026-03-10T11:00:00.000Z');
    const {purchase, items} = getPurchaseForEdit(db, livePurchases(db)[0]!.id)!;
    updatePurchase(db, purchase.id, {...purchase, items, object_id: garage}, deps);
    deps.at('2026-03-10T12:00:00.000Z');
    // The owner's own write-off is no part of the request, so the purchase has to come back to the
    // garage to cover it again.
    createManualWriteoff(db, {material_id: glue, qty: 25, object_id: garage}, deps);
    const books = () => [
      at(glue, garage),
      at(glue, null),
      getObjectFinance(db, garage).material,
      listOpenBuy(db).map(({qty}) => qty),
    ];
    const before = books();
    // The garage has 60 − 25 = 35 left, the 39 outside it are untouched, and 75 − 60 = 15 are
    // still to buy. The cost is at the average price: (39 × 4000 + 60 × 6000) / 99 rounds to 5212,
    // and 25 × 5212 = 130300.
    expect(before).toEqual([[35, 0], [39, 0], 1303_00, [15]]);
    for (let times = 0; times < 2; times++) {
      await undo();
      await accept();
      expect(books()).toEqual(before);
    }
  },
);
