/*
 * Exchanges handovers and returns with the server, one job at a time. A pass first posts the
 * queued returns, then reads the server's list page by page and applies what is new. Receipts,
 * disputes and new returns made by the member go through the same chain, so none of them runs in
 * the middle of a pass. Requests are awaited outside transactions, and each answer is then taken
 * into the database in a transaction of its own.
 */
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {immediately} from '#/db/immediately';
import {TEAM_PASS_DEADLINE_MS, withDeadline} from '#/domain/waiting/deadline';
import {SerialChain} from '#/domain/waiting/serial-chain';
import {memberHandover, memberReturn} from '#/ledger/crews/member-handovers';
import {TAKE_BACK} from '#/ledger/crews/reserve';
import type {TeamApi} from '#/server/client/team/team-api';
import type {MemberHandover as HandoverView} from '#/server/formats/team/handovers';
import {sentLength} from '#/server/formats/team/rows';
import {withoutCapture} from '#/sync/capture/state';
import {idsUnder} from '#/sync/name-ids';
import {errorStatus, errorText, hasNoRoom, ifOffered, outcomeOf} from '#/sync/pass/failures';
import {mergeEach, warnAs} from '#/sync/pass/merge-each';
import {readPages} from '#/sync/pass/pages';
import {NO_ROOM} from '#/team/member/membership';
import type {ReturnInput} from './returns';
import {changeReturn, createReturn, outgoingReturns, putBack} from './returns';
import {applyMemberHandover, newsAmong} from './views';

const chain = new SerialChain();

/** One job at a time, and none for longer than a pass. A job can't wait for another. */
export function memberHandoverSerial<T>(job: () => T | Promise<T>): Promise<T> {
  // The deadline starts with the job itself, so time spent in the queue doesn't count.
  // Promise.resolve lets a plain synchronous job through as well.
  return chain.run(() => withDeadline(Promise.resolve(job()), TEAM_PASS_DEADLINE_MS));
}

/** The material enters the stock only once the server has taken the receipt. */
export function receiveHandover(
  db: Database,
  api: Pick<TeamApi, 'receiveHandover'>,
  id: string,
  deps: ServiceDeps,
): Promise<void> {
  return memberHandoverSerial(async () => {
    const row = memberHandover(db, id);
    if (!row) throw new DomainError('Передача не найдена');
    if (row.status === 'cancelled') throw new DomainError('Заказчик отменил эту передачу');
    // A repeated tap ends here, with no request and no write.
    if (row.applied_at) return;
    // If the request fails, nothing has been written and the member can try again.
    const answer = await api.receiveHandover(row.space, id);
    immediately(db, tx => applyMemberHandover(tx, answer, deps));
  });
}

export function disputeHandover(
  db: Database,
  api: Pick<TeamApi, 'disputeHandover'>,
  id: string,
  note: string,
  deps: ServiceDeps,
): Promise<void> {
  return memberHandoverSerial(async () => {
    const row = memberHandover(db, id);
    // A handover that isn't known here is refused with the same words, since its status is
    // undefined.
    if (row?.status !== 'sent') throw new DomainError('Передача уже получена или отменена');
    const answer = await api.disputeHandover(row.space, id, note);
    immediately(db, tx => applyMemberHandover(tx, answer, deps));
  });
}

export function createReturnQueued(
  db: Database,
  input: ReturnInput,
  deps: ServiceDeps,
): Promise<string> {
  // On the chain a return can't be made while a pass is posting or applying others.
  return memberHandoverSerial(() => createReturn(db, input, deps));
}

/** Gives the number of changes. */
export function syncMemberHandovers(
  db: Database,
  api: Pick<TeamApi, 'createReturn' | 'myHandovers'>,
  deps: ServiceDeps,
): Promise<number> {
  return memberHandoverSerial(async () => {
    // Returns go first, so the list read afterwards already has them with the server's status.
    let changes = await sendReturns(db, api, deps);
    await readHandovers(api, page => {
      // newsAmong drops what is known already, so a page with nothing new writes nothing.
      changes += applyEach(db, newsAmong(db, page), () => deps);
    });
    return changes;
  });
}

async function readHandovers(
  api: Pick<TeamApi, 'myHandovers'>,
  take: (page: HandoverView[]) => void,
): Promise<void> {
  const reading = readPages(async paging => {
    const {handovers} = await api.myHandovers(paging);
    take(handovers);
    return sentLength(handovers);
  });
  await ifOffered(reading);
}

export async function allHandovers(api: Pick<TeamApi, 'myHandovers'>): Promise<HandoverView[]> {
  const views: HandoverView[] = [];
  await readHandovers(api, page => views.push(...page));
  return views;
}

/** For a caller that has no source of ids at hand. Part of its transaction. */
export function takeHandovers(tx: Database, views: readonly HandoverView[], now: string): void {
  // Each view gets its own newId, built from its id and the given time.
  applyEach(tx, newsAmong(tx, views), ({id}) => ({now: () => now, newId: idsUnder(id, now)}));
}

/** Gives the number of returns that the server took. */
export async function sendReturns(
  db: Database,
  api: Pick<TeamApi, 'createReturn'>,
  deps: ServiceDeps,
): Promise<number> {
  let sent = 0;
  for (const {id, owner_object_id: object_id} of outgoingReturns(db)) {
    // The list was read before the first request, so the row is read again just before its own
    // post.
    const row = memberReturn(db, id);
    if (row?.status !== 'queued') continue;
    // Written before the request goes out, so the mark stays even if no answer ever comes.
    if (!row.attempted) changeReturn(db, id, {attempted: 1}, deps.now());
    // The server knows materials by the owner's ids, so remote_id takes the place of the local
    // one.
    const lines = row.parsed.map(({remote_id, qty}) => ({material_id: remote_id, qty}));
    // A passing failure such as a 503 is thrown from here: the row stays queued, and the returns
    // after it wait for a later pass.
    const outcome = await outcomeOf(
      api.createReturn(row.space, {id, object_id, note: row.note ?? '', lines}),
    );
    // The outcome is one transaction, so a refused return can't be put back on the object and
    // still be queued.
    immediately(db, tx => {
      if ('answer' in outcome) takeAnswer(tx, id, outcome.answer, deps);
      else if (hasNoRoom(outcome.refusal)) noteWait(tx, id, deps);
      else takeRefusal(tx, id, outcome.refusal, deps);
    });
    if ('answer' in outcome) sent++;
  }
  return sent;
}

function takeAnswer(db: Database, id: string, answer: HandoverView, deps: ServiceDeps): void {
  const isQueued = memberReturn(db, id)?.status === 'queued';
  // The row becomes sent at rev 0 before the answer is applied. If applying fails, an answer of
  // rev 1 is still news to the next pass, and the return is not posted again.
  if (isQueued) changeReturn(db, id, {status: 'sent', rev: 0}, deps.now());
  applyEach(db, [answer], () => deps);
}

/** The material stays off the object: the return goes in a later pass. */
function noteWait(db: Database, id: string, deps: ServiceDeps): void {
  // The text is written once, so further passes that meet the same answer change nothing.
  if (memberReturn(db, id)?.error !== NO_ROOM) changeReturn(db, id, {error: NO_ROOM}, deps.now());
}

/** Of who has joined again the server takes only what he was given since, and his phone can't tell that apart. */
const GIVEN_BEFORE = `. Выданное до нового приглашения забирает сам заказчик: ${TAKE_BACK}`;

function takeRefusal(db: Database, id: string, refusal: unknown, deps: ServiceDeps): void {
  const row = memberReturn(db, id);
  // Only a queued return still has its material off the object for this reason; any other status
  // has been settled already.
  if (row?.status !== 'queued') return;
  const text = errorText(refusal);
  // A 409 for too many waiting returns has gone to noteWait before this, so the advice goes with
  // the other conflicts.
  const advice = errorStatus(refusal) === 409 ? GIVEN_BEFORE : '';
  withoutCapture(db, () => putBack(db, row, `Возврат не принят: ${text}`, deps, advice));
  // The rejection may not be final: if an earlier post reached the server after all,
  // applyReturnStatus takes the material off again.
  changeReturn(db, id, {status: 'rejected', error: text + advice}, deps.now());
}

function applyEach(
  db: Database,
  views: HandoverView[],
  depsFor: (view: HandoverView) => ServiceDeps,
): number {
  // A view that fails is warned about and skipped, and the rest are still applied.
  return mergeEach(
    db,
    views,
    (tx, view) => applyMemberHandover(tx, view, depsFor(view)),
    warnAs('team handover'),
  );
}
