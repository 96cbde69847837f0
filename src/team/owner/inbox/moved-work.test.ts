/*
 * Checks on two devices of one owner that a crew's work, when moved from the house to the garage,
 * takes its cost and its cable along. acceptedWork builds the start: cable brought, work sent by
 * the crew, accepted on the phone and synced to the tablet. The tests then change the books of one
 * device or both, let them exchange changes through meet, and compare figures with fixed results
 * such as MOVED. Until meet runs, a change shows only on the device that made it.
 */
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {getPurchaseForEdit, updatePurchase} from '#/ledger/buying/purchase-edits';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {CARRIED_MOVE} from '#/ledger/crews/carried-material';
import {reserveOf} from '#/ledger/crews/reserve';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {
  deleteOutput,
  getOutputForEdit,
  planOutputMove,
  updateOutput,
} from '#/ledger/output/output-edits';
import type {StockMove} from '#/ledger/stock/moves';
import {createMove, deleteMove, getMove, updateMove} from '#/ledger/stock/moves';
import {placeQty} from '#/ledger/stock/places';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {updateWriteoff} from '#/ledger/stock/writeoff-edits';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {listTrash} from '#/ledger/trash/trash';
import {forgetOutcomes} from '#/team/owner/apply/outcomes';
import {expectPlacesMatchCards} from '../../../../tests/books/books';
import {column} from '../../../../tests/sync/syncing-books';
import {handingOver} from '../../../../tests/team/handing-over';
import type {OwnerDevice} from '../../../../tests/team/owner-device';
import {nextOwnerDevice, ownerDevice} from '../../../../tests/team/owner-device';

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterEach(() => void vi.restoreAllMocks());

/**
 * The crew holds 15 m of the owner's cable in the house, and has sent work there with 12 m of it. It was the
 * garage, as the owner sees once he has accepted it.
 */
async function acceptedWork(
  kind: 'work' | 'writeoff' = 'work',
  isHanded: boolean | 'what the garage had' = true,
) {
  forgetOutcomes();
  const world = await handingOver();
  const {owner, member, space, cable, house, standIn} = world;
  const garage = owner.garage.id;
  const stocked = {material_id: cable, move_date: '2026-03-10'};
  // The string case is truthy, so it must be tested before the plain check. In it 12 m go to the
  // garage, on to the house and only there to the crew. With false, the owner brings 15 m to the
  // house and hands over nothing.
  if (isHanded === 'what the garage had') {
    createMove(owner.db, {...stocked, to_object_id: garage, qty: 12}, owner.deps);
    const way = {from_object_id: garage, to_object_id: house};
    createMove(owner.db, {...stocked, ...way, qty: 12}, owner.deps);
    await world.received(12, {source_object_id: house});
  } else if (isHanded) await world.received(15);
  else createMove(owner.db, {...stocked, to_object_id: house, qty: 15}, owner.deps);
  const used = {ref: cable, name: 'Кабель', unit: 'м', qty: 12};
  // Work done without a handover carries no ref, so name and unit are all that point to the cable.
  const {id} = await member.post(
    kind === 'work'
      ? {materials: [{...used, ref: isHanded ? cable : undefined}]}
      : {kind, items: [{...used, given: true}]},
  );
  const phone = ownerDevice(owner, space);
  const tablet = await nextOwnerDevice(standIn, space);
  phone.later();
  await phone.accept(id);

  // Two rounds, because in the first the phone syncs before the tablet has had its turn; its
  // second turn brings it what the tablet had to send.
  async function meet(): Promise<void> {
    for (const device of [phone, tablet, phone, tablet]) {
      device.later();
      await device.sync(true);
      await device.tail();
    }
  }
  await meet();

  // Looked up afresh on each call, since an edit can leave the work under another id.
  const work = ({db}: OwnerDevice) =>
    column<string>(db, 'SELECT id FROM outputs WHERE deleted_at IS NULL')[0]!;
  function edit(device: OwnerDevice, object_id: string, metres = 12): void {
    const {db, deps} = device;
    device.later(1);
    const {output, items} = getOutputForEdit(db, work(device))!;
    // The moves that carry the cable are planned from the record as it stands before the update,
    // and only if the object changes. A correction from 12 m to 10 m in the same place passes an
    // empty list.
    const moves = output.object_id === object_id ? [] : planOutputMove(db, items, object_id);
    const writeoffs = [{material_id: cable, qty: metres}];
    updateOutput(db, output.id, {...output, object_id, items, writeoffs}, deps, moves);
  }

  return {
    ...{phone, tablet, meet, house, garage, cable, edit},
    remove: (device: OwnerDevice) => deleteOutput(device.db, work(device), device.deps),
    undo: (device: OwnerDevice) => device.undo(id),
    /** Neither has heard of the other's acceptance. */
    acceptOnBoth: async (first: OwnerDevice): Promise<void> => {
      // One approval serves both devices: each enters the work by itself from the same approved
      // request.
      const approved = await owner.team.approve(space, id);
      for (const device of [first, first === phone ? tablet : phone]) {
        device.later(3);
        await device.accept(id, {}, approved);
      }
    },
    /** What lies in the house and the garage, what the crew holds, and what material has cost either. */
    figures: ({db}: OwnerDevice) => {
      expectPlacesMatchCards(db);
      // Costs are divided by the price of 47_00 to read as metres: 12 m cost 564_00 and show as
      // 12.
      return {
        lies: [house, garage].map(place => placeQty(db, cable, place).own),
        held: reserveOf(db, house, cable).own,
        costs: [house, garage].map(place => getObjectFinance(db, place).material / 47_00),
      };
    },
    // Stock that lies at no object is missing from figures, so the tests compare it separately.
    warehouses: () => [phone, tablet].map(({db}) => placeQty(db, cable, null).own),
  };
}

type Accepted = Awaited<ReturnType<typeof acceptedWork>>;

const SENT = {lies: [3, 0], held: 3, costs: [12, 0]};
/**
 * Only the cost changes sides. The garage still has nothing lying, as the 12 m that came with the
 * work are used up there.
 */
const MOVED = {lies: [3, 0], held: 3, costs: [0, 12]};
const NEVER = {lies: [15, 0], held: 15, costs: [0, 0]};

/**
 * Each act runs on the device that did not make the move. After a correction to 10 m, 15 − 10 = 5
 * m lie in the house; after a deletion the 12 m stay in the garage, where the work had taken them.
 */
const SINCE: Record<string, [act: (work: Accepted, device: OwnerDevice) => void, unknown]> = {
  'nothing else': [() => {}, MOVED],
  'a correction to less': [
    ({edit, garage}, device) => edit(device, garage, 10),
    {lies: [5, 0], held: 3, costs: [0, 10]},
  ],
  'a corrected purchase': [
    ({cable}, {db, deps}) => {
      const [bought] = column<string>(db, 'SELECT id FROM purchases WHERE deleted_at IS NULL');
      const {purchase} = getPurchaseForEdit(db, bought!)!;
      // The price doubles, so the same 12 m show as 12 × 94 / 47 = 24 in the costs of figures.
      const items = [{material_id: cable, qty: 100, price: 94_00}];
      updatePurchase(db, bought!, {...purchase, items}, deps);
    },
    {...MOVED, costs: [0, 24]},
  ],
  'a move back': [({edit, house}, device) => edit(device, house), {...MOVED, costs: [12, 0]}],
  'its deletion': [({remove}, device) => remove(device), {lies: [3, 12], held: 3, costs: [0, 0]}],
  'its deletion and return': [
    ({remove}, device) => {
      remove(device);
      device.later(1);
      restoreFromTrash(device.db, listTrash(device.db, device.deps)[0]!.id, device.deps);
    },
    MOVED,
  ],
};

const DEVICES = ['phone', 'tablet'] as const;

test.each(DEVICES.flatMap(mover => Object.keys(SINCE).map(since => [mover, since] as const)))(
  "a crew's work takes the material it was given along when the %s moves it, and after %s",
  async (mover, since) => {
    const work = await acceptedWork();
    const {phone, tablet, meet, garage, edit, figures, warehouses, undo} = work;
    expect(figures(phone)).toEqual(SENT);
    const before = warehouses();
    edit(work[mover], garage);
    // Checked before a sync, as the mover's own books must be right at once; meet then has to
    // bring the other device to the same numbers.
    expect(figures(work[mover])).toEqual(MOVED);
    await meet();
    expect([phone, tablet].map(figures)).toEqual([MOVED, MOVED]);

    const [act, result] = SINCE[since]!;
    const other = mover === 'phone' ? tablet : phone;
    act(work, other);
    expect(figures(other)).toEqual(result);
    await meet();
    expect([phone, tablet].map(figures)).toEqual([result, result]);
    expect(warehouses()).toEqual(before);

    // The undo comes from the mover after the other device's change has reached it, and has to
    // take back that change along with the move.
    await undo(work[mover]);
    await meet();
    expect([phone, tablet].map(figures)).toEqual([NEVER, NEVER]);
    expect(warehouses()).toEqual(before);
  },
);

test('what was brought for a crew and handed to it there is back with it once its moved work is undone', async () => {
  const {phone, garage, edit, undo, figures} = await acceptedWork('work', 'what the garage had');
  edit(phone, garage);
  expect(figures(phone)).toEqual({lies: [0, 0], held: 0, costs: [0, 12]});
  // The cable returns to the house, where it was handed over, and not to the garage it was first
  // brought to.
  await undo(phone);
  expect(figures(phone)).toEqual({lies: [12, 0], held: 12, costs: [0, 0]});
});

test.each(DEVICES)(
  'moved work is back where the crew had sent it, and takes its material once, though both devices accept it anew, the %s first',
  async first => {
    const work = await acceptedWork();
    const {phone, tablet, meet, garage, edit, undo, acceptOnBoth, figures} = work;
    edit(phone, garage);
    await meet();
    await undo(phone);
    await meet();
    await acceptOnBoth(work[first]);
    await meet();
    // The new acceptance starts in the house again, without the earlier move. Material taken twice
    // would show as 24 m of cost instead of 12.
    expect([phone, tablet].map(figures)).toEqual([SENT, SENT]);
    await undo(phone);
    await meet();
    expect([phone, tablet].map(figures)).toEqual([NEVER, NEVER]);
  },
);

test.each([
  ['move', MOVED],
  ['correction', {lies: [5, 0], held: 3, costs: [10, 0]}],
])(
  'of a move and a correction on two devices the %s stands if it was later',
  async (last, result) => {
    const {phone, tablet, meet, house, garage, edit, figures} = await acceptedWork();
    // The device whose change is to stand gets a lead of 30, well over the one step that edit
    // adds. Both edits come before meet, so neither device knows of the other's.
    (last === 'move' ? tablet : phone).later(30);
    edit(phone, house, 10);
    edit(tablet, garage);
    await meet();
    expect([phone, tablet].map(figures)).toEqual([result, result]);
  },
);

const BY_HAND: Record<string, (device: OwnerDevice, move: StockMove) => void> = {
  'gives it another day': ({db, deps}, move) =>
    updateMove(db, move.id, {...move, move_date: '2026-03-01'}, deps),
  'deletes it': ({db, deps}, {id}) => deleteMove(db, id, deps),
};

test.each(DEVICES.flatMap(of => Object.keys(BY_HAND).map(name => [of, name] as const)))(
  'what went along stays with the work when the owner opens the move on his %s and %s',
  async (of, name) => {
    const {phone, tablet, meet, house, garage, edit, figures, undo, remove, ...work} =
      await acceptedWork();
    const before = work.warehouses();
    edit(phone, garage);
    await meet();
    const device = {phone, tablet}[of];
    const [id] = column<string>(
      device.db,
      `SELECT id FROM stock_moves WHERE to_object_id = '${garage}' AND deleted_at IS NULL`,
    );
    remove(device);
    device.later(1);
    // Refused even while the work is in the trash. If the move could be deleted then, the work
    // restored below would find its cable gone from the garage.
    expect(() => BY_HAND[name]!(device, getMove(device.db, id!)!)).toThrow(CARRIED_MOVE);
    restoreFromTrash(device.db, listTrash(device.db, device.deps)[0]!.id, device.deps);
    edit(device, house);
    await meet();
    expect([phone, tablet].map(figures)).toEqual([1, 2].map(() => ({...MOVED, costs: [12, 0]})));
    expect(work.warehouses()).toEqual(before);
    await undo(phone);
    await meet();
    expect([phone, tablet].map(figures)).toEqual([NEVER, NEVER]);
  },
);

test("a crew's write-off takes it along, too", async () => {
  const {phone, tablet, meet, garage, cable, figures, undo} = await acceptedWork('writeoff');
  const {db, deps} = tablet;
  const [used] = column<string>(db, 'SELECT id FROM writeoffs WHERE deleted_at IS NULL');
  tablet.later(1);
  // Unlike edit, this passes no planned moves: updateWriteoff gets just the new object and has to
  // bring the cable along itself.
  updateWriteoff(db, used!, {material_id: cable, object_id: garage, qty: 12}, deps);
  await meet();
  expect([phone, tablet].map(figures)).toEqual([MOVED, MOVED]);
  await undo(phone);
  await meet();
  expect([phone, tablet].map(figures)).toEqual([NEVER, NEVER]);
});

test.each(DEVICES)(
  'what it has used without having been handed it goes along, too, when the %s moves it',
  async mover => {
    const work = await acceptedWork('work', false);
    const {phone, tablet, meet, garage, edit, figures} = work;
    expect(figures(phone)).toEqual({lies: [3, 0], held: 0, costs: [12, 0]});
    edit(work[mover], garage);
    await meet();
    // The numbers of MOVED except for held, which stays 0 because the crew was never handed the
    // cable.
    const moved = {lies: [3, 0], held: 0, costs: [0, 12]};
    expect([phone, tablet].map(figures)).toEqual([moved, moved]);
  },
);

test('a purchase of which a crew has used what it was handed goes to another object, and back', async () => {
  forgetOutcomes();
  const {owner, member, space, cable, house, received} = await handingOver();
  const phone = ownerDevice(owner, space);
  const {db, deps} = phone;
  const lies = () => [null, house, owner.garage.id].map(place => placeQty(db, cable, place).own);
  phone.later();
  // Empties the stock outside the objects, so that the first number of lies starts at 0 and cable
  // that strays there would show.
  createManualWriteoff(db, {material_id: cable, qty: lies()[0]!}, deps);
  phone.later();
  const items = [{material_id: cable, qty: 15, price: 47_00}];
  const bought = {doc_date: '2026-03-10', object_id: house, items};
  const id = createManualPurchase(db, bought, deps);
  await received(12, {source_object_id: house});
  const used = {ref: cable, name: 'Кабель', unit: 'м', qty: 12};
  const request = await member.post({materials: [used]});
  phone.later();
  await phone.accept(request.id);
  expect(lies()).toEqual([0, 3, 0]);
  phone.later();
  // The second update needs the id returned here. After the way to the garage and back, the house
  // must again have 15 − 12 = 3 m.
  const moved = updatePurchase(db, id, {...bought, object_id: owner.garage.id}, deps);
  phone.later();
  updatePurchase(db, moved, bought, deps);
  expect(lies()).toEqual([0, 3, 0]);
});
