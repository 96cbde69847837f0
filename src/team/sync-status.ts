import {and, asc, count, eq} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import {teamDirty, teamQuarantine, teamState} from '#/db/schema/team';

/** A changed record that can't be sent as it is. */
interface QuarantinedRecord {
  entity: string;
  id: string;
  reason: string;
}

/** How far the owner's books have got on their way to the server. */
export interface TeamStatusView {
  status: 'ok' | 'conflict';
  lastError: string | null;
  /** Before this moment nothing is tried again. */
  retryAt: string | null;
  /** Changed records that are still to be sent. */
  waiting: number;
  quarantined: QuarantinedRecord[];
}

export function teamStatusView(db: Database): TeamStatusView {
  const state = db
    .select({
      status: teamState.status,
      lastError: teamState.last_error,
      retryAt: teamState.retry_at,
    })
    .from(teamState)
    .where(eq(teamState.id, 1))
    .get();
  if (!state) throw new DomainError('Очередь общего учёта не подготовлена');
  const outbox = db.select({waiting: count()}).from(teamDirty).get();
  return {
    ...state,
    status: state.status === 'conflict' ? 'conflict' : 'ok',
    waiting: outbox?.waiting ?? 0,
    quarantined: quarantinedRecords(db),
  };
}

/** A record changed since it was set aside is free again. */
function quarantinedRecords(db: Database): QuarantinedRecord[] {
  const {entity, record_id: id, seq, reason} = teamQuarantine;
  const isInForce = and(
    eq(teamDirty.entity, entity),
    eq(teamDirty.record_id, id),
    eq(teamDirty.seq, seq),
  );
  return db
    .select({entity, id, reason})
    .from(teamQuarantine)
    .innerJoin(teamDirty, isInForce)
    .orderBy(asc(entity), asc(id))
    .all();
}
