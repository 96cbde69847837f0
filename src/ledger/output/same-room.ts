import {and, desc, eq, isNotNull, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {objectWorks, outputs, workTypes} from '#/db/schema/ledger';
import {
  crewInNote,
  customerZone,
  groupBy,
  isCalledLike,
  isWhole,
  roomKey,
  roomNamed,
  roomOfPrice,
  searchedWords,
  tokensOf,
  zoneTitles,
} from '#/domain';
import type {OutputInput} from './outputs';

type Note = string | null | undefined;

/**
 * A dictation names no room, and may repeat what was typed for one; the owner may enter a crew's work himself. Two
 * crews have entered the same only where both name the room.
 */
export function isOtherRoom(recorded: Note, entered: Note): boolean {
  const [crew, otherCrew] = [recorded, entered].map(crewInNote);
  const [room, other] = [recorded, entered].map(note => roomKey(customerZone(note)));
  if (!room || !other) return Boolean(crew && otherCrew) && crew !== otherCrew;
  return room !== other && !isSpeltAlike(room, other);
}

/** Of what may have been done in a room: its own, and what names no room only where it has none. */
export function ofRoom<One>(
  records: readonly One[],
  noteOf: (one: One) => Note,
  room: Note,
): One[] {
  const mayBe = records.filter(one => !isOtherRoom(noteOf(one), room));
  const own = customerZone(room) ? mayBe.filter(one => customerZone(noteOf(one))) : [];
  return own.length > 0 ? own : mayBe;
}

/** «Санузел 1 эт» is «Санузел 1 этаж», and «26» is «Кабинет 26». But «Гостевая» isn't «Гостиная». */
function isSpeltAlike(room: string, other: string): boolean {
  const [words, others] = [room, other].map(text => tokensOf(text).sort()) as [string[], string[]];
  const [[number], [otherNumber]] = [words, others];
  if (words.length + others.length === 3 && number === otherNumber) return /^\d/.test(number!);
  const isShort = (a: string, b: string) => /^[а-я]{2}/.test(a) && b.startsWith(a);
  const isSame = (a: string, b: string) => a === b || isShort(a, b) || isShort(b, a);
  return words.length === others.length && words.every((word, i) => isSame(word, others[i]!));
}

const CALLED_ALSO = [/санузел|с\/у|туалет|ванн/i, /коридор|прихож/i];

/** What two people call one room: «Ванная» and «Санузел», «Бар» and «Барная стойка». */
export function mayBeOneRoom(one: Note, other: Note): boolean {
  if (!isOtherRoom(one, other)) return true;
  const [room, called] = [one, other].map(note => customerZone(note) ?? '') as [string, string];
  const [number, otherNumber] = [room, called].map(name => roomKey(name)?.match(/\d+/g)?.join());
  if (number && otherNumber && number !== otherNumber) return false;
  const isIn = (short: string, long: string) =>
    searchedWords(long).some(word => word.startsWith(short.toLowerCase()));
  return (
    isIn(room, called) ||
    isIn(called, room) ||
    CALLED_ALSO.some(names => names.test(room) && names.test(called))
  );
}

type NewWork = Pick<OutputInput, 'object_id' | 'note' | 'items'>;

/** The rooms that work is recorded in on the object, by their keys, the latest first. */
export function roomsOn(db: Database, objectId: string): Map<string, string> {
  const {note, object_id, deleted_at, work_date, created_at} = outputs;
  const notes = db
    .select({note})
    .from(outputs)
    .where(and(eq(object_id, objectId), isNotNull(note), isNull(deleted_at)))
    .orderBy(desc(work_date), desc(created_at))
    .all();
  return zoneTitles(notes.map(one => ({zone: customerZone(one.note)})));
}

/**
 * The note of new work on the object. «136», «каб. 136» and «Кабинет 136» are written as the one of them that is there
 * already: the bill would have a heading for each. «Санузел под ключ» says itself where it belongs.
 */
export function asKnownRoom(db: Database, {object_id, note, items}: NewWork): Note {
  const key = roomKey(note);
  const rooms = roomsOn(db, object_id);
  if (!key) return roomNamedBy(db, items, [...rooms.values()]) ?? note;
  if (rooms.has(key)) return note;
  // Of several spellings the fullest.
  const [meant, ...others] = [...rooms.keys()]
    .flatMap(other => (isCalledSo(key, other) ? other : []))
    .sort((one, other) => other.length - one.length);
  return meant && others.every(other => isSpeltAlike(meant, other)) ? rooms.get(meant) : note;
}

const namesOf = (db: Database, items: NewWork['items']) =>
  db
    .select({id: objectWorks.id, name: workTypes.name})
    .from(objectWorks)
    .innerJoin(workTypes, eq(workTypes.id, objectWorks.work_type_id))
    .where(
      isOneOf(
        objectWorks.id,
        items.map(line => line.object_work_id),
      ),
    )
    .all();

function roomNamedBy(
  db: Database,
  items: NewWork['items'],
  rooms: readonly string[],
): string | undefined {
  const [room, ...others] = new Set(
    namesOf(db, items).map(({name}) => (isWhole(name) ? roomNamed(name, rooms) : undefined)),
  );
  return others.length === 0 ? room : undefined;
}

/**
 * New work as it is recorded. A contract is entered at once, «Кухня под ключ» and «Санузел под ключ», and each room is
 * billed when it is ready: so each price stands in its room, in a record of its own. All else stays together.
 */
export function inItsRooms(db: Database, input: OutputInput): OutputInput[] {
  const known = [...roomsOn(db, input.object_id).keys()];
  // «Спальня под ключ» may be for either of two bedrooms.
  const isClear = (key: string | null) =>
    known.every(other => other === key || !other.split(' ').includes(key ?? ''));
  const prices = namesOf(db, input.items).flatMap(({id, name}) => {
    const room = roomOfPrice(name);
    return room && isClear(roomKey(room)) ? [[id, room] as const] : [];
  });
  // Whoever names the room calls it so, whatever its price says, unless there is another one of that name.
  const isNamed = (room: string) =>
    Boolean(roomKey(input.note)) &&
    !known.includes(roomKey(room)!) &&
    (prices.length === 1 || isCalledLike(room, input.note!));
  const roomOf = new Map(prices.filter(([, room]) => !isNamed(room)));
  const rooms = [...groupBy(input.items, line => roomOf.get(line.object_work_id))].sort(
    ([one], [other]) => Number(Boolean(one)) - Number(Boolean(other)),
  );
  return rooms.map(([room, items], i) => {
    const part = i === 0 ? input : {...input, writeoffs: [], photo_uris: []};
    return {...part, items, note: asKnownRoom(db, {...input, items, note: room ?? input.note})};
  });
}

/**
 * Only a number tells for sure: «Щит» isn't «Щитовая». Nor is «Санузел 14» the «14» that is there. Whoever corrects
 * «Гостинная 2» keeps his «Гостиная 2».
 */
function isCalledSo(room: string, known: string): boolean {
  const [words, others] = [room, known].map(key => key.split(' ').length) as [number, number];
  const isOtherSpelling = Math.abs(known.length - room.length) > 1;
  return /\d/.test(room) && others >= words && isOtherSpelling && isSpeltAlike(room, known);
}
