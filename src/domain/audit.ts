/*
 * Turns the collected books into a list of findings for the user. runAudit passes each part of the
 * data to its own rule, joins the results and sorts them by severity. Most selection by date or
 * record happens before the data gets here; the rules here filter by price and surplus and
 * otherwise word what they're given. A finding carries a fix that can be applied, a target screen
 * to open, or both. Ids are built from the content of the finding, so the same trouble gets the
 * same id on the next run.
 */
import {duplicates, pairKey} from './audit-names';
import {purchaseErrors, unlikelyAmount} from './audit-purchases';
import type {AuditData, AuditFinding, RefundEntry, RepeatedEntry} from './audit-records';
import {materialTwins, negativeStock} from './audit-stock';
import {formatDate} from './dates';
import type {Money} from './money';
import {sumKopecks, wholeRubles} from './money';
import {isWorthReminding} from './object-finance';
import {plural} from './plural';
import {perUnit} from './quantity';

/** An object price this much below the default one is worth a look. */
const OBJECT_PRICE_BELOW = 0.2;

/**
 * A severity's place in this list is its rank in the sort of runAudit, so reordering it reorders
 * the findings.
 */
const SEVERITIES: AuditFinding['severity'][] = ['error', 'warn', 'info'];

/** Errors first, then warnings, then notes. */
export function runAudit(data: AuditData): AuditFinding[] {
  // Within one severity the findings keep the order of these lines, because the sort is stable.
  // Moving a line changes what the user sees first.
  const findings = [
    ...materialTwins(data.materials),
    ...workTwins(data.workTypes),
    ...data.objectTwins.map(objectTwin),
    ...negativeStock(data),
    ...purchaseErrors(data),
    ...data.unlikelyAmounts.map(unlikelyAmount),
    ...outputsWithoutWriteoff(data.outputs),
    ...writeoffsWithoutOutput(data.manualWriteoffs),
    ...lowObjectPrices(data.objectPrices),
    ...data.refunds.map(refundAsExpense),
    ...overpaidObjects(data),
    ...zeroCostWriteoffs(data.zeroCost),
    ...data.repeated.map(repeatedEntry),
  ];
  // Sorting in place touches only the array built above, not the lists in data.
  return findings.sort((a, b) => SEVERITIES.indexOf(a.severity) - SEVERITIES.indexOf(b.severity));
}

function workTwins(workTypes: AuditData['workTypes']): AuditFinding[] {
  // The first of each pair is the work that stays: its name and unit are used in the text, and the
  // fix keeps its id. Both prices are shown, since they may differ and the user should see that
  // before merging.
  return duplicates(workTypes).map(([kept, other]) => ({
    id: `dup-work:${pairKey(kept, other)}`,
    kind: 'duplicate_work',
    severity: 'warn',
    title: `Задвоена работа «${kept.name}»`,
    detail: `В прайсе две одинаковые работы (${wholeRubles(kept.default_price)} и ${wholeRubles(other.default_price)} за ${kept.unit}). Объединю: объекты и нормы перейдут на «${kept.name}».`,
    fix: {op: 'merge_work_types', keep: kept.id, drop: other.id},
  }));
}

/**
 * There is no fix to apply here, just advice to follow by hand and a target that opens the object.
 */
function objectTwin({id, name, date}: AuditData['objectTwins'][number]): AuditFinding {
  return {
    id: `dup-obj:${id}`,
    kind: 'duplicate_object',
    severity: 'warn',
    title: `Похоже, объект «${name}» заведён дважды`,
    detail: `Второй - от ${formatDate(date)}. Завели с двух устройств? Дайте второму другое название, в каждой его записи выберите первый, материал переместите, а пустой удалите.`,
    target: {screen: 'object', id},
  };
}

function outputsWithoutWriteoff(outputs: AuditData['outputs']): AuditFinding[] {
  // Every output passed in becomes a finding. Whether it has norms and lacks a write-off must be
  // settled before the list gets here.
  return outputs.map(({id, object_id, object_name, work_date}) => ({
    id: `noWo:${id}`,
    kind: 'output_without_writeoff',
    severity: 'info',
    title: `Выработка без списания · ${object_name}, ${formatDate(work_date)}`,
    detail:
      'У работ есть нормы расхода, а материал не списан. Если материал был - поправьте выработку.',
    target: {screen: 'output', id, object_id},
  }));
}

/** For a day whose work the user has not forgotten. */
export function forgottenWorkId({object_id, date}: {object_id: string; date: string}): string {
  // The id rests on the object and the day because there is no output record whose id could be
  // used. All write-offs of one object on one day therefore share it.
  return `woNoOut:${object_id}:${date}`;
}

function writeoffsWithoutOutput(days: AuditData['manualWriteoffs']): AuditFinding[] {
  // The target carries the object and the date so that the missing output can be entered for that
  // very day.
  return days.map(({object_id, object_name, date}) => ({
    id: forgottenWorkId({object_id, date}),
    kind: 'writeoff_without_output',
    severity: 'info',
    title: `Списание без выработки · ${object_name}, ${formatDate(date)}`,
    detail: 'Материал списан, а работ в этот день нет. Забыли внести выработку? Внесите её отсюда.',
    target: {screen: 'forgotten_output', object_id, date},
  }));
}

type OwnPrice = Pick<
  AuditData['objectPrices'][number],
  'object_work_id' | 'price' | 'default_price'
>;

/**
 * Strictly below the limit: with a default of 500, a price of 400 passes and 399 is low. A default
 * of 0 means there is nothing to compare with, and the price is never low.
 */
export const isLowPrice = ({price, default_price}: Omit<OwnPrice, 'object_work_id'>): boolean =>
  default_price > 0 && price < default_price * (1 - OBJECT_PRICE_BELOW);

/**
 * The id names the work on the object and the amount tells how far its price lies below the
 * default, 500 - 399 = 101. A change of either price changes the amount and leaves the id as it
 * is.
 */
export const lowPriceKey = ({object_work_id, price, default_price}: OwnPrice) => {
  return {id: `low:${object_work_id}`, amount: default_price - price};
};

function lowObjectPrices(prices: AuditData['objectPrices']): AuditFinding[] {
  // Raising the price is offered only when is_newer isn't set. Otherwise either price may hold the
  // mistake, so the finding carries «mistyped» with the default price in place of a fix, and the
  // text says so.
  return prices
    .filter(isLowPrice)
    .map(
      ({object_work_id, object_id, object_name, name, unit, price, default_price, is_newer}) => ({
        ...lowPriceKey({object_work_id, price, default_price}),
        kind: 'object_price_below_default',
        severity: 'info',
        title: `«${name}» на «${object_name}» дешевле прайса`,
        detail: `На объекте ${wholeRubles(price)}, в прайсе по умолчанию ${wholeRubles(default_price)} ${perUnit(unit)}. Если это не договорённость - ${is_newer ? 'в одной из цен опечатка' : 'подниму до прайса'}.`,
        ...(is_newer
          ? {mistyped: {object_work_id, default_price}}
          : {fix: {op: 'raise_object_price', object_work_id, price: default_price}}),
        target: {screen: 'object_price', id: object_id},
      }),
    );
}

/** By what the entry says, since a correction gives it a new id. */
export function refundId({date, object_id, amount}: RefundEntry): string {
  // The entry's own id is left out. Two refunds of the same sum on the same object and day get the
  // same id.
  return `refund:${[date, object_id, amount].join(':')}`;
}

function refundAsExpense(refund: AuditData['refunds'][number]): AuditFinding {
  const {id, object_name, date, amount} = refund;
  // The finding is known by refundId, while the fix and the target need the id of the expense
  // itself.
  return {
    id: refundId(refund),
    kind: 'refund_as_expense',
    severity: 'warn',
    title: `Похоже, это возврат заказчику: ${wholeRubles(amount)} · ${object_name}, ${formatDate(date)}`,
    detail:
      'Записан расход «Прочее», а похоже, что деньги вернулись заказчику. С расходом они остаются его авансом, и за следующий отчёт он заплатит меньше. Уменьшу его платёж, а расход уберу в корзину.',
    fix: {op: 'take_as_refund', expense_id: id},
    target: {screen: 'payment', id},
  };
}

/** For the payment to which the finding leads. An expense would leave the customer's account as it is. */
function refundAdvice(surplus: Money, billed: Money, payment: Money): string {
  // The sign of the rest picks the advice. Zero or more means the payment goes entirely, with any
  // remainder taken from others: 25 130 - 25 000 leaves 130 ₽. Below zero the payment covers the
  // surplus and is only reduced. A payment about equal to the surplus counts as zero, or a few
  // rubles of difference would be asked for separately.
  const rest = isAbout(surplus, payment) ? 0 : surplus - payment;
  const others = rest > 0 ? ` и уберите ещё ${wholeRubles(rest)} из других` : '';
  const change =
    rest < 0
      ? `уменьшите платёж на ${wholeRubles(surplus)}`
      : `удалите платёж на ${wholeRubles(payment)}${others}`;
  const kept = billed > 0 ? ' Если её оставили вам, добавьте её в отчёт своей строкой.' : '';
  return `Если вернули разницу, ${change} - отдельный расход не нужен.${kept}`;
}

/**
 * Two sums are about equal when their difference is too small for isWorthReminding, the same
 * measure by which isOverpaid ignores a small surplus.
 */
const isAbout = (a: Money, b: Money) => !isWorthReminding(Math.abs(a - b));

/** Only a payment of just the surplus can be told to be another object's; from any other one a refund is taken off. */
function overpaidObject(object: AuditData['objects'][number]): AuditFinding {
  const {id, name, billed, received, payments} = object;
  const surplus = received - billed;
  // The match with the surplus is tried before anything else. A larger payment standing earlier in
  // the list would otherwise hide the one that explains the whole difference.
  const whole = payments.find(({amount}) => isAbout(amount, surplus));
  // Without a match, the first payment larger than the surplus is taken, since it can be reduced
  // without touching others. If none is large enough the first one is used, and with no payments
  // at all this is undefined, which the advice and the target below allow for.
  const payment = whole ?? payments.find(({amount}) => amount > surplus) ?? payments[0];
  const question = whole
    ? `Разница - это платёж на ${wholeRubles(whole.amount)}: он записан не на тот объект или работы не внесены?`
    : 'Работы внесены не все или есть платёж за другой объект?';
  const refund = payment
    ? refundAdvice(surplus, billed, payment.amount)
    : 'Или надо вернуть разницу?';
  return {
    id: `overpaid:${id}`,
    amount: surplus,
    kind: 'customer_overpaid',
    severity: 'warn',
    title: `Объект закрыт, а заказчик переплатил · ${name}`,
    detail: `Получено ${wholeRubles(received)}, выполнено и выставлено ${wholeRubles(billed)}. ${question} ${refund}`,
    target: payment ? {screen: 'payment', id: payment.id} : {screen: 'object', id},
  };
}

type ObjectMoney = Pick<AuditData['objects'][number], 'status' | 'billed' | 'received'>;

/**
 * Any status other than active counts as closed. On an active object the surplus is simply an
 * advance.
 */
export const isOverpaid = ({status, billed, received}: ObjectMoney): boolean =>
  status !== 'active' && isWorthReminding(received - billed);

function overpaidObjects({objects, refunds}: AuditData): AuditFinding[] {
  // An object with an expense that looks like a refund already has its finding from
  // refundAsExpense. Reporting its surplus as well would tell the user of the same money twice.
  const isReturned = new Set(refunds.map(refund => refund.object_id));
  return objects
    .filter(object => isOverpaid(object) && !isReturned.has(object.id))
    .map(overpaidObject);
}

function zeroCostWriteoffs(groups: AuditData['zeroCost']): AuditFinding[] {
  // Without this, books in order would still get a finding with no materials and a growth of 0 ₽.
  if (groups.length === 0) return [];
  const ids = groups.map(group => group.material_id);
  const growth = sumKopecks(groups.map(group => group.total));
  // The ids are copied before sorting, because sort works in place and would reorder the list that
  // goes into the fix. Sorted, they give the same finding id whatever the order of the groups.
  return [
    {
      id: `zero:${[...ids].sort().join(',')}`,
      amount: growth,
      kind: 'zero_cost_writeoffs',
      severity: 'warn',
      title: `Списано по 0 ₽: ${groups.map(group => group.name).join(', ')}`,
      detail: `Материал списали раньше прихода. Пересчитаю по средней - себестоимость вырастет на ${wholeRubles(growth)}.`,
      fix: {op: 'recost_zero', material_ids: ids},
    },
  ];
}

/** By what the entries say, since a correction gives them new ids; one more of them is news. */
export function repeatedId(entry: RepeatedEntry): string {
  const {target, crew, date, firstDate = [], object_id, amount, name, times, isLine} = entry;
  // A repeated line is known by its name even if it has an amount; so is an entry whose amount is
  // missing or 0.
  const what = (!isLine && amount) || name;
  // A crew, where there is one, takes the place of the object. The count is part of the id, so a
  // third copy makes a new finding. A missing firstDate is an empty array, and concat then adds
  // nothing.
  return ['twice', target.screen, date, crew ?? object_id, what, times].concat(firstDate).join(':');
}

export function repeatedEntry(entry: AuditData['repeated'][number]): AuditFinding {
  const {name, object_name, date, firstDate, also, amount, times, crew, target, undoFirst} = entry;
  const place = object_name && ` · ${object_name}`;
  const same = target.screen === 'payment' ? 'Та же сумма стоит' : 'Те же строки и сумма стоят';
  const isOne =
    target.screen === 'payment'
      ? 'платёж один'
      : target.screen === 'output'
        ? 'это одна работа'
        : 'чек один';
  // The order of the cases matters: a crew payout first, then a single repeated line, then a copy
  // on another object or day, and last a plain repeat. In the third case firstDate is read only
  // when «also» is empty, and one of the two is set there.
  const detail = crew
    ? 'День, бригада и сумма одни и те же. Внесли дважды или с двух устройств? Откройте выплаты и отмените лишнюю.'
    : entry.isLine
      ? 'День, объект и количество одни и те же, остальное в записях разное. Внесли с двух устройств? Откройте запись и уберите лишнее: строку или, если она одна, всю запись.'
      : also || firstDate
        ? `${same} ${also ? `и ${also}` : `за ${formatDate(firstDate!)}`}. Если ${isOne}, откройте и удалите лишнюю запись.`
        : `День, объект и ${amount ? 'сумма' : 'количество'} одни и те же. Внесли дважды или с двух устройств? Откройте и удалите лишнюю запись.`;
  // Ready advice from the entry replaces the whole text, undoFirst included. Otherwise undoFirst
  // is added at the end.
  return {
    id: repeatedId(entry),
    kind: 'repeated_entry',
    severity: 'warn',
    title: `Записано ${times} ${plural(times, 'раз', 'раза', 'раз')}: ${name}${amount ? ` ${wholeRubles(amount)}` : ''}${place}, ${formatDate(date)}`,
    detail: entry.advice ?? (undoFirst ? `${detail} ${undoFirst}` : detail),
    target,
  };
}
