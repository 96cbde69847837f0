import {sql} from 'drizzle-orm';
import {expect, test, vi} from 'vitest';
import {brigadeLabor} from '#/db/schema/team';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {UPDATE_APP_TO_APPLY} from '#/server/formats/team/requests';
import {refreshInbox} from '#/team/owner/inbox/stored-requests';
import {storedInbox} from '#/team/owner/inbox/waiting';
import {uuid} from '../../../../tests/server/team-replies';
import {itemLine, notCalled, openOwnerBooks, SPACE} from '../../../../tests/team/owner-books';
import {acceptRequest, applyApprovedRequests, PROPOSAL_FIRST} from './acceptance';
import {unreportedRequests} from './journal';
import {backfillLabor, dropLabor} from './labor';
import {applyError} from './outcomes';

const OPEN = {id: uuid(3), name: 'Ниша', unit: 'шт', qty: 1, status: 'open'} as const;
const UNDOING = 'Приёмку этой записи отменяют - дождитесь отката';

// The optional third value is the server's answer to the approval. Without it approve must not be
// reached, so the refusal has to come from the shown request alone. The fourth row looks harmless
// when shown and is refused on the answer, which is why the check for an undo runs both before and
// after the call.
test.each<[string, Partial<OwnerRequest>, Partial<OwnerRequest>?]>([
  [UPDATE_APP_TO_APPLY, {status: 'pending', kind: 'unknown'}],
  [PROPOSAL_FIRST, {status: 'pending', proposals: [OPEN]}],
  [UNDOING, {unaccept_phase: 'requested'}],
  [UNDOING, {status: 'pending'}, {status: 'applied', unaccept_phase: 'requested'}],
  ['Заявка уже отклонена или отменена', {status: 'cancelled'}],
])('refuses with "%s" and remembers it', async (reason, changes, answer) => {
  const {db, context, work, figures} = openOwnerBooks();
  const request = work(changes);
  const approve = answer ? () => Promise.resolve({...request, ...answer}) : notCalled;

  const accepting = acceptRequest(db, {approve, applied: notCalled}, SPACE, request, context);

  await expect(accepting).rejects.toThrow(reason);
  // The error is both thrown and stored under the request's id, so it can still be shown after the
  // call has ended.
  expect(applyError(request.id)).toMatchObject({reason, needsChoice: false});
  expect(figures().earned).toBe(0);
});

test('a batch goes on past failures, enters them once it can, and leaves alone what is settled', async () => {
  const {db, context, work, writeoff, purchase, material, buy, house, cable} = openOwnerBooks();
  const unknown = writeoff({lines: [itemLine({name: 'Провод'})]});
  const short = writeoff({lines: [itemLine({qty: 150})]});
  const empty = purchase({material_terms: 'member'});
  let waiting = [unknown, short, empty, work({kind: 'unknown'}), work()];
  const applied = vi.fn((_: string, id: string) => {
    // The purchase makes no records, and a 422 for such an application is taken as settled, not as
    // a failure. It stays in the waiting list, as the server never marks it applied.
    if (id === empty.id) return Promise.reject(Object.assign(new Error('Пусто'), {status: 422}));
    waiting = waiting.filter(request => request.id !== id);
    return Promise.resolve(work());
  });
  const api = {approve: notCalled, applied, toApply: () => Promise.resolve(waiting)};
  const batch = () => applyApprovedRequests(db, api, SPACE, context);

  const choose = {reason: 'Нужен выбор материала: в справочнике нет «Провод» (м)'};
  const update = {reason: UPDATE_APP_TO_APPLY};
  // The two counted as applied are the empty purchase and the plain work. The other three fail one
  // by one without stopping the loop.
  expect(await batch()).toMatchObject({applied: 2, errors: [choose, {id: short.id}, update]});
  // Settled locally but never acknowledged by the server, so it remains the one unreported
  // request.
  expect([...unreportedRequests(db).keys()]).toEqual([empty.id]);

  buy(cable, 100, 50_00, house);
  buy(material({name: 'Провод'}), 100, 50_00, house);
  applied.mockClear();
  expect(await batch()).toMatchObject({applied: 2, errors: [update]});
  // Two calls, for the write-offs that now have their material. A third would mean that the
  // settled purchase had been tried again.
  expect(applied).toHaveBeenCalledTimes(2);
  // Success has to clear the remembered errors, or the requests would go on showing a reason that
  // no longer holds.
  expect([applyError(short.id), applyError(unknown.id)]).toEqual([undefined, undefined]);
});

test('a batch that still lacks the material writes nothing, and leaves the report open', async () => {
  const {db, context, writeoff} = openOwnerBooks();
  const requests = [writeoff({lines: [itemLine({name: 'Провод'})], report_id: uuid(5)})];
  const [list, reports] = [() => Promise.resolve(requests), () => Promise.resolve([{id: uuid(5)}])];
  const api = {approve: notCalled, applied: notCalled, requests: notCalled, toApply: list};
  const feed = {...api, ownerFeed: list, allMemberReports: reports as never};
  // Stores the request beforehand, so the batch receives an answer identical to what is already
  // held and has no cause to write it again.
  await refreshInbox(db, feed, SPACE, context.now());
  // SQLite's total_changes() counts the rows changed over the whole connection, so equal readings
  // rule out a write to any table, even one that put back the same values.
  const written = () => db.values(sql`SELECT total_changes()`);
  const before = written();
  expect(await applyApprovedRequests(db, api, SPACE, context)).toMatchObject({applied: 0});
  expect(written()).toEqual(before);
  // The decision on a report is carried out after the books are entered, and that step threw.
  expect(storedInbox.openReports(db).get(requests[0]!.object_id)).toBe(1);
});

test('a batch enters what a crew has bought before what it has used of that', async () => {
  const {db, context, writeoff, purchase} = openOwnerBooks();
  const lines = [itemLine({name: 'Провод'})];
  // Listed with the write-off first, so the case passes only if the batch reorders them: the
  // purchase creates the card and the stock that the write-off needs.
  const requests = [writeoff({lines}), purchase({lines})];
  const toApply = () => Promise.resolve(requests);
  // The same answer serves both requests, because the reply to a report is awaited but not read.
  const api = {approve: notCalled, applied: () => Promise.resolve(requests[0]!), toApply};
  const batch = await applyApprovedRequests(db, api, SPACE, context);
  expect(batch).toEqual({applied: 2, errors: []});
});

test('labour is filled in once, for work that stands in the books without it', async () => {
  const {db, context, work, apply} = openOwnerBooks();
  const applied = async (request: OwnerRequest) => ({
    ...request,
    applied_record_ids: await apply(request),
  });
  const [bare, whole] = [await applied(work()), await applied(work())];
  dropLabor(db, bare.id);
  // Points to an output that is not in these books, so no labour may be stored for it.
  const foreign = work({applied_record_ids: [{entity: 'outputs', id: uuid(4)}]});
  // 1 + 99 fills the page limit of 100, which makes the pass ask for a second page; that one fails
  // the first time.
  const firstPage = [whole, ...Array<OwnerRequest>(99).fill(foreign)];
  const requests = vi.fn().mockResolvedValueOnce(firstPage).mockRejectedValueOnce(new Error('Нет'));
  const fill = () => backfillLabor(db, {requests}, SPACE, context.now);

  await expect(fill()).rejects.toThrow('Нет');
  // The retry starts over from the first page. Its second page holds a single request, so the pass
  // ends there. Only the bare one lacked labour, hence 1, and then 0.
  requests.mockResolvedValueOnce(firstPage).mockResolvedValueOnce([bare]);
  expect([await fill(), await fill()]).toEqual([1, 0]);

  // Still the call at offset 100, so the second fill asked the server nothing.
  expect(requests).toHaveBeenLastCalledWith(SPACE, {status: 'applied', limit: 100, offset: 100});
  expect(db.select().from(brigadeLabor).all()).toMatchObject(
    [whole, bare].map(({id}) => ({request_id: id, labor: 540_00, labor_date: '2026-03-09'})),
  );
});
