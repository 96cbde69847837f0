/*
 * Books a random, seeded sequence of operations and asks between them whether the ledger still
 * agrees with itself. keepBooks drives all the tests: it draws an operation, isBooked runs it and
 * tells whether it was taken or refused, and the test's own look then examines the same books or
 * does more with them. The expect functions written here search for offenders by SQL: a query
 * returns the rows that break a rule, so an empty result is the pass. What a look changes stays in
 * the books for the operations that follow.
 */
import {sql} from 'drizzle-orm';
import {expect, test} from 'vitest';
import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import {getPurchaseForEdit, updatePurchase} from '#/ledger/buying/purchase-edits';
import {releaseReserves} from '#/ledger/crews/reserve';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {listTrash} from '#/ledger/trash/trash';
import {expectCostsMatchPurchases, expectPlacesMatchCards} from '../../tests/books/books';
import {averagesOf, journalOf, moneyOf, stockOf} from '../../tests/books/figures';
import {billing} from '../../tests/books/random-billing';
import {bills} from '../../tests/books/random-bills';
import {diceOf, MOST_LINES, startBookkeeping} from '../../tests/books/random-bookkeeping';
import {seedsToRun} from '../../tests/sync/troubles';

// In a whole sequence every kind of act comes up.
const SEEDS = seedsToRun('1');
/**
 * Counts what was booked, not what was tried: a look after every 8 comes 31 times, one after every
 * 25 ten times.
 */
const OPERATIONS = 250;

type Books = ReturnType<typeof startBookkeeping>;

/** Books random operations and has a look after every so many; a failure names the seed. */
function keepBooks(
  seed: number,
  every: number,
  look: (books: Books, name: string) => void,
  terms: Parameters<typeof startBookkeeping>[1] = {},
): void {
  const books = startBookkeeping(seed, terms);
  // The head has no step, because a refused operation isn't counted: another is drawn in its
  // place.
  for (let booked = 0; booked < OPERATIONS;) {
    const {name, run} = books.nextOfAll();
    // The look stands inside the try too, so that a failed expectation also gets the seed and the
    // operation's name; the first error is kept as the cause.
    try {
      if (!isBooked(books.db, run)) continue;
      booked++;
      if (booked % every === 0) look(books, name);
    } catch (error) {
      throw new Error(`Seed ${seed}, operation ${booked}: ${name}`, {cause: error});
    }
  }
}

/** Rises with every change to the books, and falls back when a transaction is undone. */
function revision(db: Database): unknown {
  return db.all(sql`select revision from backup_state`);
}

/** An operation takes effect, or is refused and changes nothing. */
function isBooked(db: Database, run: () => void): boolean {
  // Read before the run, for a refusal has to leave it where it was: a change written and not
  // undone would show as another revision.
  const before = revision(db);
  try {
    run();
    return true;
  } catch (error) {
    // Only a DomainError is a refusal. Anything else is thrown on, or a crash would pass for an
    // operation that was turned down.
    if (!(error instanceof DomainError)) throw error;
    expect(revision(db)).toEqual(before);
    return false;
  }
}

/** What came in and was not written off is there, own material and each customer's apart. */
function expectStockFollowsRecords(db: Database): void {
  // Records count up and stock counts down, so each material and owner must come to zero; a null
  // customer_of is own material. A write-off of 10 with a customer_qty of 4 takes 6 from own and 4
  // from that customer's. Quantities may be fractions, hence the tolerance.
  const apart = db.all(sql`
    with booked as (
      select i.material_id, case when p.is_customer_supplied then p.object_id end customer_of, i.qty
      from purchase_items i join purchases p on p.id = i.purchase_id
      where i.deleted_at is null and p.deleted_at is null
      union all
      select material_id, null, customer_qty - qty from writeoffs where deleted_at is null
      union all
      select material_id, object_id, -customer_qty from writeoffs
      where deleted_at is null and customer_qty <> 0
      union all
      select material_id, null, -own_qty from material_stock
      union all
      select material_id, object_id, -customer_qty from material_stock where customer_qty <> 0
    )
    select material_id, customer_of, sum(qty) off from booked
    group by material_id, customer_of having abs(off) > 1e-6`);
  expect(apart).toEqual([]);
}

/** What a write-off took on its object is a part of it. */
function expectTakenWasUsed(db: Database): void {
  // With two arguments SQLite's min compares them within the row and is no aggregate.
  const over = sql`select * from writeoffs where deleted_at is null
    and (customer_qty + object_own_qty > qty + 1e-6 or min(customer_qty, object_own_qty) < 0)`;
  expect(db.all(over)).toEqual([]);
}

/** Each place holds what its records brought there and didn't take away; crew objects get more than that. */
function expectPlacesFollowRecords(db: Database): void {
  // A null place is the warehouse. A write-off of 10 with customer_qty 4 and object_own_qty 5
  // takes 4 and 5 from its object and the 1 left over from the warehouse. Moves carry own material
  // only, so their customer part is 0.
  const apart = db.all(sql`
    with moved as (
      select i.material_id, p.object_id place, i.qty * not p.is_customer_supplied own,
        i.qty * p.is_customer_supplied customer
      from purchase_items i join purchases p on p.id = i.purchase_id where i.deleted_at is null
      union all
      select material_id, object_id, -object_own_qty, -customer_qty from writeoffs
      where deleted_at is null and object_id is not null
      union all
      select material_id, null, customer_qty + object_own_qty - qty, 0 from writeoffs
      where deleted_at is null
      union all
      select material_id, from_object_id, -qty, 0 from stock_moves where deleted_at is null
      union all
      select material_id, to_object_id, qty, 0 from stock_moves where deleted_at is null
      union all
      select material_id, object_id, -own_qty, -customer_qty from material_stock
    )
    select material_id, place, total(own) own_off, total(customer) customer_off from moved
    group by 1, 2 having abs(own_off) > 1e-6 or abs(customer_off) > 1e-6`);
  expect(apart).toEqual([]);
}

/** Only the warehouse may owe material, and crews find what they were handed. */
function expectObjectsOweNothing(db: Database): void {
  // The left join keeps stock of which no crew holds any: held is null there, and only the check
  // for negative stock can report it. Otherwise a row comes up once for each part, and what is
  // held is set against the stock of that same part.
  const owing = db.all(sql`
    select s.*, g.part, sum(g.qty) held from material_stock s
    left join brigade_given g on g.object_id = s.object_id and g.material_id = s.material_id
    where s.object_id is not null
    group by s.id, g.part
    having min(s.own_qty, s.customer_qty) < 0
        or held > 1e-6 + case g.part when 'own' then s.own_qty else s.customer_qty end`);
  expect(owing).toEqual([]);
}

/**
 * Columns that must hold whole numbers, never below zero. Another money column is checked only
 * once it is listed here.
 */
const MONEY = [
  ['materials', 'avg_price'],
  ['purchases', 'total'],
  ['purchase_items', 'price'],
  ['outputs', 'total'],
  ['output_items', 'amount'],
  ['writeoffs', 'cost'],
  ['material_uses', 'cost'],
  ['cash_ops', 'amount'],
  ['trash', 'amount'],
] as const;

/**
 * Money must be stored as integers, and totals must agree with what they stand for: an output's
 * with its items, a cash operation's with its purchase, and those two must be deleted or present
 * together.
 */
function expectMoneyAddsUp(db: Database): void {
  // Names of tables and columns can't be bound as parameters, so the query is put together as raw
  // text from the constants above.
  for (const [table, column] of MONEY) {
    const broken = sql.raw(
      `select * from ${table} where typeof(${column}) = 'real' or ${column} < 0`,
    );
    expect(db.all(broken)).toEqual([]);
  }
  // An output without items has a null sum, and comparing with null reports nothing.
  const wrongTotals = db.all(sql`
    select o.id from outputs o where o.total <>
      (select sum(amount) from output_items i where i.output_id = o.id)
    union all
    select c.id from cash_ops c join purchases p on p.id = c.purchase_id
    where c.amount <> p.total or (c.deleted_at is null) <> (p.deleted_at is null)`);
  expect(wrongTotals).toEqual([]);
}

// Looks after each booked operation, so the one named in a failure is the one that broke the rule.
test.each(SEEDS)('stock and money follow the records, and a refusal changes nothing (%i)', seed => {
  keepBooks(seed, 1, ({db}) => {
    expectPlacesMatchCards(db);
    expectStockFollowsRecords(db);
    expectPlacesFollowRecords(db);
    expectTakenWasUsed(db);
    expectObjectsOweNothing(db);
    expectMoneyAddsUp(db);
    expectCostsMatchPurchases(db);
  });
});

// The outcome of the edit isn't asked: booked or refused, both snapshots must be equal, averages
// included.
test.each(SEEDS)('a purchase edited without a change leaves all as it was (%i)', seed => {
  keepBooks(seed, 8, ({db, deps, anyRecord}) => {
    const found = getPurchaseForEdit(db, anyRecord('purchases') ?? '');
    if (!found) return;
    const {purchase, items, photos} = found;
    const same = {...purchase, items, photo_uris: photos};
    const look = () => ({...stockOf(db), ...moneyOf(db), averages: averagesOf(db)});
    const before = look();
    // Refused while a crew holds the material.
    isBooked(db, () => void updatePurchase(db, purchase.id, same, deps));
    expect(look()).toEqual(before);
  });
});

test.each(SEEDS)('a new record deleted and restored leaves all as it was (%i)', seed => {
  keepBooks(seed, 8, ({db, deps, letTimePass, anyNewRecord}) => {
    letTimePass();
    const {name, create, remove} = anyNewRecord();
    let id: string | null = null;
    // A refused creation leaves nothing to delete, so this look ends without a check.
    if (!isBooked(db, () => void (id = create())) || !id) return;
    const look = () => ({...stockOf(db), ...moneyOf(db), journal: journalOf(db)});
    const [before, averages] = [look(), averagesOf(db)];
    // TypeScript forgets inside a callback that a let was found not to be null; a const keeps it.
    const created = id;
    // A purchase that only made up for what was used before stays.
    if (!isBooked(db, () => remove(created))) return;
    letTimePass();
    // The first entry of the trash is taken for the record just deleted. This runs outside
    // isBooked, so a refused restore fails the test.
    restoreFromTrash(db, listTrash(db, deps)[0]?.id ?? '', deps);
    expect(look(), name).toEqual(before);
    // A purchase that names a material again rounds its average again.
    const drift = averagesOf(db).map((average, i) => Math.abs(average - averages[i]!));
    // Averages are compared by position, so both lists must come in the same order.
    expect(Math.max(...drift)).toBeLessThanOrEqual(MOST_LINES - 1);
  });
});

/**
 * Goes both to the bookkeeping as its term and into the query below: with two different figures,
 * correct averages would be reported.
 */
const ONE_PRICE = 10_000;

/** Where all costs the same, any other figure is the trace of a mistake. */
function expectOnePrice(db: Database): void {
  // A write-off of 5 with a customer_qty of 2 must cost 3 × 10 000 = 30 000, give or take the
  // rounding to a whole number.
  const traces = db.all(sql`
    with bought as (
      select * from materials where not is_reusable and deleted_at is null
        and exists (select 1 from purchase_items i where i.material_id = materials.id)
    )
    select name, 'average' what, avg_price figure from bought where avg_price <> ${ONE_PRICE}
    union all
    select name, w.id, w.cost from writeoffs w join bought m on m.id = w.material_id
    where w.deleted_at is null
      and abs(w.cost - (w.qty - w.customer_qty) * ${ONE_PRICE}) > 0.5`);
  expect(traces).toEqual([]);
}

test.each(SEEDS)('corrected prices leave no trace where all costs the same (%i)', seed => {
  // This look changes the books itself and bypasses isBooked, so a refusal of either step fails
  // the test.
  const look = ({db, deps, mendPrices}: Books) => {
    // A purchase of which a crew holds some can't be corrected.
    releaseReserves(db, deps);
    mendPrices();
    expectOnePrice(db);
    expectPlacesMatchCards(db);
  };
  keepBooks(seed, 25, look, {onePrice: ONE_PRICE});
});

test.each(SEEDS)('what was typed on a bill stands until the user changes it (%i)', seed => {
  const dice = diceOf(seed);
  let typing: ReturnType<typeof bills> | undefined;
  // The helper needs the books, which exist only once keepBooks has begun: the first look makes
  // it, and later ones go on with the same.
  keepBooks(seed, 1, (books, name) => {
    typing ??= bills(books, dice);
    // Merged works share their lines, and a copy brings back the bills that it has.
    if (name.startsWith('merge') || name === 'restore the copy') typing.forget();
    // Checked before anything new is typed, so what an earlier look typed has been through at
    // least one more operation.
    typing.expectTyped();
    if (dice.chance(0.2)) typing.type();
  });
});

test.each(SEEDS)('what was done is billed or named as unbilled, and never both (%i)', seed => {
  const dice = diceOf(seed);
  let bills: ReturnType<typeof billing> | undefined;
  keepBooks(seed, 1, books => {
    const {next, expectNamed, expectLaterWorkNamed} = (bills ??= billing(books, dice));
    // This step may be refused, as long as it then leaves the books unchanged.
    if (dice.chance(0.2)) isBooked(books.db, next);
    if (dice.chance(0.2)) expectNamed();
    if (dice.chance(0.05)) expectLaterWorkNamed();
  });
  // Once more after the last operation. It stands outside keepBooks, so a failure names no
  // operation; the seed is in the test's title.
  bills?.expectSettled();
});
