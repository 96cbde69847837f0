/*
 * Follows a proposed work from the member who names it to the owner who takes or refuses it. The
 * member's tests work on his own books and on the question he is asked when a similar work exists.
 * The owner's tests start from a record that has reached the server with one open proposal, and
 * press accept with a sync function of the test's choosing. That function decides whether the new
 * price line reaches the server before the acceptance does, which is where the repeated presses
 * and the second device matter.
 */
import {describe, expect, it, test, vi} from 'vitest';
import {brigadeRecordChipState} from '#/ledger/crews/record-status';
import {proposedWorkIds, setMemberProposalsEnabled} from '#/ledger/crews/proposals';
import type {Ask} from '#/ledger/prices/new-work';
import {listObjectPrice} from '#/ledger/prices/object-price-list';
import {createWorkType, listWorkTypes} from '#/ledger/prices/work-types';
import {uuid5} from '#/sync/name-ids';
import type {ProposalLine} from '#/server/formats/team/requests';
import {expectRefused} from '../../../tests/books/books';
import {tablesWrittenBy} from '../../../tests/sqlite';
import {nextOwnerDevice, ownerDevice} from '../../../tests/team/owner-device';
import {CHASING, openMemberBooks, SPACE, workingMember} from '../../../tests/team/member-books';
import type {ProposalDecision} from './accept';
import {acceptProposal, objectWorkFor, suggestTarget} from './accept';
import {openProposals, proposalText, refusalText} from './proposal';
import {addProposedWork, proposeWorkGuarded} from './propose';

const LAMP = {name: 'Люстра', unit: 'шт'} as const;

/**
 * The owner's usual answer: a new work for this object alone, at 900 roubles for him and 400 for
 * the crew. Tests override single fields of it.
 */
const NEW_LAMP: ProposalDecision = {
  ...LAMP,
  target: {kind: 'none'},
  ownerPrice: 900_00,
  alsoDefault: false,
  brigadePrice: 400_00,
};

/**
 * Presses the answer with exactly this text. If the question doesn't offer it, the lookup gives
 * undefined and the test fails.
 */
const pressing =
  (text: string): Ask =>
  (_title, _message, answers) =>
    answers.find(answer => answer.text === text)!.onPress();

// Covers rounding (2.0004 reads as 2), the decimal comma, and a price of 0, which must not read as
// no price given.
test.each([
  [2.0004, 150_00, '2 - цена бригады 150 ₽ (предложено)'],
  [1500.5, 0, '1500,5 - цена бригады 0 ₽ (предложено)'],
  [1.5, null, '1,5 - цену бригада не указала'],
])('%s at %s reads "%s"', (qty, price, text) => {
  // The formatted sums contain non-breaking spaces, so all kinds of space are made plain before
  // comparing.
  expect(proposalText({...LAMP, qty, price}).replace(/\s/g, ' ')).toBe(`«Люстра» шт, ${text}`);
});

describe('the member', () => {
  it('proposes a named work on an open object of an owner who allows it', async () => {
    const {db, deps, site, object, mirror} = openMemberBooks();
    // Returns a function instead of running at once, because the checks for a refusal have to make
    // the call themselves.
    const propose =
      (objectId: string, name = 'Люстра') =>
      () =>
        addProposedWork(db, objectId, {...LAMP, name}, deps);
    const failed = vi.fn();
    // Before the owner allows proposals the guarded call gives null and hands the error to
    // `failed`; it doesn't throw.
    expect(await proposeWorkGuarded(vi.fn(), db, site, LAMP, deps, failed)).toBeNull();
    expect(failed.mock.calls).toMatchObject([
      [{message: 'Предложить работу пока нельзя - запишите её в примечании'}],
    ]);
    setMemberProposalsEnabled(db, true, deps);
    expectRefused(db, propose(object()), 'Предложить работу можно только на объекте бригады');
    expectRefused(db, propose(site, '  '), 'Впишите название работы');

    const id = propose(site, ' Люстра   большая')();
    // The work has to outlast a mirroring of the owner's data, which doesn't know it yet. Its
    // price is 0 as the member named none.
    mirror();
    expect(listObjectPrice(db, site)).toContainEqual(
      expect.objectContaining({object_work_id: id, name: 'Люстра большая', price: 0}),
    );
    // A proposal belongs to its object and must not leak into the general list of works.
    expect(listWorkTypes(db)).toEqual([]);
    mirror([]);
    expect(propose(site)).toThrow('Заказчик закрыл доступ');
  });

  // An equal name can be taken or cancelled, while a merely similar one may also be added as new.
  // Taking the owner's work gives the id derived from his, and nothing new is proposed.
  it.each([
    ['Штроба', 'Взять её', 'the owner’s'],
    ['Штроба', 'Отмена', 'none'],
    ['Штроба стен', 'Да, взять её', 'the owner’s'],
    ['Штроба стен', 'Нет, добавить новую', 'his own'],
  ] as const)('types "%s", presses "%s" and gets %s', async (name, button, outcome) => {
    const {db, deps, site} = openMemberBooks();
    setMemberProposalsEnabled(db, true, deps);
    const id = await proposeWorkGuarded(pressing(button), db, site, {name, unit: 'м'}, deps);
    const own = [...proposedWorkIds(db, site)];
    expect(own).toHaveLength(outcome === 'his own' ? 1 : 0);
    expect(id).toBe(
      {'the owner’s': uuid5(SPACE, CHASING.id), none: null, 'his own': own[0]}[outcome],
    );
  });
});

describe('the owner', () => {
  /** The member has chased so many metres and hung two lamps, which the price list lacks. */
  async function proposed(metres = 0) {
    const phone = await workingMember();
    const {db, deps, site, owner, space} = phone;
    const object_work_id = addProposedWork(db, site, {...LAMP, price: 500_00}, deps);
    const chasing = {object_work_id: uuid5(space, owner.house.chasing), qty: metres};
    const lamps = {object_work_id, qty: 2};
    // With no metres the chasing is left out of the record altogether, so the lamps are all it
    // holds.
    phone.work(2, {items: metres > 0 ? [chasing, lamps] : [lamps]});
    await phone.pass();
    const request = (await owner.team.requests(space))[0]!;
    const proposal = openProposals(request)[0]!;
    // `request` is the one read at the start, so a second press sends the same revision as the
    // first, as a form left open would.
    const accept = (syncNow: () => Promise<unknown>, changed: Partial<ProposalDecision> = {}) => {
      const decision = {...NEW_LAMP, ...changed};
      const {db: books, team, deps: clock} = owner;
      return acceptProposal(books, team, space, request, proposal, decision, clock, syncNow);
    };
    return {...phone, request, accept};
  }

  it('is offered a work of the object first, then one of his main list', async () => {
    const {db, deps, house} = (await workingMember()).owner;
    const workTypeId = createWorkType(db, {...LAMP, default_price: 800_00}, deps);
    // The main list has this very name, yet the merely similar "Штроба" on the object is
    // suggested, with `same` false. The object's own lines go first.
    createWorkType(db, {name: 'Штроба стен', unit: 'м', default_price: 1}, deps);
    const suggested = (name: string, unit: string) => suggestTarget(db, house.id, {name, unit});
    expect(suggested('Штроба стен', 'м')).toEqual({
      target: {
        kind: 'object',
        objectWorkId: house.chasing,
        name: 'Штроба',
        unit: 'м',
        price: 90_00,
      },
      same: false,
    });
    expect(suggested('Щит', 'шт')).toEqual({target: {kind: 'none'}, same: false});
    // Differs in its first letter's case and still counts as the same work.
    const {target, same} = suggested('люстра', 'шт');
    expect([target, same]).toEqual([{kind: 'main', workTypeId, ...LAMP, price: 800_00}, true]);

    // The owner's 900 roubles from the decision go onto the object, not the 800 of the main list.
    const object_work_id = objectWorkFor(db, house.id, {...NEW_LAMP, target}, deps);
    expect(listObjectPrice(db, house.id)).toContainEqual(
      expect.objectContaining({object_work_id, work_type_id: workTypeId, price: 900_00}),
    );
  });

  it('makes the work once however often he presses, and the member’s record takes it', async () => {
    const {db, site, owner, accept, pass, rows, total} = await proposed();
    // Syncs nothing, so the server never learns of the price line. Two calls are expected: one
    // before the acceptance and one after the server says the line hasn't appeared, and then the
    // error goes to the caller.
    const stuck = vi.fn(async () => {});
    await expect(accept(stuck)).rejects.toThrow('Работа ещё не появилась на сервере');
    expect(stuck).toHaveBeenCalledTimes(2);

    // The first sync does nothing and the second pushes, so this press succeeds on its repeated
    // call. It reuses the line that the failed press left, which is why one lamp is listed.
    const request = await accept(vi.fn(owner.push).mockResolvedValueOnce());
    expect(openProposals(request)).toEqual([]);
    expect(request.lines).toMatchObject([{qty: 2, brigade_price: 400_00, owner_price: 900_00}]);
    const lamps = (lines: {name: string}[]) => lines.filter(({name}) => name === 'Люстра');
    expect(lamps(listObjectPrice(owner.db, owner.house.id))).toHaveLength(1);
    expect(lamps(listWorkTypes(owner.db))).toEqual([]);

    await pass();
    // Two lamps at the accepted 400 roubles make 800. The 500 that the member proposed no longer
    // count.
    expect(total(rows()[0]!.local_id!)).toBe(800_00);
    expect(lamps(listObjectPrice(db, site))).toMatchObject([{price: 400_00}]);
  });

  it('has one work where he accepts it on both devices', async () => {
    const {owner, standIn, space, request, accept} = await proposed();
    const tablet = await nextOwnerDevice(standIn, space);
    await tablet.pass();
    const phone = ownerDevice(owner, space);
    await accept(phone.sync);
    const [lamp] = openProposals(request) as [ProposalLine];
    const {db: books, deps, sync} = tablet;
    // The tablet still holds the old request. Its sync comes before the search for a line, so it
    // finds the phone's lamp by name, unit and price and makes none of its own.
    await acceptProposal(books, owner.team, space, request, lamp, NEW_LAMP, deps, sync);
    // Both devices exchange once more before the check, so a second lamp made on either would show
    // on both.
    await tablet.sync();
    await phone.sync();
    for (const {db} of [phone, tablet]) {
      const listed = listObjectPrice(db, owner.house.id).filter(({name}) => name === 'Люстра');
      expect(listed).toHaveLength(1);
    }
  });

  it('mends a mistyped price in both price lists when he presses again', async () => {
    const {owner, accept} = await proposed();
    const lamp = {alsoDefault: true, ownerPrice: 9000_00};
    // The press fails but its line stays in the books at 9000 roubles, also as the default price.
    // The next press finds a different price and corrects both, as the default still equals the
    // line's own.
    await expect(accept(async () => {}, lamp)).rejects.toThrow('ещё не появилась');
    await accept(owner.push, {...lamp, ownerPrice: 900_00});
    const listed = listObjectPrice(owner.db, owner.house.id).filter(({name}) => name === 'Люстра');
    expect(listed).toMatchObject([{price: 900_00, default_price: 900_00}]);
  });

  // With 10 m the rest of the record is accepted at 540 roubles and the lamps drop out. With none
  // there is nothing left to accept, so the record is rejected and keeps the proposed 2 × 500 =
  // 1000.
  it.each([
    [10, 'approved', 540_00],
    [0, 'rejected', 1000_00],
  ])(
    'refuses it beside %i m of chasing: the record tells, and no form offers it',
    async (...row) => {
      const [metres, status, worth] = row;
      const {db, site, standIn, owner, space, request, pass, rows, total} = await proposed(metres);
      const [{id: lamp}] = openProposals(request) as [ProposalLine];
      await owner.team.proposalReject(space, request.id, lamp, 0, 'Нет в смете');
      if (metres > 0) standIn.crews.accept(request.id);
      await pass();
      const id = rows()[0]!.local_id!;
      const state = brigadeRecordChipState(db, 'outputs', id)!;
      expect([state.status, total(id)]).toEqual([status, worth]);
      expect(state.refused.map(refusalText)).toEqual([
        '«Люстра» не добавлена: 2\u00a0шт на 1\u00a0000\u00a0₽. Причина: Нет в смете',
      ]);
      // The refused work is no longer among those a form could offer, and a further pass doesn't
      // write to the drafts.
      expect(proposedWorkIds(db, site)).toEqual(new Set());
      expect(await tablesWrittenBy(db, pass)).not.toContain('_team_drafts');
    },
  );

  it('hears of any other refusal at once', async () => {
    const {standIn, owner, accept} = await proposed();
    standIn.crews.reject(standIn.crews.waiting()[0]!.id, 'Не заказывал');
    const push = vi.fn(owner.push);
    await expect(accept(push)).rejects.toThrow('Запись уже отклонена');
    // Another sync helps just when the price line is missing on the server. For this refusal the
    // error is passed on after the first one.
    expect(push).toHaveBeenCalledOnce();
  });
});
