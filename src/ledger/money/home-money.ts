import {and, eq, gt, isNull, sql} from 'drizzle-orm';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {materials, outputs, writeoffs} from '#/db/schema/ledger';
import {storageOrder} from '#/db/storage-order';
import type {
  BilledObjectFinance,
  Balance,
  Money,
  MonthSummary,
  OpenDebts,
  Period,
  Quantity,
} from '#/domain';
import {
  debtAfterWork,
  mayBeSpent,
  groupBy,
  isWithin,
  isWorthReminding,
  kopecks,
  openDebts,
  roundQty,
  sumKopecks,
  totalQty,
  wholeDue,
} from '#/domain';
import {workByObject, workInReports, workOutsideReportsIn} from '#/ledger/bills/billed-work';
import type {CountedReport} from '#/ledger/bills/billing';
import {liveObjectIds, readReportsInForce} from '#/ledger/bills/billing';
import {reportContents} from '#/ledger/bills/billing-amounts';
import {addedByBills} from '#/ledger/bills/material-lines';
import {workAtRoomPrices} from '#/ledger/bills/room-prices';
import {objectOwners} from '#/ledger/crews/links';
import {brigadeMoneyOfObjects, debtAfterAccess} from '#/ledger/crews/potential';
import {reportTransits} from '#/ledger/crews/terms';
import {isWithinLimit} from '#/ledger/limits';
import {getMonthSummary, receivedByObject} from './cash';

/** Write-offs of one material booked before its price was known. */
export interface ZeroCostGroup {
  material_id: string;
  name: string;
  unit: string;
  ids: string[];
  ownQty: Quantity;
  avg: Money;
  /** What they should have cost. */
  total: Money;
}

/** What a report brings beyond the recorded work that it covers. */
export interface RevenuePart {
  reportId?: string | undefined;
  objectId: string;
  /** The last day of the report's period: the part counts there, whenever the report was sent. */
  to: string;
  /** Markup, extras and corrections; below zero for a discount. */
  extra: Money;
  material: Money;
  /** On an owner's object: purchases that he pays back with it, a cost of the crew member's till then. */
  repaid: Money;
}

interface CustomerAccount extends Pick<Balance, 'owner'> {
  /** Recorded work that no report bills yet. */
  unbilled: Money;
  /** What the customer was billed, and that work. */
  due: Money;
  received: Money;
}

export interface ObjectBalance extends CustomerAccount, Balance {
  /** What bills will add to the unbilled work, read only where the customer has paid for more than he was billed. */
  added: Money;
}

/** What a period brought. */
export interface PeriodMoney extends MonthSummary {
  reported: Money;
  notReported: Money;
  billedExtra: Money;
  billedMaterial: Money;
  revenue: Money;
}

/** Who owes whom today over all objects, and work that no report bills yet. */
interface OpenBalances extends OpenDebts {
  unbilled: Money;
  brigadePending: Money;
  /** Accepted by the owners of crews' objects, and not yet reported to them. */
  brigadeToReport: Money;
}

export interface HomeMoney extends PeriodMoney, OpenBalances {}

interface ZeroCostWriteoff {
  id: string;
  /** Of the user's own. */
  qty: Quantity;
  cost: Money;
  material: {id: string; name: string; unit: string; avg_price: Money};
}

function readZeroCost(db: Database): ZeroCostWriteoff[] {
  return db
    .select({
      id: writeoffs.id,
      qty: writeoffs.qty,
      customer_qty: writeoffs.customer_qty,
      material: {
        id: materials.id,
        name: materials.name,
        unit: materials.unit,
        avg_price: materials.avg_price,
      },
    })
    .from(writeoffs)
    .innerJoin(materials, eq(materials.id, writeoffs.material_id))
    .leftJoin(outputs, eq(outputs.id, writeoffs.output_id))
    .where(
      and(
        // Spelt out, it is answered by an index of these few.
        sql`${writeoffs.cost} = 0`,
        isNull(writeoffs.deleted_at),
        isNull(outputs.deleted_at),
        eq(materials.is_reusable, false),
        gt(materials.avg_price, 0),
      ),
    )
    .orderBy(storageOrder(writeoffs))
    .all()
    .map(({id, qty, customer_qty, material}) => {
      const own = roundQty(qty - customer_qty);
      return {id, qty: own, cost: Math.round(own * material.avg_price), material};
    })
    .filter(({cost}) => cost > 0) // a crumb that is worth nothing has its right cost
    .filter(({cost}) => isWithinLimit(cost));
}

/** The dearest material first. */
export function zeroCostWriteoffs(db: Database): ZeroCostGroup[] {
  const groups = groupBy(readZeroCost(db), ({material}) => material.id);
  return Array.from(groups.values(), same => {
    const {id: material_id, name, unit, avg_price: avg} = same[0].material;
    return {
      ...{material_id, name, unit, avg},
      ids: same.map(({id}) => id),
      ownQty: totalQty(same),
      total: sumKopecks(same.map(({cost}) => cost)),
    };
  }).sort((a, b) => b.total - a.total);
}

/** Gives the write-offs of these materials the cost they have at today's average price. */
export function recostZeroWriteoffs(
  db: Database,
  materialIds: readonly string[],
  deps: ServiceDeps,
): number {
  return db.transaction(tx => {
    const found = readZeroCost(tx).filter(({material}) => materialIds.includes(material.id));
    const updated_at = deps.now();
    for (const {id, cost} of found) {
      changeRow(tx, writeoffs, id, {cost, priced_at: updated_at, updated_at});
    }
    return found.length;
  });
}

/** With a period, only the parts that count in it. */
export function reportRevenueParts(
  db: Database,
  endingIn?: Period,
  reports: readonly CountedReport[] = readReportsInForce(db),
): RevenuePart[] {
  const counted = reports.filter(report => !endingIn || isWithin(report.to, endingIn));
  const [first] = [endingIn?.from ?? '', ...counted.map(({from}) => from)].sort();
  const span = endingIn && {from: first!, to: endingIn.to};
  const atRoomPrices = workAtRoomPrices(db, reports, {period: span, isAll: true});
  // It is no revenue on its own day, whatever bill has passed over it since.
  const priced = atRoomPrices
    .filter(({date}) => !endingIn || isWithin(date, endingIn))
    .map(({reportId, object: objectId, date: to, work}): RevenuePart => {
      return {reportId, objectId, to, extra: -work, material: 0, repaid: 0};
    });
  const passed = groupBy(atRoomPrices, ({passedBy}) => passedBy);
  if (counted.length === 0) return priced;
  const ids = counted.map(report => report.id);
  const contents = reportContents(db, ids);
  const covered = workInReports(db, counted, contents);
  const transits = reportTransits(db, ids);
  const parts = counted.map(({id: reportId, objectId, to, totalBilled}) => {
    const leftOut = sumKopecks((passed.get(reportId) ?? []).map(done => done.work));
    const work = (covered.get(reportId) ?? 0) - leftOut;
    const {material} = contents.get(reportId)!;
    const extra = kopecks(totalBilled - material - work);
    return {reportId, objectId, to, extra, material, repaid: transits.get(reportId) ?? 0};
  });
  return [...parts, ...priced];
}

export function getHomeMoney(
  db: Database,
  period: Period,
  reports: readonly CountedReport[] = readReportsInForce(db),
  balances = objectBalances(db, reports),
): HomeMoney {
  return {...periodMoney(db, period, reports), ...openBalances(db, balances)};
}

export function periodMoney(
  db: Database,
  period: Period,
  reports: readonly CountedReport[] = readReportsInForce(db),
): PeriodMoney {
  const summary = getMonthSummary(db, period);
  const parts = reportRevenueParts(db, period, reports);
  const billedExtra = sumKopecks(parts.map(part => part.extra));
  const billedMaterial = sumKopecks(parts.map(part => part.material));
  const revenue = sumKopecks([summary.earned, billedExtra, billedMaterial]);
  const material = sumKopecks([summary.material, ...parts.map(part => part.repaid)]);
  const notReported = workOutsideReportsIn(db, reports, period);
  return {
    ...summary,
    reported: kopecks(summary.earned - notReported),
    notReported,
    billedExtra,
    billedMaterial,
    revenue,
    material,
    margin: kopecks(revenue - material - summary.consumables - summary.labor),
  };
}

/**
 * What the customer of every live object has to pay and what he has paid, the newest object first.
 * Finding unbilled work means reading all the work, unless it is `known`.
 */
export function customerAccounts(
  db: Database,
  inForce?: readonly CountedReport[],
  known?: ReadonlyMap<string, Pick<BilledObjectFinance, 'unbilled'>>,
): Map<string, CustomerAccount> {
  const ids = liveObjectIds(db);
  const reports = inForce ?? readReportsInForce(db, ids);
  const work = known ?? workByObject(db, reports, ids);
  const payments = receivedByObject(db);
  const billed = groupBy(reports, report => report.objectId);
  const owners = objectOwners(db);
  return new Map(
    ids.map(id => {
      const unbilled = work.get(id)?.unbilled ?? 0;
      const sent = (billed.get(id) ?? []).map(report => report.totalBilled);
      const due = sumKopecks([...sent, unbilled]);
      return [id, {unbilled, due, received: payments.get(id) ?? 0, owner: owners.get(id)}];
    }),
  );
}

/** The debt and the unbilled work of `getObjectFinance` for every live object, from what is `known` of them. */
export function objectBalances(
  db: Database,
  reports: readonly CountedReport[] = readReportsInForce(db),
  known?: ReadonlyMap<string, Pick<BilledObjectFinance, 'unbilled' | 'addedByBills'>>,
): Map<string, ObjectBalance> {
  const billed = groupBy(reports, report => report.objectId);
  return new Map(
    Array.from(customerAccounts(db, reports, known), ([id, account]) => {
      const {owner, unbilled, due, received} = account;
      const sent = kopecks(due - unbilled - received);
      if (owner) return [id, {...account, added: 0, debt: debtAfterAccess(db, id, sent)}];
      const added = mayBeSpent(sent, unbilled)
        ? (known?.get(id)?.addedByBills ?? addedByBills(db, id, billed.get(id) ?? [], unbilled))
        : 0;
      return [id, {...account, added, debt: debtAfterWork(sent, kopecks(unbilled + added))}];
    }),
  );
}

/** Whether done work of the user's own object waits for a bill. */
export function waitsForBill({
  owner,
  unbilled: work,
  due,
  received,
  added,
}: CustomerAccount & Partial<Pick<ObjectBalance, 'added'>>): boolean {
  const whole = wholeDue({sent: kopecks(due - work), work, added, received});
  return owner === undefined && work > 0 && isWorthReminding(whole - received);
}

function openBalances(db: Database, balances: ReadonlyMap<string, ObjectBalance>): OpenBalances {
  const crewObjects = brigadeMoneyOfObjects(db);
  const own = [...balances].filter(([id]) => !crewObjects.has(id));
  const ofCrews = [...balances.keys()].filter(id => crewObjects.has(id));
  return {
    ...openDebts([...balances.values()]),
    unbilled: sumKopecks(own.map(([, balance]) => balance.unbilled)),
    brigadePending: sumKopecks(ofCrews.map(id => crewObjects.get(id)!.waiting)),
    brigadeToReport: sumKopecks(ofCrews.map(id => crewObjects.get(id)!.toReport)),
  };
}
