/*
 * Turns a typed sum into payout lines for a crew, asks about doubtful payouts and books the
 * result. The form starts from startAmount and startAdvanceObject, planOf splits the sum, and
 * withOverrides puts amounts typed per line over that plan. payoutQuestion comes before booking;
 * its answer decides whether bookPayout marks a repeat as accepted, replaces an expense, or gets
 * new lines from linesPaid for the sum that was really handed over. The remaining functions word
 * the lines and the choices of the form.
 */
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {immediately} from '#/db/immediately';
import type {AcceptedReport, Money, PayoutLine} from '#/domain';
import {
  dayInWords,
  defaultAdvanceObject,
  formatDate,
  formatRub,
  kopecksToInput,
  localDay,
  parseRubles,
  sumKopecks,
} from '#/domain';
import {acceptRepeated} from '#/ledger/dismissed-findings';
import {deleteCashOp} from '#/ledger/money/cash';
import type {PaidBefore} from '#/ledger/money/paid-before';
import {payoutLike} from '#/ledger/money/paid-before';
import type {PayoutEntry} from '#/team/owner/payouts/payouts';
import {planPayout, queuePayout} from '#/team/owner/payouts/payouts';
import {totalOrNone} from '#/ui/numbers/typed-numbers';
import type {PayoutChoices, PayoutTarget} from './payout-target';
import {linesByCrew} from './payout-target';
import {crewName, memberIds} from './people';

/**
 * An error comes with no lines. No lines without an error is also possible, as while no amount
 * above zero is typed.
 */
export interface Plan {
  lines: PayoutLine[];
  error: string | null;
}

/** What was typed over the planned amounts, by `lineKey`. */
export type Overrides = Readonly<Partial<Record<string, string>>>;

/** The basis of a payout that pays no report. */
export const ADVANCE = '';

/**
 * A line that pays a report goes by the report, any other by its object. Two lines without a
 * report on one object would share a key, and with it one typed amount.
 */
export const lineKey = ({report_id, object_id}: PayoutLine) => report_id ?? object_id;

/** Empty where nothing is due: an advance typed before a 0 would be ten times as much. */
export function startAmount(target: PayoutTarget): string {
  // A preset amount goes before the debt. The debt is below zero while the crew holds an advance,
  // and then nothing is offered.
  const due = target.preset?.amount ?? target.debt;
  return due > 0 ? kopecksToInput(due) : '';
}

export function startAdvanceObject({preset, reports, objects}: PayoutTarget): string | null {
  // The preset's object comes first, then the one suggested by the accepted reports, then the
  // first in the list; null if there is none at all.
  return preset?.object_id ?? defaultAdvanceObject(reports) ?? objects[0]?.id ?? null;
}

export function planOf(
  db: Database,
  {crews, reports, unbilled, preset}: PayoutTarget,
  amountText: string,
  advanceObject: string | null,
): Plan {
  // Text that can't be read counts as 0, which is an empty plan and not an error, so a half-typed
  // form stays quiet.
  const amount = parseRubles(amountText) ?? 0;
  if (amount <= 0) return {lines: [], error: null};
  // A preset is paid as one line with its own report and object. The sum isn't split and
  // `advanceObject` plays no part.
  if (preset) return {lines: [{...preset, amount}], error: null};
  try {
    const ids = memberIds(crews);
    const lines = planPayout(db, ids, amount, reports, advanceObject, unbilled);
    return {lines, error: null};
  } catch (error) {
    // A RangeError is taken as a refusal of this sum and its message goes to the form; anything
    // else is passed on so that it isn't hidden as a typing error.
    if (error instanceof RangeError) return {lines: [], error: error.message};
    throw error;
  }
}

/** The same for what was paid otherwise than the form says. */
export function linesPaid(
  db: Database,
  target: PayoutTarget,
  amount: Money,
  advanceObject: string | null,
): PayoutLine[] {
  // planOf takes text, so the kopecks are written as input first: 501_25 goes in as 501.25 roubles
  // and is parsed back.
  const {lines, error} = planOf(db, target, kopecksToInput(amount), advanceObject);
  // Thrown here because the caller gets lines alone, and a refused plan would look like a payout
  // of nothing.
  if (error !== null) throw new DomainError(error);
  return lines;
}

export function withOverrides(
  planned: readonly PayoutLine[],
  overrides: Overrides,
): {lines: PayoutLine[]; total: Money | null; isPayable: boolean} {
  const lines = planned.map(line => {
    const typed = overrides[lineKey(line)];
    // Only an absent override keeps the planned amount. A field with unreadable text counts as 0
    // and makes the payout unpayable.
    return typed === undefined ? line : {...line, amount: parseRubles(typed) ?? 0};
  });
  const total = totalOrNone(() => sumKopecks(lines.map(line => line.amount)));
  // `every` is true for an empty list, so it is the total that rules out a payout without lines; a
  // total of null or 0 isn't payable.
  return {lines, total, isPayable: Boolean(total) && lines.every(line => line.amount > 0)};
}

interface PayoutQuestion {
  title: string;
  text: string;
  yes: string;
  /** What stands in the books already and may be the same. */
  before?: PaidBefore;
  /** The answers that it is the same, each with what was paid: a debt is often paid in a round sum. */
  same: {text: string; amount: Money}[];
}

/** What to ask before the payout is booked: whether it is another one, and whether it may be an advance. */
export function payoutQuestion(
  db: Database,
  target: PayoutTarget,
  day: string,
  total: Money,
): PayoutQuestion | null {
  // An advance that the crew still holds counts as no debt, so with a debt of −100 a payout of 50
  // is over by all of its 50.
  const owed = Math.max(0, target.debt);
  const isOver = total > owed;
  const over = `Долг бригаде ${formatRub(owed)}, выплата ${formatRub(total)}. Разница станет авансом бригаде.`;
  // `isOver` widens the search: above the debt, a payout of the same sum from the day before
  // counts as well.
  const before = payoutLike(db, memberIds(target.crews), day, total, isOver);
  if (before) {
    const {date, enteredAt, expense} = before;
    // An expense without a note leaves no stray colon, as the empty part is filtered out first.
    const spent = ['Расход «Прочее»', expense?.note].filter(Boolean).join(': ');
    const what = expense ? spent : crewName(target);
    const advice = expense ? ' Если это она и есть, выплата заменит этот расход.' : '';
    // Equal sums fall together into one answer. An expense of 500 ₽ against a payout of 501.25
    // gives two, the expense's first.
    const sums = [...new Set([expense?.amount ?? total, total])];
    const like = `${what} · от ${formatDate(date)} · ${formatRub(expense?.amount ?? total)}.${advice}`;
    return {
      title: `Такая выплата уже записана ${dayInWords(localDay(enteredAt))}`,
      text: isOver ? `${like} ${over}` : like,
      yes: 'Нет, внести ещё одну',
      before,
      same: sums.map(amount => ({
        text: sums.length > 1 ? `Да, отдано ${formatRub(amount)}` : 'Да, это она',
        amount,
      })),
    };
  }
  // Reached only when nothing alike was found. A likely repeat that is also above the debt has its
  // warning in the text above, so there is one question and not two.
  if (!isOver) return null;
  return {title: 'Больше долга', text: `${over} Внести?`, yes: 'Внести аванс', same: []};
}

/** What is paid; `again` where the same stands in the books already, `instead` of an expense that it was entered as. */
export function bookPayout(
  db: Database,
  target: PayoutTarget,
  lines: readonly PayoutLine[],
  {pay_date, note}: Pick<PayoutEntry, 'pay_date' | 'note'>,
  {again, instead}: {again?: boolean; instead?: string},
  deps: ServiceDeps,
): void {
  // Removing the expense, queueing the payouts and accepting the repeat all write through the same
  // `tx`, as they make up one booking.
  immediately(db, tx => {
    // The expense and the payout are the same money; with both in the books it would be spent
    // twice.
    if (instead) deleteCashOp(tx, instead, deps);
    // Lines are grouped by crew, and each group becomes a payment of its own.
    for (const paid of linesByCrew(target, lines)) {
      queuePayout(tx, {space: target.space, pay_date, note, ...paid}, deps);
      const amount = sumKopecks(paid.lines.map(line => line.amount));
      // Describes this crew's payment as a whole: its total over all lines and no object, since it
      // may be spread over several.
      const entered = {date: pay_date, object_id: null, amount, crew: paid.member_id};
      if (again) acceptRepeated(tx, entered, deps);
    }
  });
}

/**
 * Starts with a space so that callers can append it directly; empty if the report isn't found or
 * has no acceptance time.
 */
function acceptedOn(report: AcceptedReport | undefined): string {
  return report?.accepted_at ? ` от ${formatDate(localDay(report.accepted_at))}` : '';
}

export function lineLabel({objects, reports, unbilled}: PayoutTarget, line: PayoutLine): string {
  const {object_id, report_id} = line;
  const name = objects.find(({id}) => id === object_id)?.name ?? 'объект';
  const report = reports.find(({id}) => id === report_id);
  // Judged by the object alone: a line without a report is for work if any unbilled work lies on
  // that object, otherwise an advance.
  const isForWork = unbilled.some(work => work.object_id === object_id);
  if (report_id) return `${name} · по отчёту${acceptedOn(report)}`;
  return `${name} · ${isForWork ? 'без отчёта' : 'аванс'}`;
}

/** The object that a payout lies on is always among them. */
export function objectOptions(objects: PayoutChoices['objects'], present?: string) {
  // An object that is no longer offered is put first under a general name, so the select can still
  // show the current value.
  const isMissing = present !== undefined && !objects.some(({id}) => id === present);
  const offered = isMissing ? [{id: present, name: 'объект'}, ...objects] : objects;
  return offered.map(({id, name}) => ({value: id, label: name}));
}

export function basisOptions(reports: readonly AcceptedReport[], object: string) {
  return [
    {value: ADVANCE, label: 'Аванс / без отчёта'},
    ...reports
      .filter(report => report.object_id === object)
      .map(report => ({
        value: report.id,
        label: `Отчёт${acceptedOn(report)} · ${formatRub(report.total)}`,
      })),
  ];
}

/**
 * For when the object changes: a chosen report stays only if it belongs to the new object,
 * otherwise the choice falls back to an advance.
 */
export function basisOn(reports: readonly AcceptedReport[], object: string, basis: string): string {
  return reports.some(({id, object_id}) => id === basis && object_id === object) ? basis : ADVANCE;
}
