import type {Database} from '#/db/database';
import type {Money} from '#/domain';
import {
  daysOutside,
  debtAfterWork,
  formatMonth,
  formatRub,
  groupBy,
  kopecks,
  monthPeriod,
  openDebts,
  sumKopecks,
  toIsoDate,
} from '#/domain';
import {readReportsInForce} from '#/ledger/bills/billing';
import {unbilledMaterial} from '#/ledger/bills/material-lines';
import type {HomeMoney, ObjectBalance, ZeroCostGroup} from '#/ledger/money/home-money';
import {
  getHomeMoney,
  objectBalances,
  periodMoney,
  zeroCostWriteoffs,
} from '#/ledger/money/home-money';
import {overdueDebt} from '#/ledger/money/overdue-debt';
import {getObjectsFinance} from '#/ledger/objects/object-finance';
import {listObjects} from '#/ledger/objects/objects';
import type {StatCell} from '#/ui/kit/StatGrid';
import {compareCaption, share} from '#/ui/numbers/money-text';

export interface HomeFigures {
  month: string;
  money: HomeMoney;
  /** How the margin compares with that of the month before. */
  comparison: string | null;
  /** Of every live object, also those that are done. */
  balances: ReadonlyMap<string, ObjectBalance>;
  overdue: boolean;
  /** Those in work. */
  objects: {id: string; name: string; margin: Money; debt: Money}[];
}

/** What is seldom there, and takes reading all the years to find. */
interface LooseEnds {
  /** Work that no report bills, on any object, and what bills will add to it where it was paid ahead. */
  unbilled: {id: string; work: Money; added: Money}[];
  zeroCost: ZeroCostGroup[];
  /** Of the month, on the objects in work: it lowers the month's margin until a report charges it. */
  materialToBill: Money;
}

export const NO_LOOSE_ENDS: LooseEnds = {unbilled: [], zeroCost: [], materialToBill: 0};

/** Unbilled work is that of the objects in work; `withLooseEnds` adds the others'. */
export function readHomeFigures(db: Database, now: Date): HomeFigures {
  const reports = readReportsInForce(db);
  const active = listObjects(db);
  const inWork = active.map(object => object.id);
  const finances = getObjectsFinance(db, inWork);
  const balances = objectBalances(db, reports, finances);
  const before = new Date(now.getFullYear(), now.getMonth() - 1, 1);
  const [month, monthBefore] = [monthPeriod(now), monthPeriod(before)];
  const money = getHomeMoney(db, month, reports, balances);
  const marginBefore = periodMoney(db, monthBefore, reports).margin;
  // Until its last day a month can have surpassed a whole one, but not fallen short of it.
  const isComparable =
    toIsoDate(now) === month.to || (marginBefore > 0 && money.margin >= marginBefore);
  return {
    month: formatMonth(now),
    money,
    comparison: isComparable ? compareCaption(money.margin, marginBefore, before.getMonth()) : null,
    balances,
    overdue: overdueDebt(db, now, null, balances),
    objects: active.map(({id, name}) => {
      const {margin, debt} = finances.get(id)!;
      return {id, name, margin, debt};
    }),
  };
}

export function readLooseEnds(db: Database, now: Date): LooseEnds {
  const reports = readReportsInForce(db);
  const billed = groupBy(reports, report => report.objectId);
  const balances = objectBalances(db, reports);
  const own = listObjects(db).filter(({id}) => !balances.get(id)!.owner);
  const [before] = daysOutside([monthPeriod(now)]);
  return {
    unbilled: [...balances].flatMap(([id, {unbilled: work, added}]) =>
      work === 0 && added === 0 ? [] : {id, work, added},
    ),
    zeroCost: zeroCostWriteoffs(db),
    materialToBill: sumKopecks(
      own.map(({id}) => unbilledMaterial(db, id, [before!, ...(billed.get(id) ?? [])])),
    ),
  };
}

/** The figures with the unbilled work of objects that are no longer in work. */
export function withLooseEnds(figures: HomeFigures, {unbilled}: LooseEnds): HomeFigures {
  const inWork = new Set(figures.objects.map(object => object.id));
  const left = unbilled.filter(({id}) => figures.balances.has(id) && !inWork.has(id));
  if (left.length === 0) return figures;
  const balances = new Map(figures.balances);
  for (const {id, work, added} of left) {
    const balance = balances.get(id)!;
    const toBill = kopecks(work + added);
    const debt = balance.owner ? balance.debt : debtAfterWork(balance.debt, toBill);
    const due = kopecks(balance.due + work);
    balances.set(id, {...balance, debt, unbilled: work, added, due});
  }
  const own = left.flatMap(({id, work}) => (balances.get(id)!.owner ? [] : work));
  const money = {
    ...figures.money,
    ...openDebts([...balances.values()]),
    unbilled: sumKopecks([figures.money.unbilled, ...own]),
  };
  return {...figures, balances, money};
}

/** The grid under the month's margin; `openDebts` leads to the objects. */
export function homeCells(
  {revenue, material, consumables, owed, openAdvances}: HomeMoney,
  overdue: boolean,
  openDebts: () => void,
): StatCell[] {
  const spent = material + consumables;
  const percent = Math.round(share(spent, revenue) * 100);
  const cells: StatCell[] = [
    {label: 'выручка', value: formatRub(revenue), tone: revenue > 0 ? 'plus' : 'neutral'},
    {label: `материал списан · ${percent}\u00a0%`, ...outgoing(spent)},
    {
      label: overdue ? 'заказчики должны · есть просрочка' : 'заказчики должны',
      value: formatRub(owed),
      tone: owed === 0 ? 'neutral' : overdue ? 'minus' : 'plus',
      onPress: openDebts,
    },
  ];
  if (openAdvances > 0) {
    cells.push({label: 'мы должны (аванс)', ...outgoing(openAdvances), onPress: openDebts});
  }
  return cells;
}

function outgoing(amount: Money): Pick<StatCell, 'value' | 'tone'> {
  return amount > 0
    ? {value: `−${formatRub(amount)}`, tone: 'minus'}
    : {value: formatRub(amount), tone: 'neutral'};
}

/** What the month's margin is made of. */
export function marginParts(money: HomeMoney): {label: string; value: string}[] {
  const {billedExtra, billedMaterial, unbilled, consumables, labor} = money;
  const {brigadePending, brigadeToReport} = money;
  const parts: [label: string, amount: Money, isShown: boolean][] = [
    ['работы за месяц (по факту)', money.earned, true],
    ['+ наценка и правки по отчётам', billedExtra, billedExtra > 0],
    ['− скидки и правки по отчётам', -billedExtra, billedExtra < 0],
    ['+ материал, проданный заказчику', billedMaterial, billedMaterial > 0],
    ['сделано без отчёта (все объекты) - ещё не долг', unbilled, unbilled > 0],
    ['бригады: ожидает приёмки владельцем - ещё не долг', brigadePending, brigadePending > 0],
    ['бригады: принято, ждёт вашего отчёта - ещё не долг', brigadeToReport, brigadeToReport > 0],
    ['− материал (закупочная цена списанного)', money.material, true],
    ['− расходка (суммой)', consumables, consumables > 0],
    ['− бригадам (труд, по принятым записям)', labor, labor > 0],
  ];
  return parts
    .filter(([, , isShown]) => isShown)
    .map(([label, amount]) => ({label, value: formatRub(amount)}));
}
