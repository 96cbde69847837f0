import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {inboxFlags} from '#/crews/requests/inbox-card';
import {mergeMaterials} from '#/assistant/audit/merge-materials';
import {brigadeGiven} from '#/db/schema/team';
import {addGiven, reserveOf} from '#/ledger/crews/reserve';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {deleteOutput, getOutputForEdit, updateOutput} from '#/ledger/output/output-edits';
import {createMaterial} from '#/ledger/stock/materials';
import {placeQty} from '#/ledger/stock/places';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {openAllForTeam} from '#/sync/capture/opening';
import {acceptRequest} from '#/team/owner/apply/acceptance';
import {knownChoices} from '#/team/owner/apply/known-choices';
import type {MaterialChoices} from '#/team/owner/apply/material-choice';
import {MATERIAL_LINE} from '#/team/owner/apply/request-terms';
import {forgetOutcomes} from '#/team/owner/apply/outcomes';
import {takeCopy} from '../../../../tests/backup/copies';
import {withCrew} from '../../../../tests/server/crew';
import {column} from '../../../../tests/sync/syncing-books';
import {applyDepsInMemory} from '../../../../tests/team/applying';
import type {OwnerDevice} from '../../../../tests/team/owner-device';
import {nextOwnerDevice, ownerDevice} from '../../../../tests/team/owner-device';
import {lostAcceptances, pendingInbox} from './waiting';

// Recovery catches a failure per request and reports it with console.warn, so the expected
// failures would fill the test output.
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterEach(() => void vi.restoreAllMocks());

/**
 * Ten metres at 90 ₽ earn 900 ₽, of which the crew's 60 % is 540 ₽. The 12 m used leave 88 of 100
 * m in stock and 8 of the 20 m handed over. A second booking would show in each of the four
 * numbers.
 */
const ONCE = {earned: 900_00, labor: 540_00, cable: 88, held: 8};
const NOT_AT_ALL = {earned: 0, labor: 0, cable: 100, held: 20};

/** A crew that holds 20 m of the owner's cable has sent ten metres of chasing with 12 m of it, or of what it calls `ownName`. */
async function sentWork(ownName?: string) {
  // Outcomes are kept in memory and not in the books, so those of an earlier test would still be
  // there for this one.
  forgetOutcomes();
  const {standIn, owner, member, space} = await withCrew();
  const {team, house} = owner;
  const {cable} = owner.materials;
  const handed = {member_id: member.id, object_id: house.id, material_id: cable, qty: 20};
  const ids = {id: owner.deps.newId(), ref_id: owner.deps.newId()};
  addGiven(owner.db, {...ids, ...handed, part: 'own', source: 'handover'}, owner.deps.now());
  // With a ref the line draws on what the crew was handed. With a bare name the card has to be
  // found or chosen, and the reserve stays at 20 m.
  const used = ownName ? {name: ownName} : {name: 'Кабель', ref: cable};
  const {id} = await member.post({materials: [{...used, unit: 'м', qty: 12}]});

  // Binds the one request's id to whichever device is passed in, so that two phones can act on the
  // same request and their books can be compared.
  function on(device: OwnerDevice) {
    const {db} = device;
    return {
      ...device,
      accept: (choices?: MaterialChoices, shown?: OwnerRequest) =>
        device.accept(id, choices, shown),
      undo: () => device.undo(id),
      books() {
        const {earned, labor} = getObjectFinance(db, house.id);
        const held = reserveOf(db, house.id, cable).own;
        return {earned, labor, cable: placeQty(db, cable, house.id).own, held};
      },
    };
  }

  return {
    ...on(ownerDevice(owner, space)),
    cable,
    approve: () => team.approve(space, id),
    /** The crew buys 100 m more at 53 ₽, and the owner accepts that. */
    async acceptPurchase() {
      // The price differs from the 50 ₽ of the stock already there, so the cost of a write-off
      // tells which stock it was taken from.
      const items = [{ref: cable, qty: 100, price: 53_00}];
      const [request] = await team.lookup(space, [
        (await member.post({kind: 'purchase', items})).id,
      ]);
      const context = applyDepsInMemory(owner.deps, owner.files, owner.client.razu, space);
      await acceptRequest(owner.db, team, space, request!, context);
    },
    costs: () => column(owner.db, 'SELECT cost FROM writeoffs'),
    useCable: (qty: number) =>
      createManualWriteoff(owner.db, {material_id: cable, object_id: house.id, qty}, owner.deps),
    setShare: (percent: number) => owner.setShare(member.id, percent),
    takeCopy() {
      // The clock goes a minute ahead first, so that the copy is later than everything the test
      // has booked up to here.
      owner.deps.at(new Date(Date.parse(owner.deps.now()) + 60_000).toISOString());
      return takeCopy(owner.db);
    },
    // It starts without the first device's books. The handover to the crew does not reach it
    // either, which is why the tests expect 0 m held there.
    newPhone: async () => on(await nextOwnerDevice(standIn, space)),
  };
}

test('a copy from before an undo brings back no work to be accepted a second time', async () => {
  const work = await sentWork();
  await work.accept();
  const restore = work.takeCopy();
  await work.pass();
  await work.undo();
  await work.pass();

  // The copy still has the accepted records, although the server knows by now that they were
  // undone.
  restore();
  await work.sync();
  // Its records are gone again, but the crew holds what it was given only after a whole pass.
  await expect(work.accept()).rejects.toThrow('Не хватает выданного бригаде');

  // The refused acceptance needs no second call: this pass books it, once the crew's 20 m are free
  // again.
  await work.pass();
  expect(work.books()).toEqual(ONCE);
});

test('work whose undo was never pushed is not accepted again before its old records have come', async () => {
  const work = await sentWork();
  const restore = work.takeCopy();
  await work.accept();
  await work.sync();
  // The records have been pushed but their removal has not, so the server still has them when the
  // older copy returns.
  await work.undo();

  restore();
  await openAllForTeam(work.db, work.deps);
  // Accepting now would put new records beside the old ones that the next pull brings, so it is
  // refused until a pass has removed those.
  await expect(work.accept()).rejects.toThrow('прежние записи ещё откатываются');

  await work.pass();
  expect(work.books()).toEqual(ONCE);
});

// The rate is set to 50 % after the undo, so the second acceptance gives 450 ₽ of labour from the
// same 900 ₽. The copy still says 540 ₽, which must not survive the pass in either case.
test.each([
  ['undone', false, NOT_AT_ALL],
  ['accepted again at another rate', true, {...ONCE, labor: 450_00}],
])('a copy follows a request that was %s since', async (_, isAgain, books) => {
  const work = await sentWork();
  await work.accept();
  const restore = work.takeCopy();
  await work.pass();
  await work.undo();
  await work.setShare(50);
  if (isAgain) await work.accept();
  await work.pass();

  restore();
  await work.pass();

  expect(work.books()).toEqual(books);
});

test('work accepted after the copy has its labour and given material, and is undone after an edit', async () => {
  const work = await sentWork();
  const restore = work.takeCopy();
  const [made] = await work.accept();
  await work.pass();

  // The copy is older than the acceptance, so the output and the write-off return by the sync,
  // while labour and used reserve have to be derived again from the request.
  restore();
  await work.pass();
  expect(work.books()).toEqual(ONCE);

  // The id from before the restore still finds the output, since synced records keep their ids.
  const {output, items, writeoffs} = getOutputForEdit(work.db, made!.id)!;
  updateOutput(work.db, output.id, {...output, items, writeoffs, note: 'Кухня'}, work.deps);
  await work.undo();
  expect(work.books()).toMatchObject({earned: 0, labor: 0, held: 20});
});

test('work that the owner had changed stays when it is accepted anew at the very moment of its undo', async () => {
  const work = await sentWork();
  const [made] = await work.accept();
  work.later();
  const {output, items, writeoffs} = getOutputForEdit(work.db, made!.id)!;
  updateOutput(work.db, output.id, {...output, items, writeoffs, note: 'Кухня'}, work.deps);
  // Time moves before the undo but not between it and the new acceptance, so both fall on the same
  // moment. The edit is earlier than both and must not decide which records stay.
  work.later();
  await work.undo();
  await work.accept();
  await work.pass();
  expect(work.books()).toEqual(ONCE);
});

test('work that was accepted after the copy and never pushed enters the books again, once', async () => {
  const work = await sentWork();
  const restore = work.takeCopy();
  await work.accept();

  restore();
  // Without this step the acceptance would still count as on its way from another device, and the
  // pass would leave it alone.
  work.later();
  await work.pass();
  // The second pass must find the request journaled and add nothing, or earned would be 1800 ₽.
  await work.pass();

  expect(work.books()).toEqual(ONCE);
});

test('a lost acceptance that needs a choice of material waits in the feed until it is made', async () => {
  const work = await sentWork('Провод');
  // The crew's name matches no card, so the line can be booked only with this choice. It is made
  // after the copy and is lost with the restore.
  const choice = {[MATERIAL_LINE]: {existing: work.cable}};
  const restore = work.takeCopy();
  await work.accept(choice);

  restore();
  work.later();
  // The pass tries to book the request, fails for want of a card and remembers the error, which
  // the feed then shows as the detail of the row.
  await work.pass();
  const [row, ...others] = pendingInbox(work.db);
  expect([row?.chip.label, row?.chip.detail, others]).toEqual([
    'принято, не проведено',
    'Нужен выбор материала: в справочнике нет «Провод» (м)',
    [],
  ]);
  expect(inboxFlags(row!.request).postable).toBe(true);
  expect(lostAcceptances(work.db, row!.request.object_id!)).toEqual([row!.request]);

  await work.accept(choice);
  await work.pass();
  // The line had no ref to handed material, so the crew still holds all 20 m although 12 m have
  // left the stock.
  expect([work.books(), pendingInbox(work.db)]).toEqual([{...ONCE, held: 20}, []]);
});

/** The owner has accepted it with a choice of material on one phone, and the other waits for that choice. */
async function unpushedOnAnotherPhone() {
  const work = await sentWork('Провод');
  const choice = {[MATERIAL_LINE]: {existing: work.cable}};
  // Nothing is synced after this, so the server knows of the acceptance while its records exist on
  // the first phone alone.
  await work.accept(choice);
  const phone = await work.newPhone();
  phone.later();
  await phone.pass();
  return {work, phone, choice, shown: pendingInbox(phone.db)[0]!.request};
}

test('an acceptance that seemed lost is posted once its records have come', async () => {
  const {work, phone, shown} = await unpushedOnAnotherPhone();
  await work.sync();
  await phone.pass();
  // The same request object was postable while its loss was remembered. Journaling the records
  // that came has cleared that outcome, so the flag changes without a new row being read.
  expect([phone.books().earned, inboxFlags(shown).postable]).toEqual([ONCE.earned, false]);
});

test('a lost acceptance that is posted after its undo leaves the books again', async () => {
  const {work, phone, choice, shown} = await unpushedOnAnotherPhone();
  await work.undo();
  // The phone acts on the row it was showing from before the undo. The posting itself goes
  // through, and the next pass takes it out because its generation is undone.
  await phone.accept(choice, shown);
  await phone.pass();
  expect(phone.books()).toEqual({...NOT_AT_ALL, held: 0});
});

test('what was accepted and never pushed enters in its old order, so at its old cost', async () => {
  const work = await sentWork();
  const restore = work.takeCopy();
  await work.acceptPurchase();
  await work.accept();
  // 12 m at 50 ₽ cost 600 ₽; at the price of the later purchase it would be 636 ₽.
  expect(work.costs()).toEqual([12 * 50_00]);

  restore();
  work.later();
  // Both lost requests are booked in this one pass, sorted by the time they were applied, so the
  // purchase comes before the work again.
  await work.pass();

  expect(work.costs()).toEqual([12 * 50_00]);
});

test('work that the owner has deleted after the copy does not enter again', async () => {
  const work = await sentWork();
  const restore = work.takeCopy();
  const [made] = await work.accept();
  deleteOutput(work.db, made!.id, work.deps);
  await work.pass();

  restore();
  await work.pass();

  // Labour outlasts the owner's deletion of the output, so 540 ₽ stay while the earnings go and
  // the 12 m return to stock.
  expect(work.books()).toMatchObject({earned: 0, labor: ONCE.labor, cable: 100});
});

test('the pass books nothing on the stock of a copy that has not caught up', async () => {
  const work = await sentWork();
  const restore = work.takeCopy();
  work.useCable(40);
  await work.pass();
  // This approves on the server and books nothing here, so the booking is left to a pass.
  await work.approve();

  restore();
  await openAllForTeam(work.db, work.deps);
  // The restored books still show 100 m at this point, since the 40 m used after the copy have not
  // been pulled yet.
  await work.tail();
  await work.pass();

  // 100 m less the owner's 40 m and the crew's 12 m leave 48 m.
  expect(work.books()).toEqual({...ONCE, cable: 48});
});

test('a new phone whose first pull has failed still gets the labour', async () => {
  const work = await sentWork();
  await work.accept();
  await work.pass();
  const phone = await work.newPhone();

  // No rows have come yet, so this step must not journal the request as done, or the pass after it
  // would skip the labour.
  await phone.tail();
  await phone.pass();

  expect(phone.books()).toEqual({...ONCE, held: 0});
});

test('what one phone has just accepted, another leaves to the sync', async () => {
  const work = await sentWork();
  const phone = await work.newPhone();
  await phone.pass();
  const [stale] = pendingInbox(phone.db);
  await work.accept();
  // No time has passed since the acceptance, so its records count as on their way and not as lost.
  // Neither this pass nor the owner's tap on the stale row may book the work a second time.
  await phone.pass();
  await phone.accept({}, stale!.request);
  expect(phone.books().earned).toBe(0);

  await work.pass();
  await phone.pass();

  expect(phone.books()).toEqual({...ONCE, held: 0});
});

test('an undo on a new phone that came before the rows is finished when they come', async () => {
  const work = await sentWork();
  await work.accept();
  await work.pass();
  const phone = await work.newPhone();

  // There is nothing here to delete yet; the pass has to remove the rows as they arrive.
  await phone.undo();
  await phone.pass();

  expect(phone.books()).toEqual({...NOT_AT_ALL, held: 0});
});

test('what another phone has undone waits again on this one', async () => {
  const work = await sentWork();
  await work.accept();
  await work.pass();
  const phone = await work.newPhone();
  await phone.pass();
  await phone.undo();
  // The undo's deletions are pushed, but the first device still has to put back the reserve and
  // reopen the request, which its own pass does.
  await phone.sync();

  await work.pass();

  expect([work.books(), pendingInbox(work.db).length]).toEqual([NOT_AT_ALL, 1]);
});

test('work that another phone has undone without its records waits again on both', async () => {
  const work = await sentWork();
  const phone = await work.newPhone();
  await phone.pass();
  await work.accept();
  // This phone never had the records, so its undo cannot delete them; the device that made them
  // has to.
  await phone.undo();

  // The phone goes first, while the records are still unpushed, and last, when the other device
  // has had two passes to take them out. Time moves before each pass because a sweep holds back
  // while an undo is on its way.
  for (const device of [phone, work, work, phone]) {
    device.later();
    await device.pass();
  }

  expect([work.books(), pendingInbox(work.db).length]).toEqual([NOT_AT_ALL, 1]);
  expect([phone.books(), pendingInbox(phone.db).length]).toEqual([{...NOT_AT_ALL, held: 0}, 1]);
});

test('records of an undone acceptance that another phone pushes after the next one leave the books again', async () => {
  const work = await sentWork('Кабель');
  const phone = await work.newPhone();
  await phone.pass();
  await work.accept();
  await phone.undo();
  await phone.accept();
  await phone.pass();

  // This pushes what the undone first acceptance had made, after the second is already booked.
  // Unless the phone sweeps it out, the books show 1800 ₽ earned and 76 m of cable.
  await work.sync();
  await phone.pass();
  expect(phone.books()).toEqual({...ONCE, held: 0});

  for (const device of [work, phone, work]) await device.pass();
  expect([phone.books(), work.books()]).toEqual([
    {...ONCE, held: 0},
    {...ONCE, held: 20},
  ]);
});

test('the other device knows that a crew has used up material that was joined with other at once', async () => {
  const work = await sentWork();
  const {db, deps, cable} = work;
  const desk = await work.newPhone();
  await desk.pass();
  const [given] = db.select().from(brigadeGiven).all();
  // The return of 8 m leaves the crew with 20 - 8 = 12 m, exactly what the work uses, so the
  // reserve has to end at zero.
  const left = {id: deps.newId(), ref_id: deps.newId(), qty: -8, source: 'return'} as const;
  for (const device of [work, desk]) {
    device.db
      .insert(brigadeGiven)
      .values({...given!, ...left})
      .run();
  }
  // Reserve rows are put into both books by hand, and the desk lacks the handover itself as well.
  desk.db.insert(brigadeGiven).values(given!).run();
  const {object_id} = given!;
  const held = () => [db, desk.db].map(books => reserveOf(books, object_id, cable).own);
  expect(held()).toEqual([12, 12]);

  await work.accept();
  // The merge follows the acceptance before any pass, so the desk first meets the write-off with
  // the cards already joined.
  mergeMaterials(
    db,
    createMaterial(db, {name: 'ВВГ', unit: 'м', is_consumable: false}, deps),
    cable,
    deps,
  );
  for (const device of [work, desk]) await device.pass();
  expect(held()).toEqual([0, 0]);
});

test('the other device learns from an accepted purchase which card the crew’s name means', async () => {
  const {standIn, owner, member, space} = await withCrew();
  const {cable, box} = owner.materials;
  const buys = (...names: string[]) => {
    const items = names.map(name => ({name, unit: 'м', qty: 5, price: 50_00}));
    return member.post({kind: 'purchase', items});
  };
  const phone = ownerDevice(owner, space);
  // Each call posts a fresh purchase, so the answer comes from what the device has learned and not
  // from an earlier request.
  const meant = async (device: OwnerDevice) => {
    const [request] = await owner.team.lookup(space, [(await buys('Провод')).id]);
    return knownChoices(device.db, request!);
  };
  const {id} = await buys('Гофра', 'Провод');
  // Choices are keyed by the position of the line: 1 is «Провод», the second name.
  await phone.accept(id, {1: {existing: box}});
  phone.later();
  // The same name now gets another card at a later time, and this newer choice is the one the desk
  // must learn.
  await phone.accept((await buys('Провод')).id, {0: {existing: cable}});
  await phone.pass();
  const desk = await nextOwnerDevice(standIn, space);
  // The desk was never told the choices; it works them out from the requests and the records they
  // made.
  await desk.pass();
  expect(await meant(desk)).toEqual({0: {existing: cable}});
});
