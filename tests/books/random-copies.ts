import {expect} from 'vitest';
import type {Database} from '#/db/database';
import {forgetSuccessors} from '#/ledger/successors';
import {takeCopy} from '../backup/copies';
import {averagesOf, journalOf, moneyOf, stockOf} from './figures';
import type {Dice} from './random-bookkeeping';

function figuresOf(db: Database) {
  const figures = {...stockOf(db), ...moneyOf(db)};
  return {...figures, averages: averagesOf(db), journal: journalOf(db)};
}

/** The books are copied, and later put back as they were. Gives the next of it. */
export function copies(
  db: Database,
  dice: Dice,
  kept: string[][],
): () => {name: string; run: () => void} {
  let restore: (() => void) | null = null;

  function copy(): void {
    const [figures, lists] = [figuresOf(db), kept.map(ids => [...ids])];
    const putBack = takeCopy(db);
    restore = () => {
      putBack();
      forgetSuccessors();
      kept.forEach((ids, i) => ids.splice(0, ids.length, ...lists[i]!));
      expect(figuresOf(db)).toEqual(figures);
    };
  }
  return () =>
    restore && dice.chance(0.5)
      ? {name: 'restore the copy', run: restore}
      : {name: 'copy the books', run: copy};
}
