/*
 * Turns handovers, returns and stock figures into the short lines a crew member reads. The
 * functions are pure, and optional parts such as a note, a reason or an amount being returned add
 * their separator only when present.
 */
import {formatDate, formatQty, localDay, qtyWithUnit} from '#/domain';
import type {MemberHandover, MemberReturn} from '#/ledger/crews/member-handovers';
import type {GivenMaterial} from '#/team/member/handovers/given';
import {inBrackets, linesText} from '#/team/member/handovers/given-materials';

/**
 * Serves handovers and returns alike, so a label must read well for both if they share a status.
 */
const STATUS_LABEL: Readonly<Record<string, string>> = {
  sent: 'в пути',
  received: 'получено',
  cancelled: 'отменено заказчиком',
  queued: 'ждёт связи',
  accepted: 'заказчик принял',
  rejected: 'заказчик не получил',
};

/**
 * A status without a label is shown as it came instead of leaving a gap.
 */
const labelOf = (status: string) => STATUS_LABEL[status] ?? status;
const dayOf = (timestamp: string) => formatDate(localDay(timestamp));

export function transitLine({created_at, member_note}: MemberHandover): string {
  const disputed = member_note ? ` · вы отметили: не получил - ${member_note}` : '';
  return `передано ${dayOf(created_at)}${disputed}`;
}

export function stockLine({received, here, returning, unit}: GivenMaterial): string {
  const onItsWay = returning > 0 ? ` · в возврате ${formatQty(returning)}` : '';
  return `получено ${qtyWithUnit(received, unit)} · лежит ${qtyWithUnit(here, unit)}${onItsWay}`;
}

export function rejectedLine({rejected_writeoffs: qty, unit}: GivenMaterial): string {
  return `отклонённые списания: ${qtyWithUnit(qty, unit)} - заказчик их не принял; удалите или поправьте эти записи`;
}

/**
 * An error hides the status and reason, because a return that failed to go out must not read as
 * merely waiting.
 */
export function returnStatusLine({status, reason, error}: MemberReturn): string {
  if (error) return `не отправлено: ${error}`;
  return `${labelOf(status)}${reason ? ` - ${reason}` : ''}`;
}

export function finishedLine({created_at, parsed, status, reason}: MemberHandover): string {
  return `${dayOf(created_at)}: ${linesText(parsed)} - ${labelOf(status)}${inBrackets(reason)}`;
}
