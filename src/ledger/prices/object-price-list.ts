import type {SQL} from 'drizzle-orm';
import {and, asc, desc, eq, isNotNull, isNull, ne, notInArray, sql} from 'drizzle-orm';
import {addRow} from '#/db/add-row';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import {deleteLive} from '#/db/delete-live';
import type {ServiceDeps} from '#/db/deps';
import {atOneMoment} from '#/db/deps';
import {DomainError, forRow} from '#/db/domain-error';
import {findRow} from '#/db/find-row';
import {hasAny} from '#/db/has-rows';
import {isOneOf} from '#/db/one-of';
import {objects, objectWorks, workTypes} from '#/db/schema/ledger';
import type {CalledAlso, Money, WorkUnit} from '#/domain';
import {groupBy, plural} from '#/domain';
import {assertNotBrigadeObjectWork} from '#/ledger/crews/guards';
import {
  assertNotBrigadePrice,
  brigadeObjectIds,
  isOwnObject,
  OWNER_PRICES,
} from '#/ledger/crews/links';
import {joinedNames} from '#/ledger/crews/material-names';
import {takeWorkOutOfTrash} from '#/ledger/trash/revive';
import type {PriceChange, PriceChangeCounts} from './work-types';
import {askedWork, priceToStore} from './work-types';
import {worksByName} from './works-by-name';

/** A work that can be recorded on the object, at the price its customer pays. */
export interface PriceLine extends CalledAlso {
  object_work_id: string;
  work_type_id: string;
  unit: WorkUnit;
  price: Money;
  default_price: Money;
}

export interface PriceLineState extends PriceLine {
  removed: boolean;
}

/** A work of the default price list that the object has never had. */
interface MissingWork {
  work_type_id: string;
  name: string;
  unit: WorkUnit;
  price: Money;
}

export interface NewWork {
  name: string;
  unit: WorkUnit;
  price: Money;
  /** Only `false` keeps the work out of the default price list. */
  alsoDefault?: boolean;
}

interface ObjectWithWork {
  object_work_id: string;
  object_id: string;
  object_name: string;
  price: Money;
}

// A work type hidden from the default price list still serves the objects that have it.
const lineColumns = {
  object_work_id: objectWorks.id,
  work_type_id: objectWorks.work_type_id,
  name: workTypes.name,
  unit: workTypes.unit,
  price: objectWorks.price,
  // One that the default price list hasn't got has no other price than here.
  default_price: sql<Money>`iif(${workTypes.deleted_at} IS NULL, ${workTypes.default_price}, ${objectWorks.price})`,
};

export function listObjectPrice(db: Database, objectId: string): PriceLine[] {
  const lines = listObjectPrices(db, [objectId]).get(objectId) ?? [];
  const joined = joinedNames(db, lines, 'works');
  return lines.map(({object_id: _, ...line}) => {
    return {...line, other_names: joined.get(line.work_type_id)};
  });
}

/** The same of each of the objects in one query, without other names. */
export function listObjectPrices(
  db: Database,
  objectIds: readonly string[],
): ReadonlyMap<string, (PriceLine & {object_id: string})[]> {
  const lines = db
    .select({...lineColumns, object_id: objectWorks.object_id})
    .from(objectWorks)
    .innerJoin(workTypes, eq(workTypes.id, objectWorks.work_type_id))
    .where(and(isOneOf(objectWorks.object_id, objectIds), isNull(objectWorks.deleted_at)))
    .orderBy(asc(workTypes.name))
    .all();
  return groupBy(lines, line => line.object_id);
}

function lineStates(db: Database, condition: SQL | undefined): PriceLineState[] {
  return db
    .select({...lineColumns, removed: isNotNull(objectWorks.deleted_at).mapWith(Boolean)})
    .from(objectWorks)
    .innerJoin(workTypes, eq(workTypes.id, objectWorks.work_type_id))
    .where(condition)
    .all();
}

/** Removed lines are found too: records go on naming them. */
export function objectWorksByIds(db: Database, lineIds: readonly string[]): PriceLineState[] {
  return lineIds.length === 0 ? [] : lineStates(db, isOneOf(objectWorks.id, lineIds));
}

export function objectOfLine(db: Database, lineId: string): string | null {
  return findRow(db, objectWorks, lineId)?.object_id ?? null;
}

export function listRemovedObjectWorks(db: Database, objectId: string): PriceLineState[] {
  const removedHere = and(eq(objectWorks.object_id, objectId), isNotNull(objectWorks.deleted_at));
  return lineStates(db, removedHere);
}

/** The removed lines that can come back: after a merge of works, one may have a twin, live or not. */
export function listRestorableObjectWorks(db: Database, objectId: string): PriceLineState[] {
  const lines = linesByWork(db, objectId);
  return listRemovedObjectWorks(db, objectId).filter(
    line => lines.get(line.work_type_id) === line.object_work_id,
  );
}

/** A work that was taken off the object is not missing there. */
export function missingObjectWorks(db: Database, objectId: string): MissingWork[] {
  const everOnObject = db
    .select({id: objectWorks.work_type_id})
    .from(objectWorks)
    .where(eq(objectWorks.object_id, objectId));
  return db
    .select({
      work_type_id: workTypes.id,
      name: workTypes.name,
      unit: workTypes.unit,
      price: workTypes.default_price,
    })
    .from(workTypes)
    .where(and(isNull(workTypes.deleted_at), notInArray(workTypes.id, everOnObject)))
    .all();
}

/** Brings in what the object lacks, or only the given works, at their default prices. */
export function syncObjectPrice(
  db: Database,
  objectId: string,
  deps: ServiceDeps,
  only?: ReadonlySet<string>,
): number {
  assertNotBrigadePrice(db, objectId);
  const missing = missingObjectWorks(db, objectId);
  const wanted = only ? missing.filter(work => only.has(work.work_type_id)) : missing;
  db.transaction(tx => {
    for (const work of wanted) addLine(tx, objectId, work.work_type_id, work.price, deps);
  });
  return wanted.length;
}

function addLine(
  db: Database,
  objectId: string,
  workTypeId: string,
  price: Money,
  deps: ServiceDeps,
): string {
  const line = {object_id: objectId, work_type_id: workTypeId, price: priceToStore(price)};
  return addRow(db, objectWorks, line, deps);
}

/** A work that the user has already, hidden or not, is put on the object: no second one is made. */
export function addObjectWork(
  db: Database,
  objectId: string,
  work: NewWork,
  clock: ServiceDeps,
): string {
  assertNotBrigadePrice(db, objectId);
  const deps = atOneMoment(clock);
  return db.transaction(tx => {
    const workTypeId = addNewWork(worksByName(tx, objectId), work, deps);
    return addKnownWorkToObject(tx, objectId, workTypeId, work.price, deps);
  });
}

/** Whether the work was typed for this object: its default price was taken from here, not the other way round. */
export function isWorkOfLine(db: Database, lineId: string): boolean {
  const isAsOld = and(
    eq(workTypes.id, objectWorks.work_type_id),
    eq(workTypes.created_at, objectWorks.created_at),
  );
  const lines = db.select({id: objectWorks.id}).from(objectWorks).innerJoin(workTypes, isAsOld);
  return lines.where(eq(objectWorks.id, lineId)).all().length > 0;
}

function addNewWork(
  works: ReturnType<typeof worksByName>,
  {name, unit, price, alsoDefault}: NewWork,
  deps: ServiceDeps,
): string {
  const work = {name, unit, default_price: price};
  return alsoDefault === false ? works.addHidden(work, deps) : works.add(work, deps);
}

/** Puts a known work on the object at the price, whatever it cost there before. */
export function addKnownWorkToObject(
  db: Database,
  objectId: string,
  workTypeId: string,
  price: Money,
  deps: ServiceDeps,
): string {
  return db.transaction(tx => {
    const lineId = ensureObjectWork(tx, objectId, workTypeId, price, deps);
    setObjectWorkPrice(tx, lineId, price, deps);
    return lineId;
  });
}

/** The object's line of the work; only a new or revived one takes the price. */
export function ensureObjectWork(
  db: Database,
  objectId: string,
  workTypeId: string,
  price: Money,
  deps: ServiceDeps,
): string {
  assertNotBrigadePrice(db, objectId);
  const lines = db
    .select({id: objectWorks.id, deleted_at: objectWorks.deleted_at})
    .from(objectWorks)
    .where(and(eq(objectWorks.object_id, objectId), eq(objectWorks.work_type_id, workTypeId)))
    .orderBy(desc(objectWorks.created_at))
    .all();
  const live = lines.find(line => !line.deleted_at);
  if (live) return live.id;
  const [removed] = lines;
  if (removed) reviveLine(db, removed.id, price, deps);
  const lineId = removed?.id ?? addLine(db, objectId, workTypeId, price, deps);
  takeWorkOutOfTrash(db, workTypeId, deps);
  return lineId;
}

function reviveLine(db: Database, lineId: string, price: Money, deps: ServiceDeps): void {
  changeRow(db, objectWorks, lineId, {
    price: priceToStore(price),
    deleted_at: null,
    updated_at: deps.now(),
  });
}

export function setObjectWorkPrice(
  db: Database,
  lineId: string,
  price: Money,
  deps: ServiceDeps,
): void {
  assertNotBrigadeObjectWork(db, lineId);
  changeRow(db, objectWorks, lineId, {price: priceToStore(price), updated_at: deps.now()});
}

/** One price for the given lines, on whatever objects; removed lines keep theirs. */
export function applyObjectPrices(
  db: Database,
  lineIds: readonly string[],
  price: Money,
  deps: ServiceDeps,
): number {
  const lines = db
    .select({id: objectWorks.id, object: objectWorks.object_id})
    .from(objectWorks)
    .where(and(isOneOf(objectWorks.id, lineIds), isNull(objectWorks.deleted_at)))
    .all();
  if (lines.length === 0) return 0;
  const crewObjects = brigadeObjectIds(db);
  if (lines.some(line => crewObjects.has(line.object))) throw new DomainError(OWNER_PRICES);
  const ids = lines.map(line => line.id);
  db.update(objectWorks)
    .set({price: priceToStore(price), updated_at: deps.now()})
    .where(isOneOf(objectWorks.id, ids))
    .run();
  return ids.length;
}

export function removeObjectWork(db: Database, lineId: string, deps: ServiceDeps): void {
  assertNotBrigadeObjectWork(db, lineId);
  deleteLive(db, objectWorks, eq(objectWorks.id, lineId), deps.now());
}

export function restoreObjectWork(db: Database, lineId: string, deps: ServiceDeps): void {
  assertNotBrigadeObjectWork(db, lineId);
  if (liveTwinOf(db, lineId)) throw new DomainError('Эта работа уже есть в прайсе объекта');
  db.transaction(tx => {
    changeRow(tx, objectWorks, lineId, {deleted_at: null, updated_at: deps.now()});
    const line = findRow(tx, objectWorks, lineId);
    if (line) takeWorkOutOfTrash(tx, line.work_type_id, deps);
  });
}

/** The line that has taken a removed one's place, as after a merge of works. */
export function liveTwinOf(db: Database, lineId: string): string | null {
  const line = findRow(db, objectWorks, lineId);
  if (!line?.deleted_at) return null;
  const {id, object_id, work_type_id, deleted_at} = objectWorks;
  const isSameWork = and(eq(object_id, line.object_id), eq(work_type_id, line.work_type_id));
  const twins = db.select({id}).from(objectWorks);
  return twins.where(and(isSameWork, isNull(deleted_at))).get()?.id ?? null;
}

/** Applies a whole table of prices to the object, or none of it. */
export function applyObjectPriceChanges(
  db: Database,
  objectId: string,
  rows: readonly PriceChange[],
  {alsoDefault}: Pick<NewWork, 'alsoDefault'>,
  clock: ServiceDeps,
): PriceChangeCounts {
  assertNotBrigadePrice(db, objectId);
  const deps = atOneMoment(clock);
  return db.transaction(tx => {
    const everOnObject = new Set(linesByWork(tx, objectId).keys());
    const works = worksByName(tx, objectId);
    const counts = {updated: 0, added: 0};
    for (const row of rows) {
      const {name, unit, price} = row;
      forRow(name, () => priceToStore(price));
      const workTypeId =
        askedWork(tx, row) ?? addNewWork(works, {name, unit, price, alsoDefault}, deps);
      addKnownWorkToObject(tx, objectId, workTypeId, price, deps);
      counts[everOnObject.has(workTypeId) ? 'updated' : 'added']++;
      everOnObject.add(workTypeId);
    }
    return counts;
  });
}

/** The object's line of each work: the live one, else the one changed last. Live lines go first. */
export function linesByWork(db: Database, objectId: string): Map<string, string> {
  const lines = db
    .select({id: objectWorks.id, work: objectWorks.work_type_id})
    .from(objectWorks)
    .where(eq(objectWorks.object_id, objectId))
    .orderBy(isNotNull(objectWorks.deleted_at), desc(objectWorks.updated_at))
    .all();
  const byWork = new Map<string, string>();
  for (const {id, work} of lines) if (!byWork.has(work)) byWork.set(work, id);
  return byWork;
}

/** Where a new price of the work can be carried to: the user's own objects under way. */
export function listObjectsWithWork(db: Database, workTypeId: string): ObjectWithWork[] {
  return db
    .select({
      object_work_id: objectWorks.id,
      object_id: objects.id,
      object_name: objects.name,
      price: objectWorks.price,
    })
    .from(objectWorks)
    .innerJoin(objects, eq(objects.id, objectWorks.object_id))
    .where(
      and(
        eq(objectWorks.work_type_id, workTypeId),
        isNull(objectWorks.deleted_at),
        eq(objects.status, 'active'),
        isNull(objects.deleted_at),
        isOwnObject(objects.id),
      ),
    )
    .orderBy(asc(objects.name))
    .all();
}

/** Of an object that is taken up again: what has risen since was never offered to it. */
export function oldPricesNote(
  lines: readonly {price: Money; default_price: Money}[],
): string | null {
  const cheaper = lines.filter(({price, default_price}) => price < default_price).length;
  if (cheaper === 0) return null;
  const works = `${cheaper} ${plural(cheaper, 'работы', 'работ', 'работ')}`;
  return `Цены здесь прежние. В основном прайсе выше цена у ${works}.`;
}

/** Null while the object is in work. */
export function closedPricesNote(db: Database, objectId: string): string | null {
  const isClosed = and(eq(objects.id, objectId), ne(objects.status, 'active'));
  return hasAny(db, objects, isClosed) ? oldPricesNote(listObjectPrice(db, objectId)) : null;
}
