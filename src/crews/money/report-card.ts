/*
 * Builds all that a member sees on the card of one report: title, notes, sums and which actions
 * are open to him. readReportCard picks one of two paths that return the same shape. A draft is
 * composed afresh from the dates now typed, while a sent report takes its dates and sums from the
 * stored submission row. Small helpers turn each condition into a CardNote or an empty list, and
 * the cards spread those lists together, so the order of the spreads is the order on screen.
 */
import {and, eq, inArray} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {hasAny} from '#/db/has-rows';
import {jsonList} from '#/db/json-list';
import {teamDrafts} from '#/db/schema/team';
import type {Money, Period} from '#/domain';
import {formatDate, isWithin, localDay, sumKopecks} from '#/domain';
import type {ReportPayment} from '#/ledger/bills/billing';
import {paymentNote, reportPayments} from '#/ledger/bills/billing';
import type {CrewRecord} from '#/ledger/crews/guards';
import {crewRefusal} from '#/ledger/crews/guards';
import type {BrigadeLink} from '#/ledger/crews/links';
import {brigadeLink, isOfEarlierAccount, worksFor} from '#/ledger/crews/links';
import {ownerDisplayName} from '#/ledger/crews/owner-name';
import {objectBalances} from '#/ledger/money/home-money';
import {inAllNote} from '#/ledger/money/overdue-debt';
import {getReportHead, sentPeriods} from '#/reports/records/records';
import {leftBeforeNote} from '#/reports/records/status-texts';
import type {Composition} from '#/team/member/reports/compose';
import {composeBrigadeReport} from '#/team/member/reports/compose';
import type {BrigadeReport, BrigadeReportStatus} from '#/team/member/reports/report-rows';
import {BRIGADE_REPORT_LABEL, currentBrigadeReport} from '#/team/member/reports/report-rows';

export interface CardNote {
  text: string;
  danger: boolean;
}

/** All that the member sees of his report to the owner, and what he can do with it. */
export interface ReportCard {
  title: string;
  isDraft: boolean;
  /** Null while the dates of a draft name no period. */
  period: Period | null;
  /**
   * Notes on the report as a whole; those that explain the sums go into totals.notes instead.
   */
  notes: CardNote[];
  /**
   * Null for a draft without a valid period, as there is nothing to compose yet.
   */
  totals: {works: Money; materials: Money; total: Money; label: string; notes: CardNote[]} | null;
  /** Records of the period that an earlier account of his has entered: a draft can take them over. */
  earlier: CrewRecord[];
  canSend: boolean;
  canWithdraw: boolean;
  canRetry: boolean;
}

const muted = (text: string): CardNote => ({text, danger: false});
const danger = (text: string): CardNote => ({text, danger: true});

/** `typed` is what the date fields of a draft say. Null for a report that is gone. */
export function readReportCard(
  db: Database,
  objectId: string,
  id: string,
  typed: {from: string | null; to: string | null},
): ReportCard | null {
  const report = getReportHead(db, id);
  if (!report) return null;
  const link = brigadeLink(db, objectId);
  const title = ['Отчёт заказчику', link && ownerDisplayName(link.space_name)]
    .filter(Boolean)
    .join(' · ');
  // One that has left has a submission, and a draft may have an earlier one.
  const row = currentBrigadeReport(db, id);
  // Both conditions matter: a draft with an earlier submission has a row but no sent_at. It must
  // take the draft path, which still gets the row to show why that submission came back or failed.
  return report.sent_at && row
    ? {title, ...sentCard(db, link, row)}
    : {title, ...draftCard(db, objectId, link, row, typed)};
}

type Card = Omit<ReportCard, 'title'>;

function draftCard(
  db: Database,
  objectId: string,
  link: BrigadeLink | null,
  earlier: BrigadeReport | null,
  {from, to}: {from: string | null; to: string | null},
): Card {
  // The dates are compared as strings, which works only while year, month and day stand in that
  // order at fixed width. A single day, with from equal to to, is a valid period; an empty or
  // reversed pair gives null, and with it no sums and no sending.
  const period = from && to && from <= to ? {from, to} : null;
  const composed = period && composeBrigadeReport(db, objectId, period);
  // A refusal doesn't hide the sums. It adds its own text to the notes, blocks sending, and drops
  // both the earlier records and the note on what was left before.
  const refusal = crewRefusal(db, null, objectId);
  const totals = composed && {
    ...{works: composed.works, materials: composed.materials, total: composed.total},
    label: potential(composed.materials),
    notes: [
      ...(link?.revoked_at ? [] : [debtNote(db, composed.requestIds, composed.unsynced)]),
      ...draftNotes(composed),
      ...(refusal ? [] : leftBefore(db, objectId, period)),
    ],
  };
  // With no period composed is null, so its unsynced is undefined, not 0, and canSend stays false.
  // Otherwise sending needs no refusal, no record still on its way and at least one request: 4
  // requests with 1 unsynced can't be sent.
  return {
    ...{isDraft: true, period, totals},
    notes: [...troubles(earlier), ...(refusal ? [danger(refusal)] : [])],
    earlier: refusal ? [] : (composed?.earlier ?? []),
    canSend: !refusal && composed?.unsynced === 0 && composed.requestIds.length > 0,
    canWithdraw: false,
    canRetry: false,
  };
}

function sentCard(db: Database, link: BrigadeLink | null, sent: BrigadeReport): Card {
  const {object_id, report_id, status, period_from: from, period_to: to} = sent;
  // Without access it doesn't leave any more; what the server has will be decided all the same.
  const isLate = Boolean(link?.revoked_at) && status === 'queued';
  // Asked only for a late report, so one that the server already has never shows a refusal here.
  const refusal = isLate && crewRefusal(db, null, object_id);
  // The answer to it goes to the account that has sent it.
  const isOthers = Boolean(sent.attempted) && (!link || isOfEarlierAccount(db, link, sent.account));
  const mayTell = link !== null && worksFor(db, link.space);
  const payment = reportPayments(db, object_id).get(report_id);
  const notes = isLate ? [] : [debtNote(db, jsonList(sent.request_ids))];
  // What is owed in all is worked out only for an accepted report; sentTotals ignores it for other
  // statuses.
  const inAll = status === 'accepted' ? inAllNote(object_id, objectBalances(db)) : null;
  // A queued report can be withdrawn even when mayTell is false; a submitted one needs it, because
  // the owner must hear of it. For a report of an earlier account both withdrawing and retrying
  // are closed.
  return {
    ...{isDraft: false, period: {from, to}, earlier: [], canSend: false},
    notes: [
      ...(isLate ? [] : [statusNote(sent)]),
      ...(isOthers ? [muted('Отправлен с прежнего аккаунта: ответ заказчика придёт туда.')] : []),
      ...troubles(sent),
      ...(refusal ? [danger(refusal)] : []),
    ],
    totals: sentTotals(sent, notes, inAll, payment),
    // One that has not left needs no word to the owner.
    canWithdraw: !isOthers && (status === 'queued' || (status === 'submitted' && mayTell)),
    canRetry: Boolean(sent.error) && !isOthers,
  };
}

function statusNote({status, accepted_at}: BrigadeReport): CardNote {
  // The space belongs to the date, so that without accepted_at the status ends cleanly.
  const day = accepted_at ? ` ${formatDate(localDay(accepted_at))}` : '';
  return muted(`Статус: ${BRIGADE_REPORT_LABEL[status as BrigadeReportStatus]}${day}`);
}

function troubles(row: BrigadeReport | null): CardNote[] {
  // The reason counts only while the status is returned; an error is shown whatever the status. A
  // null row, as for a draft never submitted, gives no notes.
  const reason = row?.status === 'returned' && row.return_reason;
  return [
    ...(reason ? [danger(`Заказчик вернул: ${reason}`)] : []),
    ...(row?.error ? [danger(`Не отправлено: ${row.error}`)] : []),
  ];
}

/** What he has spent on material himself comes back with his pay, and is none. */
const potential = (materials: Money) =>
  materials > 0 ? 'Заказчик будет должен' : 'Потенциально заработал';
const NO_DEBT_YET = 'Долг заказчика появится после приёмки отчёта.';
const RATE_MAY_CHANGE = 'До неё ставка может поменяться - сумма пересчитается.';

/** Work keeps the rate at which the owner has accepted it. */
function debtNote(db: Database, requestIds: readonly unknown[], unsynced = 0): CardNote {
  const {request_id, kind, status} = teamDrafts;
  const isUndecided = and(eq(kind, 'work'), eq(status, 'pending'));
  const isReported = inArray(request_id, requestIds as string[]);
  // Records still on their way are enough to expect a change, so the drafts are queried only when
  // unsynced is 0. A sent report passes no count and depends on the query alone: one reported work
  // still pending adds the sentence about the rate.
  const mayChange = unsynced > 0 || hasAny(db, teamDrafts, and(isUndecided, isReported));
  return muted(mayChange ? `${NO_DEBT_YET} ${RATE_MAY_CHANGE}` : NO_DEBT_YET);
}

function sentTotals(
  {status, works_total, materials_total, total}: BrigadeReport,
  notes: CardNote[],
  inAll: string | null,
  payment?: ReportPayment,
) {
  const figures = {works: works_total, materials: materials_total, total};
  if (status !== 'accepted') return {...figures, label: potential(materials_total), notes};
  // After acceptance the incoming notes are dropped, since they say that the debt is yet to
  // appear. A missing payment counts as not paid, so the overall debt is still shown.
  const owed = inAll && payment?.status !== 'paid' ? [muted(inAll)] : [];
  if (!payment?.paid && !payment?.unheard) {
    return {...figures, label: 'Заказчик должен', notes: owed};
  }
  return {...figures, label: 'Заказчик принял', notes: [muted(paymentNote(payment)), ...owed]};
}

/** Entered late for days that no report has, it comes into no later one by itself. */
function leftBefore(db: Database, objectId: string, {from}: Period): CardNote[] {
  const sent = sentPeriods(db, objectId);
  // The period runs up to from itself, so the filter must drop that day. With a draft from the
  // 10th, a paid entry of the 8th counts if no sent period covers it, and one of the 10th doesn't.
  const left = composeBrigadeReport(db, objectId, {from: '0000-01-01', to: from}).entries.filter(
    ({date, amount}) => amount > 0 && date < from && !sent.some(days => isWithin(date, days)),
  );
  if (left.length === 0) return [];
  const amount = sumKopecks(left.map(entry => entry.amount));
  // The date named is that of the first entry in composed order; nothing is sorted here.
  return [muted(leftBeforeNote(left[0]!.date, amount))];
}

function draftNotes({
  entries,
  rejected,
  unsynced,
  refusal,
  outrun,
  earlier,
}: Composition): CardNote[] {
  const leftOut = rejected > 0 ? ` · отклонено заказчиком: ${rejected} (не входят)` : '';
  const onTheirWay = `Ещё не дошли до заказчика: ${unsynced}. Отправить отчёт можно, когда все записи уйдут (нужна связь).`;
  // Only outputs count as lacking a rate; a zero amount on another kind of entry raises no note.
  const unpaid = entries.filter(({entity, amount}) => entity === 'outputs' && amount === 0).length;
  const noRate = `Без ставки, и потому 0 ₽: записей ${unpaid}. Попросите заказчика задать её до приёмки отчёта.`;
  const asAccepted = `Изменено после приёмки: ${outrun}. В отчёт войдёт то, что заказчик принял. Чтобы вошла правка, попросите в записи отменить приёмку.`;
  // The refusal here comes from composing and replaces the general text about records on their
  // way; with unsynced at 0 it isn't shown.
  return [
    muted(`Записей в отчёте: ${entries.length}${leftOut}`),
    ...(unsynced > 0 ? [danger(refusal ?? onTheirWay)] : []),
    ...(unpaid > 0 ? [muted(noRate)] : []),
    ...(outrun > 0 ? [muted(asAccepted)] : []),
    ...(earlier.length > 0
      ? [muted(`Внесено с прежнего аккаунта: ${earlier.length} (не входят).`)]
      : []),
  ];
}
