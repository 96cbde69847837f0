import {eq} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {hasLive} from '#/db/has-rows';
import {cashOps} from '#/db/schema/ledger';
import {reports} from '#/db/schema/records';
import {formatDate, nameScore, parseRuDate} from '#/domain';
import type {BuildingObject, ObjectInput, ObjectTextField} from '#/ledger/objects/objects';
import {OBJECT_TEXT_FIELDS} from '#/ledger/objects/objects';

/** What the form of an object holds, as typed. */
export type ObjectEntry = Record<ObjectTextField | 'start_date' | 'end_date', string>;

export function objectEntry(object?: BuildingObject): ObjectEntry {
  const texts = OBJECT_TEXT_FIELDS.map(name => [name, object?.[name] ?? '']);
  const dayOf = (date?: string | null) => (date ? formatDate(date) : '');
  return {
    ...(Object.fromEntries(texts) as Record<ObjectTextField, string>),
    start_date: dayOf(object?.start_date),
    end_date: dayOf(object?.end_date),
  };
}

export function readObject(entry: ObjectEntry): ObjectInput {
  return {
    ...entry,
    start_date: typedDate(entry.start_date),
    end_date: typedDate(entry.end_date),
  };
}

/** A wrong date goes as it was typed, for the refusal to name it; an empty field is no date. */
function typedDate(text: string): string | null {
  return parseRuDate(text) ?? (text || null);
}

/** A card that is rewritten for the next customer takes the bills and payments of the former one along. */
export function isForAnother(
  db: Database,
  {id, name, customer_name}: BuildingObject,
  to: ObjectInput,
) {
  const [his = '', next = ''] = [customer_name?.trim(), to.customer_name?.trim()];
  const isOther = his !== '' && next !== '' && nameScore(next, his) === 0;
  return (
    isOther &&
    to.name.trim() !== name &&
    [reports, cashOps].some(table => hasLive(db, table, eq(table.object_id, id)))
  );
}
