import {expect} from 'vitest';
import type {Database} from '#/db/database';
import {forgetSuccessors} from '#/ledger/successors';
import {takeCopy} from '../backup/copies';
import type {openBooks} from './books';
import {averagesOf, journalOf, moneyOf, stockOf} from './figures';
import type {Dice} from './random-bookkeeping';

function figuresOf(db: Database) {
  const figures = {...stockOf(db), ...moneyOf(db)};
  return {...figures, averages: averagesOf(db), journal: journalOf(db)};
}

/** The books are copied, and later put back as they were, which closes all screens. Gives the next of it. */
export function copies(
  {db, signIn}: ReturnType<typeof openBooks>,
  dice: Dice,
  kept: string[][],
  closeScreens: () => void,
): () => {name: string; run: () => void} {
  let restore: (() => void) | null = null;

  function copy(): void {
    const [figures, lists] = [figuresOf(db), kept.map(ids => [...ids])];
    const putBack = takeCopy(db);
    restore = () => {
      putBack();
      closeScreens();
      forgetSuccessors();
      kept.forEach((ids, i) => ids.splice(0, ids.length, ...lists[i]!));
      expect(figuresOf(db)).toEqual(figures);
      // Copies carry no account, and without one a crew's records can't be changed.
      signIn();
    };
  }
  return () =>
    restore && dice.chance(0.5)
      ? {name: 'restore the copy', run: restore}
      : {name: 'copy the books', run: copy};
}
