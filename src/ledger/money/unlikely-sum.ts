import {and, eq, isNull, ne} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {cashOps} from '#/db/schema/ledger';
import type {Money} from '#/domain';
import {
  formatRub,
  inQuotes,
  isWorthReminding,
  MOST_BOUGHT,
  mostEver,
  namesSame,
  tellsHundredfold,
} from '#/domain';
import {cashCategoryLabel} from '#/ledger/labels';
import type {CashInput, CashOp} from './cash';
import {isToldAsAdvance, owedOn} from './refunds';

type Paid = Pick<CashOp, 'amount' | 'note'>;

/** A customer's payment is measured by what he owes, if he does. */
function isPaidAhead(db: Database, input: CashInput): boolean {
  const {category, object_id} = input;
  if (category !== 'customer_payment' || !object_id) return false;
  return isToldAsAdvance(input) || !isWorthReminding(owedOn(db, object_id));
}

/** What the same helper was paid each time, where this is ten times that and he never got so much. */
function tenthOf({amount, note}: CashInput, known: readonly Paid[]): Money | null {
  const isHis = (op: Paid) => namesSame(op.note ?? '', note ?? '');
  const usual = known.filter(op => op.amount * 10 === amount && isHis(op));
  const isKnown = usual.length < 3 || known.some(op => op.amount >= amount && isHis(op));
  return isKnown ? null : usual[0]!.amount;
}

/**
 * What to ask before an expense or an advance is booked that is far above all others of its category, or of its name, and
 * before any sum that is a hundredth of what its comment tells.
 */
export function unlikelySum(
  db: Database,
  input: CashInput,
  edited: CashOp | null = null,
): string | null {
  const {kind, category, amount, object_id, note} = input;
  if (amount === edited?.amount) return null;
  if (tellsHundredfold(note ?? '', amount)) {
    return `В комментарии «${note}», а вписано ${formatRub(amount)}.`;
  }
  if (kind === 'in' && !isPaidAhead(db, input)) return null;
  const isSame = and(eq(cashOps.kind, kind), eq(cashOps.category, category));
  const isOther = edited ? ne(cashOps.id, edited.id) : undefined;
  const known = db
    .select({amount: cashOps.amount, object_id: cashOps.object_id, note: cashOps.note})
    .from(cashOps)
    .where(and(isSame, isOther, isNull(cashOps.deleted_at)))
    .all();
  const most = mostEver(known.map(op => op.amount));
  const usual = kind === 'out' ? tenthOf(input, known) : null;
  if (usual) return `${inQuotes(input.note!)}: ${formatRub(amount)}, а обычно ${formatRub(usual)}.`;
  // How large an object is shows in its customer's first payment.
  const hasPaid = kind === 'in' && known.some(op => op.object_id === object_id);
  if (amount <= (hasPaid ? 2 : MOST_BOUGHT) * most) return null;
  return `«${cashCategoryLabel(category)}»: ${formatRub(amount)}, а больше ${formatRub(most)} за раз ещё не было.`;
}
