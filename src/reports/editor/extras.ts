import {and, between, desc, eq, isNull} from 'drizzle-orm';
import {ReportExtrasSchema} from '#/content/pack-formats';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {jsonList} from '#/db/json-list';
import {cashOps, outputs} from '#/db/schema/ledger';
import {contentPacks} from '#/db/schema/records';
import {getSetting, setJsonSetting} from '#/db/settings';
import {storedJson} from '#/db/stored-json';
import type {Money, Period, ReportLine} from '#/domain';
import {formatRub, isWorthReminding, kopecks, lineAmount, sentTotal} from '#/domain';
import {reportPayments} from '#/ledger/bills/billing';
import {amountToStore} from '#/ledger/limits';
import {isCustomerPayment, receivedByObject} from '#/ledger/money/cash';
import {isToldAsAdvance} from '#/ledger/money/refunds';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {getObject} from '#/ledger/objects/objects';

/** A charge beyond the books, such as delivery, as the user last billed it. */
interface RememberedExtra {
  name: string;
  unit: string;
  price: Money;
  /** Of the material, for one that follows it. */
  percent?: number | null;
}

export interface ExtraChoice {
  name: string;
  unit: string;
  mode: 'fixed' | 'percent_materials';
  price: Money | null;
  /** Of the material in the report. */
  percent: number | null;
  /** Billed before, as opposed to a proposal of the app. */
  mine: boolean;
}

const REMEMBERED = 'report_extras_mine';
const MOST_REMEMBERED = 12;

function isExtra(stored: unknown): stored is RememberedExtra {
  const {name, unit, price, percent} = (stored ?? {}) as Partial<RememberedExtra>;
  return (
    typeof name === 'string' &&
    typeof unit === 'string' &&
    (percent === undefined || typeof percent === 'number') &&
    typeof price === 'number' &&
    Number.isInteger(price) &&
    price >= 0
  );
}

/** The last billed first. */
function readMine(db: Database): RememberedExtra[] {
  return jsonList(getSetting(db, REMEMBERED)).filter(isExtra);
}

const lineKey = ({name, unit}: Pick<RememberedExtra, 'name' | 'unit'>) =>
  [name.trim().toLowerCase(), unit.trim()].join('\0');

function proposedExtras(db: Database) {
  const pack = db
    .select({payload: contentPacks.payload_json})
    .from(contentPacks)
    .where(and(eq(contentPacks.kind, 'report_extras'), isNull(contentPacks.deleted_at)))
    .get();
  return ReportExtrasSchema.safeParse(storedJson(pack?.payload)).data?.items ?? [];
}

/** The user's own lines, then the app's proposals that are none of them. A price hides no percent. */
export function listExtraChoices(db: Database): ExtraChoice[] {
  const mine = readMine(db).map(({name, unit, price, percent}): ExtraChoice => {
    const own = {name, unit, mine: true};
    return percent
      ? {...own, mode: 'percent_materials', price: null, percent}
      : {...own, mode: 'fixed', price, percent: null};
  });
  return [
    ...mine,
    ...proposedExtras(db)
      .filter(
        item =>
          !mine.some(
            own =>
              lineKey(own) === lineKey(item) &&
              (item.mode === 'fixed' || own.mode === 'percent_materials'),
          ),
      )
      .map(({name, unit, mode, price = null, percent = null}) => ({
        name,
        unit,
        mode,
        price,
        percent,
        mine: false,
      })),
  ];
}

export function rememberExtra(db: Database, extra: RememberedExtra, deps: ServiceDeps): void {
  const latest = {
    name: extra.name.trim(),
    unit: extra.unit.trim(),
    price: amountToStore(extra.price),
    ...(extra.percent && {percent: extra.percent}),
  };
  const others = readMine(db).filter(own => lineKey(own) !== lineKey(latest));
  const kept = [latest, ...others].slice(0, MOST_REMEMBERED);
  setJsonSetting(db, REMEMBERED, kept, deps);
}

/** While work goes on, more is an advance. */
const LARGEST_ROUNDING = 1 / 2;

/** What the customer has paid, by the end of this day or by now, beyond the bills that he was sent. */
export function paidBeyondBills(db: Database, objectId: string, day?: string): Money {
  const {billedParts} = getObjectFinance(db, objectId);
  const received = receivedByObject(db, [objectId], day).get(objectId) ?? 0;
  return kopecks(received - sentTotal(billedParts));
}

/**
 * What comes off a bill: that part of it which the customer has paid, and what he has paid beyond his bills. Nothing
 * while another one is open, for only he knows which of them he paid, unless this one has told him so already.
 */
export function alreadyPaid(db: Database, {id, object_id}: {id: string; object_id: string}): Money {
  const {billed, paid, told} = reportPayments(db, object_id).get(id)!;
  const beyond = paidBeyondBills(db, object_id);
  const isAnotherOpen = isWorthReminding(kopecks(paid - billed - beyond));
  return isAnotherOpen && !told ? 0 : kopecks(paid + Math.max(0, beyond));
}

/** What the customer has paid on the object in these days, the latest first. */
export const paymentsIn = (db: Database, objectId: string, {from, to}: Period) =>
  db
    .select()
    .from(cashOps)
    .where(
      and(isCustomerPayment, eq(cashOps.object_id, objectId), between(cashOps.op_date, from, to)),
    )
    .orderBy(desc(cashOps.op_date), desc(cashOps.created_at))
    .all();

/** Whether the customer pays for no work to come: the object is finished, or each visit was paid on its day. */
export function isJobOver(db: Database, objectId: string, period: Period): boolean {
  if (getObject(db, objectId)?.status !== 'active') return true;
  const {work_date: day, object_id, deleted_at} = outputs;
  const visits = db
    .selectDistinct({day})
    .from(outputs)
    .where(and(eq(object_id, objectId), isNull(deleted_at), between(day, period.from, period.to)))
    .all();
  const payments = paymentsIn(db, objectId, period).filter(op => !isToldAsAdvance(op));
  const paidOn = new Set(payments.map(({op_date}) => op_date));
  return visits.length > 0 && visits.every(visit => paidOn.has(visit.day));
}

/** How much of that is more than this bill: on the doorstep a price is rounded up, and nobody gives change. */
export function roundedUp(paid: Money, billed: Money, isOver = false): Money {
  const beyond = kopecks(paid - billed);
  const isPrice = isOver ? billed > 0 : beyond <= billed * LARGEST_ROUNDING;
  return isWorthReminding(beyond) && isPrice ? beyond : 0;
}

interface PaidBill {
  paid: Money;
  billed: Money;
  /** As `isJobOver` has it. */
  isOver: boolean;
  paidOn?: string;
}

/** The same without what he has called an advance: as long as work goes on, it is one. */
export function paidAsPrice(
  db: Database,
  objectId: string,
  {paid, billed, isOver, paidOn = '9999-12-31'}: PaidBill,
): Money {
  const beyond = roundedUp(paid, billed, isOver);
  if (isOver || beyond === 0) return beyond;
  let rest = beyond;
  for (const payment of paymentsIn(db, objectId, {from: '0001-01-01', to: paidOn})) {
    if (rest <= 0) break;
    if (isToldAsAdvance(payment)) return 0;
    rest -= payment.amount;
  }
  return beyond;
}

/** What the customer has paid comes off his debt by itself; a line of it would lower the bill as well. */
export function countedAlready(
  db: Database,
  objectId: string,
  {name, qty_billed, price_billed}: ReportLine,
): string[] {
  const taken = kopecks(-lineAmount(qty_billed, price_billed));
  const received = receivedByObject(db, [objectId]).get(objectId) ?? 0;
  if (taken <= 0 || taken > received || /скидк/i.test(name)) return [];
  return [
    `Заказчик заплатил ${formatRub(received)}, и в его долге это учтено. Если «${name}» - из этих денег, строка вычтет ${formatRub(taken)} второй раз. Сколько осталось, напишет кнопка «Собрать» в карточке «Текст для заказчика».`,
  ];
}
