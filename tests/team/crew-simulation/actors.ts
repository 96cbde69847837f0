import type {Database} from '#/db/database';
import type {Dice} from '../../books/random-bookkeeping';
import type {CrewOwner} from '../../server/crew';

/** The first ten days of March, on which all work is done. */
export const DAYS = 10;
export const march = (day: number) => `2026-03-${String(day).padStart(2, '0')}`;

/** The day of the owner's own records. */
export const OWN_DAY = '2026-02-27';

/** What crews buy. Once the owner has used it up, he can't undo the purchase. */
export const CONDUIT = {name: 'Гофра', unit: 'м', is_consumable: false};

/** Of cable for a metre of chasing. */
export const NORM = 0.25;

export interface Crew {
  id: string;
  name: string;
  objects: string[];
}

/** What all three phones know of. */
export interface Firm extends Pick<
  CrewOwner,
  'space' | 'works' | 'materials' | 'house' | 'garage'
> {
  /** The owner's card. */
  conduit: string;
  crews: Crew[];
  dice: Dice;
  /** What the crews' screen couldn't do, but for a bad network. */
  refusals: string[];
}

/** Something that a user does, or his phone by itself. */
export interface Act {
  name: string;
  odds: number;
  /** Whether it waits for a pass that is running. */
  waits?: boolean;
  /** Gives what the story tells of it; nothing when there was nothing to do it to. */
  run: () => unknown;
}

/** The app of one life, as the simulation drives it. */
export interface App {
  db: Database;
  acts: Act[];
  pass: () => Promise<unknown>;
  /** What its user does in the end about all that the phone shows him as gone wrong. */
  tidyUp: (isSecondDevice: boolean) => Promise<unknown>;
}

/** Does it to one of them, if there is any, and tells to which. */
export function withAny<T>(dice: Dice, choices: readonly T[], act: (choice: T) => unknown) {
  if (choices.length === 0) return undefined;
  const choice = dice.pick(choices);
  const told = (result: unknown) => [(choice as {id?: string}).id, result].filter(isText).join(' ');
  const result = act(choice);
  return result instanceof Promise ? result.then(told) : told(result);
}

const isText = (value: unknown) => typeof value === 'string';
