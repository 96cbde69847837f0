import {eq, sql} from 'drizzle-orm';
import {mergeMaterials} from '#/assistant/audit/merge-materials';
import {DomainError} from '#/db/domain-error';
import {hasAny, hasLive} from '#/db/has-rows';
import {stockMoves} from '#/db/schema/ledger';
import type {Money} from '#/domain';
import {deletePurchase, getPurchaseForEdit, updatePurchase} from '#/ledger/buying/purchase-edits';
import type {PurchaseInput} from '#/ledger/buying/purchases';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {recostZeroWriteoffs} from '#/ledger/money/home-money';
import {createMove, deleteMove, getMove} from '#/ledger/stock/moves';
import {createUse, deleteUse, getUse} from '#/ledger/stock/reusable';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {deleteWriteoff, updateWriteoff} from '#/ledger/stock/writeoff-edits';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {listTrash} from '#/ledger/trash/trash';
import {expectCostsMatchPurchases, openBooks} from './books';
import type {Dice} from './random-bookkeeping';
import {diceOf} from './random-bookkeeping';

export const DAY = '2026-03-02';
export const DAY_BEFORE = '2026-03-01';
export const ENTRIES = 40;
export const CABLES = ['Кабель', 'Гофра', 'Кабель ВВГ', 'Труба'];
const LAST = CABLES.length - 1;

/**
 * Enough of everything in the warehouse, so that any mistake can be taken back; but for the last material,
 * of which as much comes only after some was used, be it more than the few that were there.
 */
export function startBooks(few: number) {
  const books = openBooks(`${DAY}T05:00:00.000Z`);
  const {material, object, buy} = books;
  const cables = CABLES.map(name => material({name}));
  const tools = ['Коронка', 'Бур'].map(name =>
    material({name, unit: 'шт', is_reusable: true, resource_objects: 2}),
  );
  for (const id of cables.slice(0, -1)) buy(id, 500, 1000);
  if (few > 0) buy(cables[LAST]!, few, 700);
  const sites = ['Дом', 'Дача', 'Гараж', 'Баня', 'Склад'].map(name => object(name));
  return {...books, cables, tools, places: [null, ...sites]};
}

export type Books = ReturnType<typeof startBooks>;

/** Makes a record in whichever books, and gives its id. */
export type Entry = (books: Books) => string;

export function anyPurchase(dice: Dice, known: number): (books: Books) => PurchaseInput {
  const [isTool, place] = [dice.chance(0.3), dice.upTo(2)];
  const all = isTool ? 2 : known;
  const which = dice.upTo(all - 1);
  const lines = Array.from({length: isTool ? 1 : 1 + dice.upTo(2)}, (_, i) => ({
    which: (which + i) % all,
    qty: isTool ? 1 : 1 + dice.upTo(40),
    price: 100 * (1 + dice.upTo(90)),
  }));
  return ({cables, tools, places}) => ({
    doc_date: DAY,
    object_id: isTool ? null : places[place],
    items: lines.map(({which, ...line}) => {
      return {...line, material_id: (isTool ? tools : cables)[which]!};
    }),
  });
}

/** Whatever was used of it by then had no price, or that of the few. */
const firstOfLast = (price: Money) => (books: Books) => ({
  doc_date: DAY,
  items: [{material_id: books.cables[LAST]!, qty: 500, price}],
});

export function anyOther(dice: Dice): Entry {
  const [which, from, to, qty] = [dice.upTo(LAST), dice.upTo(2), dice.upTo(2), 1 + dice.upTo(15)];
  const [site, tool] = [1 + dice.upTo(4), dice.upTo(1)];
  return dice.pick<Entry>([
    ({db, deps, cables, places}) =>
      createManualWriteoff(db, {material_id: cables[which]!, object_id: places[to], qty}, deps),
    ({db, deps, cables, places}) => {
      const way = {from_object_id: places[from], to_object_id: places[to], move_date: DAY};
      return createMove(db, {material_id: cables[which]!, ...way, qty}, deps);
    },
    ({db, deps, tools, places}) => {
      const input = {material_id: tools[tool]!, object_id: places[site]!, use_date: DAY};
      const use = createUse(db, input, deps);
      if (!use.created) throw new DomainError('It is in use there');
      return use.id;
    },
  ]);
}

/** A correction has left it nothing to carry, and nobody sees it any more. */
export const isHiddenMove = ({db}: Books, id: string) =>
  !getMove(db, id) && hasAny(db, stockMoves, eq(stockMoves.id, id));

export function remove({db, deps}: Books, id: string): void {
  if (getPurchaseForEdit(db, id)) deletePurchase(db, id, deps);
  else if (getMove(db, id)) deleteMove(db, id, deps);
  else if (getUse(db, id)) deleteUse(db, id, deps);
  else deleteWriteoff(db, id, deps);
}

/** Enters something wrongly, and gives the way to put it right. */
type Mistake = (books: Books) => (books: Books) => void;

/** The figures or the place are wrong, and are corrected one after the other. */
function mistyped(dice: Dice, meant: (books: Books) => PurchaseInput): Mistake {
  const [factor, place, isOfQty] = [dice.pick([0.5, 2, 10]), dice.upTo(2), dice.chance(0.5)];
  const typed = (books: Books): PurchaseInput => {
    const right = meant(books);
    const items = right.items.map(line => ({
      ...line,
      ...(isOfQty ? {qty: line.qty * factor} : {price: line.price * factor}),
    }));
    return {...right, items, object_id: books.places[place]};
  };
  return books => {
    const id = createManualPurchase(books.db, typed(books), books.deps);
    return later => {
      const {db, deps} = later;
      const right = meant(later);
      const place = {object_id: right.object_id};
      const moved = updatePurchase(db, id, {...typed(later), ...place}, deps);
      updatePurchase(db, moved, right, deps);
    };
  };
}

/** As much was used of something else, elsewhere, or not as much. */
function misused(dice: Dice, known: number) {
  const any = () => ({which: dice.upTo(known - 1), place: dice.upTo(2), qty: 1 + dice.upTo(15)});
  const [meant, wrong] = [any(), any()];
  const typed = {...meant, ...dice.pick([{qty: wrong.qty}, {place: wrong.place}, wrong])};
  const inputOf =
    ({which, place, qty}: typeof meant) =>
    ({cables, places}: Books) => ({material_id: cables[which]!, object_id: places[place], qty});
  const enter = (use: typeof meant) => (books: Books) =>
    createManualWriteoff(books.db, inputOf(use)(books), books.deps);
  const mistake: Mistake = books => {
    const id = enter(typed)(books);
    return later => {
      const input = inputOf(meant)(later);
      updateWriteoff(later.db, id, input, later.deps);
      // While a purchase lies in the trash, what the warehouse lacks comes from the object.
      if (later.at(input.material_id, null)[0] <= 0) throw new DomainError('It has to wait');
    };
  };
  const name = typed.which === meant.which ? 'mistyped use' : 'of another card';
  return {entry: enter(meant), name, mistake};
}

function deletedByMistake(entry: Entry): Mistake {
  return books => {
    remove(books, entry(books));
    const [line] = listTrash(books.db, books.deps);
    return ({db, deps}) => void restoreFromTrash(db, line!.id, deps);
  };
}

const thatNeverWas =
  (entry: Entry): Mistake =>
  books => {
    const id = entry(books);
    return later => void (isHiddenMove(later, id) || remove(later, id));
  };

/** Whether the latest entry is a move. */
const hasMoved = ({db, deps}: Books) =>
  hasLive(db, stockMoves, eq(stockMoves.created_at, deps.now()));

/** All of it or nothing. */
export const inOne = <T>(books: Books, act: (books: Books) => T): T =>
  books.db.transaction(tx => act({...books, db: tx}));

export function isDone(act: () => void): boolean {
  try {
    act();
    return true;
  } catch (error) {
    if (!(error instanceof DomainError)) throw error;
    return false;
  }
}

/** The same weeks in two books: as they were, and with mistakes that are mended sooner or later. */
export function tellTwice(seed: number) {
  const dice = diceOf(seed);
  const few = dice.upTo(20);
  const [right, mended] = [startBooks(few), startBooks(few)];
  const story: string[] = [];
  let now = Date.parse(right.deps.now());
  let mistakes: {name: string; mend: ReturnType<Mistake>}[] = [];

  function later(): void {
    now += 60_000 * (1 + dice.upTo(90));
    for (const {deps} of [right, mended]) deps.at(new Date(now).toISOString());
  }

  /** One may have to wait for another. */
  function mend(odds: number): void {
    for (let round = 0; round <= mistakes.length; round++) {
      mistakes = mistakes.filter(({name, mend}) => {
        if (!dice.chance(odds)) return true;
        later();
        const isMended = isDone(() => inOne(mended, mend));
        if (isMended) story.push(`mended: ${name}`);
        return !isMended;
      });
    }
  }

  function mistake(name: string, make: Mistake): boolean {
    return isDone(() => {
      const mend = inOne(mended, make);
      mistakes.push({name: `${name} ${story.length}`, mend});
      story.push(`${name}`);
    });
  }

  /** The same in both, whatever is still to be mended. */
  function inBoth(name: string, act: (books: Books) => void): void {
    later();
    act(right);
    act(mended);
    story.push(name);
  }

  function merge(): void {
    const kind = dice.pick(['cables', 'cables', 'tools'] as const);
    // An object keeps one use of the two, so that none can come back or be deleted by itself.
    if (kind === 'tools' && mistakes.some(({name}) => !name.startsWith('mistyped'))) return;
    // Once its own card is gone, nobody can name that any more.
    if (mistakes.some(({name}) => name.startsWith('of another card'))) return;
    const last = right[kind].length - 1;
    const [kept, dropped] = [dice.upTo(last), dice.upTo(last)];
    if (right[kind][kept] === right[kind][dropped]) return;
    inBoth(`merged: ${kind} ${kept} and ${dropped}`, ({db, deps, [kind]: cards}) => {
      const [keep, drop] = [cards[kept]!, cards[dropped]!];
      mergeMaterials(db, keep, drop, deps);
      cards.forEach((id, i) => {
        if (id === drop) cards[i] = keep;
      });
    });
  }

  /** What lies in the trash meanwhile gets no price. */
  function recost(): void {
    if (mistakes.some(({name}) => name.startsWith('deleted'))) return;
    inBoth('priced', ({db, deps, cables}) => void recostZeroWriteoffs(db, cables, deps));
  }

  const firstOfLastAt = dice.upTo(ENTRIES - 1);

  function enter(i: number): void {
    later();
    const known = i > firstOfLastAt ? CABLES.length : LAST;
    const purchase =
      i === firstOfLastAt
        ? firstOfLast(100 * (1 + dice.upTo(90)))
        : dice.chance(0.45)
          ? anyPurchase(dice, known)
          : null;
    const use = !purchase && dice.chance(0.3) ? misused(dice, known) : null;
    const entry: Entry = purchase
      ? books => createManualPurchase(books.db, purchase(books), books.deps)
      : (use?.entry ?? anyOther(dice));
    // What was bought for its object by its day would take its place.
    const other: Entry = purchase
      ? books =>
          createManualPurchase(books.db, {...purchase(books), doc_date: DAY_BEFORE}, books.deps)
      : entry;
    if (
      i !== firstOfLastAt &&
      dice.chance(0.15) &&
      mistake('what never was', thatNeverWas(other))
    ) {
      // A move can't be taken back any more once what it has brought is used.
      if (hasMoved(mended)) mend(1);
      return;
    }
    let id = '';
    if (!isDone(() => void (id = entry(right)))) return;
    const isMove = getMove(right.db, id) !== null;
    if (purchase && dice.chance(0.4) && mistake('mistyped', mistyped(dice, purchase))) return;
    if (use && mistake(use.name, use.mistake)) return;
    // A move that comes back is an entry of that day.
    if (!isMove && dice.chance(0.2) && mistake('deleted', deletedByMistake(entry))) return;
    if (isDone(() => void entry(mended))) return void story.push('entered');
    const at = mended.deps.now();
    mend(1);
    mended.deps.at(at);
    entry(mended);
    story.push('entered, once all was mended');
  }

  for (let i = 0; i < ENTRIES; i++) {
    enter(i);
    mend(0.1);
    if (dice.chance(0.1)) merge();
    if (dice.chance(0.1)) recost();
  }
  mend(1);
  recost();
  for (const {db} of [right, mended]) expectCostsMatchPurchases(db);
  return {right: figuresOf(right), mended: figuresOf(mended), left: mistakes.length, story};
}

export function figuresOf({db, cables, tools, places, at, card}: Books) {
  const inOrder = sql`ORDER BY coalesce(entered_at, created_at), qty`;
  return {
    places: cables.map(id => places.map(place => at(id, place)[0])),
    averages: [...cables, ...tools].map(id => card(id)[2]),
    costs: db.values(sql`SELECT qty, cost FROM writeoffs WHERE deleted_at IS NULL ${inOrder}`),
    shares: db.values(sql`
      SELECT m.name, o.name, cost FROM material_uses u JOIN materials m ON m.id = material_id
      JOIN objects o ON o.id = object_id WHERE u.deleted_at IS NULL ORDER BY 1, 2`),
  };
}
