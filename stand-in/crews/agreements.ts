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
    );
    CREATE TABLE crew_past_agreements (
      member_id TEXT NOT NULL REFERENCES crews ON DELETE CASCADE,
      subject TEXT NOT NULL,
      object_id TEXT NOT NULL,
      value TEXT,
      until TEXT NOT NULL
    );
    CREATE INDEX crew_past_agreements_by_topic
      ON crew_past_agreements (member_id, subject, object_id, until);`,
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

/** `inForce` at an earlier moment. What had not been agreed on by then is what was agreed on first. */
export function wasInForce<Value>(store: Store, topic: Topic, at: string, initial: Value): Value {
  const {object, ...general} = topic;
  const own = object && valueAt(store, topic, at);
  const value = own || valueAt(store, general, at);
  return value ? (JSON.parse(value) as Value) : initial;
}

function valueAt(store: Store, topic: Topic, at: string): string | null {
  const past = store.get<{value: string | null}>(
    `SELECT value FROM crew_past_agreements WHERE ${OF_TOPIC} AND until > ? ORDER BY until LIMIT 1`,
    ...keyOf(topic),
    at,
  );
  return past ? past.value : present(store, topic);
}

function present(store: Store, topic: Topic): string | null {
  const sql = `SELECT value FROM crew_agreements WHERE ${OF_TOPIC}`;
  return store.get<{value: string}>(sql, ...keyOf(topic))?.value ?? null;
}

/** Null removes an object's exception. False when it stood so already. */
export function agree({store, clock}: Services, topic: Topic, value: unknown): boolean {
  const [key, now] = [keyOf(topic), clock.now()];
  const before = present(store, topic);
  const next = value === null ? null : JSON.stringify(value);
  if (next === before) return false;
  if (before !== null || topic.object) {
    store.run('INSERT INTO crew_past_agreements VALUES (?, ?, ?, ?, ?)', ...key, before, now);
  }
  store.run(`DELETE FROM crew_agreements WHERE ${OF_TOPIC}`, ...key);
  if (next !== null) {
    store.run('INSERT INTO crew_agreements VALUES (?, ?, ?, ?, ?)', ...key, next, now);
  }
  return true;
}

const OF_TOPIC = 'member_id = ? AND subject = ? AND object_id = ?';

function keyOf({member, subject, object = EVERYWHERE}: Topic): string[] {
  return [member, subject, object];
}
