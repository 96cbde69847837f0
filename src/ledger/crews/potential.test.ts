/*
 * Checks what a member can still expect from an owner, on books where drafts and crew reports are
 * inserted directly, so that each status can be set at will. A record is tied to its drafts by its
 * id, and a report lists request ids, which is why the draft helper returns one. Amounts are
 * mostly distinct powers of ten, so a sum shows which records were counted.
 */
import {sql} from 'drizzle-orm';
import {describe, expect, it, test} from 'vitest';
import {stamp} from '#/db/deps';
import {brigadeReports, teamDrafts} from '#/db/schema/team';
import {openBilledBooks} from '../../../tests/books/billed-books';
import {acceptedToReport, brigadePotential, compensablePurchase, refusedWork} from './potential';
import {setCrewRecordHooks} from './record-hooks';

const DAY = '2026-03-10';

function openCrewBooks(material_terms = 'compensate') {
  const books = openBilledBooks();
  const {db, deps} = books;
  // The drafts are written by hand here.
  setCrewRecordHooks(null);
  const site = books.crewObject({material_terms});
  const cable = books.material();
  const asked = {account: 7, space: 'space', object_id: site, kind: 'work'};
  return {
    ...books,
    site,
    // The quantity is 1, so the price is also the purchase's total.
    bought: (price: number, input = {}): string => books.buy(cable, 1, price, site, input),
    /** What was prepared for the owner; gives the request id. */
    draft: (
      record_entity: 'outputs' | 'purchases',
      local_id: string,
      body: unknown,
      status = 'pending',
      rev = 1,
    ): string => {
      const row = {...stamp(deps), record_entity, local_id, record_id: local_id, rev, status};
      // Built from the fresh row id, so two revisions of one record get different request ids.
      const request_id = `request ${row.id}`;
      db.insert(teamDrafts)
        .values({...asked, ...row, request_id, body: JSON.stringify(body)})
        .run();
      return request_id;
    },
    // Only the status given here decides whether the listed request still counts; the draft keeps
    // its own status.
    crewReport: (request_id: string, status: string): void => {
      const report_id = books.report(site, [DAY, DAY]);
      const place = {account: 7, space: 'space', object_id: site, owner_object_id: site};
      db.insert(brigadeReports)
        .values({
          ...stamp(deps),
          ...place,
          report_id,
          period_from: DAY,
          period_to: DAY,
          request_ids: JSON.stringify([request_id]),
          status,
        })
        .run();
    },
  };
}

describe('what a member has coming', () => {
  it('is work until the owner accepts or refuses it', () => {
    const {db, site, work, draft, crewReport} = openCrewBooks();
    work(site, DAY, 1);
    work(site, DAY, 10, {deleted_at: DAY});
    crewReport(draft('outputs', work(site, DAY, 100), {}), 'submitted');
    crewReport(draft('outputs', work(site, DAY, 1_000), {}), 'accepted');
    draft('outputs', work(site, DAY, 10_000), {}, 'rejected');
    draft('outputs', work(site, DAY, 100_000), {}, 'cancelled');
    // 1 was never sent and 100 lies in a report not yet accepted. The deleted 10, the billed 1,000
    // and both refused records drop out.
    expect(brigadePotential(db, site)).toBe(101);
    // Cancelled work isn't counted as refused, only rejected work is.
    expect(refusedWork(db, site)).toBe(10_000);
  });

  it('is told apart by whose turn it is', () => {
    const {db, site, work, draft, crewReport} = openCrewBooks();
    draft('outputs', work(site, DAY, 1), {}, 'pending');
    const accepted = [10, 100].map(total => {
      const id = work(site, DAY, total);
      return [id, draft('outputs', id, {}, 'applied', 1)] as const;
    });
    // Edited since: the acceptance stands.
    draft('outputs', accepted[0]![0], {}, 'draft', 2);
    const figures = () => [brigadePotential(db, site), acceptedToReport(db, site)];
    // The 10 stays with the accepted sum although its newest revision is a draft: 10 + 100 = 110.
    expect(figures()).toEqual([1, 110]);
    crewReport(accepted[1]![1], 'submitted');
    // A submitted report moves the 100 back to waiting: 1 + 100 = 101, with 10 left to report.
    expect(figures()).toEqual([101, 10]);
  });

  it('is what he paid for material that the owner repays', () => {
    const {db, site, bought, draft} = openCrewBooks();
    bought(1);
    draft('purchases', bought(10), {paid_by: 'owner'});
    draft('purchases', bought(100), {paid_by: 'member'});
    draft('purchases', bought(1_000), {paid_by: 'member', srv: {material_terms: 'member'}});
    // The purchase of 1 has no draft to say who paid, so it counts as the owner's. The 1,000 was
    // fixed on the member's terms, which outweigh those of the object.
    expect(brigadePotential(db, site)).toBe(100);
  });
});

// Consent counts only beside terms fixed for the purchase itself: alone, it leaves "given_only" at
// 0.
test.each([
  ['member', {}, 0],
  ['given_only', {}, 0],
  ['given_only', {consent: true}, 0],
  ['given_only', {material_terms: 'given_only', consent: true}, 100],
  ['member', {material_terms: 'compensate'}, 100],
  ['compensate', {material_terms: 'member'}, 0],
])('on terms «%s» a purchase with %o brings %d', (objectTerms, srv, potential) => {
  const {db, site, bought, draft} = openCrewBooks(objectTerms);
  draft('purchases', bought(100), {paid_by: 'member', srv});
  expect(brigadePotential(db, site)).toBe(potential);
});

it('goes by the newest version and remembers an accepted one', () => {
  const {db, site, work, draft, crewReport} = openCrewBooks();
  const refused = work(site, DAY, 1);
  draft('outputs', refused, {}, 'rejected', 1);
  draft('outputs', refused, {}, 'pending', 2);
  const accepted = work(site, DAY, 10);
  crewReport(draft('outputs', accepted, {}, 'applied', 1), 'accepted');
  draft('outputs', accepted, {}, 'pending', 2);
  // The resent 1 is waiting again. The 10 stays out because the accepted report lists its first
  // revision, even though the second is pending.
  expect(brigadePotential(db, site)).toBe(1);
  db.run(sql`update brigade_reports set request_ids = 'broken'`);
  // An unreadable list names no requests, so the 10 is no longer billed and joins the sum instead
  // of the query failing.
  expect(brigadePotential(db, site)).toBe(11);
});

// Consent matters under "given_only" alone: "compensate" repays without it, and "member" doesn't
// repay even with it.
test.each([
  ['member', false, 'compensate', false, true],
  ['owner', false, 'compensate', false, false],
  ['member', true, 'compensate', false, false],
  ['member', false, 'given_only', true, true],
  ['member', false, 'given_only', false, false],
  ['member', false, 'member', true, false],
] as const)(
  'paid by %s, supplied by the customer %s, terms %s, consent %s: repaid %s',
  (paid_by, is_customer_supplied, terms, consent, repaid) => {
    expect(compensablePurchase({paid_by, is_customer_supplied}, terms, consent)).toBe(repaid);
  },
);
