import type {FeedDay, FeedEvent} from '#/ledger/feeds/events';

/** Under this key a record's deletion waits, too. */
export function eventKey({kind, id}: Pick<FeedEvent, 'kind' | 'id'>): string {
  return `${kind}-${id}`;
}

/** The record that is about to be deleted goes at once, and with it a day that holds nothing else. */
export function withoutEvent(days: readonly FeedDay[], key: string | undefined): FeedDay[] {
  return days
    .map(day => ({...day, events: day.events.filter(event => eventKey(event) !== key)}))
    .filter(day => day.events.length > 0);
}

/** The place over an event's line; a route names its places itself. */
export function placeAbove(event: FeedEvent): string | undefined {
  return event.kind === 'move' && event.route ? undefined : event.at?.name;
}
