import type {Entity} from '#/server/formats/team-records';
import {DICTIONARIES} from '#/sync/capture/entity-order';
import type {Arrival} from '#/sync/pass/pull/arrivals';
import {isRestored} from '#/sync/pass/pull/arrivals';
import {ENTERED} from '#/sync/pass/rivals/deleted-objects';
import {isLater} from '#/sync/pass/rivals/later-change';
import {MovedRecords} from './moved-records';

/**
 * The rows of a restored copy meet a server that has moved on: of each record the later change stands.
 * But objects that were deleted there come back with all that is theirs, or no copy could undo a start
 * over, except those whose records had only been moved to another object.
 */
export class RestoredCopy {
  private readonly comingBack = new Set<unknown>();
  private readonly moved = new MovedRecords();

  /** Where no object comes back, nothing can have been moved from it. */
  needsSurveyOf(entity: Entity): boolean {
    return entity === 'objects' || (this.comingBack.size > 0 && ENTERED.includes(entity));
  }

  survey(arrival: Arrival): void {
    const {record, here, hasRow, objects} = arrival;
    if (record.entity === 'objects') {
      if (isRestored(arrival) && record.deleted && !here!.deleted) this.comingBack.add(record.id);
      return;
    }
    for (const id of objects) {
      if (!record.deleted && !hasRow) this.moved.noteNew(record, id);
      if (record.deleted && this.comingBack.has(id)) this.moved.noteDeleted(record, id);
    }
  }

  endSurvey(): void {
    for (const id of this.moved.objectsLeft()) this.comingBack.delete(id);
  }

  /** Whether the copy's row stands against the server's record. */
  keeps({record, here, objects}: Arrival): boolean {
    const {entity, deleted} = record;
    const places = objects.filter(id => id !== null);
    const comesBack = DICTIONARIES.includes(entity)
      ? deleted && this.comingBack.size > 0
      : places.length > 0 && places.every(id => this.comingBack.has(id));
    if (comesBack) return true;
    // Nearly all are the same on both sides.
    if (here!.deleted === deleted && here!.updated_at === record.updated_at) return true;
    return isLater(entity, here!, record);
  }
}
