import {and, desc, eq, inArray, isNull, max, min} from 'drizzle-orm';
import {addRow} from '#/db/add-row';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {findLive} from '#/db/find-row';
import {cashOps, objects, outputs} from '#/db/schema/ledger';
import type {ObjectStatus} from '#/domain';
import {dayFrom, isIsoDate, localDay} from '#/domain';
import {brigadeLink, isActiveLink, isBrigadeObject} from '#/ledger/crews/links';
import {autoOpenObjectTx} from '#/ledger/crews/sharing';
import {syncObjectPrice} from '#/ledger/prices/object-price-list';

/** A building site. */
export type BuildingObject = typeof objects.$inferSelect;

/** The form and the save both go by this list: what one of them missed would be erased. */
export const OBJECT_TEXT_FIELDS = [
  'name',
  'address',
  'customer_name',
  'customer_phone',
  'foreman_name',
  'foreman_phone',
  'note',
] as const;
export type ObjectTextField = (typeof OBJECT_TEXT_FIELDS)[number];

export const OBJECT_EDIT_FIELDS = [...OBJECT_TEXT_FIELDS, 'start_date', 'end_date'] as const;
type ObjectEditField = (typeof OBJECT_EDIT_FIELDS)[number];

/** A value that is left out is an empty one. */
type ObjectFields = {[Field in ObjectEditField]?: string | null};

export type ObjectInput = ObjectFields & {name: string};

export const OBJECT_CHANGED =
  'Объект изменился на телефоне - обновите страницу кабинета и повторите';
const OBJECT_GONE = 'Объект не найден: удалён или ещё не на этом телефоне';
const NAME_MISSING = 'Укажите название объекта';

/** On an object of a crew its owner decides these. */
const OWNERS_FIELDS: readonly ObjectEditField[] = [
  'name',
  'address',
  'customer_name',
  'customer_phone',
];

function objectColumns(fields: ObjectFields) {
  const text = (value: string | null | undefined) => value?.trim() || null;
  const name = text(fields.name);
  if (!name) throw new DomainError(NAME_MISSING);
  const {start_date = null, end_date = null} = fields;
  // An empty text is a date typed wrong, not a missing one.
  if (start_date !== null && !isIsoDate(start_date)) {
    throw new DomainError('Проверьте дату начала: ДД.ММ.ГГГГ');
  }
  if (end_date !== null && !isIsoDate(end_date)) {
    throw new DomainError('Проверьте дату окончания: ДД.ММ.ГГГГ');
  }
  if (start_date && end_date && end_date < start_date) {
    throw new DomainError('Окончание раньше начала - проверьте сроки');
  }
  return {
    name,
    address: text(fields.address),
    customer_name: text(fields.customer_name),
    customer_phone: text(fields.customer_phone),
    foreman_name: text(fields.foreman_name),
    foreman_phone: text(fields.foreman_phone),
    note: text(fields.note),
    start_date,
    end_date,
  } satisfies Record<ObjectEditField, string | null>;
}

/** The object comes with the default price list. */
export function createObject(db: Database, input: ObjectInput, deps: ServiceDeps): string {
  const columns = objectColumns(input);
  return db.transaction(tx => {
    const id = addRow(tx, objects, columns, deps);
    syncObjectPrice(tx, id, deps);
    autoOpenObjectTx(tx, id, deps);
    return id;
  });
}

/** Takes all fields; an object of a crew keeps what its owner decides. */
export function updateObject(
  db: Database,
  objectId: string,
  input: ObjectInput,
  deps: ServiceDeps,
): void {
  if (!getObject(db, objectId)) throw new DomainError(OBJECT_GONE);
  const columns: Partial<BuildingObject> = objectColumns(input);
  if (isBrigadeObject(db, objectId)) for (const field of OWNERS_FIELDS) delete columns[field];
  changeRow(db, objects, objectId, {...columns, updated_at: deps.now()});
}

export function renameObject(
  db: Database,
  objectId: string,
  newName: string,
  deps: ServiceDeps,
): void {
  const name = newName.trim();
  if (!name) throw new DomainError(NAME_MISSING);
  if (isBrigadeObject(db, objectId)) {
    throw new DomainError('Название объекта бригады задаёт заказчик');
  }
  const object = getObject(db, objectId);
  if (!object) throw new DomainError(OBJECT_GONE);
  if (name !== object.name) changeRow(db, objects, objectId, {name, updated_at: deps.now()});
}

/**
 * An edit from the web cabinet. `seen` is what its page showed: a field that the phone has changed
 * since then refuses the whole edit.
 */
export function editObjectFields(
  db: Database,
  objectId: string,
  changes: ObjectFields,
  seen: ObjectFields,
  deps: ServiceDeps,
): void {
  const object = getObject(db, objectId);
  if (!object) throw new DomainError(OBJECT_GONE);
  const given = OBJECT_EDIT_FIELDS.filter(field => field in changes);
  if (isBrigadeObject(db, objectId) && given.some(field => OWNERS_FIELDS.includes(field))) {
    throw new DomainError('Название, адрес и заказчика объекта бригады задаёт заказчик');
  }
  const next = objectColumns({...object, ...changes});
  const stored = (field: ObjectEditField) => object[field] || null;
  const changed = given.filter(field => next[field] !== stored(field));
  if (changed.some(field => (seen[field] || null) !== stored(field))) {
    throw new DomainError(OBJECT_CHANGED);
  }
  if (changed.length === 0) return;
  const values = Object.fromEntries(changed.map(field => [field, next[field]]));
  changeRow(db, objects, objectId, {...values, updated_at: deps.now()});
}

export function setObjectStatus(
  db: Database,
  objectId: string,
  status: ObjectStatus,
  deps: ServiceDeps,
): void {
  const link = brigadeLink(db, objectId);
  if (status === 'active' && link && !isActiveLink(link)) {
    throw new DomainError(
      'Объект бригады сейчас недоступен - он вернётся сам, когда заказчик откроет доступ',
    );
  }
  changeRow(db, objects, objectId, {status, updated_at: deps.now()});
}

export const getObject = (db: Database, objectId: string): BuildingObject | null =>
  findLive(db, objects, objectId);

/** The newest first. */
export function listObjects(
  db: Database,
  statuses: readonly ObjectStatus[] = ['active'],
): BuildingObject[] {
  return db
    .select()
    .from(objects)
    .where(and(inArray(objects.status, [...statuses]), isNull(objects.deleted_at)))
    .orderBy(desc(objects.created_at))
    .all();
}

/** The first and the last day of recorded work. */
export function objectPeriod(
  db: Database,
  objectId: string,
): {factFrom: string | null; factTo: string | null} {
  const [fact] = db
    .select({factFrom: min(outputs.work_date), factTo: max(outputs.work_date)})
    .from(outputs)
    .where(and(eq(outputs.object_id, objectId), isNull(outputs.deleted_at)))
    .all();
  return fact ?? {factFrom: null, factTo: null};
}

/** What is entered late is mostly days old, and with a slip in the month four weeks. */
const isLongBefore = (day: string, other: string) => day < dayFrom(other, -21);

/** Whether the day is long before the object and all that was done or paid there. */
export function isBeforeObject(db: Database, objectId: string, day: string): boolean {
  const object = getObject(db, objectId);
  if (!object) return false;
  const isPaidThere = and(eq(cashOps.object_id, objectId), isNull(cashOps.deleted_at));
  const paid = db
    .select({from: min(cashOps.op_date)})
    .from(cashOps)
    .where(isPaidThere);
  const {factFrom} = objectPeriod(db, objectId);
  const began = [localDay(object.created_at), object.start_date, factFrom, paid.all()[0]?.from];
  return began.every(first => !first || isLongBefore(day, first));
}

/** Whether new work is of a day long before that of the work entered last: weeks that are made up for ask once. */
export function isBeforeLastWork(db: Database, objectId: string, day: string): boolean {
  const [last] = db
    .select({day: outputs.work_date})
    .from(outputs)
    .where(and(eq(outputs.object_id, objectId), isNull(outputs.deleted_at)))
    .orderBy(desc(outputs.created_at))
    .limit(1)
    .all();
  return last ? isLongBefore(day, last.day) : isBeforeObject(db, objectId, day);
}
