import {and, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {isOneOf} from '#/db/one-of';
import {reports} from '#/db/schema/records';
import {queueLinkRevocation, unqueueLinkRevocation} from '#/reports/sending/link-revocations';
import type {Arrival} from '#/sync/pass/pull/arrivals';
import {isRestored} from '#/sync/pass/pull/arrivals';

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

function linksOf(tx: Database, ids: readonly string[]): Map<string, number | null> {
  const held = tx
    .select({id: reports.id, link_id: reports.link_id})
    .from(reports)
    .where(and(isOneOf(reports.id, ids), isNull(reports.deleted_at)))
    .all();
  return new Map(held.map(({id, link_id}) => [id, link_id]));
}
