import {setObjectStatus} from '#/ledger/objects/objects';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {listTrash} from '#/ledger/trash/trash';
import {diceOf} from './random-bookkeeping';
import {PAPERWORK, settle} from './random-months-bills';
import type {AnyKind, Books} from './random-months-entries';
import {joinWishes, KINDS, openMonth} from './random-months-entries';
import {figuresOf} from './random-months-figures';

const DAYS = 31;

type Name = keyof typeof KINDS;

/** How an entry goes wrong, and the day on which that is put right. */
interface Mistake {
  how: 'mistyped' | 'anew' | 'twice' | 'deleted' | 'forgotten';
  typed: object;
  until: number;
}

interface Entry {
  day: number;
  name: Name;
  said: object;
  mistake?: Mistake;
}

/** An entry, or what becomes of an object's bills. */
export type Step = Entry | {day: number; site: number; how: keyof typeof PAPERWORK};

const NAMES = [
  ...(['work', 'work', 'work', 'work', 'purchase', 'purchase'] as const),
  ...(['payment', 'used', 'wish', 'wish', 'price', 'norm', 'markup'] as const),
];
const HOW = ['mistyped', 'mistyped', 'anew', 'twice', 'deleted', 'forgotten'] as const;
const BILLING = ['bill', 'bill', 'agree', 'draft', 'accept', 'withdraw'] as const;

const kindOf = (name: Name) => KINDS[name] as AnyKind;

export function anyMonth(seed: number): Step[] {
  const dice = diceOf(seed);
  return Array.from({length: DAYS}, (_, i): Step[] => {
    const day = i + 1;
    if (dice.chance(0.5)) return [];
    const name = dice.pick(NAMES);
    const {any, wrong, remove} = kindOf(name);
    const said = any(dice, day);
    const mistake = wrong && {
      how: remove ? dice.pick(HOW) : 'mistyped',
      typed: wrong(dice, said),
      until: Math.min(DAYS, day + 1 + dice.upTo(20)),
    };
    const entry = {day, name, said, ...(mistake && dice.chance(0.6) && {mistake})};
    const billing = {day, site: dice.upTo(1), how: dice.pick(BILLING)};
    return dice.chance(0.35) ? [entry, billing] : [entry];
  }).flat();
}

/** Makes the mistake, and gives the way to put it right. */
function mistaken(books: Books, {name, said}: Entry, {how, typed}: Mistake): () => unknown {
  const {enter, correct, remove} = kindOf(name);
  const {db, deps} = books;
  switch (how) {
    case 'mistyped': {
      const id = enter(books, typed);
      return () => correct!(books, id, said);
    }
    case 'anew': {
      const id = enter(books, typed);
      return () => {
        remove!(books, id);
        enter(books, said);
      };
    }
    case 'twice': {
      const id = enter(books, said);
      deps.at(new Date(Date.parse(deps.now()) + 1000).toISOString());
      enter(books, said);
      return () => remove!(books, id);
    }
    case 'deleted': {
      remove!(books, enter(books, said));
      const [line] = listTrash(db, deps);
      return () => restoreFromTrash(db, line!.id, deps);
    }
    case 'forgotten':
      return () => enter(books, said);
  }
}

/** The few steps without which the month would end alike in both books. */
export function shortest(steps: readonly Step[], isRight: (some: readonly Step[]) => boolean) {
  let left = [...steps];
  for (let size = left.length; size >= 1; size = Math.floor(size / 2)) {
    for (let i = 0; i < left.length;) {
      const some = left.filter((_, at) => at < i || at >= i + size);
      if (isRight(some)) i += size;
      else left = some;
    }
  }
  return left;
}

/** The books after the month, with all mistakes put right by then; or without any. */
export function tellMonth(steps: readonly Step[], withMistakes: boolean): unknown {
  const books = openMonth();
  let mistakes: (Omit<Mistake, 'typed'> & {name: Name; mend: () => unknown})[] = [];
  let now = 0;

  function later(day: number): void {
    now = Math.max(now + 60_000, Date.UTC(2026, 2, day, 6));
    books.deps.at(new Date(now).toISOString());
  }

  function mendOn(day: number, isDue: (name: Name) => boolean): void {
    const isNow = ({until, name}: (typeof mistakes)[number]) => until <= day || isDue(name);
    const prices = mistakes.filter(one => ['price', 'norm'].includes(one.name) && isNow(one));
    // What lies in the trash keeps the price that was wrong, and what it took by a wrong norm.
    const isBack = ({how}: (typeof mistakes)[number]) => how === 'deleted' && prices.length > 0;
    const others = mistakes.filter(one => !prices.includes(one) && (isNow(one) || isBack(one)));
    const due = [...others, ...prices];
    mistakes = mistakes.filter(one => !due.includes(one));
    for (const {mend} of due) {
      later(day);
      mend();
    }
  }

  const billed = new Set<string>();
  for (const step of steps) {
    const {day} = step;
    if ('site' in step) {
      // A few roubles that a bill has charged for material stay as they are, and so do its norms and markup.
      mendOn(day, name => ['purchase', 'norm', 'markup'].includes(name));
      later(day);
      const site = books.sites[step.site]!;
      billed.add(site);
      PAPERWORK[step.how](books, site);
      continue;
    }
    const {mistake, name, said} = step;
    // Work that is entered later has the later price and norm, and a purchase serves all that is wanted by then.
    const isForLater = name === 'price' || name === 'norm';
    mendOn(day, of => isForLater || (name === 'wish' && of === 'purchase'));
    later(day);
    if (mistake && withMistakes) {
      mistakes.push({...mistake, name, mend: mistaken(books, step, mistake)});
    } else kindOf(name).enter(books, said);
  }
  mendOn(DAYS, () => true);
  later(DAYS);
  joinWishes(books);
  const due = settle(books, billed);
  setObjectStatus(books.db, books.sites[1]!, 'done', books.deps);
  return {due, ...figuresOf(books)};
}
