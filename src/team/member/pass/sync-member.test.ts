import {eq} from 'drizzle-orm';
import {beforeEach, describe, expect, it, test, vi} from 'vitest';
import {teamDrafts, teamState} from '#/db/schema/team';
import {updatePurchase} from '#/ledger/buying/purchase-edits';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {brigadeChip} from '#/ledger/crews/chips';
import {isActiveBrigadeObject} from '#/ledger/crews/links';
import {memberProposalsEnabled} from '#/ledger/crews/proposals';
import {memberAccount} from '#/ledger/crews/joined-crews';
import {brigadeRecordChipState} from '#/ledger/crews/record-status';
import {createMaterial} from '#/ledger/stock/materials';
import {listTrash} from '#/ledger/trash/trash';
import {getDraft, saveDraft} from '#/team/member/drafts/free-drafts';
import {hasOutgoingDrafts, NO_ROOM} from '#/team/member/membership';
import {memberObjects} from '#/team/member/mirror/member-objects';
import {tablesWrittenBy} from '../../../../tests/sqlite';
import type {WorkingMember} from '../../../../tests/team/member-books';
import {workingMember} from '../../../../tests/team/member-books';
import {returnToDraft} from './cancels';
import {refreshMemberObjects} from './refresh-objects';

const SPACES = '/razu/shared/spaces';
const VIEW = /^GET .*\/objects\/[^/]+$/;
const UPLOAD = /^PUT .*\/files\//;
const POST = /^POST .*\/requests$/;
const CANCEL = /\/cancel$/;
const LIST = '/razu/shared/requests';
const TOO_LATE = 'Заказчик уже принял прежнюю версию записи - эта правка не отправлена';

// The void matters: Vitest takes a function returned by beforeEach for a cleanup, and the mock is
// itself a function.
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));

/**
 * An error hides the status of its row, so a draft that failed shows up by its message alone.
 */
const states = ({rows}: WorkingMember) => rows().map(({status, error}) => error ?? status);
/**
 * Reads the server's side, not the phone's, and tells requests apart by the quantity of their
 * first item; hence the different quantities in the tests.
 */
const waiting = ({standIn}: WorkingMember) =>
  standIn.crews.waiting().map(request => request.items[0]!.qty);
/**
 * The id is on the phone's row even if the answer to the post was lost, so a test can act on the
 * request either way.
 */
const firstRequest = ({rows}: WorkingMember) => rows()[0]!.request_id;

/** Lets something happen while the answer to a call of the pass is on its way. */
async function during(phone: WorkingMember, call: RegExp, happen: () => unknown): Promise<void> {
  // The hold is set before the pass starts and released before the pass is awaited; awaiting the
  // pass first would never end, as it waits for the held call.
  const held = phone.standIn.faults.hold(call);
  const pass = phone.pass();
  await held.arrived;
  await happen();
  held.release();
  await pass;
}

async function expectQuiet({db, pass}: WorkingMember): Promise<void> {
  // Even an idle pass writes these two tables; a draft row touched without need would add a third.
  // It is a real pass, so it also uses up a queued fault.
  expect(await tablesWrittenBy(db, pass)).toEqual(['_team_member_objects', '_team_state']);
}

describe('shared objects', () => {
  it('are revoked while their view is refused, and kept while it is only out of reach', async () => {
    const phone = await workingMember();
    const {db, site, standIn, pass} = phone;
    phone.work(10);
    // An unanswered view proves nothing about access: the pass reports the failure, but the object
    // stays and the record of 10 has left all the same.
    standIn.faults.dropRequest(VIEW);
    await expect(pass()).rejects.toThrow();
    expect([isActiveBrigadeObject(db, site), waiting(phone)]).toEqual([true, [10]]);
    standIn.faults.answer(VIEW, 404, {detail: 'Объект не найден'});
    await pass();
    expect([isActiveBrigadeObject(db, site), memberObjects(db)]).toEqual([false, []]);
    await pass();
    expect(isActiveBrigadeObject(db, site)).toBe(true);
    expect(memberObjects(db)).toMatchObject([{name: 'Дом', brigade: 'Электрики'}]);
  });

  it('are not revoked by a refresh that began before they were given', async () => {
    const phone = await workingMember();
    const {db, deps, owner, member, space} = phone;
    // The held view belongs to a refresh that still knows only the house. While it waits, the
    // garage is added and a second refresh brings it in; the older one must not remove it when it
    // ends.
    await during(phone, VIEW, async () => {
      await owner.team.scope(space, member.id, [owner.house.id, owner.garage.id]);
      await refreshMemberObjects(db, member.team, () => deps.now());
    });
    expect(memberObjects(db).map(({name}) => name)).toEqual(['Гараж', 'Дом']);
  });

  it('refused as a whole end the membership and the pass', async () => {
    const phone = await workingMember();
    phone.work(10);
    phone.standIn.faults.answer(SPACES, 403, {detail: 'Нет доступа'});
    // With the membership gone no step runs, so the record is still an unsent draft and the error
    // reaches the caller.
    await expect(phone.pass()).rejects.toMatchObject({status: 403});
    expect([memberAccount(phone.db), states(phone)]).toEqual([null, ['draft']]);
  });

  it('switched off hold their records back', async () => {
    const phone = await workingMember();
    phone.work(10);
    phone.standIn.crews.withoutLocalObjects();
    await phone.pass();
    expect(states(phone)).toEqual(['draft']);
    await expectQuiet(phone);
  });
});

test("the server's switches are stored, the setting only when it changes", async () => {
  const {db, standIn, member, pass} = await workingMember();
  const spaces = {...(await member.team.sharedSpaces()), proposals: true, handovers: true};
  // Queued twice, so that the pass under tablesWrittenBy gets the same switches again and has no
  // reason to write the setting.
  standIn.faults.answer(SPACES, 200, spaces, 2);
  await pass();
  expect(memberProposalsEnabled(db)).toBe(true);
  expect(db.select().from(teamState).get()).toMatchObject({member_handovers: 1, member_local: 1});
  expect(await tablesWrittenBy(db, pass)).not.toContain('settings');
});

describe('sending', () => {
  it('goes oldest first and resumes at the file where it broke off', async () => {
    const phone = await workingMember();
    const {standIn, work, photo, pass} = phone;
    work(10, {photo_uris: ['a', 'b', 'c'].map(photo)});
    work(5);
    standIn.faults.deliverTwice(UPLOAD);
    standIn.faults.dropRequest(UPLOAD);
    await expect(pass()).rejects.toThrow();
    await pass();
    expect([waiting(phone), states(phone)]).toEqual([
      [10, 5],
      ['pending', 'pending'],
    ]);
    // Counted over both passes: three files took four uploads, because those already delivered are
    // not sent again.
    expect(standIn.requests(UPLOAD)).toHaveLength(4);
    await expectQuiet(phone);
  });

  it('calls a record sent only once the server has it', async () => {
    const {db, standIn, work, pass} = await workingMember();
    const id = work(10);
    const label = () => brigadeChip(brigadeRecordChipState(db, 'outputs', id)!, 'member').label;
    standIn.faults.dropRequest(POST);
    await expect(pass()).rejects.toThrow();
    expect(label()).toBe('ещё не отправлено');
    await pass();
    expect(label()).toBe('отправлено заказчику');
  });

  it('takes a record as it is when its turn comes', async () => {
    const phone = await workingMember();
    phone.work(1, {photo_uris: [phone.photo('a')]});
    const [corrected, deleted] = [phone.work(10), phone.work(3)];
    // Both changes happen while the first record's photo is under way. The pass reads each draft
    // at its turn, so 10 leaves as 12 and the deleted 3 does not leave at all.
    await during(phone, UPLOAD, () => [phone.edit(corrected, 12), phone.remove(deleted)]);
    expect(waiting(phone)).toEqual([1, 12]);
  });

  it('leaves its error on a bad draft and goes on, until that record is saved again', async () => {
    const phone = await workingMember();
    const {db, standIn, work, pass} = phone;
    const [whole, damaged] = ['a', 'b'].map(phone.photo) as [string, string];
    const photos = [['file:///photos/gone.jpg'], [], [], [whole, damaged], []];
    const ids = photos.map((photo_uris, n) => work(n + 1, {photo_uris}));
    // A file that is there but cannot be read, unlike the missing one of the first record; the
    // error names it as photo 2 of 2.
    phone.member.files.set(damaged, null!);
    db.update(teamDrafts).set({body: '{'}).where(eq(teamDrafts.local_id, ids[1]!)).run();
    // Meets the third record, since the first two fail before they get as far as a post.
    standIn.faults.answer(POST, 422, {detail: 'Такого дня нет'});
    await pass();
    expect(states(phone)).toEqual([
      'Файл не найден на телефоне',
      'Запись повреждена - сохраните её заново',
      'Такого дня нет',
      'Не удалось прочитать фото 2 из 2. Снимите заново или сохраните в формате JPEG.',
      'pending',
    ]);
    await expectQuiet(phone);
    // Saving clears the error: quantities 1, 2 and 3 become 11, 12 and 13 and queue up behind the
    // 5 already sent. The fourth, not saved again, stays behind.
    ids.slice(0, 3).forEach((id, n) => phone.edit(id, 11 + n));
    await pass();
    expect(waiting(phone)).toEqual([5, 11, 12, 13]);
  });

  it('waits until the owner has decided on some where he has too much, and says so', async () => {
    const phone = await workingMember();
    const {db, standIn, work, pass} = phone;
    work(10);
    work(5);
    // Two refusals serve two passes, not two records: the first marks both drafts at once, the
    // quiet pass meets the second and changes nothing, and the third pass gets both through.
    standIn.faults.answer(POST, 409, {detail: {code: 'too_many_waiting', message: 'Полно'}}, 2);
    await pass();
    expect([states(phone), hasOutgoingDrafts(db)]).toEqual([[NO_ROOM, NO_ROOM], false]);
    await expectQuiet(phone);
    await pass();
    expect([states(phone), waiting(phone)]).toEqual([
      ['pending', 'pending'],
      [10, 5],
    ]);
  });

  it('does not hang a refusal on a record that was deleted meanwhile', async () => {
    const phone = await workingMember();
    const id = phone.work(10);
    // The handler deletes the record while its post is being answered. The 422 then has no draft
    // to stand on; the row keeps its cancelling status and still counts as outgoing.
    phone.standIn.faults.add(POST, () => {
      phone.remove(id);
      return Promise.resolve(Response.json({detail: 'Такого дня нет'}, {status: 422}));
    });
    await phone.pass();
    expect([states(phone), hasOutgoingDrafts(phone.db)]).toEqual([['cancelling'], true]);
  });
});

test('a refused cancel holds the next revision back, and every pass tries it again', async () => {
  const phone = await workingMember();
  const id = phone.work(10);
  await phone.pass();
  phone.edit(id, 12);
  // One refusal for this pass and one for the quiet pass, so the third pass succeeds. Until then
  // the 12 must wait, or the server would hold two revisions of one record.
  phone.standIn.faults.answer(CANCEL, 403, {detail: 'Нет доступа к бригаде'}, 2);
  await phone.pass();
  expect(states(phone)).toEqual(['Нет доступа к бригаде', 'draft']);
  await expectQuiet(phone);
  await phone.pass();
  expect([states(phone), waiting(phone)]).toEqual([['cancelled', 'pending'], [12]]);
});

describe("the owner's decision", () => {
  /** Ten metres that the owner accepts at 54 ₽, whereupon he raises the rate to 63 ₽. */
  async function accepted(answer: 'heard' | 'lost' = 'heard') {
    const phone = await workingMember();
    const id = phone.work(10);
    // Here the server has the request but the phone does not know it; the catch lets the setup go
    // on after the failed pass.
    if (answer === 'lost') phone.standIn.faults.loseAnswer(POST);
    await phone.pass().catch(() => {});
    phone.standIn.crews.accept(firstRequest(phone));
    // Raised before the phone hears of the acceptance, so a price worked out at the current rate
    // would show as 630 instead of 540.
    await phone.owner.setShare(phone.member.id, 70);
    return {...phone, id};
  }

  test.each(['heard', 'lost'] as const)('freezes the price; the post was %s', async answer => {
    const phone = await accepted(answer);
    await phone.pass();
    expect([states(phone), phone.total(phone.id)]).toEqual([['approved'], 540_00]);
    expect(phone.total(phone.work(10))).toBe(630_00);
  });

  it('freezes a work that had no rate at nothing', async () => {
    const phone = await workingMember();
    const {owner, member, space} = phone;
    const none = {work_type_id: owner.works.chasing, mode: 'none', value: 0} as const;
    await owner.team.saveRates(space, member.id, [none]);
    const id = phone.work(10);
    await phone.pass();
    phone.standIn.crews.accept(firstRequest(phone));
    await owner.setShare(member.id, 70);
    await phone.pass();
    expect([states(phone), phone.total(id)]).toEqual([['approved'], 0]);
  });

  test.each([
    ['pending', false],
    ['approved', true],
  ])('once undone, gives way to the present rate; it is then %s', async (status, again) => {
    const phone = await accepted();
    await phone.pass();
    phone.standIn.moveClock(60);
    phone.standIn.crews.undoAcceptance(firstRequest(phone));
    // Undone and accepted again between two passes, the request looks approved before and after.
    // The phone has to notice that it is a new acceptance and price it at 63 ₽.
    if (again) phone.standIn.crews.accept(firstRequest(phone));
    await phone.pass();
    expect([states(phone), phone.total(phone.id)]).toEqual([[status], 630_00]);
    await expectQuiet(phone);
  });

  it('does not cover an edit that went to the trash unsent and comes back', async () => {
    const phone = await accepted();
    // The edit to 12 is deleted before it was ever sent. When it returns, it is still 12 against
    // an accepted 10, so it counts as a late edit and is not posted.
    phone.remove(phone.edit(phone.id, 12));
    await phone.pass();
    phone.restoreLast();
    await phone.pass();
    expect([states(phone), waiting(phone)]).toEqual([['approved', TOO_LATE], []]);
  });

  it('covers a record that was deleted and brought back before he heard of it', async () => {
    const phone = await accepted();
    phone.remove(phone.id);
    phone.restoreLast();
    await phone.pass();
    expect(states(phone)).toEqual(['approved']);
  });

  it('does not cover an edit that took the same number of another unit', async () => {
    const phone = await workingMember();
    const {db, deps, site} = phone;
    // Same name, same quantity and same price; only the unit differs, so comparing numbers alone
    // would take 2 coils for the accepted 2 metres.
    const [metres, coils] = ['м', 'бухта'].map(unit =>
      createMaterial(db, {name: 'Кабель', unit, is_consumable: false}, deps),
    ) as [string, string];
    const bought = (material_id: string) => ({
      ...{object_id: site, doc_date: '2026-03-10', items: [{material_id, qty: 2, price: 90_00}]},
    });
    const id = createManualPurchase(db, bought(metres), deps);
    await phone.pass();
    phone.standIn.crews.accept(firstRequest(phone));
    updatePurchase(db, id, bought(coils), deps);
    await phone.pass();
    expect(states(phone)).toEqual(['approved', TOO_LATE]);
  });

  it.each([
    ['undone', 'cancelled'],
    ['undone and then refused', 'rejected'],
  ])('shows on an edit that came too late, which leaves once it is %s', async (_, first) => {
    const phone = await accepted();
    const edited = phone.edit(phone.id, 12);
    await phone.pass();
    // The late edit is priced at the accepted rate, 12 × 54 ₽, not at the new 63 ₽.
    expect(phone.total(edited)).toBe(648_00);
    expect(brigadeRecordChipState(phone.db, 'outputs', edited)).toMatchObject({
      status: 'approved',
      error: TOO_LATE,
    });
    await expectQuiet(phone);
    phone.standIn.crews.undoAcceptance(firstRequest(phone));
    if (first === 'rejected') phone.standIn.crews.reject(firstRequest(phone), 'Не тот этаж');
    await phone.pass();
    // A second pass is needed: sending comes before the reading of statuses, so the first one only
    // learns that the way is free.
    await phone.pass();
    expect([states(phone), waiting(phone)]).toEqual([[first, 'pending'], [12]]);
  });

  it('stops a deletion that came too late, which goes on once it is undone', async () => {
    const phone = await accepted();
    phone.remove(phone.id);
    const inTrash = () => listTrash(phone.db, phone.deps)[0]?.accepted != null;
    expect(inTrash()).toBe(false);
    await phone.pass();
    expect([states(phone), inTrash()]).toEqual([['approved'], true]);
    phone.standIn.crews.undoAcceptance(firstRequest(phone));
    await phone.pass();
    await phone.pass();
    expect([states(phone), waiting(phone), inTrash()]).toEqual([['cancelled'], [], false]);
    phone.restoreLast();
    await phone.pass();
    expect(waiting(phone)).toEqual([10]);
  });

  it('holds for a record that comes back from the trash', async () => {
    const phone = await accepted();
    phone.remove(phone.id);
    await phone.pass();
    const local_id = phone.restoreLast();
    await phone.pass();
    expect(phone.rows()).toMatchObject([{status: 'approved', local_id}]);
    expect([phone.total(local_id), waiting(phone)]).toEqual([540_00, []]);
  });

  it('is found beyond the first page, with its reason', async () => {
    const phone = await workingMember();
    phone.work(10);
    await phone.pass();
    phone.standIn.crews.reject(firstRequest(phone), 'Не тот этаж');
    const [own] = await phone.member.team.myRequests();
    // A full page of 100 unknown ids makes the phone ask again at offset 100, where its own
    // request waits.
    const requests = Array.from({length: 100}, () => ({...own, id: phone.deps.newId()}));
    phone.standIn.faults.answer(LIST, 200, {requests});
    phone.standIn.faults.answer(LIST, 200, {requests: [own]});
    await phone.pass();
    expect(phone.rows()).toMatchObject([{status: 'rejected', reject_reason: 'Не тот этаж'}]);
    expect(phone.standIn.requests(LIST).at(-1)?.query).toBe('?limit=100&offset=100');
  });
});

describe('a free-standing draft', () => {
  async function withFreeDraft() {
    const phone = await workingMember();
    const {db, deps, space, owner, member} = phone;
    const items = [{ref: owner.house.chasing, qty: 10}];
    const body = {date: '2026-03-10', items, note: '', customer: false, files: [], object_name: ''};
    // Without an id this creates the draft; with one it saves the same draft again, which puts it
    // back in line for sending.
    const save = (id?: string) =>
      saveDraft(db, {id, space, object_id: owner.house.id, kind: 'work', body}, deps);
    const id = save();
    return {...phone, id, save, takeBack: () => returnToDraft(db, member.team, id, deps)};
  }

  type Phone = Awaited<ReturnType<typeof withFreeDraft>>;

  test.each<[string, (phone: Phone) => Promise<unknown>]>([
    ['after its post', ({pass, takeBack}) => pass().then(takeBack)],
    ['during its post', phone => during(phone, POST, phone.takeBack)],
    [
      'when its post never arrived',
      ({standIn, pass, takeBack}) => {
        standIn.faults.dropRequest(POST);
        return pass().catch(takeBack);
      },
    ],
  ])('is taken back %s, and goes again once it is saved', async (_, sendAndTakeBack) => {
    const phone = await withFreeDraft();
    await sendAndTakeBack(phone);
    await phone.pass();
    const draft = getDraft(phone.db, phone.id);
    expect([draft?.status, draft?.body.attempted, waiting(phone)]).toEqual(['draft', false, []]);
    expect(hasOutgoingDrafts(phone.db)).toBe(false);
    phone.save(phone.id);
    await phone.pass();
    expect([states(phone), waiting(phone)]).toEqual([['pending'], [10]]);
  });

  it('stays with the owner once he has accepted it', async () => {
    const phone = await withFreeDraft();
    await phone.pass();
    phone.standIn.crews.accept(firstRequest(phone));
    // The phone has not heard of the acceptance yet, so the server's 409 has to stop it; after the
    // next pass the refusal names the reason.
    await expect(phone.takeBack()).rejects.toMatchObject({status: 409});
    await phone.pass();
    await expect(phone.takeBack()).rejects.toThrow('Владелец уже принял запись');
  });
});
