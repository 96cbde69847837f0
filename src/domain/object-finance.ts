import {isWithin} from './dates';
import type {Period} from './dates';
import type {CashCategory, CashKind, ConsumablesMode} from './enumerations';
import {groupBy} from './group-by';
import {kopecks, sumKopecks} from './money';
import type {Money} from './money';

export interface CashFlow {
  kind: CashKind;
  category: CashCategory;
  amount: Money;
}

interface OutputValue {
  total: Money;
  /** The day of the work. */
  date: string;
}

/** What the lines of a report hold of the recorded work. */
export interface ReportedWork {
  amount: Money;
  lines: number;
}

/** A sent customer report; its period includes both days. */
export interface BilledReport extends Period {
  id: string;
  /** When the report was last sent, or edited after sending. */
  sentAt: string;
  totalBilled: Money;
  /** The billed material lines within `totalBilled`. */
  material?: Money | null;
  work: ReportedWork;
  /** What it bills of work that the books no longer have there. */
  unrecorded?: Money;
}

/** What is owed on an object, below zero for an advance. */
export interface Balance {
  debt: Money;
  /** Of a crew's object: what he pays a crew ahead on one of his objects is for its work on the others, too. */
  owner?: string | undefined;
}

export interface OpenDebts {
  /** What customers owe. */
  owed: Money;
  /** What they have paid ahead, which nobody else's debt makes up for. */
  advances: Money;
  /** Without what is left of round sums, however many such rests there are: nobody asks for those back. */
  openAdvances: Money;
}

/**
 * What is owed, below zero for an advance: what was paid for work that has no report yet is none. With a
 * crew that has access to the object it is one until the owner has accepted a report.
 */
export function debtAfterWork(debt: Money, unbilled: Money): Money {
  const left = debt < 0 ? Math.min(0, kopecks(debt + unbilled)) : debt;
  return isRounding(left) ? 0 : left;
}

const ROUNDING: Money = 100;

/** Customers pay whole rubles, and bills have kopecks: nobody owes the rest. */
export const isRounding = (rest: Money): boolean => Math.abs(rest) < ROUNDING;

/** Customers round to the next hundred: nobody is reminded of a smaller rest, on either side. */
const SMALLEST_DEBT: Money = 100_00;

export function isWorthReminding(debt: Money): boolean {
  return debt >= SMALLEST_DEBT;
}

/** Whether an advance may have gone into material without a bill: of a few rubles more than the price that isn't looked for. */
export const mayBeSpent = (debt: Money, unbilled: Money): boolean =>
  debt < 0 && (unbilled > 0 || isWorthReminding(-debt));

/** A rest of one in so many parts may be one that nobody asks for. */
const SMALL_PART = 20;

/** Whether a sum is but the rest that is left of a larger one when it is paid in round figures. */
export function isSmallRest(rest: Money, whole: Money, part = SMALL_PART): boolean {
  return !isWorthReminding(rest) || rest * part <= whole;
}

export function openDebts(balances: readonly Balance[]): OpenDebts {
  const ofOwners = balances.filter(({owner}) => owner !== undefined);
  const debts = [
    ...balances.flatMap(({owner, debt}) => (owner === undefined ? debt : [])),
    ...Array.from(groupBy(ofOwners, ({owner}) => owner).values(), objects =>
      sumKopecks(objects.map(({debt}) => debt)),
    ),
  ];
  const advances = debts.filter(debt => debt < 0).map(debt => kopecks(-debt));
  return {
    owed: sumKopecks(debts.filter(debt => debt > 0)),
    advances: sumKopecks(advances),
    openAdvances: sumKopecks(advances.filter(isWorthReminding)),
  };
}

export interface ObjectFinance {
  earned: Money;
  material: Money;
  labor: Money;
  margin: Money;
  received: Money;
  debt: Money;
}

interface BilledParts {
  work: Money;
  material: Money;
  notReported: Money;
  /** Of `work`, what the books no longer have there: it was moved, lowered or deleted since. */
  unrecorded: Money;
}

/** `billed` and `margin` follow the recorded work at once, `debt` only the reports. */
export interface BilledObjectFinance extends ObjectFinance {
  billed: Money;
  billedParts: BilledParts;
  unbilled: Money;
  /** What bills will add to the unbilled work, where the customer has paid for more than that. */
  addedByBills?: Money;
}

export interface MonthSummary {
  earned: Money;
  material: Money;
  consumables: Money;
  labor: Money;
  margin: Money;
  cashIn: Money;
  cashOut: Money;
}

function cashSum(cashOps: readonly CashFlow[], kind: CashKind, category?: CashCategory): Money {
  return sumKopecks(
    cashOps
      .filter(op => op.kind === kind && (category === undefined || op.category === category))
      .map(op => op.amount),
  );
}

export function objectFinance(
  earnedAmounts: readonly Money[],
  materialCosts: readonly Money[],
  cashOps: readonly CashFlow[],
  labor: Money = 0,
): ObjectFinance {
  const earned = sumKopecks(earnedAmounts);
  const material = sumKopecks(materialCosts);
  const received = cashSum(cashOps, 'in', 'customer_payment');
  return {
    earned,
    material,
    labor,
    margin: kopecks(earned - material - labor),
    received,
    debt: kopecks(earned - received),
  };
}

/**
 * The reports that count towards revenue, latest first. Periods that share even a day overlap, and
 * of two overlapping reports only the one sent later counts.
 */
export function reportsInForce<Report extends Pick<BilledReport, 'from' | 'to' | 'sentAt'>>(
  reports: readonly Report[],
): Report[] {
  const latestFirst = [...reports].sort((a, b) =>
    a.sentAt === b.sentAt ? 0 : a.sentAt < b.sentAt ? 1 : -1,
  );
  const inForce: Report[] = [];
  for (const report of latestFirst) {
    if (inForce.every(newer => newer.to < report.from || report.to < newer.from)) {
      inForce.push(report);
    }
  }
  return inForce;
}

/** The recorded work of a report's days that its lines don't hold; a kopeck a line is only rounding. */
export function workBeyond(recorded: Money, {amount, lines}: ReportedWork): Money {
  const beyond = kopecks(recorded - amount);
  return beyond < ROUNDING + lines ? 0 : beyond;
}

export function billedBreakdown(
  outputs: readonly OutputValue[],
  reports: readonly BilledReport[],
): BilledParts {
  const inForce = reportsInForce(reports);
  const totalOf = (works: readonly OutputValue[]) => sumKopecks(works.map(work => work.total));
  const onOpenDays = outputs.filter(({date}) => !inForce.some(report => isWithin(date, report)));
  const beyond = inForce.map(report =>
    workBeyond(totalOf(outputs.filter(({date}) => isWithin(date, report))), report.work),
  );
  return {
    work: sumKopecks(inForce.map(report => report.totalBilled - (report.material ?? 0))),
    material: sumKopecks(inForce.map(report => report.material ?? 0)),
    notReported: sumKopecks([totalOf(onOpenDays), ...beyond]),
    unrecorded: sumKopecks(inForce.map(report => report.unrecorded ?? 0)),
  };
}

/** What the customer was sent bills for. */
export function sentTotal({work, material}: BilledParts): Money {
  return sumKopecks([work, material]);
}

/** What he was sent bills for, and the work that he has yet to be billed. */
export function dueTotal(parts: BilledParts): Money {
  return kopecks(sentTotal(parts) + parts.notReported);
}

interface CustomerDue {
  /** In bills. */
  sent: Money;
  /** Without one. */
  work: Money;
  /** By a bill of that work: its material and the markup. */
  added?: Money | undefined;
  received: Money;
}

/**
 * What the customer has to pay in the end. Whoever has paid just the work and never saw a bill has settled the job,
 * unless what a bill adds alone comes to more.
 */
export function wholeDue({sent, work, added = 0, received}: CustomerDue): Money {
  const isJustWork = received > added && !isWorthReminding(Math.abs(received - work));
  return sumKopecks([sent, work, sent === 0 && isJustWork ? 0 : added]);
}

/** Who is paid on the spot enters the money first, and it looks like an advance until the work is there, too. */
export function missingWork({
  received,
  billedParts,
}: Pick<BilledObjectFinance, 'received' | 'billedParts'>): string {
  const isMissing = isWorthReminding(received) && dueTotal(billedParts) === 0;
  return isMissing ? ' · работа не внесена или без цены' : '';
}

/** Work counts where it is recorded, also while the customer still has to be sent a new version of its bill. */
function revenue(parts: BilledParts): Money {
  return kopecks(dueTotal(parts) - parts.unrecorded);
}

export function objectFinanceBilled(
  outputs: readonly OutputValue[],
  reports: readonly BilledReport[],
  materialCosts: readonly Money[],
  cashOps: readonly CashFlow[],
  labor: Money = 0,
): BilledObjectFinance {
  const base = objectFinance(
    outputs.map(output => output.total),
    materialCosts,
    cashOps,
    labor,
  );
  return financeByReports(base, billedBreakdown(outputs, reports));
}

/** Revenue and debt as the customer's reports bill them, not as the work was recorded. */
export function financeByReports(
  base: ObjectFinance,
  billedParts: BilledParts,
): BilledObjectFinance {
  const billed = revenue(billedParts);
  const unbilled = billedParts.notReported;
  return {
    ...base,
    billed,
    billedParts,
    unbilled,
    margin: kopecks(billed - base.material - base.labor),
    debt: debtAfterWork(kopecks(sentTotal(billedParts) - base.received), unbilled),
  };
}

/** For an object shared by its owner: its material is recounted under the crew's terms. */
export function brigadeObjectFinance(
  finance: BilledObjectFinance,
  material: Money,
  labor: Money = 0,
): BilledObjectFinance {
  return {...finance, material, margin: kopecks(finance.billed - material - labor)};
}

export function monthSummary(
  earnedAmounts: readonly Money[],
  materialCosts: readonly Money[],
  cashOps: readonly CashFlow[],
  mode: ConsumablesMode,
  labor: Money = 0,
): MonthSummary {
  const earned = sumKopecks(earnedAmounts);
  const material = sumKopecks(materialCosts);
  const consumables = mode === 'monthly_sum' ? cashSum(cashOps, 'out', 'consumables') : 0;
  return {
    earned,
    material,
    consumables,
    labor,
    margin: kopecks(earned - material - consumables - labor),
    cashIn: cashSum(cashOps, 'in'),
    cashOut: cashSum(cashOps, 'out'),
  };
}
