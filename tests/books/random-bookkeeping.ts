/*
 * Turns a seeded stream of throws into acts on a set of test books. Small makers draw random
 * input, `records` joins them to the ledger calls for each kind of record, and `next` chooses an
 * act and returns it as a name and a `run` that the caller starts. The acts share one database,
 * one clock and the lists of works, sites and materials, which housekeeping and restored copies
 * change in place. A seed repeats its run only while the throws come in the same order, so an
 * added throw changes whatever follows it.
 */
import {and, eq, isNull, ne} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {stamp} from '#/db/deps';
import {
  cashOps,
  materials,
  materialUses,
  objectWorks,
  outputs,
  purchaseItems,
  purchases,
  stockMoves,
  writeoffs,
} from '#/db/schema/ledger';
import {trash} from '#/db/schema/records';
import {storageOrder} from '#/db/storage-order';
import {brigadeWorks} from '#/db/schema/team';
import {CASH_CATEGORIES, CASH_KINDS} from '#/domain';
import {
  deletePurchase,
  getPurchaseForEdit,
  splitPurchase,
  updatePurchase,
} from '#/ledger/buying/purchase-edits';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {addGiven, reserveOf} from '#/ledger/crews/reserve';
import {createCashOp, deleteCashOp, updateCashOp} from '#/ledger/money/cash';
import {createObject} from '#/ledger/objects/objects';
import {
  deleteOutput,
  getOutputForEdit,
  planOutputMove,
  updateOutput,
} from '#/ledger/output/output-edits';
import {draftWriteoffs} from '#/ledger/output/norm-material';
import {createOutput} from '#/ledger/output/outputs';
import {upsertNorm} from '#/ledger/prices/norms';
import {listObjectPrice} from '#/ledger/prices/object-price-list';
import {createWorkType} from '#/ledger/prices/work-types';
import {createMove, deleteMove, moveAllFromObject, updateMove} from '#/ledger/stock/moves';
import type {PlaceId} from '#/ledger/stock/places';
import {placeQty} from '#/ledger/stock/places';
import {createUse, deleteUse, updateUse} from '#/ledger/stock/reusable';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {deleteWriteoff, updateWriteoff} from '#/ledger/stock/writeoff-edits';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {JPEG} from '../server/pictures';
import {openBooks} from './books';
import {copies} from './random-copies';
import {forms} from './random-forms';
import {housekeeping} from './random-housekeeping';
import {paperwork} from './random-paperwork';

/** The same throws for the same seed (mulberry32). */
export function diceOf(seed: number) {
  let state = seed;
  const next = () => {
    state = (state + 0x6d2b79f5) | 0;
    let t = Math.imul(state ^ (state >>> 15), 1 | state);
    t = (t + Math.imul(t ^ (t >>> 7), 61 | t)) ^ t;
    // `>>> 0` makes the mixed 32 bits unsigned, so that the quotient lies from 0 up to but not
    // including 1; a signed value could give a negative index below.
    return ((t ^ (t >>> 14)) >>> 0) / 2 ** 32;
  };
  // Both ends count: `upTo(3)` gives 0, 1, 2 or 3.
  const upTo = (most: number) => Math.floor(next() * (most + 1));
  // An empty list gives undefined in spite of the type, as `upTo(-1)` comes to 0; the forms and
  // housekeeping allow for that.
  const pick = <T>(choices: readonly T[]): T => choices[upTo(choices.length - 1)]!;
  return {
    upTo,
    pick,
    chance: (probability: number) => next() < probability,
    /** Sometimes finer than the books keep it. */
    qty(most: number): number {
      const fraction = pick([1, 1, 1000, 10_000]);
      // The added 1 rules out zero. With `most` 40 and a fraction of 1000 the results run from
      // 0.001 to 40.001, with a fraction of 1 from 1 to 41.
      return (1 + upTo(most * fraction)) / fraction;
    },
  };
}

export type Dice = ReturnType<typeof diceOf>;

/** Of a purchase. */
export const MOST_LINES = 4;

const START = Date.parse('2026-03-02T05:00:00.000Z');
const HOUR = 3_600_000;

interface RecordKind {
  /** Null when the record was there already. */
  create: () => string | null;
  /**
   * Gives the id of the record that stands after the edit, which need not be the one passed in.
   */
  update: (id: string) => string;
  remove: (id: string) => void;
}

interface Habits {
  onePrice?: number;
  /** Records that he leaves alone. */
  avoids?: (id: string) => boolean;
}

/**
 * A contractor who books whatever comes to mind; much of it is refused. With `onePrice` all material
 * costs the same, but for his typos.
 */
export function startBookkeeping(seed: number, {onePrice = 0, avoids = () => false}: Habits = {}) {
  const books = openBooks(new Date(START).toISOString());
  const {db, deps, material, crewObject, buy} = books;
  const dice = diceOf(seed);
  let now = START;

  const works = ['Штроба', 'Розетка', 'Щит'].map(name =>
    createWorkType(db, {name, unit: 'шт', default_price: 10_050}, deps),
  );
  const sites = ['Дом', 'Дача', 'Гараж'].map(name => createObject(db, {name}, deps));
  const crewSite = crewObject();
  for (const work_type_id of works) {
    const line = {...stamp(deps), object_id: crewSite, work_type_id, price: 7_777};
    db.insert(objectWorks).values(line).run();
    const origin = {object_work_id: line.id, object_id: crewSite, remote_id: line.id};
    db.insert(brigadeWorks)
      .values({...origin, space: 'space'})
      .run();
  }
  const stocked = ['Кабель', 'Гофра', 'Саморез'].map(name => material({name}));
  const drill = material({name: 'Бур', unit: 'шт', is_reusable: true});
  // Its price differs from `onePrice` without being a typo: `mendPrices` passes over reusable
  // materials.
  buy(drill, 1, 99_999);
  for (const [i, work_type_id] of works.entries()) {
    upsertNorm(db, {work_type_id, material_id: stocked[i]!, qty_per_unit: 0.3335}, deps);
  }

  const price = () => {
    if (!onePrice) return dice.upTo(20_000);
    // With `onePrice` 500, about one price in five is thrown as 50000, 5 or 0.
    return dice.chance(0.8) ? onePrice : dice.pick([onePrice * 100, onePrice / 100, 0]);
  };
  /** Purchases that stay, so that the price of everything is known. */
  const opening = new Set<string>();
  const stockUp = (materialId: string) => {
    // `anyRecord` leaves these ids out, so no random update, removal, split or repricing picks
    // them. Housekeeping calls this too, for each material it adds to `stocked`.
    if (onePrice) opening.add(buy(materialId, 1, onePrice));
  };
  stocked.forEach(stockUp);

  const anySite = () => dice.pick([...sites, crewSite]);
  // Null is the warehouse, listed twice to come up more often: with three sites, 2 times in 6.
  const anyPlace = (): PlaceId => dice.pick([null, null, ...sites, crewSite]);
  const anyDay = () => new Date(now - dice.upTo(20) * 24 * HOUR).toISOString().slice(0, 10);

  const files = new Map<string, Uint8Array<ArrayBuffer>>();
  let photos = 0;
  function takePhoto(): string {
    const uri = `file:///photos/${++photos}.jpg`;
    // The count goes in as two bytes, since a byte array keeps values modulo 256: photo 300 ends
    // in 1 and 44. So the first 65535 photos differ in content.
    files.set(uri, Uint8Array.of(...JPEG, photos >> 8, photos));
    return uri;
  }

  const purchaseLines = () =>
    Array.from({length: 1 + dice.upTo(MOST_LINES - 1)}, () => ({
      material_id: dice.pick(stocked),
      qty: dice.qty(40),
      price: price(),
    }));
  const writeoff = () => ({
    material_id: dice.pick(stocked),
    object_id: anyPlace(),
    qty: dice.qty(12),
    for_date: dice.chance(0.5) ? anyDay() : undefined,
  });
  const move = () => {
    const material_id = dice.pick(stocked);
    const from = anyPlace();
    const {own} = placeQty(db, material_id, from);
    // Four moves in five ask for half of what lies at the source, the others for a random quantity
    // that may exceed it. From the warehouse the target is a site; from an object it is the
    // warehouse half the time, else a site, perhaps the source itself.
    return {
      material_id,
      from_object_id: from,
      to_object_id: from && dice.chance(0.5) ? null : dice.pick(sites),
      qty: dice.chance(0.8) ? own / 2 : dice.qty(10),
      move_date: anyDay(),
    };
  };
  const cashOp = () => ({
    ...dice.pick([
      {kind: 'in', category: 'customer_payment'} as const,
      {kind: 'out', category: 'consumables'} as const,
      {kind: dice.pick(CASH_KINDS), category: dice.pick(CASH_CATEGORIES)},
    ]),
    amount: dice.upTo(100_000),
    op_date: anyDay(),
    object_id: anyPlace(),
  });
  const output = () => {
    const object_id = anySite();
    const price = listObjectPrice(db, object_id);
    const items = Array.from({length: 1 + dice.upTo(2)}, () => ({
      object_work_id: dice.pick(price).object_work_id,
      qty: dice.qty(9),
    }));
    const used = dice.chance(0.3) ? [{material_id: drill, qty: 1}] : [];
    const photo_uris = [takePhoto()];
    const norms = draftWriteoffs(db, items);
    return {object_id, work_date: anyDay(), items, writeoffs: [...norms, ...used], photo_uris};
  };

  const records = {
    purchases: {
      create: () =>
        createManualPurchase(
          db,
          {
            doc_date: anyDay(),
            object_id: anyPlace(),
            is_customer_supplied: dice.chance(0.25),
            cash_out: dice.chance(0.8),
            items: purchaseLines(),
            photo_uris: [takePhoto()],
          },
          deps,
        ),
      update(id) {
        const {purchase, items} = getPurchaseForEdit(db, id)!;
        const lines = items.map(line => ({
          ...line,
          qty: dice.chance(0.5) ? dice.qty(40) : line.qty,
          price: dice.chance(0.3) ? price() : line.price,
        }));
        const change = {
          object_id: dice.chance(0.7) ? purchase.object_id : anyPlace(),
          is_customer_supplied: dice.chance(0.8) === purchase.is_customer_supplied,
          items: dice.chance(0.8) ? lines : purchaseLines(),
        };
        return updatePurchase(db, id, {doc_date: purchase.doc_date, ...change}, deps);
      },
      remove: id => deletePurchase(db, id, deps),
    },
    outputs: {
      create: () => createOutput(db, output(), deps),
      update(id) {
        const old = getOutputForEdit(db, id)!;
        // `output()` draws a whole new report, but the edit keeps the old items; its day, photo
        // and write-offs are the new ones, and in at least three cases of five the object stays.
        const next = {...output(), object_id: dice.chance(0.6) ? old.output.object_id : anySite()};
        const moves = planOutputMove(db, old.items, next.object_id);
        // A refusal throws here, before the old photos leave `files`, so the record that stands
        // keeps its pictures.
        const updated = updateOutput(db, id, {...next, items: old.items}, deps, moves);
        // As the form does with the photos that an edit has dropped.
        for (const uri of old.photos) files.delete(uri);
        return updated;
      },
      remove: id => deleteOutput(db, id, deps),
    },
    writeoffs: {
      create: () => createManualWriteoff(db, writeoff(), deps),
      update: id => updateWriteoff(db, id, writeoff(), deps),
      remove: id => deleteWriteoff(db, id, deps),
    },
    stock_moves: {
      create: () => createMove(db, move(), deps),
      update: id => updateMove(db, id, move(), deps),
      remove: id => deleteMove(db, id, deps),
    },
    material_uses: {
      create: () => {
        const input = {material_id: drill, object_id: anySite(), use_date: anyDay()};
        const use = createUse(db, input, deps);
        return use.created ? use.id : null;
      },
      update: id => updateUse(db, id, {object_id: anySite(), use_date: anyDay()}, deps),
      remove: id => deleteUse(db, id, deps),
    },
    cash_ops: {
      create: () => createCashOp(db, cashOp(), deps),
      update: id => updateCashOp(db, id, cashOp(), deps),
      remove: id => deleteCashOp(db, id, deps),
    },
  } satisfies Record<string, RecordKind>;
  type Kind = keyof typeof records;
  const tables = {
    purchases,
    outputs,
    writeoffs,
    stock_moves: stockMoves,
    material_uses: materialUses,
    cash_ops: cashOps,
  };

  function anyRecord(kind: Kind): string | null {
    const table = tables[kind];
    // SQL promises no order by itself, and the same throw must find the same record when a seed is
    // run again. With nothing live no throw is made.
    const live = db
      .select({id: table.id})
      .from(table)
      .where(isNull(table.deleted_at))
      .orderBy(storageOrder(table))
      .all()
      .filter(({id}) => !opening.has(id) && !avoids(id));
    return live.length > 0 ? dice.pick(live).id : null;
  }

  /** The same purchase at other prices. */
  function reprice(tx: Database, id: string, priceOf: () => number): void {
    const {purchase, items, photos} = getPurchaseForEdit(tx, id)!;
    const lines = items.map(line => ({...line, price: priceOf()}));
    updatePurchase(tx, id, {...purchase, items: lines, photo_uris: photos}, deps);
  }

  /** Corrects every typo. */
  function mendPrices(): void {
    if (!onePrice) return;
    // Distinct, because the join gives a row per line: a purchase with two typos would come twice,
    // and after the first edit its old id may no longer be the live one.
    const mistyped = db
      .selectDistinct({id: purchases.id})
      .from(purchases)
      .innerJoin(purchaseItems, eq(purchaseItems.purchase_id, purchases.id))
      .innerJoin(materials, eq(materials.id, purchaseItems.material_id))
      .where(
        and(
          isNull(purchases.deleted_at),
          eq(purchases.is_customer_supplied, false),
          eq(materials.is_reusable, false),
          ne(purchaseItems.price, onePrice),
        ),
      )
      .all();
    for (const {id} of mistyped) reprice(db, id, () => onePrice);
  }

  /** Material goes to a crew on its object, or is accounted for by it. */
  function handOver(): void {
    const [object_id, material_id] = [dice.pick(sites), dice.pick(stocked)];
    const part = dice.pick(['own', 'customer'] as const);
    const held = reserveOf(db, object_id, material_id)[part];
    // What lies on the object but not with the crew. With 10 there and 4 held, a handover gives
    // (10 - 4) / 2 = 3 and a return books -4. `Math.max` keeps a shortage from turning a handover
    // negative.
    const free = placeQty(db, material_id, object_id)[part] - held;
    const back = dice.chance(0.4);
    const qty = back ? -held : Math.max(0, free) / 2;
    const [id, ref_id] = [deps.newId(), deps.newId()];
    const entry = {id, ref_id, object_id, material_id, part, qty, member_id: 'ivan'};
    addGiven(db, {...entry, source: back ? 'return' : 'handover'}, deps.now());
  }

  function split(): void {
    const found = getPurchaseForEdit(db, anyRecord('purchases') ?? '');
    const marked = found?.items.slice(0, 1).map(({id}) => id) ?? [];
    splitPurchase(db, found?.purchase.id ?? '', marked, anyPlace(), deps);
  }

  function returnAll(): void {
    moveAllFromObject(db, dice.pick(sites), null, anyDay(), deps);
  }

  function restore(): void {
    const lines = db.select({id: trash.id}).from(trash).orderBy(storageOrder(trash)).all();
    restoreFromTrash(db, lines.length > 0 ? dice.pick(lines).id : '', deps);
  }

  // Purchases stand twice: they get 2 of 5 throws within the 80 percent for this list, so 32
  // percent of the total, the others here 16 each and the two rarer kinds 10 each.
  const busiest: Kind[] = ['purchases', 'purchases', 'writeoffs', 'outputs', 'stock_moves'];
  const rarer: Kind[] = ['material_uses', 'cash_ops'];

  function anyKind(): Kind {
    return dice.pick(dice.chance(0.8) ? busiest : rarer);
  }

  function letTimePass(): void {
    // Starts from the clock of the books, not from `now`, which `tick` leaves behind; otherwise
    // time could run backwards. The step may be 0.
    now = Date.parse(deps.now()) + dice.upTo(6 * HOUR);
    deps.at(new Date(now).toISOString());
  }

  /** No two acts share a moment: by it an edit's new record is known, and which card was merged. */
  function tick(): void {
    deps.at(new Date(Date.parse(deps.now()) + 1).toISOString());
  }

  /** A new record of any kind, and the way to delete it again. */
  function anyNewRecord(): RecordKind & {name: string} {
    const name = anyKind();
    return {...records[name], name};
  }

  /** The next thing that comes to mind. */
  function next(): {name: string; run: () => void} {
    if (dice.chance(0.8)) letTimePass();
    else tick();
    if (dice.chance(0.15)) {
      return dice.pick([
        {name: 'restore', run: restore},
        {name: 'split', run: split},
        {name: 'hand over', run: handOver},
        {name: 'return all', run: returnAll},
      ]);
    }
    const kind = anyKind();
    const id = anyRecord(kind);
    const {create, update, remove}: RecordKind = records[kind];
    // Creates in 55 percent of cases, and whenever there is no record; otherwise updates and
    // removals share the rest 7 to 3. The id is chosen now, so `run` should follow before another
    // act changes that record.
    if (!id || dice.chance(0.55)) return {name: `create ${kind}`, run: () => void create()};
    return dice.chance(0.7)
      ? {name: `update ${kind}`, run: () => void update(id)}
      : {name: `remove ${kind}`, run: () => remove(id)};
  }

  // The lists are handed over themselves, not as copies: new sites or materials show up in the
  // makers above because these read the arrays at each call.
  const nextPaperwork = paperwork(books, dice, {sites, anyPlace, anyRecord});
  const nextChore = housekeeping(books, dice, {works, sites, stocked}, stockUp);
  const openForms = forms(books, dice, anyRecord);
  const nextCopy = copies(books, dice, [works, sites, stocked], openForms.closeAll);
  /** Old prices are corrected, what the books are kept of changes, forms stand open, copies come back. */
  function nextOfAll(): {name: string; run: () => void} {
    tick();
    // The odds apply in turn: 15 percent go to forms, 85 × 0.02 = 1.7 to copies, about 71 to
    // `next`, and about 12.5 to chores and price corrections.
    if (dice.chance(0.15)) return openForms.next();
    if (dice.chance(0.02)) return nextCopy();
    if (dice.chance(0.85)) return next();
    const id = anyRecord('purchases');
    if (!id || dice.chance(0.7)) return nextChore();
    return {name: 'correct prices', run: () => reprice(db, id, price)};
  }
  return {
    ...books,
    ...{files, letTimePass, anyRecord, anyNewRecord, mendPrices},
    ...{next, nextPaperwork, nextOfAll},
  };
}
