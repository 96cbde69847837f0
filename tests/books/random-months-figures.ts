import {auditFindings} from '#/assistant/audit/audit-data';
import type {Database} from '#/db/database';
import {groupBy, roundQty} from '#/domain';
import type {ObjectCardData} from '#/entry/object/object-card-data';
import {readObjectCard} from '#/entry/object/object-card-data';
import {changedBills, leftBehind, whatWaits} from '#/entry/object/what-waits';
import {listOpenBuy, lowNotInList} from '#/ledger/buying/buy-list';
import {collectInsights} from '#/notify/insights';
import {readMaterialCard} from '#/entry/material/material-card';
import {listMaterials} from '#/ledger/stock/materials';
import {listWarehouseByObject} from '#/ledger/stock/warehouse';
import {storedLines} from '#/ledger/bills/stored-lines';
import {linesToBill, neverBilled} from '#/reports/lines/never-billed';
import {sentPeriods} from '#/reports/records/records';
import {readHomeFigures, readLooseEnds, withLooseEnds} from '#/shell/home/home-figures';
import type {Books} from './random-months-entries';
import {MATERIALS, SITES, today, WORKS} from './random-months-entries';

/** All bills of the object as if they were one: a mended day may stand in another. */
function billedOn(db: Database, site: string): unknown[] {
  const lines = sentPeriods(db, site).flatMap(({id}) => storedLines(db, id));
  // One that named no room stays as it is, whatever room its work is given.
  const subjects = groupBy(lines, line =>
    [line.source_id, line.price_billed, line.price_fact].join(),
  );
  return Array.from(subjects, ([subject, same]) => [
    subject,
    roundQty(same.reduce((sum, line) => sum + line.qty_fact, 0)),
    roundQty(same.reduce((sum, line) => sum + line.qty_billed, 0)),
  ]).filter(([, recorded, billed]) => recorded || billed);
}

/** Another version of a bill is owed from another day on, which is what reminders of it go by, too. */
const cardOf = ({feed, overdue: _, ...card}: ObjectCardData) => ({
  ...card,
  feed: feed.flatMap(({date, events}) =>
    events.flatMap(event => (event.kind === 'report' ? [] : {date, event})),
  ),
});

const inOneOrder = (values: readonly unknown[]) =>
  values
    .map(value => [JSON.stringify(value), value] as const)
    .sort(([a], [b]) => (a < b ? -1 : 1))
    .map(([, value]) => value);

/** All that the screens show, without ids and the moments of entry. */
export function figuresOf(books: Books): object {
  const {db, deps, sites, materials, works} = books;
  const now = new Date(deps.now());
  const day = today(books);
  const names = new Map([
    ...sites.map((id, i) => [id, SITES[i]!] as const),
    ...materials.map((id, i) => [id, MATERIALS[i]!.name] as const),
    ...works.map((id, i) => [id, WORKS[i]!.name] as const),
    ...sites.flatMap((_, site) =>
      works.map(
        (_, work) => [books.lineOf(site, work), `${SITES[site]}: ${WORKS[work]!.name}`] as const,
      ),
    ),
  ]);
  const ends = readLooseEnds(db, now);
  const figures = {
    home: {...withLooseEnds(readHomeFigures(db, now), ends), overdue: null},
    ends,
    sites: sites.map(id => ({
      card: cardOf(readObjectCard(db, id, now)!),
      // The same work may stand in two bills, or in one that was agreed by word: each asks about a rest of its own.
      waits: whatWaits(db, id, day).filter(
        ({text}) => !/^(Отчёт за|Заказчик заплатил) /.test(text),
      ),
      billed: billedOn(db, id),
      next: linesToBill(db, id, neverBilled(db, id, day).next),
    })),
    leftBehind: leftBehind(db, day),
    changedBills: changedBills(db),
    warehouse: listWarehouseByObject(db),
    materials: listMaterials(db),
    buy: listOpenBuy(db),
    low: lowNotInList(db),
    findings: auditFindings(db),
    insights: collectInsights(db, now).filter(({kind}) => kind !== 'customer_debt'),
    cards: materials.map(id => readMaterialCard(db, id)),
  };
  return JSON.parse(
    JSON.stringify(figures, (key, value: unknown) => {
      if (key === 'way' || key === 'route') return undefined;
      return value instanceof Map || value instanceof Set ? Array.from<unknown>(value) : value;
    }),
    (_, value: unknown) => {
      if (Array.isArray(value)) return inOneOrder(value);
      if (typeof value !== 'string') return value;
      return value
        .replace(/[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f-]{22}/g, id => names.get(id) ?? 'id')
        .replace(/\d{4}-\d\d-\d\dT[\d:.]+Z/g, 'moment');
    },
  ) as object;
}
