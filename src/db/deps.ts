/** Where every write takes its time and its ids from, so that tests and replays can supply their own. */
export interface ServiceDeps {
  /** The current time, ISO 8601 in UTC with milliseconds. */
  now(): string;
  /** A new record id. */
  newId(): string;
  /** Where two phones take their ids from one list: that of a row which only one of them may lack. */
  newSideId?(): string;
  /** Whether the owner of a crew's object has this written: what holds back the member doesn't hold him. */
  readonly byOwner?: boolean;
}

/** One moment for all that a call writes, even if the phone's clock steps back meanwhile. */
export function atOneMoment(deps: ServiceDeps): ServiceDeps {
  const now = deps.now();
  return {...deps, now: () => now};
}

/** For several edits in one call, a moment each: what an edit has made of a record is found by its moment. */
export function separateMoments(deps: ServiceDeps): () => ServiceDeps {
  let next = Date.parse(deps.now());
  return () => {
    const now = new Date(next++).toISOString();
    return {...deps, now: () => now};
  };
}

export interface Stamp {
  id: string;
  created_at: string;
  updated_at: string;
}

export const sideId = (deps: ServiceDeps) => deps.newSideId?.() ?? deps.newId();

/** The base values of a new row; the clock is read once, so both times are equal. */
export function stamp(deps: ServiceDeps): Stamp {
  return stampWith(deps.newId(), deps);
}

/** For a card or a place that a record needs, and that another phone may have already. */
export function sideStamp(deps: ServiceDeps): Stamp {
  return stampWith(sideId(deps), deps);
}

function stampWith(id: string, deps: ServiceDeps): Stamp {
  const now = deps.now();
  return {id, created_at: now, updated_at: now};
}
