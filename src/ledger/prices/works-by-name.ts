import {and, asc, eq, exists, isNotNull, isNull, notExists, or} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {objectWorks, workTypes} from '#/db/schema/ledger';
import {trash} from '#/db/schema/records';
import {brigadeWorks} from '#/db/schema/team';
import type {KnownWork, WorkRef} from '#/domain';
import {WorkIndex} from '#/domain';
import type {NewWorkType} from './work-types';
import {createWorkType, setWorkTypePrice} from './work-types';

type Named = Pick<KnownWork, 'name' | 'unit'>;

/** The works of the default price list among which a name is looked for: of namesakes, the oldest counts. */
export function nameableWorks(db: Database): WorkRef[] {
  const {id, name, unit, default_price: price, created_at, deleted_at} = workTypes;
  return db
    .select({id, name, unit, price})
    .from(workTypes)
    .where(isNull(deleted_at))
    .orderBy(asc(created_at), asc(id))
    .all();
}

/**
 * Works that left the default price list and still stand on objects, or may come back to them from the
 * trash. One that was merged into another has nothing left, and an owner's stands on his objects alone.
 */
function hiddenWorks(db: Database): KnownWork[] {
  const {id, name, unit, created_at, deleted_at} = workTypes;
  const lines = db.select().from(objectWorks).where(eq(objectWorks.work_type_id, id));
  const inTrash = db
    .select()
    .from(trash)
    .where(and(eq(trash.record_id, id), isNull(trash.restored_at)));
  const mirrored = db
    .select({line: objectWorks.id})
    .from(objectWorks)
    .innerJoin(brigadeWorks, eq(brigadeWorks.object_work_id, objectWorks.id))
    .where(eq(objectWorks.work_type_id, id));
  return db
    .select({id, name, unit})
    .from(workTypes)
    .where(and(isNotNull(deleted_at), or(exists(lines), exists(inTrash)), notExists(mirrored)))
    .orderBy(asc(created_at), asc(id))
    .all();
}

/**
 * Which work a name and unit mean, where nobody looks at the match: one of the default price list, else
 * a hidden one, of namesakes the oldest. Whoever adds a work of a hidden one's name goes on with that, so
 * that no object ever carries a work twice. The works are read at the first need.
 */
export function worksByName(db: Database) {
  const listed = readOnce(() => nameableWorks(db));
  const hidden = readOnce(() => hiddenWorks(db));

  /** The work of the default price list; a similar one is not enough. */
  const named = (work: Named): string | null => sameIn(listed(), work);

  /** Puts the hidden work into the default price list again, at the price that it had. */
  function bringBack(work: Named, deps: ServiceDeps): string | null {
    const id = sameIn(hidden(), work);
    if (!id) return null;
    db.update(workTypes)
      .set({deleted_at: null, updated_at: deps.now()})
      .where(eq(workTypes.id, id))
      .run();
    listed().add({...work, id});
    return id;
  }

  /** Adds a work to the default price list. One that is there stays as it is: callers ask first. */
  function add(work: NewWorkType, deps: ServiceDeps): string {
    const known = named(work);
    if (known) return known;
    const back = bringBack(work, deps);
    if (back) {
      setWorkTypePrice(db, back, work.default_price, deps);
      return back;
    }
    const id = createWorkType(db, work, deps);
    listed().add({...work, id});
    return id;
  }

  /** Adds a work for an object alone: the default price list stays as it is. */
  function addHidden(work: NewWorkType, deps: ServiceDeps): string {
    const known = named(work) ?? sameIn(hidden(), work);
    if (known) return known;
    const id = createWorkType(db, work, deps);
    db.update(workTypes).set({deleted_at: deps.now()}).where(eq(workTypes.id, id)).run();
    hidden().add({...work, id});
    return id;
  }

  return {named, bringBack, add, addHidden};
}

function readOnce(read: () => readonly KnownWork[]): () => WorkIndex<KnownWork> {
  let index: WorkIndex<KnownWork> | undefined;
  return () => (index ??= new WorkIndex(read()));
}

function sameIn(works: WorkIndex<KnownWork>, {name, unit}: Named): string | null {
  const match = works.match({name, unit});
  return match.kind === 'same' ? match.ref.id : null;
}
