import type {Database} from '#/db/database';
import type {BilledObjectFinance, Money, Quantity} from '#/domain';
import type {CrewData} from '#/entry/object/crews/crew-data';
import {readCrewData} from '#/entry/object/crews/crew-data';
import {readReportsInForce} from '#/ledger/bills/billing';
import {unbilledMaterial} from '#/ledger/bills/material-lines';
import {customersLeftovers} from '#/ledger/buying/customers-leftovers';
import {isBrigadeObject} from '#/ledger/crews/links';
import type {FeedDay} from '#/ledger/feeds/events';
import {getObjectFeed} from '#/ledger/feeds/journal';
import {repaidObjects} from '#/ledger/crews/terms';
import type {Job} from '#/ledger/jobs/jobs';
import {unheardDays} from '#/ledger/jobs/jobs';
import {objectBalances} from '#/ledger/money/home-money';
import {inAllNote, overdueDebt} from '#/ledger/money/overdue-debt';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import type {BuildingObject} from '#/ledger/objects/objects';
import {getObject, objectPeriod} from '#/ledger/objects/objects';
import type {OutputDraftEntry} from '#/ledger/output/draft-pool';
import {outputDraftPool} from '#/ledger/output/draft-pool';
import {unpricedAmong} from '#/ledger/stock/lying-stock';
import type {StockLine} from '#/ledger/stock/warehouse';
import {
  movableStock,
  objectIncoming,
  objectStock,
  objectStockValue,
} from '#/ledger/stock/warehouse';
import {objectDeletionRefusal} from '#/ledger/trash/deletion';
import type {ReportChange} from '#/reports/lines/report-changes';
import {billsToMend} from '#/reports/lines/report-changes';
import type {ReportDraft} from '#/reports/list/object-reports';
import {reportDrafts} from '#/reports/list/object-reports';
import type {Waiting} from './what-waits';
import {unbookedReceipts} from './what-waits';

/** All that the object's card shows, read in one pass. */
export interface ObjectCardData {
  object: BuildingObject;
  finance: BilledObjectFinance;
  /** What the next report would charge for material: until then it only lowers the margin. */
  materialToBill: Money;
  /** What the owner of a crew's object owes on all of his, where that is another sum. */
  inAll: string | null;
  /** The customer has not paid for too long. */
  overdue: boolean;
  /** The days between which work was done. */
  period: {factFrom: string | null; factTo: string | null};
  stock: StockLine[];
  /** The part of it that can be taken elsewhere. */
  movable: StockLine[];
  /** The part of it that the customer can take back. */
  returnable: StockLine[];
  /** By material: all that ever came onto the object. */
  incoming: Map<string, Quantity>;
  /** What the user's own material there cost. */
  lying: Money;
  /** How much of it has no price yet, and is missing there. */
  unpriced: number;
  drafts: OutputDraftEntry[];
  /** What was dictated for it and isn't read yet. */
  unheard: Job[];
  receipts: Waiting[];
  reportDrafts: ReportDraft[];
  changedReports: ReportChange[];
  crews: CrewData;
  feed: FeedDay[];
  /** Otherwise it can only be archived. */
  deletable: boolean;
}

/** Null for an object that is deleted, or never was. */
export function readObjectCard(db: Database, id: string, now: Date): ObjectCardData | null {
  const object = getObject(db, id);
  if (!object) return null;
  const finance = getObjectFinance(db, id);
  const stock = objectStock(db, id);
  const isOwners = isBrigadeObject(db, id);
  const debts = isOwners ? objectBalances(db) : new Map([[id, finance]]);
  return {
    object,
    finance,
    materialToBill: isOwners ? 0 : unbilledMaterial(db, id, readReportsInForce(db, [id])),
    inAll: inAllNote(id, debts),
    overdue: overdueDebt(db, now, id, debts),
    period: objectPeriod(db, id),
    stock,
    movable: repaidObjects(db).has(id) ? [] : movableStock(db, id, stock),
    returnable: customersLeftovers(db, id, stock),
    incoming: objectIncoming(db, id),
    lying: objectStockValue(db, id, stock),
    unpriced: unpricedAmong(db, stock).length,
    drafts: outputDraftPool(db, id),
    unheard: unheardDays(db, id),
    receipts: unbookedReceipts(db, id),
    reportDrafts: reportDrafts(db, id),
    changedReports: billsToMend(db, id),
    crews: readCrewData(db, object, now),
    feed: getObjectFeed(db, id),
    deletable: objectDeletionRefusal(db, id) === null,
  };
}
