import type {FeedDay, FeedEvent} from '#/ledger/feeds/events';
import {standing} from '#/ledger/successors';

/** Under this key a record's deletion waits, too. */
export function eventKey({kind, id}: Pick<FeedEvent, 'kind' | 'id'>): string {
  return `${kind}-${id}`;
}

/**
 * The record that is about to be deleted goes at once, and with it a day that holds nothing else. So does
 * what has taken its place meanwhile.
 */
export function withoutEvent(days: readonly FeedDay[], key: string | undefined): FeedDay[] {
  const id = key?.slice(key.indexOf('-') + 1) ?? '';
  const stays = (event: FeedEvent) => !standing(id, at => at === event.id || null);
  return days
    .map(day => ({...day, events: day.events.filter(stays)}))
    .filter(day => day.events.length > 0);
}

/** The place over an event's line; a route names its places itself. */
export function placeAbove(event: FeedEvent): string | undefined {
  return event.kind === 'move' && event.route ? undefined : event.at?.name;
}
