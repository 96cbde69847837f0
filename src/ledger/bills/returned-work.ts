import {and, desc, eq, isNotNull, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {outputs} from '#/db/schema/ledger';
import {reports} from '#/db/schema/records';
import {isWithin} from '#/domain';
import {ancestors} from '#/ledger/trash/versions';
import {coveredMoment, isWorkOfPeriod} from './billing';

type Output = typeof outputs.$inferSelect;

/** The last one that went out over the day of the work. */
function sentReportOf(tx: Database, outputId: string) {
  const [sent] = tx
    .select({
      objectId: reports.object_id,
      from: reports.period_from,
      to: reports.period_to,
      moment: coveredMoment.mapWith(String),
    })
    .from(reports)
    .innerJoin(outputs, and(eq(outputs.id, outputId), isWorkOfPeriod))
    .where(and(isNull(reports.deleted_at), isNotNull(reports.sent_at)))
    .orderBy(desc(coveredMoment))
    .limit(1)
    .all();
  return sent;
}

function earlierVersions(tx: Database, outputId: string): Output[] {
  const ids = [...ancestors(tx, 'output', [outputId]).get(outputId)!];
  return tx.select().from(outputs).where(isOneOf(outputs.id, ids)).all();
}

/**
 * Reports cover work by the time it was recorded. Work that a sent report holds stays as old as it was
 * there, whatever edits have made of it, or it would count beside that report. Work that comes among
 * the days of one that went out without it is new there, or nobody would bill it.
 */
export function keepRecordedTime(tx: Database, outputId: string, old: Output | null): void {
  const sent = sentReportOf(tx, outputId);
  const isHeld = ({object_id, work_date, created_at, deleted_at}: Output) =>
    object_id === sent?.objectId &&
    isWithin(work_date, sent) &&
    created_at <= sent.moment &&
    (deleted_at === null || deleted_at > sent.moment);
  // In years of books the earlier versions take long to find.
  const held = old && isHeld(old) ? old : sent && earlierVersions(tx, outputId).find(isHeld);
  const since = held ?? old;
  if (!since || (sent && !held && since.created_at <= sent.moment)) return;
  tx.update(outputs).set({created_at: since.created_at}).where(eq(outputs.id, outputId)).run();
}
