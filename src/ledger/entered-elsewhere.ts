import type {SQL} from 'drizzle-orm';
import {and, eq, inArray} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {teamVersions} from '#/db/schema/team';
import type {RepeatedEntry} from '#/domain';

type Entered = 'outputs' | 'purchases' | 'writeoffs' | 'cash_ops';

/** Only the device that a record was entered on knows what its user has said of it. */
export function enteredElsewhere(
  db: Database,
  tables: readonly Entered[],
  isMeant: SQL | undefined,
) {
  const {entity, record_id, made_here} = teamVersions;
  const isOther = and(inArray(entity, [...tables]), isMeant, eq(made_here, 0));
  return db.select({id: record_id}).from(teamVersions).where(isOther);
}

/** What another device alone has entered again was asked about there. */
export function askedHere(db: Database, entries: readonly RepeatedEntry[]): RepeatedEntry[] {
  const ids = entries.flatMap(({records = []}) => records);
  if (ids.length === 0) return [...entries];
  const tables = ['outputs', 'purchases', 'cash_ops'] as const;
  const others = enteredElsewhere(db, tables, isOneOf(teamVersions.record_id, ids)).all();
  const notOurs = new Set(others.map(({id}) => id));
  return entries.filter(({records}) => !records?.every(id => notOurs.has(id)));
}
