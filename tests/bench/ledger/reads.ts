/*
 * Lists the reads behind the app's screens by name, each with the call that makes it and plain SQL
 * to measure it against. A runner calls run on a set of books and executes the strings from sql
 * one after another. Statements that several screens need come from small builders, which paste a
 * condition into fixed text. Some entries also borrow the list of another one, or a slice of it,
 * so the order inside a borrowed list matters.
 */
import {changedBills, leftBehind} from '#/entry/object/what-waits';
import {unbilledParts} from '#/ledger/bills/billed-work';
import {reportPayments} from '#/ledger/bills/billing';
import {listDoneBuy, listOpenBuy, lowNotInList, openBuyCount} from '#/ledger/buying/buy-list';
import {getPurchaseForEdit} from '#/ledger/buying/purchase-edits';
import {getJournal, getObjectFeed, journalObjects, workedDays} from '#/ledger/feeds/journal';
import {getMaterialFeed, getStockFeed, getWarehouseFeed} from '#/ledger/feeds/stock-feed';
import {getMonthSummary, listCashOps} from '#/ledger/money/cash';
import type {ObjectBalance} from '#/ledger/money/home-money';
import {
  getHomeMoney,
  objectBalances,
  reportRevenueParts,
  zeroCostWriteoffs,
} from '#/ledger/money/home-money';
import {marginByObject} from '#/ledger/money/margin';
import {getObjectFinance, getObjectsFinance} from '#/ledger/objects/object-finance';
import {listObjects, objectPeriod} from '#/ledger/objects/objects';
import {outputDraftPool} from '#/ledger/output/draft-pool';
import {getOutputForEdit} from '#/ledger/output/output-edits';
import {draftWriteoffs} from '#/ledger/output/norm-material';
import {listOutputs} from '#/ledger/output/outputs';
import {materialFrequency, workFrequency} from '#/ledger/output/usage-frequency';
import {listNorms} from '#/ledger/prices/norms';
import {listObjectPrice, missingObjectWorks} from '#/ledger/prices/object-price-list';
import {listWorkTypes} from '#/ledger/prices/work-types';
import {listMaterials} from '#/ledger/stock/materials';
import {reusableState} from '#/ledger/stock/reusable';
import {
  listWarehouseByObject,
  materialPlaces,
  objectIncoming,
  objectStock,
} from '#/ledger/stock/warehouse';
import {listTrash} from '#/ledger/trash/trash';
import {homeInsights} from '#/notify/insights';
import {
  buildObjectPricesContext,
  buildPriceImportContext,
  buildPricesContext,
  buildReceiptContext,
  buildVoiceContext,
} from '#/recognition/contexts';
import {changedReports} from '#/reports/lines/report-changes';
import {listObjectReports} from '#/reports/list/object-reports';
import {periodWriteoffs} from '#/ledger/bills/period-writeoffs';
import {attentionCounts, attentionItems} from '#/server/attention/attention';
import {readHomeFigures, readLooseEnds} from '#/shell/home/home-figures';
import type {Books} from './ten-years';
import {MONTH, NOW, TODAY} from './ten-years';

/**
 * The answer is returned and not dropped, because the benchmark compares the sizes of answers
 * between books. Where a screen needs several calls, run puts their results into one array, and
 * they are timed as one read.
 */
export interface Read {
  run(books: Books): unknown;
  /** The same rows, written by hand. */
  sql(books: Books): string[];
  /** Where it must be quicker than the reads of a screen. */
  aimMs?: number;
}

const {from, to} = MONTH;
/**
 * The clock stands still at NOW, so the answer does not depend on the day on which the benchmark
 * runs.
 */
const deps = {now: () => NOW, newId: () => ''};
const today = new Date(NOW);
/**
 * Begins with the bare column name, so that an alias can be put in front: o.${live} becomes
 * o.deleted_at is null. A second condition added here would be left without the alias.
 */
const live = 'deleted_at is null';
/**
 * Both ends of the month count. The column goes in without an alias, so in a join it must exist in
 * one table only, unless the caller puts an alias before it.
 */
const inMonth = (day: string) => `${day} between '${from}' and '${to}'`;
/**
 * The brackets make it a subquery that can stand after an equals sign. The highest rowid is the
 * row inserted last, which spares a sort by date.
 */
const newest = (table: string) =>
  `(select id from ${table} where ${live} order by rowid desc limit 1)`;

/**
 * Looks the id up when the read runs, so this small query is part of the measured time. The table
 * must hold at least one row.
 */
const newestId = ({connection}: Books, table: string) =>
  connection.getAllSync<{id: string}>(`select id from ${table} order by rowid desc limit 1`)[0]!.id;

/**
 * Kept by the identity of the books, so the full and the small ones have an entry each. Nothing
 * renews an entry: balances read before a save stay as they were.
 */
const readBalances = new Map<Books, Map<string, ObjectBalance>>();

/** Home hands its cards the balances that it has read; the lines of its figures time those. */
function balancesOf(books: Books): Map<string, ObjectBalance> {
  // Only the first call for a set of books pays for reading the balances; where the quickest of
  // several tries counts, that one drops out.
  if (!readBalances.has(books)) readBalances.set(books, objectBalances(books.db));
  return readBalances.get(books)!;
}

/**
 * The condition must start with a column of outputs, because the second and third statements put
 * o. directly before it. What follows an "and" gets no alias. With an object and a month,
 * object_id therefore comes first: object_works and writeoffs have a column of that name too, and
 * without the alias it would be ambiguous.
 */
const workOf = (outputs: string) => [
  `select id, work_date, total, note from outputs where ${live} and ${outputs} order by work_date desc`,
  `select i.output_id, t.name, t.unit, i.qty, i.price, i.amount from outputs o
     join output_items i on i.output_id = o.id join object_works w on w.id = i.object_work_id
     join work_types t on t.id = w.work_type_id where o.${live} and i.${live} and o.${outputs}`,
  `select u.output_id, m.name, m.unit, u.qty, u.cost, m.is_consumable from outputs o
     join writeoffs u on u.output_id = o.id join materials m on m.id = u.material_id
     where o.${live} and u.${live} and o.${outputs}`,
];
/**
 * Follows the rule of workOf, with p. before the condition: object_id is null and a range of
 * doc_date turn into p.object_id is null and the range as it stands.
 */
const boughtBy = (purchases: string) => [
  `select id, object_id, doc_date, supplier, total, photo_uri from purchases where ${live} and ${purchases}`,
  `select i.purchase_id, m.name, m.unit, i.qty from purchases p
     join purchase_items i on i.purchase_id = p.id join materials m on m.id = i.material_id
     where p.${live} and i.${live} and p.${purchases}`,
];
/**
 * Here the condition is pasted without any alias, so its columns must not exist in materials as
 * well. The columns object_id, output_id and for_date belong to the first table alone.
 */
const stockOf = (table: string, which: string) =>
  `select r.id, m.name, m.unit, r.* from ${table} r join materials m on m.id = r.material_id where r.${live} and ${which}`;

/**
 * Replaces the general aim for reads in the entries that gather the context for a recognition.
 */
const CONTEXT_AIM_MS = 20;
const KNOWN_MATERIALS = `select id, name, unit, stock_qty from materials where ${live} order by name`;
const KNOWN_WORKS = `select id, name, unit, default_price from work_types where ${live} order by name`;
const pricesOn = (object: string) =>
  `select w.id, t.name, t.unit, w.price from object_works w join work_types t on t.id = w.work_type_id
     where w.object_id = '${object}' order by t.name`;

/** What the screens show, screen by screen. */
export const READS: Record<string, Read> = {
  'home: all figures': {
    run: ({db}) => readHomeFigures(db, today),
    // READS can name itself here because the function is called only after the whole object
    // exists. The list is that of the month's money followed by that of the finances, so a change
    // in either changes this one.
    sql: books => [
      ...READS['home: money of the month']!.sql(books),
      ...READS['objects: finance of those in work']!.sql(books),
    ],
  },
  'home: loose ends, after it is drawn': {
    run: ({db}) => readLooseEnds(db, today),
    // From the seven statements of the month's money, slice(6) keeps only the last, the sums of
    // work under each report.
    sql: books => [
      ...READS['home: money of the month']!.sql(books).slice(6),
      ...READS['home: write-offs without a cost']!.sql(books),
    ],
  },
  'home: tasks for today': {
    // The balances are handed in from the cache, so the time is that of the tasks alone.
    run: books => homeInsights(books.db, today, balancesOf(books)),
    // The plus before material_id in the last statement keeps SQLite from using an index on that
    // column for the grouping, so the limit on created_at can lead the search. Without it, the
    // whole history might be walked in the order of materials.
    sql: () => [
      `select count(*) from llm_jobs where kind = 'receipt' and ${live}`,
      `select object_id, min(work_date) from outputs where object_id in (select id from objects where status = 'active') and ${live} group by 1`,
      `select material_id from writeoffs where created_at >= '2026-03-01' and ${live} group by +material_id`,
    ],
  },
  'home: money of the month': {
    run: ({db}) => getHomeMoney(db, MONTH),
    // Other entries slice this list by position: the first four statements are sums of the month,
    // the last three go over all years by object or report. A statement put in between would shift
    // their slices. The cost of material comes in two parts, since a write-off made with an output
    // takes the day of that output, while one without it has its own for_date.
    sql: () => [
      `select sum(total) from outputs where ${live} and ${inMonth('work_date')}`,
      `select sum(cost) from outputs o join writeoffs w on w.output_id = o.id where o.${live} and w.${live} and ${inMonth('work_date')}`,
      `select sum(cost) from writeoffs where output_id is null and ${live} and ${inMonth('for_date')}`,
      `select kind, category, sum(amount) from cash_ops where ${live} and ${inMonth('op_date')} group by 1, 2`,
      `select object_id, sum(total) from outputs where ${live} group by 1`,
      `select object_id, sum(amount) from cash_ops where ${live} and category = 'customer_payment' group by 1`,
      `select r.id, sum(o.total) from reports r join outputs o on o.object_id = r.object_id and o.work_date between r.period_from and r.period_to and o.${live} group by 1`,
    ],
  },
  'home: write-offs without a cost': {
    run: ({db}) => zeroCostWriteoffs(db),
    sql: () => [`select id from writeoffs where cost = 0 and ${live}`],
  },
  'header: attention counts': {
    run: ({db}) => attentionCounts(attentionItems(db)),
    sql: () => [
      `select * from llm_jobs where ${live}`,
      `select r.*, o.name from reports r join objects o on o.id = r.object_id where r.sent_at is null and r.${live} and o.${live}`,
    ],
    aimMs: 16,
  },
  'header: left on closed objects': {
    run: ({db}) => leftBehind(db, TODAY),
    // slice(4) leaves out the sums of the month and keeps the three that cover all years: work by
    // object, payments by object and work by report.
    sql: books => [
      ...READS['home: money of the month']!.sql(books).slice(4),
      `select object_id, max(updated_at) from writeoffs where ${live} group by 1`,
      `select distinct object_id from material_stock where ${live} and own_qty > 0`,
    ],
  },
  'header: bills to send anew': {
    run: ({db}) => changedBills(db),
    // Quantities are summed by report and by work, not just by report. Two changes that cancel out
    // in the total, such as one work up and another down, would otherwise look like no change.
    sql: () => [
      `select r.id, i.object_work_id, sum(i.qty) from objects b join reports r on r.object_id = b.id join outputs o on o.object_id = b.id and o.work_date between r.period_from and r.period_to join output_items i on i.output_id = o.id where b.status = 'active' and o.${live} and i.${live} group by 1, 2`,
      `select object_id, sum(cost) from writeoffs where object_id in (select id from objects where status = 'active') and ${live} group by 1`,
    ],
  },
  'home: drafts': {
    run: ({db}) => outputDraftPool(db),
    sql: () => [`select * from llm_jobs where status = 'done' and ${live}`],
  },
  'home: margin by object': {
    run: ({db}) => marginByObject(db, MONTH),
    // Revenue is one statement and cost two, for write-offs with and without an output. An object
    // that has only loose write-offs appears in the third list alone, so the three can't simply be
    // matched row by row.
    sql: () => [
      `select object_id, sum(total) from outputs where ${live} and ${inMonth('work_date')} group by 1`,
      `select o.object_id, sum(cost) from outputs o join writeoffs w on w.output_id = o.id where o.${live} and w.${live} and ${inMonth('work_date')} group by 1`,
      `select object_id, sum(cost) from writeoffs where output_id is null and ${live} and ${inMonth('for_date')} group by 1`,
    ],
  },
  'home: revenue beyond the work': {
    run: ({db}) => reportRevenueParts(db, MONTH),
    // The month limits the end of the report's period, not the days of work. A report that began
    // in the month before and ends in this one brings the work of all its days.
    sql: () => [
      `select r.id, sum(o.total) from reports r join outputs o on o.object_id = r.object_id and o.work_date between r.period_from and r.period_to and o.${live} where ${inMonth('period_to')} group by 1`,
    ],
  },
  'objects: list': {
    run: ({db}) => listObjects(db, ['active', 'done', 'archived']),
    sql: () => [`select * from objects where ${live} order by created_at desc`],
  },
  'objects: finance of those in work': {
    // Finding the objects in work is part of the measured time, as the ids are not kept from one
    // run to the next.
    run({db}) {
      const inWork = listObjects(db);
      return getObjectsFinance(
        db,
        inWork.map(object => object.id),
      );
    },
    // The ids are looked up while the list is being made, before the statements are timed. Each
    // object adds four statements, so ten objects in work make forty.
    sql({connection}) {
      const inWork = connection.getAllSync<{id: string}>(
        `select id from objects where status = 'active'`,
      );
      // The cast holds only because the borrowed entry takes nothing but house from the books. If
      // its sql came to use connection, it would get undefined here.
      return inWork.flatMap(({id}) => READS['object: finance']!.sql({house: id} as Books));
    },
  },
  'objects: finance of all': {
    run: ({db}) => getObjectsFinance(db),
    // One grouped statement for each figure covers all objects at once, so the number of
    // statements stays at four however many objects there are.
    sql: () => [
      `select object_id, sum(total) from outputs where ${live} group by 1`,
      `select object_id, sum(cost) from writeoffs where ${live} group by 1`,
      `select object_id, sum(amount) from cash_ops where ${live} and category = 'customer_payment' group by 1`,
      `select r.object_id, sum(o.total) from reports r join outputs o on o.object_id = r.object_id and o.work_date between r.period_from and r.period_to and o.${live} group by 1`,
    ],
  },
  'object: finance': {
    run: ({db, house}) => getObjectFinance(db, house),
    sql: ({house}) => [
      `select sum(total) from outputs where ${live} and object_id = '${house}'`,
      `select sum(cost) from writeoffs where ${live} and object_id = '${house}'`,
      `select sum(amount) from cash_ops where ${live} and object_id = '${house}'`,
      `select sum(o.total) from reports r join outputs o on o.object_id = r.object_id and o.work_date between r.period_from and r.period_to and o.${live} where r.object_id = '${house}'`,
    ],
  },
  'object: feed, whole': {
    run: ({db, house}) => getObjectFeed(db, house),
    // Eight statements in all. Write-offs that belong to an output already come with the work, and
    // so the separate one takes only those without an output; in the same way, money paid for a
    // purchase is left to the purchase.
    sql: ({house}) => [
      ...workOf(`object_id = '${house}'`),
      ...boughtBy(`object_id = '${house}'`),
      stockOf('writeoffs', `object_id = '${house}' and output_id is null`),
      `select * from cash_ops where object_id = '${house}' and purchase_id is null and ${live}`,
      `select * from reports where object_id = '${house}' and ${live}`,
    ],
  },
  'object: stock': {
    run: ({db, house}) => objectStock(db, house),
    // Compares with zero by inequality, so a stock that has gone below zero is read too.
    sql: ({house}) => [stockOf('material_stock', `object_id = '${house}' and own_qty <> 0`)],
  },
  'object: what came': {
    run: ({db, house}) => objectIncoming(db, house),
    sql: ({house}) => [
      `select material_id, sum(qty) from purchases p join purchase_items i on i.purchase_id = p.id where p.object_id = '${house}' and p.${live} and i.${live} group by 1`,
    ],
  },
  'object: first and last day': {
    run: ({db, house}) => objectPeriod(db, house),
    sql: ({house}) => [
      `select min(work_date), max(work_date) from outputs where object_id = '${house}' and ${live}`,
    ],
  },
  'object: reports': {
    run: ({db, house}) => [listObjectReports(db, house), reportPayments(db, house)],
    sql: ({house}) => [
      `select * from reports where object_id = '${house}' and ${live}`,
      `select amount, report_id from cash_ops where object_id = '${house}' and category = 'customer_payment' and ${live}`,
    ],
  },
  'object: changed since reported': {
    run: ({db, house}) => [changedReports(db, house), unbilledParts(db, [house])],
    // The first statement sums the work as it stands now, the second the lines stored with the
    // report. A report of 1000 whose days now hold 1200 shows up as a difference of 200 between
    // the two.
    sql: ({house}) => [
      `select r.id, sum(o.total) from reports r join outputs o on o.object_id = r.object_id and o.work_date between r.period_from and r.period_to and o.${live} where r.object_id = '${house}' group by 1`,
      `select report_id, sum(qty_fact * price_fact) from reports r join report_lines l on l.report_id = r.id where r.object_id = '${house}' group by 1`,
    ],
  },
  'object: price list': {
    run: ({db, house}) => [listObjectPrice(db, house), missingObjectWorks(db, house)],
    // The second statement finds work types that have no price on the object. In SQL, "not in"
    // gives no rows at all once the inner list holds a null, so it counts on work_type_id always
    // being set.
    sql: ({house}) => [
      `select w.id, t.name, t.unit, w.price from object_works w join work_types t on t.id = w.work_type_id where w.object_id = '${house}' and w.${live} order by t.name`,
      `select * from work_types where ${live} and id not in (select work_type_id from object_works where object_id = '${house}')`,
    ],
  },
  'report: material of the month': {
    run: ({db, house}) => periodWriteoffs(db, house, MONTH),
    // The left join keeps write-offs without an output. For those work_date is null, and coalesce
    // falls back to for_date; the others are dated by their output.
    sql: ({house}) => [
      `select w.*, m.name from writeoffs w join materials m on m.id = w.material_id left join outputs o on o.id = w.output_id where w.object_id = '${house}' and w.${live} and coalesce(work_date, for_date) between '${from}' and '${to}'`,
    ],
  },
  'journal: month': {
    run: ({db}) => getJournal(db, {kind: 'all', ...MONTH}),
    // The parts are the work, the purchases, loose write-offs, money not tied to a purchase and
    // stock moves. Each filters by the date column of its own table, as they have no common one.
    sql: () => [
      ...workOf(inMonth('work_date')),
      ...boughtBy(inMonth('doc_date')),
      stockOf('writeoffs', `output_id is null and ${inMonth('for_date')}`),
      `select * from cash_ops where purchase_id is null and ${live} and ${inMonth('op_date')}`,
      stockOf('stock_moves', inMonth('move_date')),
    ],
  },
  'journal: work of the month': {
    run: ({db}) => getJournal(db, {kind: 'output', ...MONTH}),
    sql: () => workOf(inMonth('work_date')),
  },
  'journal: material of the month': {
    run: ({db}) => getJournal(db, {kind: 'material', ...MONTH}),
    // Write-offs are read twice but never the same row: once without an output, by for_date, and
    // once through the outputs, by work_date.
    sql: () => [
      ...boughtBy(inMonth('doc_date')),
      stockOf('writeoffs', `output_id is null and ${inMonth('for_date')}`),
      `select w.*, m.name, o.work_date from outputs o join writeoffs w on w.output_id = o.id join materials m on m.id = w.material_id where o.${live} and w.${live} and ${inMonth('work_date')}`,
      stockOf('stock_moves', inMonth('move_date')),
    ],
  },
  'journal: one object': {
    run: ({db, house}) => getJournal(db, {kind: 'all', objectId: house, ...MONTH}),
    // In each condition the object comes before the month, as workOf and boughtBy give their alias
    // to the first column only.
    sql: ({house}) => [
      ...workOf(`object_id = '${house}' and ${inMonth('work_date')}`),
      ...boughtBy(`object_id = '${house}' and ${inMonth('doc_date')}`),
      stockOf(
        'writeoffs',
        `object_id = '${house}' and output_id is null and ${inMonth('for_date')}`,
      ),
    ],
  },
  'journal: worked days': {
    run: ({db}) => workedDays(db),
    sql: () => [`select distinct work_date from outputs where ${live}`],
  },
  'journal: objects': {
    run: ({db}) => journalObjects(db),
    sql: () => [`select id, name, status from objects where ${live} order by name`],
  },
  'output: list': {
    run: ({db}) => listOutputs(db),
    // Work of the same day is ordered by the time of its entry, which settles which rows make the
    // first 50 when a day is cut in two.
    sql: () => [
      `select o.*, b.name from outputs o join objects b on b.id = o.object_id where o.${live} order by work_date desc, o.created_at desc limit 50`,
    ],
  },
  'output: edited one': {
    run: books => getOutputForEdit(books.db, newestId(books, 'outputs')),
    // The id is found inside each statement, so the list can be made without asking the database
    // first.
    sql: () => [
      `select * from outputs where id = ${newest('outputs')}`,
      `select * from output_items where output_id = ${newest('outputs')}`,
      `select * from writeoffs where output_id = ${newest('outputs')}`,
    ],
  },
  'output: material by norms': {
    run({db, house}) {
      // Takes up to five priced works of the object with a quantity of 2 each. Reading the price
      // list is part of the time, while the statement below joins the norms of all the object's
      // works.
      const lines = listObjectPrice(db, house).slice(0, 5);
      return draftWriteoffs(
        db,
        lines.map(({object_work_id}) => ({object_work_id, qty: 2})),
      );
    },
    sql: ({house}) => [
      `select * from object_works w join consumption_norms n on n.work_type_id = w.work_type_id join materials m on m.id = n.material_id where w.object_id = '${house}'`,
    ],
  },
  'output: works and material used most': {
    run: ({db}) => [workFrequency(db, null, today), materialFrequency(db, null, today)],
    // With cross join, SQLite keeps the tables in the order written, so outputs and purchases are
    // narrowed by date before their lines are looked up. The first day is written out as text and
    // does not move with NOW.
    sql: () => [
      `select w.work_type_id, count(*) from outputs o cross join output_items i on i.output_id = o.id cross join object_works w on w.id = i.object_work_id where o.${live} and work_date >= '2026-01-31' group by 1`,
      `select w.material_id, count(*) from outputs o cross join writeoffs w on w.output_id = o.id where o.${live} and work_date >= '2026-01-31' group by 1`,
      `select i.material_id, count(*) from purchases p cross join purchase_items i on i.purchase_id = p.id where p.${live} and doc_date >= '2026-01-31' group by 1`,
    ],
  },
  'purchase: edited one': {
    run: books => getPurchaseForEdit(books.db, newestId(books, 'purchases')),
    sql: () => [
      `select * from purchases where id = ${newest('purchases')}`,
      `select * from purchase_items where purchase_id = ${newest('purchases')}`,
    ],
  },
  'warehouse: materials and their places': {
    run: ({db}) => [listMaterials(db), materialPlaces(db)],
    // Both kinds of stock are added up, and a place is left out when the sum is zero, even if its
    // parts are not.
    sql: () => [
      `select * from materials where ${live} order by name`,
      `select material_id, object_id, own_qty + customer_qty from material_stock where ${live} and own_qty + customer_qty <> 0`,
    ],
  },
  'warehouse: by object': {
    run: ({db}) => listWarehouseByObject(db),
    sql: () => [
      stockOf('material_stock', 'own_qty <> 0'),
      `select id, name, status from objects where ${live}`,
    ],
  },
  'warehouse: newest history': {
    run: ({db}) => getStockFeed(db, 'all', 100, TODAY),
    // Borrows the month's material list as its measure, though run asks for the newest 100 entries
    // and not for a month.
    sql: books => READS['journal: material of the month']!.sql(books),
  },
  'warehouse: feed of the month': {
    run: ({db}) => getWarehouseFeed(db, from, to),
    // An empty object_id stands for the warehouse itself, so purchases and write-offs of objects
    // stay out. Stock moves are taken whole for the month.
    sql: () => [
      ...boughtBy(`object_id is null and ${inMonth('doc_date')}`),
      stockOf('writeoffs', `output_id is null and object_id is null and ${inMonth('for_date')}`),
      stockOf('stock_moves', inMonth('move_date')),
    ],
  },
  'material: feed of the one used most': {
    run: ({db, cable}) => getMaterialFeed(db, cable),
    // Each of the three sources is cut to its own 300 newest rows, so at most 900 come back
    // however long the material has been in use.
    sql: ({cable}) => [
      `select p.*, i.qty from purchase_items i join purchases p on p.id = i.purchase_id where i.material_id = '${cable}' and i.${live} and p.${live} order by doc_date desc limit 300`,
      `select w.*, o.work_date from writeoffs w left join outputs o on o.id = w.output_id where w.material_id = '${cable}' and w.${live} order by w.created_at desc limit 300`,
      `select * from stock_moves where material_id = '${cable}' and ${live} order by move_date desc limit 300`,
    ],
  },
  'material: wear': {
    // Takes the last material of the list, which must not be empty.
    run: ({db, materials}) => reusableState(db, materials.at(-1)!),
    sql: ({materials}) => [
      `select sum(qty) from purchase_items i join purchases p on p.id = i.purchase_id where i.material_id = '${materials.at(-1)}' and i.${live} and p.${live}`,
    ],
  },
  'buy list': {
    run: ({db}) => [listOpenBuy(db), listDoneBuy(db), lowNotInList(db), openBuyCount(db)],
    // Three statements stand against four calls, as the number of open items can be had from the
    // rows of the first.
    sql: () => [
      `select * from buy_items where done_at is null and ${live} order by due_date`,
      `select * from buy_items where done_at is not null and ${live} order by done_at desc limit 10`,
      `select id from materials where stock_qty <= low_stock_threshold and ${live}`,
    ],
  },
  'money: month': {
    run: ({db}) => [getMonthSummary(db, MONTH), listCashOps(db, {period: MONTH}, 1000)],
    // slice(0, 4) keeps the sums of the month and leaves out those that run over all years.
    sql: books => [
      ...READS['home: money of the month']!.sql(books).slice(0, 4),
      `select * from cash_ops where ${live} and ${inMonth('op_date')} order by op_date desc`,
    ],
  },
  trash: {
    run: ({db}) => listTrash(db, deps),
    // The left join keeps deleted things that belong to no object; their name is then null. An
    // inner join would drop them.
    sql: () => [
      `select t.*, o.name from trash t left join objects o on o.id = t.object_id where t.created_at >= '${from}' and restored_at is null and t.${live} order by t.created_at desc`,
    ],
  },
  'price list and norms': {
    run: ({db}) => [listWorkTypes(db), listNorms(db)],
    sql: () => [
      `select * from work_types where ${live} order by name`,
      `select n.*, m.name from consumption_norms n join materials m on m.id = n.material_id where n.${live}`,
    ],
  },
  'recognition: context of a dictation': {
    run: ({db, house}) => buildVoiceContext(db, house, today),
    // The works come with the prices of this object, while materials and norms are those of the
    // whole books.
    sql: ({house}) => [
      pricesOn(house),
      KNOWN_MATERIALS,
      `select work_type_id, material_id, qty_per_unit from consumption_norms where ${live}`,
    ],
    aimMs: CONTEXT_AIM_MS,
  },
  'recognition: context of a receipt': {
    run: ({db}) => buildReceiptContext(db),
    sql: () => [KNOWN_MATERIALS],
    aimMs: CONTEXT_AIM_MS,
  },
  'recognition: context of prices': {
    run: ({db}) => buildPricesContext(db),
    sql: () => [KNOWN_WORKS],
    aimMs: CONTEXT_AIM_MS,
  },
  'recognition: context of an object price': {
    run: ({db, house}) => buildObjectPricesContext(db, house),
    sql: ({house}) => [pricesOn(house), KNOWN_WORKS],
    aimMs: CONTEXT_AIM_MS,
  },
  'recognition: context of an import': {
    run: ({db}) => buildPriceImportContext(db),
    // Both lists are read whole, so this context costs about as much as those of a receipt and of
    // prices together, under the same aim.
    sql: () => [KNOWN_WORKS, KNOWN_MATERIALS],
    aimMs: CONTEXT_AIM_MS,
  },
};
