import type {Database} from '#/db/database';
import type {RecordChipState} from '#/ledger/crews/record-status';
import {brigadeRecordChipStates} from '#/ledger/crews/record-status';
import type {FeedDay} from '#/ledger/feeds/events';
import {eventKey} from './feed-days';

/** By the key of the event. */
export type RecordStates = Partial<Record<string, RecordChipState>>;

const SENT_KINDS = ['output', 'purchase', 'writeoff'] as const;

/** Where the lines of a feed stand that a crew member has entered for an owner. */
export function recordStates(db: Database, days: readonly FeedDay[]): RecordStates {
  const events = days.flatMap(day => day.events);
  const states = SENT_KINDS.flatMap(kind => {
    const ids = events.filter(event => event.kind === kind).map(event => event.id);
    return [...brigadeRecordChipStates(db, `${kind}s`, ids)].map(
      ([id, state]) => [eventKey({kind, id}), state] as const,
    );
  });
  return Object.fromEntries(states);
}
