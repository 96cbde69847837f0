/*
 * Plays one owner on two devices, a phone and a tablet, which share a server but keep separate
 * books. The phone accepts a crew's request and then edits, deletes, splits or moves the record;
 * the tablet undoes the acceptance, knowing of that or not. After a few rounds of syncing, both
 * must show the same figures, with the request counted once or not at all. Each device has a clock
 * that the tests move by hand, since the order of changes matters.
 */
import {afterEach, beforeEach, describe, expect, test, vi} from 'vitest';
import {settledNote} from '#/entry/object/crews/settled-note';
import {getPurchaseForEdit, splitPurchase, updatePurchase} from '#/ledger/buying/purchase-edits';
import {recordOrigins} from '#/ledger/crews/origins';
import {laborOfPeriod} from '#/ledger/crews/terms';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {
  deleteOutput,
  getOutputForEdit,
  planOutputMove,
  updateOutput,
} from '#/ledger/output/output-edits';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {listTrash} from '#/ledger/trash/trash';
import {forgetOutcomes} from '#/team/owner/apply/outcomes';
import {withCrew} from '../../../../tests/server/crew';
import {column} from '../../../../tests/sync/syncing-books';
import type {OwnerDevice} from '../../../../tests/team/owner-device';
import {nextOwnerDevice, ownerDevice} from '../../../../tests/team/owner-device';

// Warnings are muted for each test, and the real console is put back after it.
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterEach(() => void vi.restoreAllMocks());

/** Does it to an accepted record of the crew, and gives what stands then. */
type Act = (device: OwnerDevice, id: string) => string[];

/**
 * Gives back the id that the update returns, which the caller must use from then on instead of the
 * one it passed in.
 */
const correct: Act = ({db, deps}, id) => {
  const {output, items} = getOutputForEdit(db, id)!;
  const more = items.map(item => ({...item, qty: 33}));
  return [updateOutput(db, id, {...output, items: more, writeoffs: []}, deps)];
};

const remove: Act = ({db, deps}, id) => {
  deleteOutput(db, id, deps);
  return [];
};

/**
 * The minute between the two steps makes the restoration later than the deletion. It takes the
 * first entry of the trash, so it counts on the record just deleted being there.
 */
const bringBack: Act = (device, id) => {
  remove(device, id);
  device.later(1);
  return [restoreFromTrash(device.db, listTrash(device.db, device.deps)[0]!.id, device.deps)];
};

/**
 * The keys do more than name the tests: `accepted` looks for "purchase" in them to decide what the
 * crew sends. An act on a purchase whose key lacks that word would be given the id of a work
 * record.
 */
const ACTS: Record<string, Act> = {
  'corrects the work': correct,
  'deletes the work': remove,
  'deletes the work and brings it back': bringBack,
  'corrects the work after it came back': (device, id) => {
    const [back] = bringBack(device, id);
    device.later(1);
    return correct(device, back!);
  },
  'corrects the purchase': ({db, deps}, id) => {
    const {purchase, items} = getPurchaseForEdit(db, id)!;
    const more = items.map(item => ({...item, qty: 7}));
    return [updatePurchase(db, id, {...purchase, items: more}, deps)];
  },
  'splits the purchase': ({db, deps}, id) => {
    // Only the first of the two lines goes to the garage; the other stays where it was bought.
    const [line] = getPurchaseForEdit(db, id)!.items;
    const [garage] = column(db, "SELECT id FROM objects WHERE name = 'Гараж'");
    return splitPurchase(db, id, [line!.id], garage, deps);
  },
};

/**
 * Not limited to an object, so that a part which a split has moved to the garage is still counted.
 */
const BOUGHT = 'SELECT total FROM purchases WHERE deleted_at IS NULL ORDER BY total';
/**
 * The books hold a purchase of 4700 ₽ that isn't the crew's, so it stays when the acceptance is
 * undone.
 */
const NOTHING = {earned: 0, labor: 0, bought: [4700_00]};

/** The owner has accepted it from his crew on his phone. */
async function accepted(name: string) {
  // Outcomes are kept outside the books, so those of an earlier test would otherwise last into
  // this one.
  forgetOutcomes();
  const {standIn, owner, member, space} = await withCrew();
  const {house} = owner;
  const bought = ['Гофра', 'Клипса'].map(name => ({name, unit: 'м', qty: 5, price: 20_00}));
  const {id} = await member.post(
    name.includes('purchase')
      ? {kind: 'purchase', items: bought}
      : {items: [{ref: house.chasing, qty: 30}]},
  );
  const phone = ownerDevice(owner, space);
  const records = await phone.accept(id);
  return {
    ...{phone, id},
    made: records.find(({entity}) => entity === 'outputs' || entity === 'purchases')!.id,
    // The phone syncs before the tablet opens, so a tablet opened after an act starts from the
    // result of that act, and one opened before it knows only the acceptance.
    openTablet: async () => {
      await phone.pass();
      const tablet = await nextOwnerDevice(standIn, space);
      await tablet.pass();
      return tablet;
    },
    books: ({db}: OwnerDevice) => {
      const {earned, labor} = getObjectFinance(db, house.id);
      return {earned, labor, bought: column<number>(db, BOUGHT)};
    },
  };
}

describe.each(Object.keys(ACTS))('the owner %s on his phone', name => {
  test.each(['the phone syncs first', 'the tablet syncs first', 'the tablet is new'])(
    'and undoes the acceptance on his tablet: accepted again it counts once, if %s',
    async order => {
      const {phone, id, made, books, openTablet} = await accepted(name);
      // Taken before the act, because accepting anew books what the crew sent and not the owner's
      // correction: 30 units of work again rather than 33, or 5 of each material rather than 7.
      const once = books(phone);
      const known = order === 'the tablet is new' ? null : await openTablet();
      phone.later(1);
      ACTS[name]!(phone, made);
      const tablet = known ?? (await openTablet());
      // If the tablet is to sync first, the phone's act stays on the phone for now, and the tablet
      // undoes the acceptance without knowing of it.
      if (order === 'the phone syncs first') {
        await phone.pass();
        await tablet.pass();
      }
      tablet.later(5);

      await tablet.undo(id);
      expect(books(tablet)).toEqual(NOTHING);
      // At the very moment of the undo, as far as the clock can tell.
      await tablet.accept(id);
      await tablet.pass();
      expect(books(tablet)).toEqual(once);

      // Two turns each, so that what the tablet sends in its first turn reaches the phone in its
      // second.
      for (const device of [phone, tablet, phone, tablet]) {
        device.later();
        await device.sync(true);
        await device.tail();
      }
      expect([books(phone), books(tablet)]).toEqual([once, once]);
    },
  );

  test('and his tablet still knows from which crew it came', async () => {
    const {phone, made, openTablet} = await accepted(name);
    phone.later(1);
    const now = ACTS[name]!(phone, made);
    const tablet = await openTablet();

    // Looks up the ids that the act gave back, which may differ from the accepted one. A deletion
    // gives none, so both lists are then empty.
    for (const {db} of [phone, tablet]) {
      const crews = [...recordOrigins(db, now)].map(([id, {brigade}]) => [id, brigade]);
      expect(crews).toEqual(now.map(id => [id, 'Электрики']));
    }
  });
});

test.each(['known', 'new'])(
  'what a crew gets goes with its work to another object and day, also on a tablet that is %s',
  async which => {
    const {phone, id, made, openTablet} = await accepted('moves the work');
    const known = which === 'known' && (await openTablet());
    phone.later(1);
    const {db, deps} = phone;
    const [garage, house] = ['Гараж', 'Дом'].map(
      name => column<string>(db, `SELECT id FROM objects WHERE name = '${name}'`)[0]!,
    );
    const {output, items} = getOutputForEdit(db, made)!;
    // Object and date change in one edit, so that the labour has to follow both: to the garage,
    // and into February.
    const input = {...output, items, writeoffs: [], object_id: garage!, work_date: '2026-02-20'};
    const moved = updateOutput(db, made, input, deps, planOutputMove(db, items, garage!));
    const laborOn = (of: OwnerDevice) =>
      [house!, garage!].map(object => getObjectFinance(of.db, object).labor);
    // The crew's 30 units at 54 ₽ make 1620 ₽, all of it now on the garage.
    expect(laborOn(phone)).toEqual([0, 1620_00]);

    await phone.pass();
    const tablet = known || (await openTablet());
    tablet.later();
    await tablet.pass();
    expect(laborOn(tablet)).toEqual([0, 1620_00]);
    const february = {from: '2026-02-01', to: '2026-02-28'};
    for (const of of [phone, tablet]) expect(laborOfPeriod(of.db, february)).toBe(1620_00);

    // Deleting the work doesn't take the crew's pay away; only undoing the acceptance does.
    deleteOutput(tablet.db, moved, tablet.deps);
    expect(laborOn(tablet)).toEqual([0, 1620_00]);
    await tablet.undo(id);
    expect(laborOn(tablet)).toEqual([0, 0]);
  },
);

test('a purchase that both devices have booked and corrected counts once', async () => {
  forgetOutcomes();
  const {standIn, owner, member, space} = await withCrew();
  const items = [{name: 'Гофра', unit: 'м', qty: 5, price: 20_00}];
  const {id} = await member.post({kind: 'purchase', items});
  const phone = ownerDevice(owner, space);
  const tablet = await nextOwnerDevice(standIn, space);
  await tablet.pass();
  // Approved once, and the same answer goes to both devices, so each books the same acceptance and
  // corrects its own copy before the syncing below.
  const approved = await owner.team.approve(space, id);
  for (const [device, minutes] of [
    [tablet, 1],
    [phone, 5],
  ] as const) {
    device.later(minutes);
    const records = await device.accept(id, {}, approved);
    device.later(minutes);
    ACTS['corrects the purchase']!(device, records.find(({entity}) => entity === 'purchases')!.id);
  }

  for (const device of [phone, tablet, phone]) {
    device.later();
    await device.sync(true);
  }

  // One corrected purchase is 7 × 20 ₽ = 140 ₽. Had both copies survived, 140_00 would be listed
  // twice.
  for (const {db} of [phone, tablet]) expect(column(db, BOUGHT)).toEqual([140_00, 4700_00]);
});

test.each(['corrects the work', 'deletes the work', 'deletes the work and brings it back'])(
  'an undo leaves nothing to bring back of work that he has corrected on both, also if his phone %s',
  async name => {
    const {phone, id, made, openTablet, books} = await accepted(name);
    const tablet = await openTablet();
    tablet.later(1);
    ACTS['corrects the work']!(tablet, made);
    phone.later(2);
    // The phone's next act needs the id of the corrected record.
    const [corrected] = ACTS['corrects the work']!(phone, made);
    phone.later(1);
    ACTS[name]!(phone, corrected!);
    const settle = async () => {
      for (const device of [phone, tablet, phone]) {
        device.later();
        await device.sync(true);
        await device.tail();
      }
    };
    await settle();

    await tablet.undo(id);
    await settle();

    // An empty trash matters as much as the figures: a version left there could be restored and
    // bring back work whose acceptance is undone.
    for (const device of [phone, tablet]) {
      expect(listTrash(device.db, device.deps)).toEqual([]);
      expect(books(device)).toEqual(NOTHING);
    }
  },
);

test('of work that both have corrected he is told until he undoes its acceptance', async () => {
  const {phone, id, made, openTablet} = await accepted('corrects the room on both');
  const tablet = await openTablet();
  const meet = async () => {
    for (const device of [phone, tablet, phone, tablet]) {
      device.later();
      await device.sync(true);
      await device.tail();
    }
  };
  // The tablet's edit is the later one, so «Зал» stands and «Спальня» is the one overruled.
  for (const [device, note, minutes] of [
    [phone, 'Спальня', 5],
    [tablet, 'Зал', 9],
  ] as const) {
    const {db, deps} = device;
    device.later(minutes);
    const {output, items} = getOutputForEdit(db, made)!;
    updateOutput(db, made, {...output, items, writeoffs: [], note}, deps);
  }
  await meet();
  const notes = () => [phone, tablet].map(({db, deps}) => settledNote(db, deps)?.text ?? null);
  // It is enough that one of the devices tells of it; after the undo neither may.
  expect(notes()).toContain('Место: сейчас «Зал», отменено «Спальня».');
  await tablet.undo(id);
  await meet();
  expect(notes()).toEqual([null, null]);
});
