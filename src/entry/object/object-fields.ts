import {formatDate, parseRuDate} from '#/domain';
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
