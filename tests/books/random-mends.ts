/*
 * Enters the same random records in two books, marks some as wrong, and later replaces these by
 * what was meant, in a different order of steps in each book. Throws are made once, outside the
 * entries, so that both books get the same figures and times. The final figures of both are
 * returned for the caller to compare, along with a story of the mends.
 */
import {DomainError} from '#/db/domain-error';
import type {PurchaseInput} from '#/ledger/buying/purchases';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {diceOf} from './random-bookkeeping';
import type {Books, Entry} from './random-mistakes';
import {
  anyOther,
  anyPurchase,
  CABLES,
  DAY,
  DAY_BEFORE,
  ENTRIES,
  figuresOf,
  inOne,
  isDone,
  isHiddenMove,
  remove,
  startBooks,
} from './random-mistakes';

/** Entered in both books, and to be deleted there for what was meant. */
interface Wrong {
  /**
   * Index 0 is the record's id in the first book, index 1 in the second.
   */
  ids: string[];
  meant: Entry;
}

type Act = (books: Books, which: number) => void;

/**
 * The same weeks in two books. In the one each wrong entry is deleted before the right one is made, in the other
 * some time before or after.
 */
export function mendInAnyOrder(seed: number) {
  const dice = diceOf(seed);
  const few = dice.upTo(20);
  const both = [startBooks(few), startBooks(few)] as const;
  const story: string[] = [];
  let now = Date.parse(both[0].deps.now());
  let wrong: Wrong[] = [];

  function later(): void {
    now += 60_000 * (1 + dice.upTo(90));
    for (const {deps} of both) deps.at(new Date(now).toISOString());
  }

  const inBoth = (...acts: [Act, Act]) =>
    isDone(() =>
      inOne(both[0], one => {
        // The second book's transaction runs inside the first's, so a refusal in either undoes
        // both, and the books can't drift apart.
        acts[0](one, 0);
        inOne(both[1], other => acts[1](other, 1));
      }),
    );

  /** What is entered, and what was meant: the same for another place, or anything else. */
  function anyMistake(): [entered: Entry, meant: Entry] {
    if (!dice.chance(0.45)) return [anyOther(dice), anyOther(dice)];
    const [entered, other] = [anyDated(), anyDated()];
    const place = dice.upTo(2);
    const elsewhere = (books: Books) => ({...entered(books), object_id: books.places[place]});
    const [enter, mean] = [entered, dice.chance(0.4) ? elsewhere : other].map(
      (input): Entry =>
        books =>
          createManualPurchase(books.db, input(books), books.deps),
    );
    return [enter!, mean!];
  }

  function anyDated(): (books: Books) => PurchaseInput {
    const purchase = anyPurchase(dice, CABLES.length);
    const doc_date = dice.pick([DAY, DAY_BEFORE]);
    return books => ({...purchase(books), doc_date});
  }

  function mend(some: readonly Wrong[]): boolean {
    later();
    const deletions = some.map(({ids}): Act => (books, which) => {
      if (isHiddenMove(books, ids[which]!)) throw new DomainError('It has to go first');
      remove(books, ids[which]!);
    });
    const entries = some.map(({meant}): Act => {
      // The minute is fixed here and not when the act runs, so a replacement bears the same time
      // in both books; `figuresOf` sorts write-offs by time.
      const at = new Date((now += 60_000)).toISOString();
      return books => {
        books.deps.at(at);
        meant(books);
      };
    });
    const inAnyOrder = entries.map((act, i) => ({act, name: `entered ${i}`}));
    deletions.forEach((act, i) => {
      // The upper bound is the list's present length, so a deletion may also land at the end: with
      // two entries the first goes to 0 to 2, the next to 0 to 3. Entries keep their own order.
      inAnyOrder.splice(dice.upTo(some.length + i), 0, {act, name: `deleted ${i}`});
    });
    story.push(inAnyOrder.map(({name}) => name).join());
    return inBoth(
      (books, which) =>
        deletions.forEach((act, i) => [act, entries[i]!].forEach(each => each(books, which))),
      (books, which) => inAnyOrder.forEach(({act}) => act(books, which)),
    );
  }

  for (let i = 0; i < ENTRIES; i++) {
    later();
    const [entry, meant] = anyMistake();
    const ids: string[] = [];
    const enter: Act = (books, which) => void (ids[which] = entry(books));
    if (!inBoth(enter, enter)) continue;
    if (dice.chance(0.3)) wrong.push({ids, meant});
    if (wrong.length === 0 || !dice.chance(0.2)) continue;
    // Takes the one to three oldest. They leave the list even when the mend is refused; the wrong
    // records then stay in both books alike.
    const some = wrong.slice(0, 1 + dice.upTo(2));
    story.push(mend(some) ? 'mended' : 'refused');
    wrong = wrong.slice(some.length);
  }
  return {deletedFirst: figuresOf(both[0]), inAnyOrder: figuresOf(both[1]), story};
}
