import {eq} from 'drizzle-orm';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {objectWorks, workTypes} from '#/db/schema/ledger';
import {brigadeWorks} from '#/db/schema/team';
import type {Money, WorkUnit} from '#/domain';
import {mapById} from '#/domain';
import type {BrigadeLink} from '#/ledger/crews/links';
import {proposedWorkIds} from '#/ledger/crews/proposals';
import {amountToStore} from '#/ledger/limits';
import {moveVolumeInDraft} from '#/ledger/output/output-drafts';
import {noteSuccessor} from '#/ledger/successors';
import type {SharedObjectView} from '#/server/formats/team/crews';
import {TEXT_MAX} from '#/server/formats/team/requests';
import {uuid5} from '#/sync/name-ids';
import {repriceUnaccepted} from './prices';

export type OfferedWork = SharedObjectView['works'][number] & {work_type_id: string};

export type MirroredObject = Pick<BrigadeLink, 'object_id' | 'space'>;

interface Line {
  id: string;
  remote_id: string;
  work_type_id: string;
  name: string;
  unit: WorkUnit;
  price: Money;
}

/** Makes the object's price list the owner's; says whether a rate has changed. */
export function mirrorPriceList(
  db: Database,
  {object_id, space}: MirroredObject,
  works: readonly OfferedWork[],
  now: string,
): boolean {
  const lines = works.map(work => mirroredLine(space, work));
  const stored = db.select().from(objectWorks).where(eq(objectWorks.object_id, object_id)).all();
  const change = (id: string, values: Partial<typeof objectWorks.$inferInsert>) =>
    changeRow(db, objectWorks, id, {...values, updated_at: now});

  // First, since a line that the owner has made anew needs the place of its work on the object.
  const kept = new Set([...lines.map(({id}) => id), ...proposedWorkIds(db, object_id)]);
  for (const {id, work_type_id, deleted_at} of stored) {
    if (deleted_at || kept.has(id)) continue;
    change(id, {deleted_at: now});
    const heir = lines.find(line => line.work_type_id === work_type_id);
    if (heir) handOver(db, object_id, id, heir.id, now);
  }
  mirrorWorkTypes(db, lines, now);

  const known = mapById(stored);
  let rateChanged = false;
  for (const line of lines) {
    const {id, work_type_id, price} = line;
    const work = known.get(id);
    if (!work) {
      addLine(db, {object_id, space}, line, now);
      continue;
    }
    if (work.price !== price || work.deleted_at) {
      change(id, {work_type_id, price, deleted_at: null});
    }
    if (work.price !== price) {
      repriceUnaccepted(db, id, price, {now: () => now});
      rateChanged = true;
    }
  }
  return rateChanged;
}

/** What the member has typed for the work, and not saved yet, goes on under its new line. */
function handOver(db: Database, objectId: string, fromId: string, toId: string, now: string): void {
  // The setting that holds it is there already, and takes no new id.
  moveVolumeInDraft(db, objectId, fromId, toId, {now: () => now, newId: () => toId});
  noteSuccessor(fromId, toId);
}

export function mirroredLine(
  space: string,
  {id, work_type_id, name, unit, price}: OfferedWork,
): Line {
  return {
    id: uuid5(space, id),
    remote_id: id,
    work_type_id: uuid5(space, work_type_id),
    name: name.slice(0, TEXT_MAX.name),
    // The owner's app may know units that this one doesn't; they are shown as they come.
    unit: unit.slice(0, TEXT_MAX.unit) as WorkUnit,
    price: amountToStore(price ?? 0),
  };
}

export function addLine(
  db: Database,
  {object_id, space}: MirroredObject,
  {id, remote_id, work_type_id, price}: Line,
  now: string,
  deleted_at: string | null = null,
): void {
  const times = {created_at: now, updated_at: now, deleted_at};
  db.insert(objectWorks)
    .values({id, object_id, work_type_id, price, ...times})
    .run();
  const origin = {object_work_id: id, object_id, space, remote_id};
  db.insert(brigadeWorks).values(origin).onConflictDoNothing().run();
}

/** They are born deleted, which keeps them out of the member's own price list. */
export function mirrorWorkTypes(db: Database, lines: readonly Line[], now: string): void {
  const ids = lines.map(line => line.work_type_id);
  const stored = db.select().from(workTypes).where(isOneOf(workTypes.id, ids)).all();
  const known = mapById(stored);
  for (const {work_type_id: id, name, unit, price} of lines) {
    const type = known.get(id);
    if (!type) {
      const times = {created_at: now, updated_at: now, deleted_at: now};
      db.insert(workTypes)
        .values({id, name, unit, default_price: price, ...times})
        .run();
    } else if (type.name !== name || type.unit !== unit) {
      changeRow(db, workTypes, id, {name, unit, updated_at: now});
    }
  }
}
