/*
 * Turns a crew's request into the row that the owner's screens show, with its chip, amount, title
 * and text lines. Whether the app supports the request is settled first, since an unsupported one
 * gets a fixed text in place of its lines. The crew's terms then decide the note under the lines
 * and whether repayment is up to the owner. The outcome of an earlier attempt to apply the
 * request, looked up by its id, shapes the chip.
 */
import type {Money} from '#/domain';
import {qtyWithUnit} from '#/domain';
import {brigadeChip, needsOwner} from '#/ledger/crews/chips';
import type {ShownRequest} from '#/ledger/crews/inbox';
import {MAX_AMOUNT} from '#/ledger/limits';
import type {OwnerRequest, RequestMaterial} from '#/server/formats/team/requests';
import {isUnsupportedRequest, UPDATE_APP_TO_APPLY} from '#/server/formats/team/requests';
import {applyError, isUnposted} from '#/team/owner/apply/outcomes';
import {
  entersBooks,
  lineName,
  NO_STOCK_NOTE,
  purchaseWithoutRecords,
  receivedWithoutStock,
  termsOf,
  workLines,
} from '#/team/owner/apply/request-terms';
import {openProposals, proposalText} from '#/team/proposals/proposal';

/** A crew's request as the owner's screens show it. */
export interface InboxRow extends ShownRequest {
  request: OwnerRequest;
}

const TITLES: Record<OwnerRequest['kind'], string> = {
  work: 'Выработка',
  purchase: 'Закупка',
  writeoff: 'Списание',
  unknown: 'Запись нового вида',
};

export function inboxRow(request: OwnerRequest): InboxRow {
  const unsupported = isUnsupportedRequest(request);
  const apply_error = unsupported ? UPDATE_APP_TO_APPLY : applyError(request.id)?.reason;
  // The chip sees an unposted request as approved, whatever its status; the row's request keeps
  // its own status, which awaited reads.
  const status = isUnposted(request) ? 'approved' : request.status;
  const chip = brigadeChip({...request, status, apply_error}, 'owner');
  return {
    request,
    chip,
    attention: needsOwner(chip),
    awaited: request.status === 'pending' && !unsupported && entersBooks(request),
    amount: ownerAmount(request),
    title: TITLES[request.kind],
    lines: unsupported ? [UPDATE_APP_TO_APPLY] : linesOf(request),
  };
}

/** Material that a work has taken, besides its lines. */
export const usedText = ({name, qty, unit}: RequestMaterial) =>
  `списано: ${name} ${qtyWithUnit(qty, unit)}`;

const givenMark = (isGiven: unknown) => (isGiven ? ' · выдано вами' : '');

function linesOf(request: OwnerRequest): string[] {
  const lines = request.lines.map(line => {
    const text = `${lineName(line)}: ${qtyWithUnit(line.qty, line.unit)}`;
    // Not every kind of line has a given field, so its presence is tested before it is read.
    return text + givenMark('given' in line && line.given);
  });
  // Materials of a work have no such flag here: a filled ref is what earns them the mark.
  const used = (request.materials ?? []).map(item => usedText(item) + givenMark(item.ref));
  const proposed = openProposals(request).map(proposal => `предлагает ${proposalText(proposal)}`);
  // The stock note takes precedence, so a customer's purchase on member terms shows NO_STOCK_NOTE
  // and no note on terms.
  const note = receivedWithoutStock(request) ? NO_STOCK_NOTE : termsNote(request);
  return [...lines, ...proposed, ...used, ...(note ? [note] : [])];
}

/** What the request comes to in the owner's books: no more than they can hold, so that many add up. */
function ownerAmount(request: OwnerRequest): Money {
  return Math.min(MAX_AMOUNT, amountOf(request));
}

function amountOf(request: OwnerRequest): Money {
  if (request.kind === 'work') {
    // A line without an owner_amount adds 0, so one missing price doesn't spoil the sum.
    return workLines(request).reduce((sum, line) => sum + (line.owner_amount ?? 0), 0);
  }
  if (request.kind !== 'purchase' || request.customer) return 0;
  // A purchase that leaves no records costs the owner nothing: 600_00 on given_only terms shows as
  // 0 until consent is given.
  const staysOut = isUnsupportedRequest(request) || purchaseWithoutRecords(request);
  return staysOut ? 0 : (request.total ?? 0);
}

/** What the crew's terms do to the material of this request, if anything. */
export function termsNote(request: OwnerRequest): string | null {
  const {kind, materials = []} = request;
  const {terms, consent} = termsOf(request);
  // A work has material only if it names some, while a purchase or a write-off is about material
  // by its kind.
  const hasMaterial = kind === 'work' ? materials.length > 0 : kind !== 'unknown';
  if (terms === 'compensate' || !hasMaterial) return null;
  if (terms === 'member') {
    return kind === 'purchase'
      ? 'материал за счёт бригады - в ваш учёт не войдёт'
      : 'материал за счёт бригады - спишется только то, что дали или уже компенсировали вы';
  }
  if (kind !== 'purchase') return 'только ваш материал: материал бригады в учёт не войдёт';
  // Where the crew didn't pay, or the purchase is a customer's, there is no repayment to agree to
  // and so no note.
  if (!canConsent(request)) return null;
  return consent
    ? 'докупка бригады - вы согласились компенсировать'
    : 'докупка бригады - компенсируется, только если вы согласитесь';
}

/** Whether it is up to the owner to repay this purchase. */
export function canConsent(request: OwnerRequest): boolean {
  const {kind, paid_by, customer} = request;
  const isBoughtByCrew = kind === 'purchase' && paid_by === 'member' && !customer;
  return isBoughtByCrew && termsOf(request).terms === 'given_only';
}

/** Accepted as it stands, it would cost the crew its money. */
export function isUnpaid(request: OwnerRequest): boolean {
  return request.status === 'pending' && canConsent(request) && !request.consent;
}
