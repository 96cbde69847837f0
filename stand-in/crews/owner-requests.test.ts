import {expect, test} from 'vitest';
import {addObjectWork, removeObjectWork} from '#/ledger/prices/object-price-list';
import type {OwnerEdit} from '#/server/client/team/request-calls';
import {withCrew, withTwoCrews} from '../../tests/server/crew';
import {JPEG} from '../../tests/server/pictures';
import {uuid} from '../../tests/server/team-replies';

type Crew = Awaited<ReturnType<typeof withCrew>>;

const CONDUIT = {name: 'Гофра', unit: 'м', qty: 3, price: 10_00};
const BOOKED = [{entity: 'outputs', id: uuid(700)}];
const [PANEL, LAMP] = [uuid(701), uuid(702)];
const PROPOSALS = [
  {id: PANEL, name: 'Щит', unit: 'шт', qty: 0.2},
  {id: LAMP, name: 'Люстра', unit: 'шт', qty: 2, price: 500_00},
];

/**
 * Without a message only the status is compared.
 */
const refused = (call: Promise<unknown>, status: number, message?: string) =>
  expect(call).rejects.toMatchObject({status, ...(message && {message})});

/**
 * owner_rev is the owner revision that the edit starts from; 0 fits a request he hasn't edited
 * yet.
 */
const editTo = (items: OwnerEdit['items'], owner_rev = 0): OwnerEdit => ({
  owner_rev,
  date: '2026-03-08',
  note: 'По замеру',
  items,
});

const idsOf = (requests: {id: string}[]) => requests.map(({id}) => id);

/**
 * Nothing is sent until a step is called, so the set can also be built with an empty id just to
 * read its keys.
 */
function stepsOn({owner: {team}, member, space}: Crew, id: string) {
  return {
    approve: () => team.approve(space, id),
    applied: () => team.applied(space, id, []),
    reject: () => team.reject(space, id, 'Не сделано'),
    edit: () => team.ownerEdit(space, id, editTo([{...CONDUIT, qty: 2}])),
    consent: () => team.consent(space, id, true),
    cancel: () => member.team.cancelRequest(space, id),
    ask: () => member.team.askUnaccept(space, id, 'Ошибся'),
    keep: () => team.keepAccepted(space, id, 'Всё верно'),
    unaccept: () => team.unaccept(space, id),
    confirm: () => team.unacceptConfirm(space, id, 0),
    failed: () => team.unacceptFailed(space, id, 'Материал израсходован'),
  };
}

type Step = keyof ReturnType<typeof stepsOn>;

/** The way to a state, the steps that move on from it, and those whose result is there. */
const STATES: [way: string, moves: string, stays: string][] = [
  ['', 'approve reject edit consent cancel', ''],
  ['edit', 'approve reject consent', 'edit'],
  ['consent reject', 'cancel', 'reject consent'],
  ['cancel', '', 'cancel'],
  ['approve', 'applied ask unaccept', 'approve'],
  ['approve applied ask', 'keep unaccept', 'approve applied ask'],
  ['approve applied ask keep', 'ask unaccept', 'approve applied keep'],
  ['approve ask unaccept', 'applied confirm failed', 'approve ask unaccept'],
  ['approve applied ask unaccept failed', 'keep unaccept', 'approve applied ask failed'],
  ['approve unaccept failed', 'applied ask keep unaccept', 'approve failed'],
  ['approve ask unaccept confirm', 'approve reject edit consent cancel', 'unaccept confirm'],
  ['approve unaccept confirm approve', 'ask unaccept', 'approve confirm'],
];

// A step ends in one of three ways: it changes the stored request (moves), succeeds without
// changing it (stays), or is refused with 409. Steps named in neither list have to be refused.
test.each(STATES)('after [%s] only [%s] move a request on', async (way, moves, stays) => {
  const crew = await withCrew();
  // Splitting an empty string gives one empty name, which the filter removes.
  const named = (names: string) => names.split(' ').filter(Boolean) as Step[];
  // The last stored request is the one just posted.
  const stored = () => JSON.stringify(crew.standIn.crews.requests().at(-1));
  const outcomes = {moves: [] as Step[], stays: [] as Step[]};
  // Steps are tried in the order of the keys in stepsOn, and the arrays are compared in order, so
  // the names in a STATES row must follow that order too.
  for (const step of Object.keys(stepsOn(crew, '')) as Step[]) {
    // A new request for each step, since the step before may have moved its own on. It is a
    // purchase paid by the member, as consent is refused for the plain work request in a later
    // test.
    const {id} = await crew.member.post({kind: 'purchase', paid_by: 'member', items: [CONDUIT]});
    const steps = stepsOn(crew, id);
    for (const earlier of named(way)) await steps[earlier]();
    const before = stored();
    try {
      await steps[step]();
      outcomes[stored() === before ? 'stays' : 'moves'].push(step);
    } catch (error) {
      // The step's name is given as the message, to show which of them failed. The refusal has to
      // carry a text that starts with a Russian capital.
      expect(error, step).toMatchObject({
        status: 409,
        message: expect.stringMatching(/^[А-Я]/) as string,
      });
      // A refused step must leave no trace in the stored request.
      expect(stored(), step).toBe(before);
    }
  }
  expect(outcomes).toEqual({moves: named(moves), stays: named(stays)});
});

test('the owner sees both prices of a work, a new material as new, and the files', async () => {
  const {owner, member, space} = await withCrew();
  const {house, works, materials} = owner;
  member.files.set('photo', JPEG);
  const photo = {uri: 'photo', name: 'a', type: 'image/jpeg'};
  // The file has to be uploaded before the post that names it, or the post is refused with 422.
  await member.team.uploadFile(space, house.id, uuid(6), photo);
  await member.post({files: [uuid(6)]});
  // It has the name and unit of a material the owner already keeps, but no ref, so it still counts
  // as a new material below.
  await member.post({kind: 'purchase', items: [{...CONDUIT, name: 'Кабель'}]});
  await member.post({kind: 'writeoff', items: [{ref: materials.cable, qty: 2, given: true}]});
  // Revoking the crew first shows that what it sent can still be read and approved.
  await owner.team.revoke(space, member.id);

  // Newest first, so the names run against the order of the posts.
  const [writeoff, purchase, work] = await owner.team.requests(space);
  expect(writeoff!.lines).toEqual([
    {ref: materials.cable, name: 'Кабель', unit: 'м', qty: 2, price: 0, amount: 0, given: true},
  ]);
  expect(purchase).toMatchObject({total: 30_00, lines: [{ref: null, new_material: true}]});
  // The quantity is 10: at 54_00 for the crew the total is 540_00, and at 90_00 for the owner the
  // amount is 900_00.
  expect(await owner.team.approve(space, work!.id)).toMatchObject({
    status: 'approved',
    brigade: 'Электрики',
    object_name: 'Дом',
    total: 540_00,
    files: [{id: uuid(6), mime: 'image/jpeg', size: JPEG.length}],
    lines: [
      {work_type_id: works.chasing, brigade_price: 54_00, owner_price: 90_00, owner_amount: 900_00},
    ],
  });
});

test('the lists: newest first, open first, and purchases first', async () => {
  const crew = await withTwoCrews();
  const {owner, member, second, space} = crew;
  const {team, garage, house} = owner;
  // The index is the request's id: 0 approved, 1 applied with an open question, 2 with an undo
  // under way, 3 rejected, 4 applied with the question answered.
  const ways: Step[][] = [
    ['approve'],
    ['approve', 'applied', 'ask'],
    ['approve', 'unaccept'],
    ['reject'],
    ['approve', 'applied', 'ask', 'keep'],
  ];
  for (const [n, way] of ways.entries()) {
    const steps = stepsOn(crew, (await member.post({id: uuid(n)})).id);
    for (const step of way) await steps[step]();
  }
  await second.post({id: uuid(5), object_id: garage.id, kind: 'purchase', items: [CONDUIT]});
  const ids = (...numbers: number[]) => numbers.map(n => uuid(n));

  // Called without a page, this gives only the pending request; the page with a null status
  // further down gives the others as well.
  expect(idsOf(await team.requests(space))).toEqual(ids(5));
  await team.approve(space, uuid(5));
  // 5, 2, 1 and 0 are open, 4 and 3 are settled. Within each group the latest change comes first,
  // and 5 was approved last.
  expect(idsOf(await team.ownerFeed(space))).toEqual(ids(5, 2, 1, 0, 4, 3));
  expect(idsOf(await team.ownerFeed(space, 4))).toEqual(ids(4, 3));
  // 5 is a purchase and goes ahead of the older 0. 2 is approved too, but its undo has been
  // requested, so it isn't to be applied.
  expect(idsOf(await team.toApply(space))).toEqual(ids(5, 0));
  expect(idsOf(await team.toApply(space, house.id))).toEqual(ids(0));
  const page = {status: null, object: house.id, limit: 2, offset: 1};
  // The house has 4, 3, 2, 1, 0, newest first; skipping one and taking two leaves 3 and 2.
  expect(idsOf(await team.requests(space, page))).toEqual(ids(3, 2));
  // An unknown id is left out of the answer and isn't an error.
  expect(idsOf(await team.lookup(space, ids(3, 99)))).toEqual(ids(3));
});

test('an undone acceptance follows the rates again, and the next one is another generation', async () => {
  const {owner, member, space} = await withCrew();
  const {team} = owner;
  const {id} = await member.post();
  await team.approve(space, id);
  expect(await team.applied(space, id, BOOKED)).toMatchObject({applied_record_ids: BOOKED});
  // The share goes from 60 to 70 percent of 90_00. The accepted request keeps its 540_00 until the
  // undo is confirmed, and then 10 at 63_00 make 630_00.
  await owner.setShare(member.id, 70);
  await member.team.askUnaccept(space, id, 'Не тот этаж');
  await team.unaccept(space, id);
  await team.unacceptFailed(space, id, 'Работа вошла в акт');
  // Starting again after a failure clears the error.
  expect(await team.unaccept(space, id)).toMatchObject({total: 540_00, unaccept_error: null});
  // The request is still in generation 0, so a confirmation for 1 is refused.
  await refused(team.unacceptConfirm(space, id, 1), 409);
  expect(await team.unacceptConfirm(space, id, 0)).toMatchObject({
    status: 'pending',
    total: 630_00,
    unaccepted_at: expect.any(String) as string,
    unaccept_answer: 'undone',
    unaccept_phase: null,
    applied_record_ids: null,
  });

  expect(await team.approve(space, id)).toMatchObject({
    apply_gen: 1,
    unaccepted_at: null,
    unaccept_reason: null,
    unaccept_answer: null,
  });
  expect(await team.applied(space, id, [], 1)).toMatchObject({status: 'applied'});
  await team.unaccept(space, id);
  // A late confirmation for the previous generation is answered but undoes nothing; the one for
  // generation 1 does. Its answer is null because this time the member hadn't asked.
  expect(await team.unacceptConfirm(space, id, 0)).toMatchObject({status: 'applied'});
  expect(await team.unacceptConfirm(space, id, 1)).toMatchObject({unaccept_answer: null});
});

test('an edit is checked like a member’s request, and he can’t pass over it unseen', async () => {
  const {owner, member, space} = await withCrew();
  const {team, house, garage} = owner;
  const record = {record_entity: 'outputs', record_id: uuid(800)} as const;
  const {id} = await member.post({...record, rev: 1});
  await refused(team.ownerEdit(space, id, editTo([])), 422, 'Нет работ');
  // This line belongs to the other object.
  await refused(team.ownerEdit(space, id, editTo([{ref: garage.socket, qty: 1}])), 422);
  await refused(team.reject(space, id, ' '), 422);
  await refused(team.consent(space, id, true), 409);
  await team.ownerEdit(space, id, editTo([{ref: house.socket, qty: 2}]));
  // The first edit raised owner_rev to 1, so a different edit that still names 0 is refused.
  await refused(team.ownerEdit(space, id, editTo([{ref: house.socket, qty: 3}])), 409);
  expect(await member.team.myRequests()).toMatchObject([
    {owner_rev: 1, date: '2026-03-08', note: 'По замеру', lines: [{qty: 2, amount: 420_00}]},
  ]);

  // Taking rev 2 would cancel the pending rev 1 as if no owner edit had been seen, which its
  // owner_rev of 1 forbids. Once the member cancels it naming revision 1, rev 2 goes in and
  // carries the mark.
  await refused(member.post({...record, rev: 2}), 409);
  await member.team.cancelRequest(space, id, 1);
  expect(await member.post({...record, rev: 2})).toMatchObject({after_owner_edit: true});
});

test('a proposal becomes a line of the object, at the rate that comes with it', async () => {
  const {owner, member, space} = await withCrew();
  const {db, deps, team, house, garage} = owner;
  const {id} = await member.post({items: [{ref: house.chasing, qty: 0.1}], proposals: PROPOSALS});
  const accept = (proposal: string, work: string, owner_rev: number, price: number | null = null) =>
    team.proposalAccept(space, id, proposal, {
      owner_rev,
      object_work_id: work,
      brigade_price: price,
    });
  // This removal is pushed at once, while the lamp added below stays local until the second push.
  // To the server both are lines it can't use, and the two refusals are the same.
  removeObjectWork(db, house.socket, deps);
  await owner.push();
  const work = {name: 'Люстра', unit: 'шт', price: 900_00, alsoDefault: false} as const;
  const lamp = addObjectWork(db, house.id, work, deps);

  await refused(team.approve(space, id), 409);
  await refused(accept(LAMP, lamp, 0), 409, 'Работа ещё не появилась на сервере');
  await refused(accept(LAMP, house.socket, 0), 409, 'Работа ещё не появилась на сервере');
  await refused(accept(LAMP, garage.socket, 0), 422);
  await owner.push();
  const accepted = await accept(LAMP, lamp, 0, 400_00);
  // A repeat with the same revision gets the same answer, although owner_rev has moved on to 1.
  expect(await accept(LAMP, lamp, 0, 400_00)).toEqual(accepted);
  await refused(team.proposalReject(space, id, LAMP, 1), 409);
  await refused(accept(PANEL, house.chasing, 0), 409);
  // The panel's 0.2 joins the 0.1 already on the chasing line. Plain floating-point addition would
  // give 0.30000000000000004, so the sum has to be rounded to match 0.3.
  expect(await accept(PANEL, house.chasing, 1)).toMatchObject({
    owner_rev: 2,
    proposals: [{status: 'accepted'}, {status: 'accepted', ref: lamp}],
    lines: [
      {qty: 0.3, brigade_price: 54_00},
      {qty: 2, brigade_price: 400_00, owner_price: 900_00},
    ],
  });
  // The price given on acceptance stays as a fixed rate for the object. It is the owner's 400_00,
  // not the 500_00 that the crew proposed.
  expect(await team.rates(space, member.id, house.id)).toContainEqual(
    expect.objectContaining({name: 'Люстра', mode: 'fixed', source: 'object'}),
  );
});

test('a request goes with its last proposal when nothing else is in it', async () => {
  const {owner, member, space} = await withCrew();
  const {id} = await member.post({items: [], proposals: PROPOSALS});
  const first = await owner.team.proposalReject(space, id, PANEL, 0, 'Входит в монтаж');
  expect(first).toMatchObject({status: 'pending', owner_rev: 1});
  // No items and no open proposals are left after this one, so the request itself is rejected.
  const last = await owner.team.proposalReject(space, id, LAMP, 1);
  expect(await owner.team.proposalReject(space, id, LAMP, 1)).toEqual(last);
  expect(await member.team.myRequests()).toMatchObject([
    {
      status: 'rejected',
      reject_reason: 'Предложенная работа отклонена',
      proposals: [{status: 'rejected', reason: 'Входит в монтаж'}, {status: 'rejected'}],
    },
  ]);
});
