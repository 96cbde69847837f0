import type {Href} from 'expo-router';
import type {Database} from '#/db/database';
import type {Money, Period} from '#/domain';
import {
  formatPeriod,
  formatRub,
  groupBy,
  inQuotes,
  isWorthReminding,
  kopecks,
  kopecksToInput,
  qtyWithUnit,
  sumKopecks,
} from '#/domain';
import {PERHAPS_ENTERED} from '#/domain/under-other-name';
import {draftRoute} from '#/entry/drafts/draft-route';
import {receiptSum} from '#/entry/jobs/job-texts';
import type {BuyRow} from '#/ledger/buying/buy-list';
import {listOpenBuy} from '#/ledger/buying/buy-list';
import {workByObject} from '#/ledger/bills/billed-work';
import {
  paymentNote,
  readReportsInForce,
  reportPayments,
  restToForgive,
} from '#/ledger/bills/billing';
import type {PricedWork} from '#/ledger/bills/room-prices';
import {workAtRoomPrices} from '#/ledger/bills/room-prices';
import {isActiveBrigadeObject, isBrigadeObject} from '#/ledger/crews/links';
import {workToReport} from '#/ledger/crews/potential';
import {readDismissed} from '#/ledger/dismissed-findings';
import type {Job} from '#/ledger/jobs/jobs';
import {jobContext, unheardDays, waitingReceipts} from '#/ledger/jobs/jobs';
import {customerAccounts, waitsForBill} from '#/ledger/money/home-money';
import {listCashOps} from '#/ledger/money/cash';
import {REFUND_NOTE} from '#/ledger/money/refunds';
import {owedByCustomer} from '#/ledger/money/unsettled';
import {unpricedMaterial} from '#/ledger/money/used-material';
import type {BuildingObject} from '#/ledger/objects/objects';
import {listObjects} from '#/ledger/objects/objects';
import type {OutputDraftEntry} from '#/ledger/output/draft-pool';
import {outputDraftPool} from '#/ledger/output/draft-pool';
import {elsewhereWith} from '#/ledger/stock/elsewhere';
import {objectsWithOwnStock} from '#/ledger/stock/warehouse';
import {confirmationOf} from '#/recognition/jobs/confirmation-route';
import {unbilledExpenses} from '#/reports/lines/expenses';
import {lyingMaterial} from '#/reports/lines/lying-material';
import type {NeverBilled} from '#/reports/lines/never-billed';
import {neverBilled, objectsWithOpenLines, perhapsForgotten} from '#/reports/lines/never-billed';
import {NOT_OWED, takeAsNotOwed} from '#/reports/lines/not-owed';
import {promisedWith} from '#/reports/lines/told-of-customer';
import type {ReportChange} from '#/reports/lines/report-changes';
import {billsMore, billsToMend, changeTexts} from '#/reports/lines/report-changes';
import {nextReportPeriod} from '#/reports/records/records';
import {aheadNote} from '#/reports/records/status-texts';
import type {PaidBeyond} from '#/reports/sending/price-for-all';
import {
  daysPaidForAll,
  doneForNothing,
  paidBeyond,
  payLater,
} from '#/reports/sending/price-for-all';
import {forgiveRest} from '#/reports/sending/sent-reports';

/** Something on an object that is easily forgotten once the object is out of work. */
export interface Waiting {
  /** What it is and what it comes to, in a sentence. */
  text: string;
  /** The part of the text that a list beside it may have already. */
  names?: string;
  /** Where the user deals with it. */
  way: {label: string; route: Href};
  /** What is still to be asked when he closes the object all the same. */
  afterwards?: Waiting;
  /** Another place for it. */
  otherWay?: Waiting['way'];
  /** Deals with it at once. */
  settle?: PaidBeyond['settle'];
}

/** Every place to deal with what waits, once, by what its button says. */
export const waysOn = (waiting: readonly Waiting[]): ReadonlyMap<string, Href> =>
  new Map(
    waiting.flatMap(({way, otherWay = way}) =>
      [way, otherWay].map(({label, route}) => [label, route] as const),
    ),
  );

/** Beside a list of what is left on the object that isn't named once more. */
export const waitingTexts = (waiting: readonly Waiting[], isLeftListed: boolean): string[] =>
  waiting.map(({text, names = ''}) => (isLeftListed ? text.replace(names, '') : text));

/** All that has to be dealt with on the object before it is done. */
export function whatWaits(db: Database, objectId: string, today: string): Waiting[] {
  const drafts = outputDraftPool(db, objectId);
  const wishes = listOpenBuy(db).filter(item => item.object_id === objectId);
  const never = neverBilled(db, objectId, today);
  const atPrices = workAtPrices(db, objectId);
  const perhaps = perhapsToBill(db, objectId, never);
  const notYetIn = [
    ...perhapsCharged(db, objectId, today),
    ...unposted(drafts.filter(({left}) => !left)),
    ...drafts.flatMap(({left}) => (left ? {text: `${left}.`, way: JOBS} : [])),
    ...unheard(unheardDays(db, objectId)),
    ...unbookedReceipts(db, objectId),
    ...unpriced(db, objectId),
    ...lying(db, objectId, today),
  ];
  const due = kopecks(never.due + atPrices);
  // He may yet owe for those, and nothing is given back before that is known.
  const mayOwe = perhaps.length + notYetIn.length > 0;
  const paid = paidAhead(db, objectId, {...never, due}, today, mayOwe);
  const settle =
    paid.length > 0
      ? []
      : [...payLater(db, objectId, never, today), ...doneForNothing(db, objectId, never, today)];
  return [
    // Money first: with much to name, the question ends below its fold.
    ...toBill(objectId, never).map((one, i) => (i === 0 ? {...one, settle} : one)),
    ...paid,
    ...toReport(db, objectId),
    ...perhaps,
    ...perhapsBeyondPrice(objectId, atPrices, never),
    // The same rest may be asked about as a price for everything.
    ...(paid.length > 0 ? [] : perhapsForgiven(db, objectId, never)),
    ...notYetIn,
    ...wanted(wishes),
  ];
}

const JOBS = {label: 'Открыть «Требует внимания»', route: '/jobs'} as const;

const worth = (sum: Money) => (sum > 0 ? ` на ${formatRub(sum)}` : '');

/** Spent after the last bill, or left out of it. */
function perhapsCharged(db: Database, objectId: string, today: string): Waiting[] {
  const isBilled = readReportsInForce(db, [objectId]).length > 0;
  const days = nextReportPeriod(db, objectId, today);
  if (!isBilled || !days || daysPaidForAll(db, objectId, today)) return [];
  return unbilledExpenses(db, objectId, days, [])
    .flat()
    .filter(({isOfCustomers}) => isOfCustomers)
    .map(({name, amount}) => ({
      text: `Расход ${inQuotes(name)} на ${formatRub(amount)} в отчёты не вошёл. Если за него платит заказчик, выставьте.`,
      way: reportsWay(objectId),
    }));
}

function unposted(drafts: readonly OutputDraftEntry[]): Waiting[] {
  const [draft, ...others] = drafts;
  if (!draft) return [];
  const sum = worth(sumKopecks(drafts.map(({total}) => total ?? 0)));
  return [
    {
      text: `Есть непроведённая выработка (${drafts.length})${sum} - в деньги и отчёт она не вошла.`,
      way: others.length > 0 ? JOBS : {label: 'Открыть выработку', route: draftRoute(draft)},
    },
  ];
}

function unheard(jobs: readonly Job[]): Waiting[] {
  if (jobs.length === 0) return [];
  return [{text: `Не разобраны записи голоса: ${jobs.length}.`, way: JOBS}];
}

export function unbookedReceipts(db: Database, objectId: string): Waiting[] {
  const jobs = waitingReceipts(db, objectId).filter(job => jobContext(job)?.object_id);
  const [first, ...others] = jobs;
  if (!first) return [];
  const sum = worth(sumKopecks(jobs.map(job => receiptSum(job) ?? 0)));
  const isRead = others.length === 0 && first.status === 'done';
  const way = isRead ? {label: 'Открыть чек', route: confirmationOf(first)} : JOBS;
  return [{text: `Не проведены чеки: ${jobs.length}${sum}.`, way}];
}

/** What the owner of a crew's object gives has its price with him. */
function unpriced(db: Database, objectId: string): Waiting[] {
  const lines = isBrigadeObject(db, objectId) ? [] : unpricedMaterial(db, objectId);
  if (lines.length === 0) return [];
  const cards = lines.map(line => ({...line, id: line.material_id}));
  const {material, found} = elsewhereWith(db, null, cards);
  const advice =
    found ?? `Внесите чек, иначе он не войдёт ни в маржу, ни в отчёт. ${PERHAPS_ENTERED}`;
  return [
    {
      text: `Материал ещё без цены: ${lines.map(withQty).join(', ')}. ${advice}.`,
      way: material
        ? {
            label: 'Открыть материал',
            route: {pathname: '/material/[id]', params: {id: material.id}},
          }
        : {label: 'Внести чек', route: '/receipt'},
    },
  ];
}

/** Written off on a day of a sent report, it would change what the customer may have paid already, but for a price for all. */
function lying(db: Database, objectId: string, today: string): Waiting[] {
  const open = daysPaidForAll(db, objectId, today) ?? nextReportPeriod(db, objectId, today);
  return lyingMaterial(db, objectId, open ?? {from: today, to: today});
}

type Named = Pick<BuyRow, 'name' | 'qty' | 'unit'>;

function withQty({name, qty, unit}: Named): string {
  return qty === null ? name : `${name} ${qtyWithUnit(qty, unit)}`;
}

function wishRoute(wishes: readonly BuyRow[]): Href {
  const [wish, ...others] = wishes;
  return wish && others.length === 0
    ? {pathname: '/buy/edit', params: {id: wish.id}}
    : {pathname: '/(tabs)/warehouse', params: {view: 'buy', at: String(Date.now())}};
}

function wanted(wishes: readonly BuyRow[], where = 'Ещё в списке «Купить»'): Waiting[] {
  if (wishes.length === 0) return [];
  return [
    {
      text: `${where}: ${wishes.map(withQty).join(', ')}.`,
      way: {label: 'Открыть «Купить»', route: wishRoute(wishes)},
    },
  ];
}

/** What was paid for on the spot waits for no bill. */
function toBill(objectId: string, never: NeverBilled): Waiting[] {
  const text = isWorthReminding(never.due - never.received) ? unbilledText(never) : null;
  // What a new version would bill beyond the old one was never billed.
  const others = never.changes.filter(change => !billsMore(change));
  return [...(text ? [{text, way: reportsWay(objectId)}] : []), ...toMend(objectId, others)];
}

/** A warranty call comes once the object is finished, and is ended where that is. */
function toBillAfterwards(db: Database, objectId: string, today: string): Waiting[] {
  const never = neverBilled(db, objectId, today);
  const waiting = toBill(objectId, never);
  if (waiting.length === 0 || doneForNothing(db, objectId, never, today).length === 0) {
    return waiting;
  }
  const end = never.work > 0 ? 'это сделано бесплатно' : 'заказчик за это не должен';
  const free = `Если ${end}, верните объект в работу и завершите снова: там это можно отметить.`;
  return waiting.map((one, i) => (i === 0 ? {...one, text: `${one.text} ${free}`} : one));
}

/** A crew's work, which its owner pays by report. */
function toReport(db: Database, objectId: string): Waiting[] {
  if (!isActiveBrigadeObject(db, objectId)) return [];
  const work = sumKopecks(workToReport(db, objectId).map(record => record.amount));
  if (work <= 0) return [];
  const text = `Работы на ${formatRub(work)} не вошли в отчёт заказчику: до отправки это не долг.`;
  return [{text, way: reportsWay(objectId)}];
}

function paidAhead(
  db: Database,
  objectId: string,
  never: NeverBilled,
  today: string,
  mayOwe: boolean,
): Waiting[] {
  const paid = paidBeyond(db, objectId, never, today, true);
  if (!paid) return [];
  const {settle, back, bill} = paid;
  const way = bill ? billWay(objectId, bill.id, bill) : reportsWay(objectId);
  if (!back) return [{text: paid.text, settle, way}];
  const text = [paid.text, ...paidForOther(db, objectId, back)].join(' ');
  const toReports = {text, settle, way};
  const otherWay = refundWay(objectId, back);
  const advice = `Если вернёте их заказчику, нажмите «${otherWay.label}».`;
  const withRefund = {...toReports, text: `${text} ${advice}`, otherWay};
  return [mayOwe ? {...toReports, afterwards: withRefund} : withRefund];
}

/** What he has paid beyond this object may be for another one, or a part of what he gave for both. */
function paidForOther(db: Database, objectId: string, beyond: Money): string[] {
  const other = owedByCustomer(db, objectId);
  if (!other) return [];
  const part = Math.min(beyond, other.owed);
  const [payment] = listCashOps(db, {objectId})
    .flatMap(({category, amount}) => (category === 'customer_payment' ? amount : []))
    .filter(amount => amount >= part)
    .sort((a, b) => a - b);
  const isForBoth = payment !== undefined && isWorthReminding(payment - beyond);
  const advice = isForBoth
    ? `если платил и за то, уменьшите платёж ${formatRub(payment)} на ${formatRub(part)} и внесите их туда`
    : 'если платил за то, исправьте объект в платеже';
  return [`Он должен ${formatRub(other.owed)} на «${other.name}»: ${advice}.`];
}

const refundWay = (objectId: string, sum: Money) => {
  const params = {objectId, kind: 'out', amount: kopecksToInput(sum), note: REFUND_NOTE};
  return {label: 'Внести возврат', route: {pathname: '/cash/new', params} satisfies Href};
};

/** Only the user knows whether it is billed, so he is asked once, before the object is closed. */
function perhapsToBill(
  db: Database,
  objectId: string,
  {perhaps, takenOut}: NeverBilled,
): Waiting[] {
  if (perhaps <= 0) return [];
  const out = `Из отчётов убраны строки на ${formatRub(perhaps)}.`;
  // Nothing but this reminds of what was told since the last bill.
  const promised = promisedWith(db, objectId, [...takenOut, undefined]);
  const text = [out, ...promised, 'Проверьте, не должен ли заказчик за них заплатить.'].join(' ');
  return [
    {
      text,
      way: reportsWay(objectId),
      settle: [
        {
          label: NOT_OWED,
          book: (db, deps) => takeAsNotOwed(db, perhapsForgotten(db, objectId), deps),
        },
      ],
    },
  ];
}

/** Where a bill has passed over its days, the draft of that one has asked. */
function workAtPrices(db: Database, objectId: string): Money {
  const bills = readReportsInForce(db, [objectId]);
  return sumKopecks(workAtRoomPrices(db, bills, {objectIds: [objectId]}).map(done => done.work));
}

/** Some may have been done beyond the price, and paid for on the spot. */
function perhapsBeyondPrice(
  objectId: string,
  atPrices: Money,
  {due, received}: NeverBilled,
): Waiting[] {
  if (atPrices === 0) return [];
  const beyond = kopecks(received - due);
  const paid = isWorthReminding(beyond)
    ? `, и заказчик заплатил на ${formatRub(beyond)} больше этой цены`
    : '';
  const text = `Там, где цена одна за всё, сделано ещё работ на ${formatRub(atPrices)}${paid}. Если что-то из них сверх цены, включите это в новый отчёт.`;
  return [{text, way: reportsWay(objectId)}];
}

/** Who calls again after a job at one price pays for that visit besides. */
const paidBeyondPrice = (objectId: string, done: readonly PricedWork[], never: NeverBilled) =>
  isWorthReminding(never.received - never.due)
    ? perhapsBeyondPrice(objectId, sumKopecks(done.map(({work}) => work)), never)
    : [];

/**
 * Home counts the smallest rest as owed until it is forgiven. A bill that needs a new version will have another one, and
 * a crew forgives its owner none.
 */
function perhapsForgiven(db: Database, objectId: string, never: NeverBilled): Waiting[] {
  if (isBrigadeObject(db, objectId)) return [];
  const payments = reportPayments(db, objectId);
  const bills = readReportsInForce(db, [objectId]);
  const wholeJob = sumKopecks(bills.map(({totalBilled}) => totalBilled));
  return bills.flatMap(report => {
    const {id} = report;
    const payment = payments.get(id)!;
    const rest = restToForgive(payment, wholeJob);
    if (rest === null || never.changes.some(change => change.id === id)) return [];
    const forgiven = formatRub(rest);
    return {
      text: `Отчёт за ${formatPeriod(report)}: ${paymentNote(payment)}. Если ${forgiven} простили, нажмите «Простить», и долга не будет.`,
      way: billWay(objectId, id, report),
      settle: [
        {label: `Простить ${forgiven}`, book: (books, deps) => forgiveRest(books, id, deps)},
      ],
    };
  });
}

const reportsWay = (objectId: string) => ({
  label: 'Открыть отчёты',
  route: {pathname: '/report/[objectId]', params: {objectId}} satisfies Href,
});

/** Each bill has a button of its own. */
const billWay = (objectId: string, id: string, period: Period) => ({
  label: `Открыть отчёт за ${formatPeriod(period)}`,
  route: {pathname: '/report/[objectId]/[id]', params: {objectId, id}} satisfies Href,
});

export function unbilledText(never: NeverBilled): string | null {
  const {work, material, due, received, versions, next, ahead} = never;
  const named = [
    ...(work > 0 ? [`работы на ${formatRub(work)}`] : []),
    ...(material > 0 ? [`материал на ${formatRub(material)}`] : []),
  ];
  if (named.length === 0) return null;
  const paidAhead = received - (due - work - material);
  const paid = paidAhead > 0 ? ` Из этого уже получено ${formatRub(paidAhead)}.` : '';
  const missing = [
    ...(next ? ['новый отчёт'] : []),
    ...versions.map(period => `новую версию отчёта за ${formatPeriod(period)}`),
  ];
  const advice = missing.length > 0 ? ` Отправьте ${missing.join(' и ')}.` : '';
  const wait = ahead ? ` ${aheadNote(ahead)}` : '';
  return `Заказчику не выставлено: ${named.join(', ')}.${paid}${advice}${wait}`;
}

/** Until a new version goes out, the customer owes what the old one says. */
function toMend(objectId: string, changes: readonly ReportChange[]): Waiting[] {
  return changes.map(change => {
    const {title, note} = changeTexts(change);
    return {text: `${title}. ${note}`, way: billWay(objectId, change.id, change.period)};
  });
}

export interface LeftBehind {
  /** By what it is hidden; another sum makes another key. */
  key: string;
  /** The object. */
  title: string;
  note: string;
  route: Href;
}

const leftOn = ({id, name: title}: BuildingObject, waiting: readonly Waiting[]): LeftBehind[] =>
  waiting.map(({text: note, way: {route}}) => ({key: `${id}:${note}`, title, note, route}));

/**
 * What has stayed behind on objects that are out of work, and the user hasn't hidden; begun records stand in
 * lists of their own.
 */
export function leftBehind(db: Database, today: string): LeftBehind[] {
  const closed = listObjects(db, ['done', 'archived']);
  if (closed.length === 0) return [];
  const wishes = groupBy(listOpenBuy(db), item => item.object_id);
  const reports = readReportsInForce(db);
  const work = workByObject(db, reports);
  const accounts = customerAccounts(db, reports, work);
  const isPaidAhead = (id: string) => {
    const account = accounts.get(id);
    return account !== undefined && isWorthReminding(account.received - account.due);
  };
  const hasOpenLines = new Set(objectsWithOpenLines(db, isPaidAhead));
  // To work out what was never billed takes too long for every object of ten years.
  const isLookedAt = (id: string) =>
    hasOpenLines.has(id) || work.get(id)!.unrecorded > 0 || waitsForBill(accounts.get(id)!);
  const paidAheadOn = closed.flatMap(({id}) => (isPaidAhead(id) ? id : []));
  const atPrices = groupBy(
    workAtRoomPrices(db, reports, {objectIds: paidAheadOn}),
    done => done.object,
  );
  const hasStock = new Set(objectsWithOwnStock(db));
  const hidden = readDismissed(db);
  const left = closed.flatMap(object => {
    const {id} = object;
    return leftOn(object, [
      ...wanted(wishes.get(id) ?? [], 'Купить'),
      ...(isLookedAt(id) ? toBillAfterwards(db, id, today) : []),
      ...(atPrices.has(id)
        ? paidBeyondPrice(id, atPrices.get(id)!, neverBilled(db, id, today))
        : []),
      // Its receipt may have come late.
      ...(hasStock.has(id) ? lying(db, id, today) : []),
    ]);
  });
  return left.filter(({key}) => !hidden.includes(key));
}

/** The bills of objects in work that wait for a new version or are one too many. */
export function changedBills(db: Database): LeftBehind[] {
  return listObjects(db).flatMap(object =>
    leftOn(object, toMend(object.id, billsToMend(db, object.id))),
  );
}
