import type {Family} from './family';
import {Refusal} from './refusal';
import type {Clock, Services} from './services';
import {secondsFromNow} from './services';

const MOST_MISSES = 10;
const MISSES_SECONDS = 10 * 60;

/** Wrong codes, counted for whatever a guesser can't change: he gets new codes at will. */
export const misses: Family = {
  tables: `
    CREATE TABLE code_misses (guessed TEXT NOT NULL, missed_at TEXT NOT NULL);
    CREATE INDEX code_misses_by_guessed ON code_misses (guessed);`,
  routes: [],
};

/** Writes nothing, so that a request can ask it while it is read. */
export function refuseGuesser({store, clock}: Services, guessed: string): void {
  const sql = 'SELECT 1 FROM code_misses WHERE guessed = ? AND missed_at > ?';
  if (store.all(sql, guessed, forgiven(clock)).length >= MOST_MISSES) {
    throw new Refusal(429, 'Слишком много неверных кодов - попробуйте через 10 минут');
  }
}

/** The refusal that follows is to be returned: one that is thrown would take the count back. */
export function countMiss({store, clock}: Services, guessed: string): void {
  store.run('DELETE FROM code_misses WHERE missed_at <= ?', forgiven(clock));
  store.run('INSERT INTO code_misses VALUES (?, ?)', guessed, clock.now());
}

function forgiven(clock: Clock): string {
  return secondsFromNow(clock, -MISSES_SECONDS);
}
