/*
 * Gathers what is recorded about an object into a list of titled tables: key figures first, then
 * work, materials, cash and reports. The tables are filled inside one transaction and hold plain
 * texts and numbers, so the PDF page and the workbook draw the same data without reading the
 * database again. Cash operations are read once and feed both the key figures and the cash table.
 * The order of the tables is more than looks, because the workbook treats the first one as the
 * overview.
 */
import {and, asc, eq, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import {cashOps} from '#/db/schema/ledger';
import type {CashKind} from '#/domain';
import {capitalized, sentTotal, sumKopecks} from '#/domain';
import {isBrigadeObject} from '#/ledger/crews/links';
import {CASH_KIND_LABEL, cashCategoryLabel, OBJECT_STATUS_LABEL} from '#/ledger/labels';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import type {BuildingObject} from '#/ledger/objects/objects';
import {getObject} from '#/ledger/objects/objects';
import {cleanedName} from '#/reports/documents/file-names';
import {listObjectReports} from '#/reports/list/object-reports';
import {REPORT_STATUS} from '#/reports/records/status-texts';
import {
  moveTable,
  purchaseTable,
  reusableTable,
  stockTable,
  writeoffTable,
} from './material-tables';
import type {CellValue, SummaryTable} from './summary-table';
import {dayText, momentDayText, rubles, summaryTable} from './summary-table';
import {workTables} from './work-tables';

/** All that the books hold about an object, for its contractor only: costs and margin are in it. */
export interface ObjectSummary {
  name: string;
  /** The moment at which the books were like this. */
  at: string;
  tables: SummaryTable[];
}

/**
 * An unknown object ends in a DomainError before any table is built. `at` is not compared with the
 * data: the caller gives it, and it comes back unchanged.
 */
export function buildObjectSummary(db: Database, objectId: string, at: string): ObjectSummary {
  // The helpers get `tx`, not `db`: read outside the transaction, a table could show another state
  // than the one the key figures were taken from.
  return db.transaction(tx => {
    const object = getObject(tx, objectId);
    if (!object) throw new DomainError('Объект не найден');
    const cash = cashOpsOf(tx, objectId);
    const tables = [
      figuresTable(tx, object, cash),
      ...workTables(tx, objectId),
      purchaseTable(tx, objectId),
      writeoffTable(tx, objectId),
      stockTable(tx, objectId),
      moveTable(tx, objectId),
      reusableTable(tx, objectId),
      cashTable(cash),
      reportTable(tx, objectId),
    ];
    return {name: object.name, at, tables};
  });
}

/** The name of the file without its ending; no two summaries share one. */
export function summaryFileBase({name, at}: ObjectSummary): string {
  // Keeps just the digits of the moment, so 2024-05-07T08:09:10.123Z ends the name as
  // 20240507080910123. The name is as fine as `at` itself.
  return `Сводка_${cleanedName(name, 40)}_${at.replace(/\D/g, '')}`;
}

type CashOps = ReturnType<typeof cashOpsOf>;

/**
 * A deleted operation keeps its row with `deleted_at` filled and is left out here. The id settles
 * the order within a date, so repeated summaries list the operations alike.
 */
function cashOpsOf(db: Database, objectId: string) {
  return db
    .select()
    .from(cashOps)
    .where(and(eq(cashOps.object_id, objectId), isNull(cashOps.deleted_at)))
    .orderBy(asc(cashOps.op_date), asc(cashOps.id))
    .all();
}

function figuresTable(db: Database, object: BuildingObject, cash: CashOps): SummaryTable {
  const finance = getObjectFinance(db, object.id);
  const {billedParts} = finance;
  // A crew member's report counts only once the owner has accepted it.
  const ofOwner = isBrigadeObject(db, object.id);
  // Adds up kopecks over the same operations that the cash table lists, so the two ДДС totals
  // agree with its rows.
  const flow = (kind: CashKind) =>
    sumKopecks(cash.filter(op => op.kind === kind).map(({amount}) => amount));
  const texts: CellValue[][] = [
    ['Объект', object.name],
    ['Заказчик', object.customer_name],
    ['Адрес', object.address],
    ['Статус', OBJECT_STATUS_LABEL[object.status]],
    ['Начало по договору', dayText(object.start_date)],
    ['Окончание по договору', dayText(object.end_date)],
  ];
  // Still in kopecks; `rubles` is applied when the rows are put together. The unrecorded part has
  // a minus and appears just when there is one: 150000 kopecks become -1500, while 0 adds no row.
  const sums: [string, number][] = [
    ['Выполнено работ по факту', finance.earned],
    ['Выручка (отчёты и невыставленный факт)', finance.billed],
    [ofOwner ? 'Принято заказчиком по отчётам' : 'Отправлено заказчику', sentTotal(billedParts)],
    [ofOwner ? 'Заказчик ещё не принял' : 'Сделано без отчёта', finance.unbilled],
    ...(billedParts.unrecorded > 0
      ? [['Есть в отчётах, но уже не в учёте', -billedParts.unrecorded] as [string, number]]
      : []),
    ['Себестоимость списаний и использования', finance.material],
    ['Бригадам (труд, по принятым записям)', finance.labor],
    ['Маржа по правилам приложения', finance.margin],
    ['Получено от заказчика', finance.received],
    ['Долг заказчика (минус - аванс)', finance.debt],
    ['Все поступления ДДС', flow('in')],
    ['Все расходы ДДС', flow('out')],
  ];
  // Two sorts of rows share three columns: a text row gets null as its sum, a figure gets null as
  // its text, and so the cells stay under their titles.
  return summaryTable('Сводка', {Показатель: 'text', Значение: 'text', 'Сумма, ₽': 'money'}, [
    ...texts.map(row => [...row, null]),
    ...sums.map(([title, sum]) => [title, null, rubles(sum)]),
    [
      'Назначение',
      'Внутренняя сводка за всё время. Содержит себестоимость и маржу. Закупки и ДДС - разные представления, их нельзя складывать как расходы.',
      null,
    ],
  ]);
}

function cashTable(cash: CashOps): SummaryTable {
  return summaryTable(
    'Деньги',
    {Дата: 'text', Движение: 'text', Категория: 'text', 'Сумма, ₽': 'money', Примечание: 'text'},
    cash.map(({op_date, kind, category, amount, note}) => [
      dayText(op_date),
      CASH_KIND_LABEL[kind],
      cashCategoryLabel(category),
      rubles(amount),
      note,
    ]),
  );
}

function reportTable(db: Database, objectId: string): SummaryTable {
  return summaryTable(
    'Отчёты',
    {
      'Период с': 'text',
      'Период по': 'text',
      Статус: 'text',
      'Выставлено, ₽': 'money',
      'Оплачено, ₽': 'money',
      Отправлен: 'text',
      Принят: 'text',
    },
    listObjectReports(db, objectId).map(({period, status, billed, paid, at, accepted_at}) => {
      // For a draft the billed sum and the sending date stay empty, so that a working figure is
      // not taken for a bill. The paid sum is shown in any status.
      const isDraft = status === 'draft';
      return [
        dayText(period.from),
        dayText(period.to),
        capitalized(REPORT_STATUS[status]),
        isDraft ? null : rubles(billed),
        rubles(paid),
        isDraft ? '' : momentDayText(at),
        momentDayText(accepted_at),
      ];
    }),
  );
}
