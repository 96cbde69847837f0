/*
 * Turns a draft into what its card shows: the texts and the list of offered actions. Both depend
 * on the status, on whether a send has begun, and on the last error. A record bound to the
 * member's own books takes a short way through, as it can't be edited from here.
 */
import {formatDate, kopecks, qtyWithUnit, timesPrice} from '#/domain';
import {BRIGADE_MARK_LABEL} from '#/ledger/crews/record-status';
import {ACCEPTED_STATUSES} from '#/ledger/crews/revisions';
import type {Draft, DraftItem} from '#/team/member/drafts/draft-format';
import {DRAFT_STATUS_LABEL, isEditable, isRecordBound} from '#/team/member/drafts/draft-format';
import {NO_ROOM} from '#/team/member/membership';
import {refusalText} from '#/team/proposals/proposal';

type Shown = Pick<Draft, 'kind' | 'status' | 'body' | 'error' | 'reject_reason' | 'record_id'>;

export type DraftAction = 'edit' | 'return' | 'retry' | 'deleteLocally' | 'delete';

/** Its send has begun, so that the server may have it. */
const mayHaveLeft = ({status, body}: Shown) => status === 'draft' && body.attempted;

/** A record of the member's own books is changed there, and only there. */
export function draftActions(draft: Shown): DraftAction[] {
  if (isRecordBound(draft)) return draft.error ? ['retry'] : [];
  // A draft that may have left the phone can't be edited or deleted straight away; it has to be
  // returned first.
  const isOwn = isEditable(draft) && !mayHaveLeft(draft);
  // The order here is the order of the result. Several may hold at once: a draft with an error
  // whose send hasn't begun gets edit, retry, deleteLocally and delete. The error `NO_ROOM`
  // withholds the local deletion but leaves retry.
  const offered: [DraftAction, boolean][] = [
    ['edit', isOwn],
    ['return', draft.status === 'pending' || mayHaveLeft(draft)],
    ['retry', !!draft.error],
    ['deleteLocally', !!draft.error && draft.error !== NO_ROOM],
    ['delete', isOwn],
  ];
  return offered.flatMap(([action, isOffered]) => (isOffered ? action : []));
}

function itemText({label, name, qty, unit, price}: DraftItem): string {
  // A price of 0 is still written out; only an absent one is left off.
  const priced = price === undefined ? '' : timesPrice(kopecks(price));
  return `${label ?? name ?? ''}: ${qtyWithUnit(qty, unit)}${priced}`;
}

/**
 * A purchase has no entry here and gets its word from the fallback in `draftTexts`.
 */
const KIND_LABEL: Readonly<Record<string, string>> = {work: 'Работы', writeoff: 'Списание'};

export const PAYER_LABEL = {owner: 'Оплатил владелец', member: 'Оплатил сам'};

export function draftTexts(
  draft: Shown,
  isUnheard = false,
): {head: string; lines: string[]; faults: string[]} {
  const {kind, status, body, error, reject_reason} = draft;
  // 'отправляется' needs a begun send with no error. After a refusal the status label returns and
  // the error is told among the faults.
  const standing = mayHaveLeft(draft) && !error ? 'отправляется' : DRAFT_STATUS_LABEL[status];
  const word = isUnheard ? BRIGADE_MARK_LABEL.closed : standing;
  // A condition that doesn't hold leaves false or an empty string in the list, which the `flatMap`
  // at the end drops.
  const lines = [
    body.object_name,
    ...body.items.map(itemText),
    kind === 'purchase' && !body.customer && PAYER_LABEL[body.paid_by],
    body.files.length > 0 && `Файлов: ${body.files.length}`,
    isRecordBound(draft) &&
      !isUnheard &&
      !ACCEPTED_STATUSES.includes(status) &&
      'Поправить или удалить - на самом объекте.',
  ];
  const faults = [
    status === 'rejected' && reject_reason && `Причина: ${reject_reason}`,
    ...(body.srv?.refused ?? []).map(refusalText),
    error && `Не отправлено: ${error}`,
  ];
  return {
    head: [KIND_LABEL[kind] ?? 'Закупка', formatDate(body.date), word].join(' · '),
    lines: lines.flatMap(text => text || []),
    faults: faults.flatMap(text => text || []),
  };
}
