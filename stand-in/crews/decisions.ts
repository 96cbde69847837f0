/*
 * Works out what an owner's or a crew's step does to a request: approval, the mark that it is in
 * the books, rejection, an edit, consent to repay. The deciding functions save nothing themselves.
 * They return the fields to change, or null when the request already stands as asked, so that a
 * repeat is no error. Checks come first and throw a Refusal. The status, apply_gen and owner_rev
 * of the request tell a late or outdated call from a current one.
 */
import {isDeepStrictEqual} from 'node:util';
import type {AppliedRecord} from '#/server/formats/team/requests';
import {Refusal} from '../frame/refusal';
import type {Services} from '../frame/services';
import {checkContent, checkStorable, pricingOf, ratesIn, ratesOfDay} from './request-content';
import type {Edit} from './request-inputs';
import type {Changes, CrewRequest, RatesOf} from './requests';
import {assertNotBilled, hasOpenProposal, isAccepted, NO_UNDO, wrongStatus} from './requests';

/**
 * A repeat returns null even with other rates: what was frozen at the first approval stays. A
 * request inside a report is refused here, while approval() leaves that check out, so it can also
 * serve a whole report.
 */
export function approve(services: Services, request: CrewRequest, rates?: RatesOf): Changes {
  if (isAccepted(request)) return null;
  assertWaiting(request);
  assertOutsideReports(request);
  return approval(services, request, rates);
}

/** Of a pending request, alone or with its report. */
export function approval({store, clock}: Services, request: CrewRequest, rates?: RatesOf): Changes {
  if (hasOpenProposal(request.proposals)) {
    throw new Refusal(409, 'Сначала примите или отклоните предложенные работы');
  }
  const frozen = pricingOf(store, request, rates);
  checkStorable(store, request, frozen);
  // The spread order matters: rates already kept in rates_before win over those taken from the new
  // pricing.
  return {
    status: 'approved',
    decided_at: clock.now(),
    frozen,
    // A slip in the choice of the rate can be undone, and is asked about anew.
    rates_before: {...ratesIn(request, frozen), ...request.rates_before},
    // Only an undo brings an approved request back here.
    apply_gen: request.apply_gen + (request.unaccepted_at ? 1 : 0),
    ...NO_UNDO,
  };
}

export function markApplied(
  {clock}: Services,
  request: CrewRequest,
  {records, gen}: {records: AppliedRecord[]; gen: number},
): Changes {
  if (!isAccepted(request)) throw wrongStatus(request);
  // Each approval after an undo raises apply_gen. If gen 1 was undone and approved again as gen 2,
  // a late mark that still carries 1 is refused and cannot pass for the new approval.
  if (gen !== request.apply_gen) throw new Refusal(409, 'Эта приёмка уже отменена');
  if (request.status === 'applied') return null;
  return {status: 'applied', applied_at: clock.now(), applied_record_ids: records};
}

export function reject({clock}: Services, request: CrewRequest, reason: string): Changes {
  if (request.status === 'rejected') return null;
  assertWaiting(request);
  return {status: 'rejected', decided_at: clock.now(), reject_reason: reason};
}

export function edit(services: Services, request: CrewRequest, asked: Edit): Changes {
  const {owner_rev, ...content} = asked;
  const edited = {...request, ...content};
  assertWaiting(request);
  // This comes before the revision check on purpose of order: an edit sent twice with owner_rev 3
  // finds its content stored the second time and gets null, though the request is at 4 by then.
  if (isDeepStrictEqual(edited, request)) return null;
  assertOutsideReports(request);
  const revision = nextOwnerRevision(services, request, owner_rev);
  if (isEmpty(edited)) throw new Refusal(422, 'Нет работ');
  checkContent(services.store, edited);
  return {...content, ...revision, rates_before: ratesOfDay(services, edited, request)};
}

export function setConsent(request: CrewRequest, consent: boolean): Changes {
  if (request.kind !== 'purchase' || request.paid_by !== 'member') {
    throw new Refusal(409, 'Возместить можно только закупку, которую оплатила бригада');
  }
  // A repeated consent ends here, before the billing and status checks could refuse it.
  if (request.consent === consent) return null;
  assertNotBilled(request);
  assertWaiting(request);
  return {consent};
}

/** Refuses a change by an owner who hasn't seen the request as it stands. */
export function nextOwnerRevision({clock}: Services, request: CrewRequest, seen: number) {
  assertWaiting(request);
  if (seen !== request.owner_rev) {
    throw new Refusal(409, 'Запись уже изменена - проверьте её и повторите');
  }
  return {owner_rev: seen + 1, owner_edited_at: clock.now()};
}

/**
 * An open proposal counts as content, so a request without items may still be kept while one is
 * undecided.
 */
export function isEmpty({items, proposals}: Pick<CrewRequest, 'items' | 'proposals'>): boolean {
  return items.length === 0 && !hasOpenProposal(proposals);
}

function assertOutsideReports({report_id}: CrewRequest): void {
  if (report_id) throw new Refusal(409, 'Запись в отчёте бригады - примите или верните отчёт');
}

function assertWaiting(request: CrewRequest): void {
  if (request.status !== 'pending') throw wrongStatus(request);
}
