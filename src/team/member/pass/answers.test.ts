import {expect, test} from 'vitest';
import {brigadePotential} from '#/ledger/crews/potential';
import {brigadeRecordChipState} from '#/ledger/crews/record-status';
import {addObjectWork, removeObjectWork} from '#/ledger/prices/object-price-list';
import type {MemberRequest} from '#/server/formats/team/requests';
import {uuid5} from '#/sync/name-ids';
import {takeCopy} from '../../../../tests/backup/copies';
import {tablesWrittenBy} from '../../../../tests/sqlite';
import {workingMember} from '../../../../tests/team/member-books';
import {passContext} from './pass-context';
import {sendDrafts} from './sends';
import {refreshDraftStatuses} from './statuses';

/**
 * Compared with the error on the draft's row when a correction names a work that the phone doesn't
 * have yet.
 */
const UNKNOWN_WORK = 'В версии заказчика работа, которой нет в прайсе объекта - обновите объекты';

/** Ten metres of chasing at 54 ₽ that have reached the owner. */
async function sentWork() {
  const phone = await workingMember();
  const {db, owner, space, rows, standIn} = phone;
  const id = phone.work(10);
  await phone.pass();
  // Read after the pass, once the work has been sent.
  const request = rows()[0]!.request_id;

  // Replaces the whole list of lines with a single one. It always starts from owner_rev 0, so it
  // fits one correction per test, after which the record shows revision 1.
  function correct(qty: number, ref = owner.house.chasing) {
    const edit = {owner_rev: 0, date: '2026-03-10', note: '', items: [{ref, qty}]};
    return owner.team.ownerEdit(space, request, edit);
  }

  /** From now on the server names this price on the lines of requests. */
  function namePrice(price: number | null): void {
    const list = /^GET .*\/shared\/requests$/;
    standIn.faults.clear();
    standIn.faults.add(
      list,
      async (incoming, ask) => {
        const {requests} = (await (await ask(incoming)).json()) as {requests: MemberRequest[]};
        const priced = requests.map(one => ({
          ...one,
          total: null,
          lines: one.lines.map(line => ({...line, price})),
        }));
        return Response.json({requests: priced});
      },
      Infinity,
    );
  }

  // Looks at the first draft row only; `revisions` tells whether others have been added beside it.
  function record() {
    const {local_id} = rows()[0]!;
    const chip = brigadeRecordChipState(db, 'outputs', local_id!);
    return {...chip, id: local_id!, total: phone.total(local_id!), revisions: rows().length};
  }
  return {...phone, id, request, correct, namePrice, record};
}

test.each([
  {edited: false, replaced_at: null},
  {edited: true, replaced_at: expect.any(String) as string},
])(
  'a correction comes with the accepted price; edited meanwhile: $edited',
  async ({edited, replaced_at}) => {
    const {db, owner, member, standIn, id, request, edit, correct, record, pass} = await sentWork();
    if (edited) edit(id, 12);
    await correct(8);
    standIn.crews.accept(request);
    await owner.setShare(member.id, 70);
    await pass();
    // 8 metres at 54 ₽ are 432 ₽. The share raised before the pass makes the rate 63 ₽, which
    // would give 504 ₽, so the total shows that the accepted price holds.
    expect(record()).toMatchObject({
      ...{status: 'approved', error: null, owner_rev: 1, replaced_at},
      ...{total: 432_00, revisions: 1},
    });
    expect(await tablesWrittenBy(db, pass)).not.toContain('_team_drafts');
  },
);

test.each([null, 54_00])(
  'the price list says what waiting work is worth, also where its request names %s',
  async price => {
    const {owner, member, namePrice, record, pass} = await sentWork();
    namePrice(price);
    await pass();
    expect(record()).toMatchObject({status: 'pending', total: 540_00});
    await owner.setShare(member.id, 70);
    await pass();
    // 10 metres at the new 63 ₽, though the request goes on naming the old rate or none.
    expect(record()).toMatchObject({status: 'pending', total: 630_00});
  },
);

test('a waiting output follows the rate of a work that has left the price list', async () => {
  const {db, owner, member, space, namePrice, edit, record, pass} = await sentWork();
  // With the work off the price list, a new rate can reach the phone only through the lines of the
  // waiting request.
  removeObjectWork(owner.db, owner.house.chasing, owner.deps);
  await owner.push();
  await pass();
  await owner.setShare(member.id, 70);
  await pass();
  expect(record()).toMatchObject({status: 'pending', total: 630_00});
  // The rate has been taken over already, so another pass has no output to rewrite.
  expect(await tablesWrittenBy(db, pass)).not.toContain('outputs');
  namePrice(null);
  await pass();
  expect(record()).toMatchObject({status: 'pending', total: 630_00});
  // The phone knows the work under an id derived from the space and the owner's id, and the edit
  // must allow it by that id. 9 metres at 63 ₽ are 567 ₽, the last rate named before the nulls.
  edit(record().id, 9, {allow_removed_work_ids: [uuid5(space, owner.house.chasing)]});
  expect(record().total).toBe(567_00);
});

test('an edit made after the correction was seen takes its place', async () => {
  const {standIn, edit, correct, record, pass} = await sentWork();
  await correct(8);
  // The correction has to be seen before the edit; this order is what makes the edit a second
  // revision, marked as made after the owner's.
  await pass();
  edit(record().id, 9);
  await pass();
  expect(standIn.crews.waiting()).toMatchObject([{rev: 2, items: [{qty: 9}]}]);
  expect(record()).toMatchObject({status: 'pending', after_owner_edit: true, total: 486_00});
});

test('a correction counts, though an edit from a restored copy was withdrawn after it', async () => {
  const {db, site, standIn, id, edit, correct, record, pass} = await sentWork();
  edit(id, 12);
  // The copy already holds the edit to 12, so the phone goes on from there after the restore.
  const restore = takeCopy(db);
  restore();
  standIn.faults.dropRequest(/\/cancel$/);
  await expect(pass()).rejects.toThrow('нет связи');
  edit(record().id, 13);
  await correct(8);
  await pass();
  expect(record()).toMatchObject({status: 'pending', owner_rev: 1, total: 432_00});
  // The potential counts the corrected 8 metres once, and neither 12 nor 13 beside them.
  expect(brigadePotential(db, site)).toBe(432_00);
  edit(record().id, 9);
  await pass();
  expect(standIn.crews.waiting()).toMatchObject([{items: [{qty: 9}]}]);
  expect(record()).toMatchObject({status: 'pending', after_owner_edit: true, total: 486_00});
});

test('a correction that was accepted while the record lay in the trash comes back with it', async () => {
  const {standIn, id, request, remove, restoreLast, correct, record, pass} = await sentWork();
  // Deleted before the correction and the acceptance, so both reach the phone while the record is
  // in the trash.
  remove(id);
  await correct(8);
  standIn.crews.accept(request);
  await pass();
  restoreLast();
  await pass();
  expect(record()).toMatchObject({status: 'approved', owner_rev: 1, total: 432_00, revisions: 1});
});

test('a correction of an undone acceptance replaces the edit that came too late', async () => {
  const {standIn, id, request, edit, correct, record, pass} = await sentWork();
  edit(id, 12);
  standIn.crews.accept(request);
  // This pass tells the phone of the acceptance while its edit to 12 is still unsent. After the
  // undo the owner's 11 metres win, 594 ₽, and no second revision is left.
  await pass();
  standIn.crews.undoAcceptance(request);
  await correct(11);
  await pass();
  expect(record()).toMatchObject({status: 'pending', error: null, total: 594_00, revisions: 1});
});

test.each([false, true])(
  'a version with a work still unknown waits for the next pass; edited meanwhile: %s',
  async edited => {
    const {db, deps, owner, member, standIn, rows, ...phone} = await sentWork();
    const lamp = {name: 'Люстра', unit: 'шт', price: 1000_00} as const;
    const ref = addObjectWork(owner.db, owner.house.id, lamp, owner.deps);
    await owner.push();
    await phone.correct(2, ref);
    standIn.crews.accept(phone.request);
    if (edited) phone.edit(phone.id, 12);

    const context = passContext(deps, () => true);
    // Only sends and refreshes statuses, without fetching the price list, so the lamp stays
    // unknown to the phone.
    async function passWithOldPriceList() {
      await sendDrafts(db, member.team, context);
      await refreshDraftStatuses(db, member.team, context.now, context.newId);
    }
    await passWithOldPriceList();
    expect(rows()[0]).toMatchObject({
      status: edited ? 'cancelling' : 'pending',
      error: UNKNOWN_WORK,
    });
    // The error is on the row already, and failing again in the same way must write nothing.
    expect(await tablesWrittenBy(db, passWithOldPriceList)).toEqual([]);

    // A full pass brings the lamp's line first, and the version that was put off then goes in.
    await phone.pass();
    expect(phone.record()).toMatchObject({status: 'approved', error: null, revisions: 1});
    expect(phone.record().owner_rev).toBe(1);
  },
);

test('a copy sends no version of a record that a later one has replaced since', async () => {
  const {db, standIn, work, edit, rows, pass} = await workingMember();
  const post = /^POST .*\/requests$/;
  const id = work(10);
  standIn.faults.dropRequest(post);
  await pass().catch(() => {});
  // Taken while the first revision is still unsent and before the edit to 12, so the copy knows
  // nothing of the second.
  const restore = takeCopy(db);
  edit(id, 12);
  await pass();
  const sent = standIn.requests(post).length;

  restore();
  await pass();
  // The restored first revision ends as cancelled, and the second comes back from the server, with
  // no further post made.
  expect(rows().map(({rev, status}) => [rev, status])).toEqual([
    [1, 'cancelled'],
    [2, 'pending'],
  ]);
  expect(standIn.requests(post)).toHaveLength(sent);
});
