import {describe, expect, test, vi} from 'vitest';
import {mergeMaterials} from '#/assistant/audit/merge-materials';
import type {RecordRef} from '#/ledger/crews/origins';
import {addToJournal, recordOrigins} from '#/ledger/crews/origins';
import {addBuyItem, listOpenBuy} from '#/ledger/buying/buy-list';
import {getPurchaseForEdit, splitPurchase, updatePurchase} from '#/ledger/buying/purchase-edits';
import {addGiven, reserveOf} from '#/ledger/crews/reserve';
import {deleteOutput, getOutputForEdit, updateOutput} from '#/ledger/output/output-edits';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {listTrash} from '#/ledger/trash/trash';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {
  appliedGen,
  dropFromJournal,
  journalRequest,
  unreportedRequests,
} from '#/team/owner/apply/journal';
import {purchaseItems} from '#/db/schema/ledger';
import {openForTeam} from '#/sync/capture/opening';
import {everything} from '../../../../tests/books/books';
import {AT, uuid} from '../../../../tests/server/team-replies';
import {CREW, itemLine, openOwnerBooks, SPACE, storeFeed} from '../../../../tests/team/owner-books';
import {reverseLocal} from './reversal';
import {inboxViews} from './stored-requests';
import {finishUnaccept, reconcileOwner} from './unaccept';
import {pendingInbox, unacceptAsks} from './waiting';

const NOTHING = {earned: 0, material: 0, labor: 0};
/**
 * What one plain `work()` request brings once it is accepted.
 */
const WORKED = {earned: 900_00, material: 0, labor: 540_00};

/** With a server that knows `known`, and calls every confirmed request pending. */
function undoingBooks() {
  const books = openOwnerBooks();
  const {db, deps} = books;
  // Tests push into this array what the server should answer. It starts empty, so a request that
  // isn't pushed is unknown to the server.
  const known: OwnerRequest[] = [];
  const api = {
    unacceptConfirm: vi.fn((_: string, id: string) =>
      Promise.resolve(books.work({id, status: 'pending'})),
    ),
    unacceptFailed: vi.fn(() => Promise.resolve(books.work())),
    lookup: vi.fn((_: string, ids: readonly string[]) =>
      Promise.resolve(known.filter(({id}) => ids.slice(0, 200).includes(id))),
    ),
  };
  return {
    ...books,
    api,
    known,
    finish: (request: OwnerRequest) => finishUnaccept(db, api, SPACE, request, deps),
    reconcile: () => reconcileOwner(db, api, SPACE, deps),
  };
}

test('an undo takes back work, material, labour and uses, edited or not, past the trash', async () => {
  const books = undoingBooks();
  const {db, deps, cable, house, apply, finish} = books;
  const drill = {name: 'Бур', unit: 'шт'};
  // A reusable tool is booked as a use instead of a write-off, so the `writeoff` request below
  // covers both ways of taking back.
  books.buy(books.material({...drill, is_reusable: true}), 1, 1000_00);
  books.hand(20);
  const work = books.work({materials: [{name: 'Кабель', unit: 'м', qty: 5, ref: cable}]});
  const writeoff = books.writeoff({lines: [itemLine(), itemLine({...drill, qty: 1})]});
  const purchase = books.purchase({lines: [itemLine({name: 'Гофра'})]});
  const [output] = await apply(work);
  await Promise.all([apply(writeoff), apply(purchase)]);
  // The work is edited after its acceptance, so the undo has to find the record as it stands now,
  // and not only the one that was first made.
  const {output: row, items, writeoffs} = getOutputForEdit(db, output!.id)!;
  updateOutput(db, row.id, {...row, items, writeoffs, note: 'Кухня'}, deps);
  await storeFeed(db, [work]);

  for (const request of [work, writeoff, purchase]) expect(await finish(request)).toBe('done');

  expect(books.figures()).toEqual(NOTHING);
  expect([books.at(cable, house), books.held().own]).toEqual([[100, 0], 20]);
  expect(listTrash(db, deps)).toEqual([]);
  // The feed held the work alone, and the undo adds no rows for the other two requests, so one
  // view is left, with the status that the server answered.
  expect(inboxViews(db)).toMatchObject([{status: 'pending'}]);
});

test("a reversal that the ledger refuses changes nothing, and is reported in the ledger's words", async () => {
  const {db, deps, api, purchase, apply, finish, house} = undoingBooks();
  const request = purchase({lines: [itemLine({name: 'Гофра'})]});
  const [material] = await apply(request);
  // Uses 8 of the 10 that were bought. With 2 left the purchase can't be deleted, which is the
  // refusal this test needs.
  createManualWriteoff(db, {material_id: material!.id, qty: 8, object_id: house}, deps);
  const before = everything(db);

  expect(await finish(request)).toBe('failed');

  // The whole database is compared, so a reversal that stops halfway must leave no trace in any
  // table.
  expect(everything(db)).toEqual(before);
  expect(api.unacceptFailed.mock.calls).toEqual([
    [SPACE, request.id, expect.stringContaining('Гофра')],
  ]);
  expect(api.unacceptConfirm).not.toHaveBeenCalled();
});

test('a purchase that a crew has partly used names where the rest lies and what to undo first', async () => {
  const {api, work, purchase, apply, finish} = undoingBooks();
  const boxes = itemLine({name: 'Коробка', unit: 'шт'});
  const bought = purchase({lines: [boxes]});
  const used = work({materials: [{name: 'Коробка', unit: 'шт', qty: 8, ref: null}]});
  await apply(bought);
  await apply(used);

  expect(await finish(bought)).toBe('failed');
  // Of the 10 bought the crew's work used 8, hence the 2 on the object. The date at the end is
  // that of the work to be undone first.
  expect(api.unacceptFailed.mock.lastCall).toEqual([
    SPACE,
    bought.id,
    '«Коробка» из этой закупки уже израсходован: на объекте 2\u00a0шт, в закупке 10. Сначала отмените приёмку того, на что его потратила бригада: 09.03.2026.',
  ]);
  // The order counts: undoing the work gives the 8 back, and only then is the purchase whole
  // enough to be taken out. The array's awaits run one after the other.
  expect([await finish(used), await finish(bought)]).toEqual(['done', 'done']);
});

test('a purchase that a crew has put on another object and back stands where it says', async () => {
  const {db, deps, house, object, at, purchase, apply, finish} = undoingBooks();
  const other = object('Садовая');
  openForTeam(db, other, deps);
  const bought = purchase({lines: [itemLine({name: 'Гофра', qty: 12})]});
  await apply(bought);
  const pipe = db.select().from(purchaseItems).all().at(-1)!.material_id;
  for (const [apply_gen, object_id] of [
    [1, other],
    [2, house],
  ] as const) {
    deps.at(`2026-03-12T1${apply_gen}:00:00.000Z`);
    // Undoes the generation that stands before the next one is applied: 0 before 1 goes to the
    // other object, 1 before 2 comes back to the house.
    expect(await finish({...bought, apply_gen: apply_gen - 1})).toBe('done');
    await apply({...bought, object_id, apply_gen});
    expect([apply_gen, at(pipe, object_id)]).toEqual([apply_gen, [12, 0]]);
  }
});

test('a purchase that the owner has split between objects stands where the crew says once it is corrected', async () => {
  const {db, deps, house, object, at, purchase, apply, finish} = undoingBooks();
  const lines = ['Гофра', 'Лента'].map(name => itemLine({name, qty: 12}));
  const bought = purchase({lines});
  const records = await apply(bought);
  const {id} = records.find(({entity}) => entity === 'purchases')!;
  const items = getPurchaseForEdit(db, id)!.items;
  deps.at('2026-03-11T10:00:00.000Z');
  // The second line now lies on another object, apart from the accepted purchase, and the undo has
  // to take back both parts. Otherwise accepting anew would leave 12 in each place.
  splitPurchase(db, id, [items[1]!.id], object('Садовая'), deps);
  deps.at('2026-03-12T10:00:00.000Z');
  expect(await finish(bought)).toBe('done');
  await apply({...bought, apply_gen: 1});
  expect(items.map(({material_id}) => at(material_id, house)[0])).toEqual([12, 12]);
});

test('what was used of a purchase comes from it again once it is accepted anew', async () => {
  const {deps, house, buy, at, material, purchase, writeoff, apply, finish} = undoingBooks();
  const glue = material({name: 'Клей', unit: 'кг'});
  // The owner's own 39 kg lie in the general stock, not on the object, so it shows whether the
  // crew's use draws on them.
  buy(glue, 39, 40_00, null);
  const line = {name: 'Клей', unit: 'кг', price: 420_00};
  const bought = purchase({lines: [itemLine({...line, qty: 60})]});
  await apply(bought);
  deps.at('2026-03-10T10:00:00.000Z');
  await apply(writeoff({lines: [itemLine({...line, qty: 25})]}));
  const places = () => [at(glue, house), at(glue, null)];
  // The object has 60 − 25 = 35 left of the purchase, and the general stock keeps its 39.
  const right = [
    [35, 0],
    [39, 0],
  ];
  expect(places()).toEqual(right);

  deps.at('2026-03-10T11:00:00.000Z');
  expect(await finish(bought)).toBe('done');
  // With the purchase gone, the 25 that were used must come from elsewhere, so the general stock
  // falls to 39 − 25 = 14.
  expect(places()).toEqual([
    [0, 0],
    [14, 0],
  ]);
  deps.at('2026-03-10T12:00:00.000Z');
  // The corrected price is a tenth of the first one. Quantities are the same, so the use must move
  // back to the purchase and the stock return to 39.
  const lines = [itemLine({...line, qty: 60, price: 42_00})];
  await apply({...bought, lines, apply_gen: 1});
  expect(places()).toEqual(right);
});

test('what a purchase has brought is wanted no more, however often it was corrected and accepted anew', async () => {
  const {db, deps, house, cable, purchase, apply, finish} = undoingBooks();
  addBuyItem(db, {name: '', material_id: cable, qty: 10, object_id: house, who: 'self'}, deps);
  const bought = purchase();
  for (const apply_gen of [0, 1, 2]) {
    deps.at(`2026-03-12T1${apply_gen}:00:00.000Z`);
    const records = await apply({...bought, apply_gen});
    expect(listOpenBuy(db)).toEqual([]);
    const {id} = records.find(({entity}) => entity === 'purchases')!;
    const {purchase: row, items} = getPurchaseForEdit(db, id)!;
    deps.at(`2026-03-12T1${apply_gen}:20:00.000Z`);
    // The edit changes only the supplier, but the undo must still tie the purchase to the wish it
    // met. If that link were lost, the wish for 10 would not open again.
    updatePurchase(db, id, {...row, items, supplier: 'Рынок'}, deps);
    deps.at(`2026-03-12T1${apply_gen}:40:00.000Z`);
    expect(await finish({...bought, apply_gen})).toBe('done');
    expect(listOpenBuy(db)).toMatchObject([{qty: 10}]);
  }
});

test.each([0, 30])(
  "material that turns out to be the customer's costs nothing in a crew's work, undone or not: beside %d m² of his",
  async lying => {
    const {db, deps, house, buy, at, figures, work, apply, finish, ...books} = undoingBooks();
    const named = {name: 'Плитка', unit: 'м²'};
    const tile = books.material(named);
    if (lying > 0) buy(tile, lying, 0, house, {is_customer_supplied: true});
    const bought = buy(tile, 20, 1200_00, house);
    const handed = {object_id: house, member_id: CREW, material_id: tile, qty: 12};
    // The crew is handed the same 12 that its work uses, so its reserve is at nothing once the
    // work is accepted.
    addGiven(db, {...handed, id: uuid(1), part: 'own', source: 'handover', ref_id: uuid(2)}, AT);
    const request = work({materials: [{...named, qty: 12, ref: tile}]});
    await apply(request);
    const state = () => [figures(), at(tile, house), at(tile, null), reserveOf(db, house, tile)];
    const none = {own: 0, customer: 0};
    // The 12 used cost 12 × 1200 ₽ = 14 400 ₽ and leave 20 − 12 = 8 of the owner's, beside
    // whatever the customer has lying there.
    const before = [{...WORKED, material: 14_400_00}, [8, lying], [0, 0], none];
    expect(state()).toEqual(before);

    // Gives back the id of the updated purchase, and the next call has to be made with that one.
    const supplied = (id: string, is_customer_supplied: boolean, qty = 20) => {
      const {purchase} = getPurchaseForEdit(db, id)!;
      const items = [{material_id: tile, qty, price: 1200_00}];
      return updatePurchase(db, id, {...purchase, items, is_customer_supplied}, deps);
    };
    const theirs = supplied(bought, true);
    // All 20 are the customer's now, and so are the 12 used: the material costs nothing, and 8 +
    // `lying` of his are left, 38 in the second case.
    const right = [WORKED, [0, 8 + lying], [0, 0], none];
    expect(state()).toEqual(right);
    expect(await finish(request)).toBe('done');
    await apply({...request, apply_gen: 2});
    expect(state()).toEqual(right);

    const own = supplied(theirs, false);
    expect(state()).toEqual(before);
    // Passes through a purchase of 10, less than the 12 already used, and back to 20. The shortage
    // on the way must leave no mark on costs or stock.
    supplied(supplied(own, false, 10), false);
    expect(state()).toEqual(before);
  },
);

test('a stored undo that the owner has answered with "kept" since reverses nothing', async () => {
  const {db, api, known, work, apply, reconcile, figures} = undoingBooks();
  const request = work({status: 'applied', unaccept_requested_at: AT});
  await apply(request);
  // The stored copy still says that the undo was requested, while the server below says that the
  // owner kept the acceptance. The server's word must win.
  await storeFeed(db, [{...request, unaccept_phase: 'requested'}]);
  known.push({...request, unaccept_answer: 'kept'});

  expect([await reconcile(), figures()]).toEqual([0, WORKED]);
  expect(api.unacceptConfirm).not.toHaveBeenCalled();
});

test('an ask that no record in the feed could show waits there itself', async () => {
  const {db, deps, buy, material, work, writeoff, apply} = undoingBooks();
  const drill = {name: 'Бур', unit: 'шт'};
  buy(material({...drill, is_reusable: true}), 1, 1000_00);
  const asked = {status: 'applied', unaccept_requested_at: AT} as const;
  const [marked, deleted] = [work(asked), work(asked)];
  const use = writeoff({...asked, lines: [itemLine({...drill, qty: 1})]});
  const [[output]] = await Promise.all([apply(deleted), apply(marked), apply(use)]);
  deps.at('2026-03-10T10:00:00.000Z');
  // Of the two works, `marked` still has a record in the feed to carry the ask, and `deleted` has
  // none. The use of a tool isn't shown there either, so these two have to wait in the inbox
  // themselves.
  deleteOutput(db, output!.id, deps);
  await storeFeed(db, [marked, deleted, use]);

  expect(pendingInbox(db).map(row => row.request.id)).toEqual([deleted.id, use.id]);
});

test('given material that was merged into another goes back to the crew, and is used up again', async () => {
  const {db, deps, cable, house, material, hand, writeoff, apply, finish} = undoingBooks();
  hand(10);
  const request = writeoff({lines: [itemLine({ref: cable, given: true})]});
  await apply(request);
  const wire = material({name: 'Кабель ВВГ'});
  // From here on the crew's cable counts as the wire, so the undo must return the 10 under the
  // wire's id, though the request names the cable.
  mergeMaterials(db, wire, cable, deps);

  await finish(request);
  expect(reserveOf(db, house, wire).own).toBe(10);

  await apply({...request, apply_gen: 1}, {0: {existing: wire}});
  expect(reserveOf(db, house, wire).own).toBe(0);
});

describe('without the journal, as after a restore', () => {
  test.each([
    ['applied', true],
    ['approved', false],
  ] as const)('the ask on an %s request shows, and the undo finds it', async (status, isNamed) => {
    const {db, known, work, apply, finish, reconcile, figures} = undoingBooks();
    const made = work({apply_gen: 1, status, unaccept_requested_at: AT});
    const records = await apply(made);
    const request = {...made, applied_record_ids: isNamed ? records : null};
    known.push(request);
    await storeFeed(db, known);

    dropFromJournal(db, request.id);
    // Reconciling puts the lost link back: the output can be traced to its request again, and the
    // ask shows.
    await reconcile();
    const [{id: output}] = records as [RecordRef];
    expect(recordOrigins(db, [output]).get(output)?.request_id).toBe(request.id);
    expect(unacceptAsks(db, [request.id]).has(request.id)).toBe(true);

    // Dropped a second time, so that `finish` has to find the records by itself and can't lean on
    // what `reconcile` restored.
    dropFromJournal(db, request.id);
    await finish(request);
    expect(figures()).toEqual(NOTHING);
  });

  test('a request that never entered the books gets no row, and can still enter them', async () => {
    const {db, work, reconcile} = undoingBooks();
    const request = work({unaccept_requested_at: AT});
    await storeFeed(db, [request]);
    await reconcile();
    // A row without records would make the request look applied, and its real acceptance could
    // then be taken for one already done.
    expect(appliedGen(db, request.id)).toBeNull();
  });
});

describe('a late reversal leaves a newer application alone', () => {
  test('when it waited behind it', async () => {
    const {db, deps, api, work, apply, finish, figures} = undoingBooks();
    const request = work();
    await apply(request);
    // The three are queued in this order: generation 0 is reversed, 1 is applied, and only then
    // comes the undo of 0. It finds the newer generation and leaves it, so nothing is confirmed to
    // the server.
    const [, , outcome] = await Promise.all([
      reverseLocal(db, request.id, 0, deps),
      apply({...request, apply_gen: 1}),
      finish(request),
    ]);
    expect([outcome, figures()]).toEqual(['done', WORKED]);
    expect(api.unacceptConfirm).not.toHaveBeenCalled();
  });

  test("when the server's answer is old by the time it comes", async () => {
    const {db, deps, api, work, apply, reconcile, figures} = undoingBooks();
    const request = work();
    await apply(request);
    // The books change while the answer is on its way: by the time "pending" arrives for
    // generation 0, generation 1 is applied. Reversing on that answer would take out the wrong
    // one.
    api.lookup.mockImplementationOnce(async () => {
      await reverseLocal(db, request.id, 0, deps);
      await apply({...request, apply_gen: 1});
      return [{...request, status: 'pending'}];
    });
    expect([await reconcile(), figures()]).toEqual([0, WORKED]);
  });
});

// An approved request means that the server hasn't heard of the application yet, so it stays and
// is still to be reported. A higher `apply_gen` means that the server is past the generation
// booked here, which is reversed just as for a pending or cancelled request.
test.each<[Partial<OwnerRequest>, string]>([
  [{status: 'approved'}, 'left unreported'],
  [{status: 'applied'}, 'reported'],
  [{status: 'applied', apply_gen: 1}, 'reversed'],
  [{status: 'pending'}, 'reversed'],
  [{status: 'cancelled'}, 'reversed'],
])('behind 200 others, an application that the server calls %j is %s', async (answer, fate) => {
  const {db, api, known, work, apply, reconcile, figures} = undoingBooks();
  addToJournal(db, {request_id: uuid(1), created_at: AT}, []);
  // These fill the first lookup of 200 ids, so the request under test is asked about in a second
  // one. That is why the calls have lengths 200 and 1.
  for (let n = 0; n < 200; n++) journalRequest(db, work(), [], AT);
  const request = work();
  await apply(request);
  known.push({...request, ...answer});

  expect(await reconcile()).toBe(fate === 'reversed' ? 1 : 0);

  expect(figures()).toEqual(fate === 'reversed' ? NOTHING : WORKED);
  expect(unreportedRequests(db).has(request.id)).toBe(fate === 'left unreported');
  expect(api.lookup.mock.calls.map(([, ids]) => ids.length)).toEqual([200, 1]);
});
