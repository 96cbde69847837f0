/*
 * Answers the assistant's questions about the books by calling the ledger's own queries and
 * reshaping their results into small objects with telling names. A call goes through READ_TOOLS by
 * tool name, with the database, the typed arguments and the current day; the three tools that take
 * a period live in their own module. Sums arrive in kopecks and pass through rubles on the way
 * out. An object given by id is looked up with namedObject first, which refuses one that is
 * unknown or deleted. Many of the lists are cut, while totals are taken from the uncut data.
 */
import {and, isNotNull, isNull, sql} from 'drizzle-orm';
import {auditFindings} from '#/assistant/audit/audit-data';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {reports} from '#/db/schema/records';
import type {AuditFinding, BilledObjectFinance, Money, ObjectStatus} from '#/domain';
import {isWorthReminding, monthPeriod, OBJECT_STATUSES, roundQty, sitesLike} from '#/domain';
import type {PeriodMoney} from '#/ledger/money/home-money';
import {getHomeMoney, objectBalances, periodMoney, waitsForBill} from '#/ledger/money/home-money';
import {marginByObject, periodOf} from '#/ledger/money/margin';
import {materialOnNoObject} from '#/ledger/money/margin-texts';
import {getObjectFinance, getObjectsFinance} from '#/ledger/objects/object-finance';
import {listObjects} from '#/ledger/objects/objects';
import {listOutputs} from '#/ledger/output/outputs';
import {listObjectPrice} from '#/ledger/prices/object-price-list';
import {listWorkTypes} from '#/ledger/prices/work-types';
import {hasOtherDevice} from '#/ledger/stock/elsewhere';
import {listMaterials} from '#/ledger/stock/materials';
import {materialPlaces, objectStock} from '#/ledger/stock/warehouse';
import {listObjectReports} from '#/reports/list/object-reports';
import type {AssistantToolName, ToolArgs} from '#/server/formats/assistant';
import {MOST_ROWS, namedObject, rubles, shortFindingId} from './figures';
import {getCash, getMaterialUsage, getOutputs} from './period-tools';

/**
 * Every tool whose name does not start with propose_ counts as a read tool, so adding such a name
 * demands an entry in READ_TOOLS before the code compiles.
 */
export type ReadToolName = Exclude<AssistantToolName, `propose_${string}`>;

/**
 * The day is a parameter, written like 2026-03-20, so an answer does not depend on the clock here.
 */
type ReadTool<Name extends ReadToolName> = (
  db: Database,
  args: ToolArgs<Name>,
  today: string,
) => unknown;

/**
 * Applied after sorting, since the reports have to be put in order before the latest can be
 * picked; RECENT_OUTPUTS is handed to the query instead.
 */
const MOST_REPORTS = 20;
const RECENT_OUTPUTS = 15;

/** What the model may ask about the books; each answers with the figures of the matching screen. */
export const READ_TOOLS: {[Name in ReadToolName]: ReadTool<Name>} = {
  get_overview: (db, _, today) => overview(db, today),
  list_objects: objectsWithMoney,
  get_object: objectInDetail,
  get_price: priceList,
  get_stock: stock,
  get_outputs: getOutputs,
  get_material_usage: getMaterialUsage,
  get_cash: getCash,
  run_audit: findings,
};

/** The money is that of the margin sheet, whose month runs to its end; other tools take no later day than today. */
function overview(db: Database, today: string) {
  // With a time and no zone the text is read as local midnight. The bare date would be read as
  // UTC, and west of Greenwich 2026-03-01 would then fall into February.
  const now = new Date(`${today}T00:00`);
  const month = monthPeriod(now);
  // Worked out once and handed on to getHomeMoney, so that the total owed and the objects named as
  // owing come from the same balances.
  const balances = objectBalances(db);
  const money = getHomeMoney(db, month, undefined, balances);
  const byObject = marginByObject(db, month);
  const objects = listObjects(db, OBJECT_STATUSES);
  // Relies on balances having an entry for every object listed, whatever its status.
  const debtOf = ({id}: {id: string}) => balances.get(id)!.debt;
  // Finished and archived objects are included, since they can still owe.
  const owing = objects.filter(object => isWorthReminding(debtOf(object)));
  const found = auditFindings(db);
  const objectsThatAre = (status: ObjectStatus) =>
    objects.filter(object => object.status === status).length;
  const findingsOf = (severity: AuditFinding['severity']) =>
    found.filter(finding => finding.severity === severity).length;
  // The month is shown up to today, although the sums cover it to its end: a sent report that
  // closes on the 31st already counts on the 20th. Lists are cut to MOST_ROWS, but the cost
  // without an object is worked out from the full byObject, or the objects cut off would swell it.
  return {
    month: {from: month.from, to: today},
    money_month: moneyFigures(money),
    money_last_month: moneyFigures(periodMoney(db, periodOf('prev', now))),
    margin_by_object: byObject.slice(0, MOST_ROWS).map(({name, revenue, material, ...object}) => ({
      name,
      revenue: rubles(revenue),
      material_cost: rubles(material),
      crew_labor: rubles(object.labor),
      margin: rubles(object.margin),
    })),
    material_cost_without_object: rubles(materialOnNoObject(money, byObject)),
    customers_owe_total: rubles(money.owed),
    objects_that_owe: owing
      .sort((a, b) => debtOf(b) - debtOf(a))
      .slice(0, MOST_ROWS)
      .map(({name}) => name),
    objects_with_unpaid_work_without_report: objects
      .filter(({id}) => waitsForBill(balances.get(id)!))
      .slice(0, MOST_ROWS)
      .map(({name}) => name),
    advances_total: rubles(money.advances),
    objects: {
      active: objectsThatAre('active'),
      done: objectsThatAre('done'),
      archived: objectsThatAre('archived'),
    },
    audit_findings: {
      error: findingsOf('error'),
      warn: findingsOf('warn'),
      info: findingsOf('info'),
    },
  };
}

/**
 * The parts overlap and must not be added up blindly: work_without_sent_report is already inside
 * work_fact. With 4000.5 of work, 300 of markup and no material sold, revenue is 4300.5.
 */
const moneyFigures = (money: PeriodMoney) => ({
  revenue: rubles(money.revenue),
  work_fact: rubles(money.earned),
  reports_markup_and_edits: rubles(money.billedExtra),
  material_sold_by_reports: rubles(money.billedMaterial),
  work_without_sent_report: rubles(money.notReported),
  material_cost: rubles(money.material),
  consumables: rubles(money.consumables),
  crew_labor: rubles(money.labor),
  margin: rubles(money.margin),
  cash_in: rubles(money.cashIn),
  cash_out: rubles(money.cashOut),
});

/** What the sent reports bill, by object and by whether the customer has accepted them. */
function sentBills(db: Database, objectIds: readonly string[]) {
  const {object_id, accepted_at, total_billed, sent_at, deleted_at} = reports;
  // One query for all the objects. SQLite's total gives 0 where sum could give null, so a side
  // without reports needs no special case. Drafts and deleted reports are left out.
  const totals = db
    .select({
      object_id,
      accepted: sql<Money>`total(iif(${isNotNull(accepted_at)}, ${total_billed}, 0))`,
      unanswered: sql<Money>`total(iif(${isNull(accepted_at)}, ${total_billed}, 0))`,
    })
    .from(reports)
    .where(and(isOneOf(object_id, objectIds), isNotNull(sent_at), isNull(deleted_at)))
    .groupBy(object_id)
    .all();
  // An object without a sent report has no row and so no entry; financeFigures fills in zeros for
  // it.
  return new Map(totals.map(({object_id: id, ...bills}) => [id, bills]));
}

function financeFigures(
  {billed, billedParts, ...finance}: BilledObjectFinance,
  {accepted, unanswered} = {accepted: 0, unanswered: 0},
) {
  // The member for work no longer recorded appears only when there is some: spreading false adds
  // nothing, so the usual answer stays short.
  return {
    revenue: rubles(billed),
    billed_work: rubles(billedParts.work),
    billed_material_sold: rubles(billedParts.material),
    work_without_sent_report: rubles(billedParts.notReported),
    ...(billedParts.unrecorded > 0 && {
      billed_work_no_longer_recorded: rubles(billedParts.unrecorded),
    }),
    reports_accepted_by_customer: rubles(accepted),
    reports_sent_not_accepted: rubles(unanswered),
    material_cost: rubles(finance.material),
    crew_labor: rubles(finance.labor),
    margin: rubles(finance.margin),
    received: rubles(finance.received),
    debt: rubles(finance.debt),
  };
}

/** Customers' names and addresses stay on the phone: it finds whom the user has named. */
function objectsWithMoney(db: Database, {status, called}: ToolArgs<'list_objects'>) {
  // A status given outright wins. A search without one looks through every status, since the
  // object named may be long finished; with neither, only active objects are listed.
  const asked = status ?? (called ? 'all' : 'active');
  const listed = listObjects(db, asked === 'all' ? OBJECT_STATUSES : [asked]);
  // The search runs before the cut, so a match far down the list is still found.
  const objects = (called ? sitesLike(called, listed) : listed).slice(0, MOST_ROWS);
  // Only the rows that survive the cut have their money worked out.
  const ids = objects.map(object => object.id);
  const [finance, bills] = [getObjectsFinance(db, ids), sentBills(db, ids)];
  // Picks the members one by one: spreading the whole object would let the customer's name and
  // address out.
  return objects.map(({id, name, status}) => ({
    id,
    name,
    status,
    ...financeFigures(finance.get(id)!, bills.get(id)),
  }));
}

function objectInDetail(db: Database, {object_id}: ToolArgs<'get_object'>) {
  // Comes first, so that an unknown id is refused before anything else is read.
  const {id, name, status} = namedObject(db, object_id);
  // Reports are ordered by the last day of their period, latest first, so the cut drops the
  // oldest.
  return {
    id,
    name,
    status,
    finance: financeFigures(getObjectFinance(db, id), sentBills(db, [id]).get(id)),
    reports: listObjectReports(db, id)
      .sort((a, b) => Date.parse(b.period.to) - Date.parse(a.period.to))
      .slice(0, MOST_REPORTS)
      .map(report => ({
        period: `${report.period.from}..${report.period.to}`,
        status: report.status,
        billed: rubles(report.billed),
      })),
    stock_on_object: objectStock(db, id),
    recent_outputs: listOutputs(db, id, RECENT_OUTPUTS).map(output => ({
      date: output.work_date,
      total: rubles(output.total),
    })),
  };
}

function objectScope(db: Database, objectId: string): string {
  // Also serves as the check of the id: callers put scope first in their answers, so a refusal
  // comes before prices or stock are read.
  return `объект «${namedObject(db, objectId).name}»`;
}

function priceList(db: Database, {object_id}: ToolArgs<'get_price'>) {
  // Null and a missing id both lead to the default prices. Either way work_id is the id of the
  // work type, which is why the object's lines give work_type_id and not their own id.
  if (object_id) {
    return {
      scope: objectScope(db, object_id),
      works: listObjectPrice(db, object_id).map(line => ({
        work_id: line.work_type_id,
        name: line.name,
        unit: line.unit,
        price: rubles(line.price),
        default_price: rubles(line.default_price),
      })),
    };
  }
  return {
    scope: 'прайс по умолчанию',
    works: listWorkTypes(db).map(({id, name, unit, default_price}) => ({
      work_id: id,
      name,
      unit,
      price: rubles(default_price),
    })),
  };
}

/** What is in stock comes first: a long list may be cut. */
function stock(db: Database, {object_id}: ToolArgs<'get_stock'>) {
  if (object_id) return {scope: objectScope(db, object_id), materials: objectStock(db, object_id)};
  const places = materialPlaces(db);
  // Sorting is stable, so within each of the two groups the order of listMaterials remains.
  const rank = ({id}: {id: string}) => (places.has(id) ? 0 : 1);
  // When the owner has another device the scope says that its warehouse is not counted, so the
  // totals are not taken for everything he has. A material found nowhere gets an empty list of
  // places.
  return {
    scope: hasOtherDevice(db) ? 'без складов других устройств владельца' : 'всё',
    materials: listMaterials(db)
      .sort((a, b) => rank(a) - rank(b))
      .map(material => ({
        material_id: material.id,
        name: material.name,
        unit: material.unit,
        total: roundQty(material.stock_qty),
        from_customer: roundQty(material.customer_qty),
        avg_price: rubles(material.avg_price),
        reusable: material.is_reusable,
        places: places.get(material.id) ?? [],
      })),
  };
}

function findings(db: Database) {
  // The fix itself is not passed on, only whether there is one; the shortened id is what the model
  // can name the finding by.
  return {
    findings: auditFindings(db)
      .slice(0, MOST_ROWS)
      .map(({id, kind, severity, title, detail, fix}) => ({
        finding_id: shortFindingId(id),
        kind,
        severity,
        title,
        detail,
        can_fix: fix !== undefined,
      })),
  };
}
