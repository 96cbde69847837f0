/** Where every write takes its time and its ids from, so that tests and replays can supply their own. */
export interface ServiceDeps {
  /** The current time, ISO 8601 in UTC with milliseconds. */
  now(): string;
  /** A new record id. */
  newId(): string;
}

/** One moment for all that a call writes, even if the phone's clock steps back meanwhile. */
export function atOneMoment(deps: ServiceDeps): ServiceDeps {
  const now = deps.now();
  return {now: () => now, newId: () => deps.newId()};
}

export interface Stamp {
  id: string;
  created_at: string;
  updated_at: string;
}

/** The base values of a new row; the clock is read once, so both times are equal. */
export function stamp(deps: ServiceDeps): Stamp {
  const id = deps.newId();
  const now = deps.now();
  return {id, created_at: now, updated_at: now};
}
