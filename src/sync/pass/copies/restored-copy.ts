import type {Entity} from '#/server/formats/team-records';
import {DICTIONARIES} from '#/sync/capture/entity-order';
import type {Arrival} from '#/sync/pass/pull/arrivals';
import {isRestored} from '#/sync/pass/pull/arrivals';
import {ENTERED} from '#/ledger/trash/object-tables';
import {isLater} from '#/sync/pass/rivals/later-change';
import {MovedRecords} from './moved-records';

const CARDS: readonly Entity[] = ['work_types', 'materials', 'objects'];

/** What never goes in one moment with an object or a card, but when somebody starts over. */
const BOOKED = ENTERED.filter(entity => entity !== 'material_uses');

/**
 * The rows of a restored copy meet a server that has moved on: of each record the later change stands.
 * But whatever went with a start over comes back, or no copy could undo it, and so do objects that were deleted
 * there, with all that is theirs, except those whose records had only been moved to another object.
 */
export class RestoredCopy {
  private readonly comingBack = new Set<unknown>();
  /** When objects and cards of the copy were deleted, and at which of these moments somebody started over. */
  private readonly deletions = new Map<string, Entity>();
  private readonly startsOver = new Set<string>();
  private readonly moved = new MovedRecords();

  /** Where no object or card was deleted, nothing can have been moved from it or have gone with it. */
  needsSurveyOf(entity: Entity): boolean {
    return CARDS.includes(entity) || (this.deletions.size > 0 && ENTERED.includes(entity));
  }

  survey(arrival: Arrival): void {
    const {record, here, hasRow, objects} = arrival;
    const {entity, updated_at} = record;
    const isGone = isRestored(arrival) && record.deleted && !here!.deleted;
    if (CARDS.includes(entity)) {
      if (!isGone) return;
      // No other act deletes cards of two kinds.
      if ((this.deletions.get(updated_at) ?? entity) !== entity) this.startsOver.add(updated_at);
      this.deletions.set(updated_at, entity);
      if (entity === 'objects') this.comingBack.add(record.id);
      return;
    }
    if (isGone && BOOKED.includes(entity) && this.deletions.has(updated_at)) {
      this.startsOver.add(updated_at);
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
    if (deleted && this.startsOver.has(record.updated_at)) return true;
    const places = objects.filter(id => id !== null);
    const comesBack = DICTIONARIES.includes(entity)
      ? deleted && this.comingBack.size > 0
      : places.length > 0 && places.every(id => this.comingBack.has(id));
    if (comesBack) return true;
    // Nearly all are the same on both sides.
    if (here!.deleted === deleted && here!.updated_at === record.updated_at) return true;
    return isLater(here!, record);
  }
}
