import {and, asc, eq, exists, isNotNull, isNull, or} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {hasLive} from '#/db/has-rows';
import {objectWorks, workTypes} from '#/db/schema/ledger';
import {isOwnObject} from '#/ledger/crews/links';
import {joinedNames} from '#/ledger/crews/material-names';
import type {KnownWork, WorkRef} from '#/domain';
import {WorkIndex} from '#/domain';
import {hideWorkType} from '#/ledger/trash/deletion';
import {liesInTrash, reviveWork} from '#/ledger/trash/revive';
import type {NewWorkType} from './work-types';
import {createWorkType, setWorkTypePrice} from './work-types';

type Named = Pick<KnownWork, 'name' | 'unit'>;

const {id, name, unit, default_price, created_at, deleted_at} = workTypes;
const OLDEST_FIRST = [asc(created_at), asc(id)];

/**
 * The works among which a name is looked for, the likelier of two namesakes first: those that the object
 * has, at its prices, those that were taken off it, then the default price list, the oldest first.
 */
export function nameableWorks(db: Database, objectId: string | null = null): WorkRef[] {
  const listed = db
    .select({id, name, unit, price: default_price})
    .from(workTypes)
    .where(isNull(deleted_at))
    .orderBy(...OLDEST_FIRST)
    .all();
  const byId = new Map<string, WorkRef>();
  for (const work of [...(objectId ? worksOfObject(db, objectId) : []), ...listed]) {
    if (!byId.has(work.id)) byId.set(work.id, work);
  }
  return [...byId.values()];
}

/** Found by the names of those that were joined to them, too, where the user looks at the match. */
export function alsoByJoinedNames(db: Database, works: readonly WorkRef[]): WorkRef[] {
  const joined = joinedNames(db, works, 'works');
  return works.map(work => ({...work, other_names: joined.get(work.id)}));
}

function worksOfObject(db: Database, objectId: string): WorkRef[] {
  return db
    .select({id, name, unit, price: objectWorks.price})
    .from(objectWorks)
    .innerJoin(workTypes, eq(id, objectWorks.work_type_id))
    .where(eq(objectWorks.object_id, objectId))
    .orderBy(isNotNull(objectWorks.deleted_at), ...OLDEST_FIRST)
    .all();
}

/**
 * Works that left the default price list and still stand on the user's objects, or may come back from the
 * trash. One that was merged into another has nothing left.
 */
function hiddenWorks(db: Database): KnownWork[] {
  const line = db
    .select()
    .from(objectWorks)
    .where(and(eq(objectWorks.work_type_id, id), isOwnObject(objectWorks.object_id)));
  return db
    .select({id, name, unit})
    .from(workTypes)
    .where(and(isNotNull(deleted_at), or(exists(line), liesInTrash(db))))
    .orderBy(...OLDEST_FIRST)
    .all();
}

/** Whether the default price list or any object has the work. */
export function isOffered(db: Database, workTypeId: string): boolean {
  return (
    hasLive(db, workTypes, eq(id, workTypeId)) ||
    hasLive(db, objectWorks, eq(objectWorks.work_type_id, workTypeId))
  );
}

/**
 * Which work a name and unit mean, where nobody looks at the match. Whoever adds a work of a hidden one's
 * name goes on with that, so that no object ever carries a work twice. The works are read at the first need.
 */
export function worksByName(db: Database, objectId: string | null = null) {
  const known = readOnce(() => nameableWorks(db, objectId));
  const hidden = readOnce(() => hiddenWorks(db));

  /** The work of the object or the default price list; a similar one is not enough. */
  const named = (work: Named): string | null => known().named(work)?.id ?? null;

  /** Puts a hidden or deleted work into the default price list again, at the price that it had. */
  function bringBack(work: Named, deps: ServiceDeps): string | null {
    const workTypeId = hidden().named(work)?.id;
    if (!workTypeId) return null;
    reviveWork(db, workTypeId, deps);
    known().add({...work, id: workTypeId});
    return workTypeId;
  }

  /** Adds a work to the default price list. A known one stays as it is: whoever minds asks first. */
  function add(work: NewWorkType, deps: ServiceDeps): string {
    const there = named(work);
    // An object names also works that are gone from everywhere.
    if (there && isOffered(db, there)) return there;
    const back = bringBack(work, deps);
    if (back) {
      setWorkTypePrice(db, back, work.default_price, deps);
      return back;
    }
    const workTypeId = createWorkType(db, work, deps);
    known().add({...work, id: workTypeId});
    return workTypeId;
  }

  /** Adds a work that the default price list is not to have. */
  function addHidden(work: NewWorkType, deps: ServiceDeps): string {
    const there = named(work) ?? hidden().named(work)?.id;
    if (there && isOffered(db, there)) return there;
    const workTypeId = there ? reviveWork(db, there, deps) : createWorkType(db, work, deps);
    hideWorkType(db, workTypeId, deps);
    hidden().add({...work, id: workTypeId});
    return workTypeId;
  }

  return {named, bringBack, add, addHidden};
}

function readOnce(read: () => readonly KnownWork[]): () => WorkIndex<KnownWork> {
  let index: WorkIndex<KnownWork> | undefined;
  return () => (index ??= new WorkIndex(read()));
}
