import {and, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {isOneOf} from '#/db/one-of';
import {reports} from '#/db/schema/records';
import type {ReportLine} from '#/domain';
import {zonesByIds} from '#/ledger/bills/line-rooms';
import type {Report} from '#/reports/records/records';
import {getReportHead, isCopy, isHeld} from '#/reports/records/records';
import {
  isBeingWithdrawn,
  queueLinkRevocation,
  unqueueLinkRevocation,
} from '#/reports/sending/link-revocations';
import type {RemoteRecord} from '#/server/formats/team-records';
import type {Arrival} from '#/sync/pass/pull/arrivals';
import {isRestored} from '#/sync/pass/pull/arrivals';
import {hasUnsentLines} from './later-change';

/**
 * Of two versions of a report one stands: what a customer said by the link to the other, nobody would
 * hear. And a link that was retired here may be in use again, or its closing would withdraw the report.
 */
export function followLinks(
  tx: Database,
  found: readonly Arrival[],
  deps: ServiceDeps,
  takeIn: () => void,
): void {
  const ids = found.map(({record}) => record.id);
  const before = linksOf(tx, ids);
  takeIn();
  const after = linksOf(tx, ids);
  for (const arrival of found) {
    const {id, data} = arrival.record;
    const [earlier, link] = [before.get(id) ?? null, after.get(id) ?? null];
    if (link !== null && link !== earlier) unqueueLinkRevocation(tx, link);
    if (!arrival.waits && !isRestored(arrival)) continue;
    for (const rival of [earlier, data.link_id as number | null]) {
      if (rival !== link) queueLinkRevocation(tx, rival, id, deps);
    }
  }
}

/** Whether it has a link and an acceptance wherever the other one has. */
const holdsAllOf = (one: Report, other: Report): boolean =>
  (['link_id', 'accepted_at'] as const).every(
    field => one[field] !== null || other[field] === null,
  );

/**
 * Whether the version that went out last did so from here. While its link is open the customer reads it there, so a
 * later edit of the one before it gives way. Null where it has no such link.
 */
function isLinkedLastHere(tx: Database, here: Report, there: Report): boolean | null {
  // One that isn't sent may have been taken back.
  if (!here.sent_at || !there.sent_at || here.sent_at === there.sent_at) return null;
  const isHere = here.sent_at > there.sent_at;
  const last = isHere ? here : there;
  return last.link_status === 'active' && !isBeingWithdrawn(tx, last) ? isHere : null;
}

/**
 * Both devices have sent the same bill, and one by a link or with an acceptance that the other lacks: whether that is
 * this one. It stands, as on one device, where a further copy changes nothing. Null where neither goes before.
 */
function holdsMoreHere(
  tx: Database,
  here: Report,
  there: Report,
  theirLines: readonly RemoteRecord[],
): boolean | null {
  if (!isHeld(there)) return null;
  const isHere = holdsAllOf(here, there);
  if (isHere === holdsAllOf(there, here) || isBeingWithdrawn(tx, isHere ? here : there))
    return null;
  const roomOf = zonesByIds(tx, here);
  const lines = theirLines.map(({id, data}) => ({...data, zone: roomOf(id)}) as ReportLine);
  const isSame =
    here.period_from === there.period_from &&
    here.period_to === there.period_to &&
    isCopy(tx, here.id, lines) &&
    hasUnsentLines(tx, here.id);
  return isSame ? isHere : null;
}

/** Whether this device's version of a bill stands for what the customer has of it; null where that decides nothing. */
export function isHeldFromHere(
  tx: Database,
  record: RemoteRecord,
  theirLines: readonly RemoteRecord[],
): boolean | null {
  const here = record.deleted ? null : getReportHead(tx, record.id);
  const there = record.data as unknown as Report;
  if (!here) return null;
  return isLinkedLastHere(tx, here, there) ?? holdsMoreHere(tx, here, there, theirLines);
}

function linksOf(tx: Database, ids: readonly string[]): Map<string, number | null> {
  const held = tx
    .select({id: reports.id, link_id: reports.link_id})
    .from(reports)
    .where(and(isOneOf(reports.id, ids), isNull(reports.deleted_at)))
    .all();
  return new Map(held.map(({id, link_id}) => [id, link_id]));
}
