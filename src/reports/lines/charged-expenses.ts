import {and, eq, isNotNull, isNull, or, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {cashOps} from '#/db/schema/ledger';
import {reportLines, reports} from '#/db/schema/records';
import {storageOrder} from '#/db/storage-order';
import type {CashCategory, Money, Period, ReportLine} from '#/domain';
import {
  asCustomerReads,
  capitalized,
  groupBy,
  kopecks,
  reportTotals,
  speaksOfService,
  sumKopecks,
} from '#/domain';
import type {CashOp} from '#/ledger/money/cash';
import {isReturn} from '#/ledger/money/refunds';
import {descendants} from '#/ledger/trash/versions';

export const WITHOUT_WORDS = 'Прочие расходы';

/** Delivery is entered as fuel, too, and what was rented as a tool. */
const PERHAPS_CHARGED: CashCategory[] = ['other', 'fuel', 'tools', 'consumables'];

export interface Expense {
  id: string;
  /** What it was for, as a line of a bill says it. */
  name: string;
  isOfCustomers: boolean;
  date: string;
  enteredAt: string;
  goneAt: string | null;
  amount: Money;
}

/** All that was ever spent on it beside material, with what is gone. */
function everSpent(db: Database, objectId: string): Expense[] {
  const {object_id, kind, category, purchase_id} = cashOps;
  const isSpent = and(eq(kind, 'out'), isOneOf(category, PERHAPS_CHARGED), isNull(purchase_id));
  const ops = db
    .select()
    .from(cashOps)
    .where(and(eq(object_id, objectId), isSpent))
    .all();
  return ops.flatMap(op => {
    const words = capitalized(op.note?.trim() ?? '');
    const isOfCustomers = speaksOfService(words);
    if (isReturn(words) || !(isOfCustomers || op.category === 'other')) return [];
    const {id, op_date: date, created_at: enteredAt, deleted_at: goneAt, amount} = op;
    const name = asCustomerReads(words) || WITHOUT_WORDS;
    return {id, name, isOfCustomers, date, enteredAt, goneAt, amount};
  });
}

/** Those that stand in the books, or stood in them at a moment. */
const standingAt = (spent: readonly Expense[], at?: string): Expense[] =>
  spent.filter(({enteredAt, goneAt}) =>
    at === undefined ? goneAt === null : enteredAt <= at && (goneAt === null || goneAt > at),
  );

/**
 * An expense that is given its object takes its earlier versions along: where a correction changed nothing else, the old
 * one had stood elsewhere.
 */
const stoodElsewhere = ({goneAt, name, amount, date}: Expense, spent: readonly Expense[]) =>
  goneAt !== null &&
  spent.some(
    next =>
      next.enteredAt === goneAt &&
      next.name === name &&
      next.amount === amount &&
      next.date === date,
  );

export const isExtra = ({kind}: Pick<ReportLine, 'kind'>) => kind === 'extra';

export const costOf = (ops: readonly Pick<CashOp, 'amount'>[]): Money =>
  sumKopecks(ops.map(({amount}) => amount));

/** How much of an expense is charged, by the id of any of its versions. */
interface Part {
  id: string;
  amount: Money;
}

/** What a bill charges under one name: for which expenses it was, and what of these is in the books by now. */
export interface Charge extends Period {
  reportId: string;
  name: string;
  billed: Money;
  parts: readonly Part[];
  kept: readonly Part[];
}

/** As it stands in the place of a work's or a material's id, on the first line of that name. */
const toText = (parts: readonly Part[]): string | null =>
  parts.map(({id, amount}) => [id, amount].join(':')).join(' ') || null;

const fromText = (text: string | null): Part[] =>
  Array.from(text?.matchAll(/(\S+):(\d+)/g) ?? [], ([, id, amount]) => {
    return {id: id!, amount: Number(amount)};
  });

/** Up to a sum, as much as is `open` of these, one after the other. */
function take(open: Map<string, Money>, ids: readonly string[], sum: Money): Part[] {
  let rest = sum;
  return ids.flatMap(id => {
    const left = open.get(id) ?? 0;
    const amount = Math.min(rest, left);
    if (amount <= 0) return [];
    open.set(id, kopecks(left - amount));
    rest -= amount;
    return {id, amount};
  });
}

/** Those that a charge of this name may stand for, first of its own days and in the order of their entry. */
function idsFor({name, from, to}: Period & {name: string}, spent: readonly Expense[]): string[] {
  const placeOf = ({date, enteredAt}: Expense) => (date < from ? '1' : '0') + enteredAt;
  return spent
    .filter(one => one.name === name && one.date <= to)
    .sort((a, b) => (placeOf(a) < placeOf(b) ? -1 : 1))
    .map(({id}) => id);
}

/** What the reports that went out, and a draft after them, charge under each name, and for which expenses. */
function storedCharges(db: Database, objectId: string, draftId = '') {
  const {id, object_id, sent_at, edited_at, period_from, period_to} = reports;
  const isCharge = and(eq(reportLines.kind, 'extra'), isNull(reportLines.deleted_at));
  const rows = db
    .select({
      ...{reportId: id, from: period_from, to: period_to, line: reportLines},
      at: sql<string>`coalesce(${edited_at}, ${sent_at}, ${reportLines.created_at})`,
    })
    .from(reports)
    .innerJoin(reportLines, and(eq(reportLines.report_id, id), isCharge))
    .where(
      and(
        eq(object_id, objectId),
        isNull(reports.deleted_at),
        or(isNotNull(sent_at), eq(id, draftId)),
      ),
    )
    .orderBy(isNull(sent_at), period_from, id, storageOrder(reportLines))
    .all();
  const nameOf = ({line}: (typeof rows)[number]) => asCustomerReads(line.name);
  return [...groupBy(rows, row => [row.reportId, nameOf(row)].join('\0')).values()].map(own => {
    const [first] = own;
    const {billed} = reportTotals(own.map(({line}) => line));
    const parts = own.flatMap(({line}) => fromText(line.source_id));
    return {...first, name: nameOf(first), billed, parts};
  });
}

/**
 * What the bills of the object charge, and how much of each expense is `open`, as they have yet to charge it: as the books
 * stand, or stood at a moment.
 */
export function settledCharges(
  db: Database,
  objectId: string,
  {draftId, at}: {draftId?: string | undefined; at?: string | undefined} = {},
): {charges: Charge[]; spent: Expense[]; open: Map<string, Money>} {
  const ever = everSpent(db, objectId);
  // Which version edits and restores have made last, by the id of any; none of one that isn't known here.
  const versions = new Map<string, string | undefined>(standingAt(ever).map(({id}) => [id, id]));
  const lastOf = (id: string) => {
    if (!versions.has(id)) versions.set(id, descendants(db, 'cash', [id]).at(-1)?.id);
    return versions.get(id);
  };
  const asLast = <One extends {id: string}>(own: readonly One[]) =>
    own.flatMap(one => {
      const id = lastOf(one.id);
      return id === undefined ? [] : {...one, id};
    });
  const amountsOf = (spent: readonly Expense[]) =>
    new Map(spent.map(({id, amount}) => [id, amount]));

  const stored = storedCharges(db, objectId, draftId).map(charge => {
    return {...charge, parts: asLast(charge.parts)};
  });
  // Lines of older versions, and those of a draft, have but their names.
  for (const [place, charge] of stored.entries()) {
    if (charge.parts.length > 0) continue;
    const called = standingAt(ever, charge.at).filter(({name}) => name === charge.name);
    if (called.length === 0) continue;
    const then = asLast(called);
    const open = amountsOf(then);
    const earlier = stored.filter(({at}, i) => i < place || at < charge.at);
    for (const {id, amount} of earlier.flatMap(({parts}) => parts)) take(open, [id], amount);
    charge.parts = take(open, idsFor(charge, then), charge.billed);
  }

  const spent = asLast(standingAt(ever, at).filter(one => !stoodElsewhere(one, ever)));
  const open = amountsOf(spent);
  const charges = stored.map(charge => {
    return {...charge, kept: charge.parts.flatMap(({id, amount}) => take(open, [id], amount))};
  });
  // What was deleted may have been entered anew.
  for (const charge of charges) {
    const gone = kopecks(costOf(charge.parts) - costOf(charge.kept));
    charge.kept.push(...take(open, idsFor(charge, spent), gone));
  }
  return {charges, spent, open};
}

/** The lines of a report as the customer has them from now on: each charge with the expenses that it stands for. */
export function withExpenses(
  db: Database,
  {id: reportId, object_id}: typeof reports.$inferSelect,
  {from, to}: Period,
  lines: readonly ReportLine[],
  at: string,
): ReportLine[] {
  const extras = lines.filter(isExtra);
  if (extras.length === 0) return [...lines];
  const {charges, spent, open} = settledCharges(db, object_id, {at});
  const texts = new Map<ReportLine, string | null>();
  for (const [name, own] of groupBy(extras, line => asCustomerReads(line.name))) {
    // A new version charges no other ones, unless it asks for more.
    const before = charges.find(one => one.reportId === reportId && one.name === name);
    const more = kopecks(reportTotals(own).billed - (before?.billed ?? 0));
    const parts = take(open, idsFor({name, from, to}, spent), more);
    texts.set(own[0], toText([...(before?.kept ?? []), ...parts]));
  }
  return lines.map(line => {
    const source_id = texts.get(line);
    return source_id ? {...line, source_id} : line;
  });
}
