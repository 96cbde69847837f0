import type {Family} from '../frame/family';
import type {Services} from '../frame/services';
import type {Store} from '../frame/store';

/** Stands in the place of an object for what holds on all of the crew's objects. */
const EVERYWHERE = '';

export const INHERIT_NEEDS_OBJECT = '«Как у бригады» - только для объекта';

/** A rate or the material terms of a crew: in general, or as the exception of one object. */
export interface Topic {
  member: string;
  /** The id of a work type, or "terms". */
  subject: string;
  object?: string;
}

export interface Agreed<Value> {
  value: Value;
  updated_at: string | null;
  source: 'object' | 'brigade';
}

export const agreements: Family = {
  tables: `
    CREATE TABLE crew_agreements (
      member_id TEXT NOT NULL REFERENCES crews ON DELETE CASCADE,
      subject TEXT NOT NULL,
      object_id TEXT NOT NULL,
      value TEXT NOT NULL,
      updated_at TEXT NOT NULL,
      PRIMARY KEY (member_id, subject, object_id)
    );`,
  routes: [],
};

/** An object's own goes before the crew's, and that before `initial`. */
export function inForce<Value>(store: Store, topic: Topic, initial: Value): Agreed<Value> {
  const row = store.get<{object_id: string; value: string; updated_at: string}>(
    `SELECT * FROM crew_agreements WHERE member_id = ? AND subject = ? AND object_id IN (?, ?)
      ORDER BY object_id DESC LIMIT 1`,
    ...keyOf(topic),
    EVERYWHERE,
  );
  if (!row) return {value: initial, updated_at: null, source: 'brigade'};
  const source = row.object_id === EVERYWHERE ? 'brigade' : 'object';
  return {value: JSON.parse(row.value) as Value, updated_at: row.updated_at, source};
}

/** Null removes an object's exception. False when it stood so already. */
export function agree({store, clock}: Services, topic: Topic, value: unknown): boolean {
  if (value === null) {
    const sql = 'DELETE FROM crew_agreements WHERE member_id = ? AND subject = ? AND object_id = ?';
    return store.run(sql, ...keyOf(topic)) > 0;
  }
  const sql = `INSERT INTO crew_agreements VALUES (?, ?, ?, ?, ?) ON CONFLICT DO UPDATE
    SET value = excluded.value, updated_at = excluded.updated_at WHERE value <> excluded.value`;
  return store.run(sql, ...keyOf(topic), JSON.stringify(value), clock.now()) > 0;
}

function keyOf({member, subject, object = EVERYWHERE}: Topic): string[] {
  return [member, subject, object];
}
