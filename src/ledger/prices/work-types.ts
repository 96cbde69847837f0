import {asc, eq, isNull} from 'drizzle-orm';
import {addRow} from '#/db/add-row';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {atOneMoment} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {findRow} from '#/db/find-row';
import {objectWorks, workTypes} from '#/db/schema/ledger';
import {brigadeWorks} from '#/db/schema/team';
import type {Money, WorkRef, WorkUnit} from '#/domain';
import {ALL_WORK_UNITS, workNameKey} from '#/domain';
import {identifyLines} from '#/ledger/bills/line-sources';
import {OWNER_PRICES} from '#/ledger/crews/links';
import {amountToStore} from '#/ledger/limits';
import {idSince} from '#/ledger/successors';

/** A live one stands in the default price list; a hidden one still serves the objects that have it. */
export type WorkType = typeof workTypes.$inferSelect;

export interface NewWorkType {
  name: string;
  unit: WorkUnit;
  default_price: Money;
  preset_key?: string;
}

/** A row of a typed or imported price table; without an id its work is found by name and unit. */
export interface PriceChange {
  work_type_id?: string | null;
  name: string;
  unit: WorkUnit;
  price: Money;
}

export interface PriceChangeCounts {
  updated: number;
  added: number;
}

/** A default price that was changed. */
export interface PriceUpdate {
  work_type_id: string;
  name: string;
  old_price: Money;
  price: Money;
}

export function listWorkTypes(db: Database): WorkType[] {
  return db
    .select()
    .from(workTypes)
    .where(isNull(workTypes.deleted_at))
    .orderBy(asc(workTypes.name))
    .all();
}

/** The default price list in the order in which it is shown; a name is looked for in `nameableWorks`. */
export function workTypeRefs(db: Database): WorkRef[] {
  return listWorkTypes(db).map(({id, name, unit, default_price: price}) => {
    return {id, name, unit, price};
  });
}

export function priceToStore(price: Money): Money {
  if (price < 0) throw new DomainError('Цена не может быть отрицательной');
  return amountToStore(price);
}

/** A work in any other unit could never reach the team. */
export function unitToStore(written: string): WorkUnit {
  const unit = ALL_WORK_UNITS.find(known => known === written);
  if (!unit) throw new DomainError('Выберите единицу работы из списка');
  return unit;
}

/** Makes a second work of a name that is there already: `worksByName` adds none twice. */
export function createWorkType(db: Database, work: NewWorkType, deps: ServiceDeps): string {
  const name = work.name.trim();
  if (!name) throw new DomainError('Укажите название работы');
  const default_price = priceToStore(work.default_price);
  const {preset_key} = work;
  const unit = unitToStore(work.unit);
  return addRow(db, workTypes, {name, unit, default_price, preset_key}, deps);
}

/** Prices on objects stay as they are. */
export function setWorkTypePrice(
  db: Database,
  workTypeId: string,
  price: Money,
  deps: ServiceDeps,
): void {
  changeRow(db, workTypes, workTypeId, {
    default_price: priceToStore(price),
    updated_at: deps.now(),
  });
}

export function renameWorkType(
  db: Database,
  workTypeId: string,
  newName: string,
  clock: ServiceDeps,
): void {
  const name = newName.trim().replace(/\s+/g, ' ');
  if (!name) throw new DomainError('Укажите название работы');
  if (mirrorsOwnersWork(db, workTypeId)) throw new DomainError(OWNER_PRICES);
  const namesake = namesakeOf(db, workTypeId, name);
  if (namesake) throw new DomainError(`Работа «${namesake.name}» уже есть в прайсе`);
  const deps = atOneMoment(clock);
  db.transaction(tx => {
    const work = findRow(tx, workTypes, workTypeId);
    if (!work) return;
    identifyLines(tx, 'work', work, deps);
    changeRow(tx, workTypes, workTypeId, {name, updated_at: deps.now()});
  });
}

const namesakeOf = (db: Database, workTypeId: string, name: string) =>
  listWorkTypes(db).find(
    other => other.id !== workTypeId && workNameKey(other.name) === workNameKey(name),
  );

/** Whether the work can go over to the one that has this name already. */
export function joinedByName(db: Database, workTypeId: string, name: string) {
  const [drop, keep] = [findRow(db, workTypes, workTypeId), namesakeOf(db, workTypeId, name)];
  if (!keep || keep.unit !== drop?.unit) return null;
  return [keep, drop].some(({id}) => mirrorsOwnersWork(db, id)) ? null : {keep, drop};
}

function mirrorsOwnersWork(db: Database, workTypeId: string): boolean {
  const mirrored = db
    .select({line: objectWorks.id})
    .from(objectWorks)
    .innerJoin(brigadeWorks, eq(brigadeWorks.object_work_id, objectWorks.id))
    .where(eq(objectWorks.work_type_id, workTypeId))
    .limit(1)
    .all();
  return mirrored.length > 0;
}

/** The work that the row names, or the one into which that was merged since. */
export function askedWork(db: Database, {work_type_id}: PriceChange): string | null {
  return work_type_id ? idSince(db, work_type_id) : null;
}
