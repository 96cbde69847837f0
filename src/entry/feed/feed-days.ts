import type {Database} from '#/db/database';
import type {RecordKind} from '#/entry/record/deletion';
import type {FeedDay, FeedEvent} from '#/ledger/feeds/events';
import {recordNow} from '#/ledger/trash/versions';

/** Under this key a record's deletion waits, too. */
export function eventKey({kind, id}: Pick<FeedEvent, 'kind' | 'id'>): string {
  return `${kind}-${id}`;
}

/** A record may be corrected while its deletion waits under the key. */
export function keyNow(db: Database, key: string): string {
  const kind = key.slice(0, key.indexOf('-')) as RecordKind;
  return eventKey({kind, id: recordNow(db, kind, key.slice(kind.length + 1))});
}

/** The record that is about to be deleted goes at once, and with it a day that holds nothing else. */
export function withoutEvent(days: readonly FeedDay[], key: string): FeedDay[] {
  const stays = (event: FeedEvent) => eventKey(event) !== key;
  return days
    .map(day => ({...day, events: day.events.filter(stays)}))
    .filter(day => day.events.length > 0);
}

/** The place over an event's line; a route names its places itself. */
export function placeAbove(event: FeedEvent): string | undefined {
  return event.kind === 'move' && event.route ? undefined : event.at?.name;
}
