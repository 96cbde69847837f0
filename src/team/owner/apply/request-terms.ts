import {compensablePurchase} from '#/ledger/crews/potential';
import {isAccepted} from '#/ledger/crews/revisions';
import type {MaterialTerms} from '#/ledger/crews/terms';
import {materialTerms} from '#/ledger/crews/terms';
import type {OwnerRequest, RequestItemLine, RequestWorkLine} from '#/server/formats/team/requests';
import {revisionId} from '#/sync/name-ids';

export const NO_STOCK_NOTE = 'материал заказчика - примется без прихода на ваш склад';

/** Terms count only for a request that carries a record of the member's own books. */
export function termsOf(request: OwnerRequest): {terms: MaterialTerms; consent: boolean} {
  return {
    terms: request.record_entity ? materialTerms(request.material_terms) : 'compensate',
    consent: request.consent === true,
  };
}

export type PlacedRequest = OwnerRequest & {object_id: string; date: string};

/** Of what the crew bears itself, the owner's books give only what there is. */
export const takesWhatThereIs = (request: OwnerRequest): boolean =>
  termsOf(request).terms !== 'compensate';

/** The crew says that it has got the owner's own material: nothing arrives in his stock. */
export function receivedWithoutStock({kind, customer, record_entity}: OwnerRequest): boolean {
  return kind === 'purchase' && customer && Boolean(record_entity);
}

/** Whether the owner pays the crew back for the purchase. */
export function isRepaid(request: OwnerRequest): boolean {
  const {kind, paid_by, customer: is_customer_supplied} = request;
  const {terms, consent} = termsOf(request);
  return (
    kind === 'purchase' && compensablePurchase({paid_by, is_customer_supplied}, terms, consent)
  );
}

export function purchaseWithoutRecords(request: OwnerRequest): boolean {
  if (request.kind !== 'purchase') return false;
  const {terms, consent} = termsOf(request);
  return (
    receivedWithoutStock(request) || terms === 'member' || (terms === 'given_only' && !consent)
  );
}

/** Whether an acceptance makes records in the owner's books. */
export function entersBooks(request: OwnerRequest): boolean {
  if (request.kind === 'purchase') return !purchaseWithoutRecords(request);
  return request.kind !== 'writeoff' || termsOf(request).terms !== 'member';
}

export type RequestLine = OwnerRequest['lines'][number];

export function isWorkLine(line: RequestLine): line is RequestWorkLine {
  return 'work_type_id' in line;
}

export const lineName = ({name}: RequestLine) => name || 'Позиция';

export function workLines({lines}: OwnerRequest): RequestWorkLine[] {
  return lines.filter(isWorkLine);
}

/** Null where the crew has a rate for each. */
export function unratedWorks(request: OwnerRequest): string | null {
  const unrated = workLines(request).filter(line => line.brigade_amount === null);
  return [...new Set(unrated.map(lineName))].join(', ') || null;
}

export function itemLines({lines}: OwnerRequest): RequestItemLine[] {
  return lines.filter(line => 'price' in line);
}

/** The keys of a work's materials begin here, clear of those of other lines. */
export const MATERIAL_LINE = 100;

/** A line that names material; `key` is the one under which the owner's choice stands. */
export interface MaterialLine {
  key: number;
  ref?: string | null;
  name: string | null;
  unit: string | null;
  qty: number;
  /** Whether the owner has handed it over. */
  given?: boolean;
}

export function materialLines(request: OwnerRequest): MaterialLine[] {
  const used = (request.materials ?? []).map((item, index) => {
    return {...item, key: MATERIAL_LINE + index, given: Boolean(item.ref)};
  });
  return [...itemLines(request).map((line, key) => ({...line, key})), ...used];
}

export function genOf(request: OwnerRequest): number {
  return request.apply_gen ?? 0;
}

/** The requests in which the crew has sent the same record before, the first one first. */
export function earlierRequests({record_id, rev}: OwnerRequest): string[] {
  const count = record_id && rev ? rev - 1 : 0;
  return Array.from({length: count}, (_, index) => revisionId(record_id!, index + 1));
}

/** One acceptance of a request. */
export interface Generation {
  id: string;
  gen: number;
}

/** The acceptance that counts, or that will. */
export function presentOf(request: OwnerRequest): Generation {
  return {id: request.id, gen: genOf(request)};
}

/** The acceptance that may follow the request's present one. */
export function nextOf(request: OwnerRequest): Generation {
  return {id: request.id, gen: genOf(request) + 1};
}

/** How many acceptances were undone: the generations below this one count no more. */
export function undoneGens(request: OwnerRequest): number {
  return genOf(request) + (!isAccepted(request) && request.unaccepted_at ? 1 : 0);
}

/** What brings material comes before what uses it; otherwise they stay in their order. */
export function materialFirst(requests: readonly OwnerRequest[]): OwnerRequest[] {
  const brings = (request: OwnerRequest) => request.kind === 'purchase';
  return [...requests.filter(brings), ...requests.filter(request => !brings(request))];
}
