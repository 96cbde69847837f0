/*
 * Sets up an owner's books with one house, one work, one material and a crew, then lets a test
 * build approved requests and apply them without a server. A request is a plain object until apply
 * takes it into the ledger, after which figures and held read the effect on money and on the
 * crew's reserve. The stored inbox is filled separately, from a list served as if it were the
 * server's feed. The books must be opened before a request is built, as its lines refer to ids
 * made there.
 */
import type {Database} from '#/db/database';
import {teamState} from '#/db/schema/team';
import {buildBrigadeMap, saveBrigadeMap} from '#/ledger/crews/brigade-map';
import {addGiven, reserveOf} from '#/ledger/crews/reserve';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {createObject} from '#/ledger/objects/objects';
import {listObjectPrice} from '#/ledger/prices/object-price-list';
import {createWorkType} from '#/ledger/prices/work-types';
import type {OwnerRequest, RequestItemLine} from '#/server/formats/team/requests';
import {openForTeam} from '#/sync/capture/opening';
import {sha1Sync} from '#/sync/name-ids';
import type {ApplyContext} from '#/team/owner/apply/application';
import {applyRequestLocally} from '#/team/owner/apply/application';
import type {MaterialChoices} from '#/team/owner/apply/material-choice';
import {forgetOutcomes} from '#/team/owner/apply/outcomes';
import {refreshInbox} from '#/team/owner/inbox/stored-requests';
import {openBooks} from '../books/books';
import {AT, ownerRequest, uuid} from '../server/team-replies';

export const SPACE = uuid(900);
export const CREW = uuid(901);

export type OwnerBooks = ReturnType<typeof openOwnerBooks>;

/**
 * The amount is a fixed value, 10 at 60_00 making 600_00. A test that changes qty or price must
 * change it as well if they are to agree.
 */
export const itemLine = (changes: Partial<RequestItemLine> = {}): RequestItemLine => ({
  ref: null,
  name: 'Кабель',
  unit: 'м',
  qty: 10,
  price: 60_00,
  amount: 600_00,
  ...changes,
});

/**
 * Rejects, so that an unexpected call shows up as a failure and can't pass for an empty answer.
 */
export const notCalled = () => Promise.reject(new Error('The server was not to be asked.'));

/** Makes these the phone's copy of the feed. */
export function storeFeed(db: Database, requests: readonly OwnerRequest[]): Promise<number> {
  // Serves pages of up to 500: a list of 1200 comes as 500, 500 and 200, and an offset at its end
  // gives an empty page.
  const ownerFeed = (_: string, offset = 0) =>
    Promise.resolve(requests.slice(offset, offset + 500));
  const allMemberReports = () => Promise.resolve([]);
  const others = {requests: notCalled, toApply: notCalled, allMemberReports};
  return refreshInbox(db, {ownerFeed, ...others}, SPACE, AT);
}

/**
 * An owner without a server. On his open house "Штроба" costs 90 ₽ and 100 m of "Кабель" at 50 ₽ lie;
 * 500 m more are in the warehouse. Requests are approved ones of the crew "Электрики".
 */
export function openOwnerBooks() {
  // Outcomes are remembered in the process, not in these books, so those of an earlier test would
  // carry over.
  forgetOutcomes();
  const books = openBooks();
  const {db, deps} = books;
  // As after a first pull.
  const cursor = 1;
  // If the row is already there, just its cursor is changed.
  db.insert(teamState)
    .values({id: 1, cursor})
    .onConflictDoUpdate({target: teamState.id, set: {cursor}})
    .run();
  const work_type_id = createWorkType(db, {name: 'Штроба', unit: 'м', default_price: 90_00}, deps);
  const house = createObject(db, {name: 'Дом'}, deps);
  openForTeam(db, house, deps);
  const crew = {id: CREW, name: 'Электрики', objects: [house]};
  saveBrigadeMap(db, buildBrigadeMap([crew]), deps);
  const cable = books.material();
  // The stock costs 50_00 while a request line says 60_00, so ten metres come to 500_00 by one and
  // 600_00 by the other, and a result tells which was used.
  books.buy(cable, 100, 50_00, house, {cash_out: false});
  books.buy(cable, 500, 50_00, null, {cash_out: false});

  const context: ApplyContext = {
    now: () => deps.now(),
    newId: () => deps.newId(),
    sha1: bytes => Promise.resolve(sha1Sync(bytes)),
    // Nothing is saved: the path is made from the id alone.
    saveFile: id => Promise.resolve(`file:///team/requests/${id}.jpg`),
  };

  // Each call takes a new id, so two requests of equal content stay distinct unless a test passes
  // the same id.
  const request = (changes: Partial<OwnerRequest>): OwnerRequest => ({
    ...(ownerRequest as OwnerRequest),
    id: deps.newId(),
    member_id: CREW,
    brigade: 'Электрики',
    object_id: house,
    status: 'approved',
    date: '2026-03-09',
    ...changes,
  });

  // The ref is read from the house's price list, so the work type must exist by now. Ten metres
  // make 540_00 at the crew's price and 900_00 at the owner's; neither amount follows a changed
  // qty.
  const chasing = {
    ref: listObjectPrice(db, house)[0]!.object_work_id,
    work_type_id,
    name: 'Штроба',
    unit: 'м',
    qty: 10,
    brigade_price: 54_00,
    brigade_amount: 540_00,
    owner_price: 90_00,
    owner_amount: 900_00,
  };

  /** Each of ten metres, unless told otherwise. */
  const requests = {
    work: (changes?: Partial<OwnerRequest>) =>
      request({kind: 'work', record_entity: 'outputs', lines: [chasing], ...changes}),
    writeoff: (changes?: Partial<OwnerRequest>) =>
      request({kind: 'writeoff', record_entity: 'writeoffs', lines: [itemLine()], ...changes}),
    // The total repeats the amount of the single line, so a test with other lines should pass a
    // matching total.
    purchase: (changes?: Partial<OwnerRequest>) =>
      request({
        kind: 'purchase',
        record_entity: 'purchases',
        paid_by: 'member',
        lines: [itemLine()],
        total: 600_00,
        ...changes,
      }),
  };

  /** Of the cable that lies on the house. */
  function hand(qty: number, part: 'own' | 'customer' = 'own', member_id = CREW): void {
    // Goes straight into the reserve: the entry's id is new each time, while the handover it
    // refers to is one fixed id.
    const given = {member_id, object_id: house, material_id: cable, part, qty};
    addGiven(db, {id: deps.newId(), ...given, source: 'handover', ref_id: uuid(902)}, AT);
  }

  function figures() {
    const {earned, material, labor} = getObjectFinance(db, house);
    return {earned, material, labor};
  }

  return {
    ...books,
    ...requests,
    house,
    cable,
    context,
    hand,
    figures,
    // Asks for this crew's share, so cable handed to another member_id is left out.
    held: () => reserveOf(db, house, cable, CREW),
    apply: (approved: OwnerRequest, choices?: MaterialChoices) =>
      applyRequestLocally(db, approved, context, choices),
  };
}
