import {and, between, eq, isNull, or, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isNearDay} from '#/db/near-day';
import {isOneOf} from '#/db/one-of';
import {cashOps, materials, purchaseItems, purchases} from '#/db/schema/ledger';
import type {CashCategory, Money, Period} from '#/domain';
import {aboutSum, isAboutSum, sumKopecks} from '#/domain';
import {purchasesWithLines} from '#/ledger/buying/booked-before';
import {boughtMaterials} from '#/ledger/buying/same-purchase';
import type {ToldSum} from '#/ledger/jobs/voice-output-result';
import type {NamedGoods} from '#/recognition/matching';

const THOUSAND = 1000_00;

/** Where a sum stands in the books. */
export interface Entered {
  id: string;
  date: string;
  created_at: string;
  amount: Money;
  object_id: string | null;
  /** Of a payment. */
  category?: CashCategory;
  note?: string | null;
  purchase_id?: string | null;
  /** Its materials that cost the sum, where all of it cost another. */
  parts?: readonly string[];
}

/** What is looked for in the books. */
interface Sought extends Pick<ToldSum, 'sum' | 'is_expense' | 'items'> {
  day: string;
  /** So many before or after it. */
  days: number;
  /** In which a customer's payment may stand that was put off: mostly under the day of its entry. */
  later?: Period | undefined;
  /** He says that the sum was wrong. */
  isWrong?: boolean;
  /** He may remember it wrongly. */
  isAnySum?: boolean;
}

/** Gloves and film are no material: their receipt leaves an expense alone. */
export const spentOrBought = (db: Database, sought: Sought): Entered[] => [
  ...purchasesWith(db, sought),
  ...paymentsOf(db, {...sought, is_expense: true}).filter(({purchase_id}) => !purchase_id),
];

export function paymentsOf(
  db: Database,
  {sum = null, is_expense = false, day, days, later, isWrong, isAnySum}: Sought,
): Entered[] {
  if (sum === null) return [];
  const {id, op_date: date, amount, object_id, category, purchase_id, note} = cashOps;
  const {kind, created_at, deleted_at} = cashOps;
  const [least, most] = aboutSum(sum);
  // «Тридцать семь тысяч» paid a bill of 37 456 ₽.
  const isRounded = !is_expense && sum >= 10 * THOUSAND && sum % THOUSAND === 0;
  const isMeant = and(
    isAnySum
      ? undefined
      : between(amount, least, isRounded ? Math.max(most, sum + THOUSAND - 1) : most),
    // Helpers get the same sum day by day.
    or(
      isNearDay(date, day, days),
      later && !is_expense ? between(date, later.from, later.to) : undefined,
    ),
    eq(kind, is_expense ? 'out' : 'in'),
    // What was paid in a shop stands there with its purchase, which is corrected itself.
    isWrong ? isNull(purchase_id) : undefined,
    isNull(deleted_at),
  );
  return db
    .select({id, date, created_at, amount, object_id, category, purchase_id, note})
    .from(cashOps)
    .where(isMeant)
    .all();
}

/** Those of that sum, and those in which one material cost it, or all that he names. */
function purchasesWith(db: Database, {sum = null, items = [], day, days}: Sought): Entered[] {
  return purchasesWithLines(db, isNearDay(purchases.doc_date, day, days)).flatMap(
    ({purchase: {id, doc_date: date, created_at, total: amount, object_id}, lines}) => {
      const found = {id, date, created_at, amount, object_id, purchase_id: id};
      if (sum === null || isAboutSum(amount, sum)) return found;
      const bought = boughtMaterials(lines);
      const isOfSum = (some: typeof bought) =>
        Math.abs(sumKopecks(some.map(one => one.amount)) - sum) < 1_00;
      const named = bought.filter(({key}) => items.some(line => line.material_match === key));
      const isNamed = named.length === items.length && isOfSum(named);
      const parts = isNamed ? named : bought.filter(one => isOfSum([one]));
      return parts.length > 0 ? {...found, parts: parts.map(({key}) => key)} : [];
    },
  );
}

/** What it was spent on, as far as the books know. */
export function spentOn(db: Database, {purchase_id = null, note, parts}: Entered): NamedGoods[] {
  const isBought = and(
    eq(purchaseItems.purchase_id, purchase_id ?? ''),
    parts && isOneOf(purchaseItems.material_id, parts),
    isNull(purchaseItems.deleted_at),
  );
  const bought = db
    .select({name: materials.name, material_match: materials.id})
    .from(purchaseItems)
    .innerJoin(materials, eq(materials.id, purchaseItems.material_id))
    .where(isBought)
    .all();
  return note ? [{name: note, material_match: null}, ...bought] : bought;
}

/** From which the purchase was read, if it was told. */
export function wordsOf(db: Database, {purchase_id}: Entered): string | null {
  const [read] = db.values<[string | null]>(sql`
    SELECT iif(json_valid(llm_raw), llm_raw ->> '$.transcript', NULL)
    FROM purchases WHERE id = ${purchase_id ?? ''}`);
  return read?.[0] ?? null;
}
