/*
 * Turns an open report session, the state of the books around it and today's date into plain data
 * for the screen: texts, formatted sums, buttons and the blocks that are present. reportView turns
 * away a session it can't show, then standingOf works out the model, the totals and the drift
 * once. fullView hands that one Standing to the builders of the blocks, so the head, the contents
 * and the sending block rest on the same numbers. A throw on the way becomes an empty view with
 * its message. The buttons of the head carry an action name, which the caller has to carry out.
 */
import type {LineTotals, ReportModel} from '#/domain';
import {
  capitalized,
  formatDate,
  formatPeriod,
  formatRub,
  inLine,
  kopecksToInput,
  messageOf,
  paidLine,
  parseRuDate,
  qtyWithUnit,
  reportSections,
  reportTotals,
  restToPay,
  timesPrice,
  lineTitle,
} from '#/domain';
import type {ReportPayment} from '#/ledger/bills/billing';
import {holdsEarlierVersion, paymentNote, restToForgive} from '#/ledger/bills/billing';
import {comparison} from '#/reports/editor/editor-view';
import {billedLines, billWarnings, earlyWarning, isAllOut} from '#/reports/lines/edited-lines';
import {droppedNotes} from '#/reports/lines/dropped-notes';
import type {ReportChange} from '#/reports/lines/report-changes';
import {changeSides} from '#/reports/lines/report-changes';
import {chargedTwice, inRoomPrices} from '#/reports/lines/room-prices';
import type {Report, SentPeriod} from '#/reports/records/records';
import {periodOf, reportSplitZones} from '#/reports/records/records';
import {acceptedNote, askedText, resendAdvice, sentNote} from '#/reports/records/status-texts';
import {isLinkLost} from '#/reports/sending/link-answers';
import {acceptedByHand, staysAccepted} from '#/reports/sending/sent-reports';
import {LATE_WORK} from '#/reports/session/questions';
import type {ReportSurroundings} from '#/reports/session/task-runner';
import {mayChange} from '#/reports/session/task-runner';
import type {ReportSession} from '#/reports/session/transitions';
import {billedModel, isDraft, reportPeriod, unnamedPayment} from '#/reports/session/transitions';
import type {IconName} from '#/ui/kit/icon-drawings';
import type {SendBlock, SendMeans} from './send-block';
import {sendBlock} from './send-block';

/** A line of text; a warning stands out. */
export interface ViewNote {
  text: string;
  warning?: boolean;
}

/**
 * The act function of useReportActions switches over these names, so a new one needs a case there
 * as well as a button in headCard or headButtons.
 */
export type HeadAction =
  'name' | 'payment' | 'accept' | 'pay' | 'forgive' | 'unaccept' | 'withdraw';

export interface HeadCard {
  period: string;
  /**
   * Reads 'draft' when the books have no payment entry for the report.
   */
  status: ReportPayment['status'];
  /** Stands above the sum. */
  openLink: string | null;
  sum: string;
  notes: ViewNote[];
  buttons: {action: HeadAction; icon: IconName; title: string}[];
}

export interface ContentsCard {
  /** In place of the sections. */
  empty: string | null;
  sections: {title: string; subtotal: string; rows: {text: string; amount: string}[]}[];
  total: string;
  notes: ViewNote[];
}

/** What the screen of a report shows; a block that it doesn't show is null or false. */
export interface ReportView {
  title: string;
  head: HeadCard;
  drift: {warning: string; lines: string; text: string; button: string} | null;
  /** The card with the date fields. */
  period: {notes: ViewNote[]; overlap: SentPeriod | null} | null;
  contents: ContentsCard | null;
  canEdit: boolean;
  /**
   * Null unless the report is a draft and its surroundings count at least one zone; `on` tells
   * whether the report is split by them.
   */
  zones: {on: boolean} | null;
  /** Whether the text for the customer can be put together from the report. */
  canSumUp: boolean;
  send: SendBlock;
  canDelete: boolean;
  /** What is unpaid, as the payment form takes it. */
  outstanding: string;
}

/** In place of the whole screen. */
interface EmptyReportView {
  empty: {title: string; hint: string};
}

/** The state of the report worked out once for all blocks. */
interface Standing {
  session: ReportSession;
  head: Report;
  today: string;
  draft: boolean;
  /**
   * Null when the dates give no period, and then the totals are those of an empty list.
   */
  model: ReportModel | null;
  totals: LineTotals;
  /** The books have changed since the report went out, and the user hasn't begun to edit it. */
  change: ReportChange | null;
  around: ReportSurroundings;
}

/** `checks` are the remarks of the data check on the object's records. */
export function reportView(
  session: ReportSession,
  around: ReportSurroundings,
  checks: readonly string[],
  today: string,
  means: SendMeans,
): ReportView | EmptyReportView {
  // The missing head is tested first because everything further needs a Report. A failure that the
  // session already holds is shown as it is, without trying to build a model.
  const {head, failure} = session;
  if (!head) return emptyView('Отчёт не найден', 'Возможно, черновик удалён.');
  if (failure !== null) return emptyView('Отчёт недоступен', failure);
  try {
    // Both calls stand inside the try, so an error in the model or the totals also ends as an
    // empty view and doesn't break the rendering.
    return fullView(standingOf(session, head, around, today), checks, means);
  } catch (error) {
    return emptyView('Отчёт недоступен', messageOf(error));
  }
}

const emptyView = (title: string, hint: string): EmptyReportView => ({empty: {title, hint}});

function standingOf(
  session: ReportSession,
  head: Report,
  around: ReportSurroundings,
  today: string,
): Standing {
  const draft = isDraft(session);
  // Without a valid period the && stops at null and billedModel isn't called at all.
  const model = reportPeriod(session, today) && billedModel(session);
  const totals = reportTotals(model ? billedLines(session) : []);
  const change = session.dirty || model === null ? null : around.change;
  return {session, head, today, draft, model, totals, change, around};
}

function fullView(standing: Standing, checks: readonly string[], means: SendMeans): ReportView {
  const {session, head, today, draft, model, totals, change, around} = standing;
  // Asks for rows, while sending asks billsNothing: without rows there is nothing to put into a
  // text, yet a report without rows can still be sent if its billed total isn't zero.
  const hasRows = model !== null && model.rows.length > 0;
  const {payment} = around;
  // False for a sent report, so the spread into the notes below adds nothing there.
  const early = draft && earlyWarning(session);
  return {
    title: draft ? 'Черновик отчёта' : 'Отчёт',
    head: headCard(standing),
    drift: change && driftCard(change),
    period: draft ? {notes: periodNotes(standing), overlap: around.overlap} : null,
    contents:
      model &&
      contentsCard(model, totals, [
        ...droppedNotes(session.dropped),
        ...billWarnings(session, around.others, around.inPrices),
        ...(early ? [early] : []),
        ...(draft ? inRoomPrices(session.lines, around.others) : []),
        ...(session.dirty || mayChange(head, around)
          ? chargedTwice(session.lines, around.others, draft ? reportPeriod(session, today) : null)
          : []),
        ...checks,
      ]),
    canEdit: model !== null,
    zones: draft && around.zones > 0 ? {on: reportSplitZones(head)} : null,
    canSumUp: hasRows,
    send: sendBlock(session, model !== null && !billsNothing(standing), means),
    canDelete: draft,
    outstanding: kopecksToInput(unpaid(payment)),
  };
}

/**
 * Both must hold: no rows and a billed total of 0. Rows that come to 0 together still count as
 * something to bill. Without a model the optional chaining gives undefined, and the answer is
 * false, so a caller that needs a model has to test for it as well, as fullView does for the
 * sending block.
 */
const billsNothing = ({model, totals}: Standing): boolean =>
  model?.rows.length === 0 && totals.billed === 0;

function driftCard(change: ReportChange): ReportView['drift'] {
  // Both sides arrive as ready texts: what the report holds, and what the books give now.
  const [inReport, now] = changeSides(change);
  // Zero alone isn't enough to advise cancelling the report. While crews wait, a sum of 0 now
  // still goes to resendAdvice, which is told about them.
  const isNothing = change.now === 0 && !change.crewsWait;
  const advice = isNothing
    ? 'выставлять больше нечего: сохраните по учёту и отмените отправку'
    : resendAdvice(change.now, 'отправьте новую или сохраните изменения', change.crewsWait);
  return {
    warning: `Учёт за период изменился после отправки: в отчёте ${inReport}, по учёту сейчас ${now}.`,
    lines: change.lines ?? '',
    text: `Долг считается по отправленной версии. ${capitalized(advice)}.`,
    button: 'Сохранить по учёту',
  };
}

/**
 * In kopecks, and never below zero. Billed 500000 with 200000 paid leaves 300000; with 600000 paid
 * it leaves 0. The status 'paid' wins over the numbers: a difference that remains under it counts
 * as 0. The payment button and the amount put into the payment form both come from here, so they
 * agree.
 */
const unpaid = (payment: ReportPayment | null) =>
  payment && payment.status !== 'paid' ? Math.max(0, payment.billed - payment.paid) : 0;

function headCard(standing: Standing): HeadCard {
  const {session, head, today, draft, model, totals, change, around} = standing;
  // An accepted report is no longer asked for the name. The model is needed because the performer
  // is read from it.
  const isNameless = !head.accepted_at && model !== null && !model.performer.name;
  const {payment, openLinks} = around;
  // Decides where the sum comes from. For a draft, for edits not yet saved and for books that have
  // moved on, it is the total of the session's lines. Otherwise it is the total stored with the
  // report, which is what went out.
  const current = draft || session.dirty || change !== null;
  // Wider than `current`: a saved report whose customer still holds an earlier version has a text
  // ahead of it too. Only with such a text to come is it worth offering to name the payment in it.
  const isToSend = current || holdsEarlierVersion(head, payment);
  const isUnnamed = isToSend && model !== null && unnamedPayment(session) !== null;
  return {
    period: formatPeriod(reportPeriod(session, today) ?? periodOf(head)),
    status: payment?.status ?? 'draft',
    openLink:
      openLinks > 0
        ? 'Отзыв прежней ссылки ещё не подтверждён сервером. Она может оставаться доступной.'
        : null,
    sum: formatRub(current ? totals.billed : head.total_billed),
    notes: [
      ...(head.sent_at ? sentNotes(head, head.sent_at, around) : draftNotes(standing, isUnnamed)),
      ...(isNameless ? [NAMELESS] : []),
    ],
    buttons: [
      ...(isUnnamed ? [draft ? NAME_ADVANCE : NAME_PAYMENT] : []),
      ...(isNameless ? [GIVE_NAME] : []),
      ...(draft ? [] : headButtons(standing)),
    ],
  };
}

const NAMELESS: ViewNote = {
  text: 'Укажите своё имя в «Ещё → Профиль» - оно попадёт в шапку отчёта.',
  warning: true,
};
const GIVE_NAME = {action: 'name', icon: 'user', title: 'Указать своё имя'} as const;

const NAME_ADVANCE = {action: 'payment', icon: 'pencil', title: 'Написать об авансе'} as const;
/**
 * Shares the action with the draft's button, so one case in act serves both titles.
 */
const NAME_PAYMENT = {...NAME_ADVANCE, title: 'Написать об оплате'} as const;

const LOST_LINK: ViewNote = {
  text: 'Ссылку отправил другой телефон: ответ заказчика сюда не придёт, и закрыть её отсюда нельзя. Согласие отметьте кнопкой «Заказчик принял», а об отмене и новой версии предупредите его сами.',
  warning: true,
};

/** Ends a draft that can't be sent: left lying it waits for that, and what is deleted is offered anew. */
export const END_AT_NOTHING = `Закрыть на ${formatRub(0)}`;

/**
 * Gives one or two notes: the advance, when paidLine has something to say about it, and then the
 * state of saving. While the session is dirty, the second is just the sign that it is being saved.
 */
function draftNotes(standing: Standing, isUnnamed: boolean): ViewNote[] {
  const {dirty, paid} = standing.session;
  const {billed} = standing.totals;
  const rest = formatRub(restToPay(billed, paid));
  // Added while unnamedPayment still finds a payment that the text for the customer doesn't
  // mention.
  const way = isUnnamed ? ' Отчёт на всю сумму: напишите об этом в «Тексте для заказчика».' : '';
  const advance = {text: `Аванс ${formatRub(paid)}, к оплате ${rest}.${way}`};
  // With all lines switched off the user is pointed to the closing button that useUnbilled offers.
  // The label is taken from the same constant, so the note and the button can't come apart.
  const end = isAllOut(standing.session) ? `нажмите «${END_AT_NOTHING}»` : 'удалите его';
  const saved = billsNothing(standing)
    ? `Черновик сохраняется сам. Если выставлять нечего, ${end}.`
    : 'Черновик сохраняется сам. В долг заказчика войдёт, когда отправите.';
  return [...(paidLine(billed, paid) ? [advance] : []), {text: dirty ? 'Сохраняю…' : saved}];
}

/** Both may be accepted by word of mouth, and an accepted one has no button that takes it back. */
function doubledAdvice(head: Report): string {
  // Follows what headButtons offers. «Отменить отправку» is hidden while the report stays
  // accepted, so the plain advice fits only the other case. An acceptance made by hand can be
  // taken back first and the sending cancelled after it; with any other acceptance only the second
  // report is left to cancel.
  if (!staysAccepted(head)) return 'Отмените отправку лишнего';
  const other = 'откройте второй и отмените его отправку';
  return acceptedByHand(head.accepted_by)
    ? `Если лишний этот, снимите приёмку и отмените отправку, иначе ${other}`
    : `Этот принят: ${other}`;
}

function sentNotes(
  head: Report,
  sentAt: string,
  {payment, withdrawing, overlap, crewsWait}: ReportSurroundings,
): ViewNote[] {
  const sent = inLine(sentNote(sentAt, head.format), acceptedNote(head.accepted_by));
  const notes: ViewNote[] = [{text: sent}];
  // A report billed at 0 has no debt to speak of, so it gets no payment note.
  if (payment && payment.billed > 0) {
    notes.push({text: paymentNote(payment)});
  }
  // Once the report is accepted, no answer is awaited any more and the warning would only disturb.
  if (isLinkLost(head) && !head.accepted_at) notes.push(LOST_LINK);
  // Two devices may have billed them, each before it heard of the other.
  if (overlap) {
    notes.push({
      text: `За эти дни отправлен ещё один отчёт, за ${formatPeriod(overlap)}: общие дни заказчик оплачивает один раз. ${doubledAdvice(head)}.`,
      warning: true,
    });
  }
  // The report is still a sent one at this point, so the note explains why the button for
  // cancelling is gone.
  if (withdrawing) {
    notes.push({
      text: 'Отправка отменяется: отчёт станет черновиком, когда сервер закроет ссылку.',
    });
  }
  if (holdsEarlierVersion(head, payment)) {
    // Picks the statement and the advice together. When the books know the sum that the customer
    // was asked for, it is quoted; when `asked` is undefined, the text says only that an earlier
    // version went out.
    const [text, resend] =
      payment?.asked === undefined
        ? ['Изменён после отправки - заказчику ушла прежняя версия', 'отправьте новую']
        : [`У заказчика указано к оплате ${askedText(payment.asked)}`, 'отправьте новую версию'];
    const advice = capitalized(resendAdvice(head.total_billed, resend, crewsWait));
    notes.push({text: `${text}. ${advice}.`, warning: true});
  }
  return notes;
}

function headButtons({head, session, model, change, around}: Standing): HeadCard['buttons'] {
  const {payment, withdrawing} = around;
  // The same amount stands in the titles for paying and for forgiving, and 0 hides the payment
  // button.
  const owed = unpaid(payment);
  // Of other lines the rest would be another one.
  const isAsSent = model !== null && !session.dirty && change === null;
  // Lists the buttons in the order they are returned, each with its own condition, so several can
  // be shown at once. Cancelling isn't offered while the report stays accepted or a cancellation
  // is already under way.
  const buttons: (HeadCard['buttons'][number] & {shown: boolean})[] = [
    {action: 'accept', icon: 'check', title: 'Заказчик принял', shown: !head.accepted_at},
    {
      action: 'pay',
      icon: 'credit-card',
      title: `Провести оплату ${formatRub(owed)}`,
      shown: owed > 0,
    },
    {
      action: 'forgive',
      icon: 'check',
      title: `Простить ${formatRub(owed)}`,
      shown:
        isAsSent &&
        payment !== null &&
        !holdsEarlierVersion(head, payment) &&
        restToForgive(payment) !== null,
    },
    {
      action: 'unaccept',
      icon: 'undo-2',
      title: 'Снять приёмку',
      shown: head.accepted_at !== null && acceptedByHand(head.accepted_by),
    },
    {
      action: 'withdraw',
      icon: 'undo-2',
      title: 'Отменить отправку',
      shown: !staysAccepted(head) && !withdrawing,
    },
  ];
  // Takes out the hidden ones, then drops `shown`, which the screen has no use for.
  return buttons.filter(({shown}) => shown).map(({action, icon, title}) => ({action, icon, title}));
}

function periodNotes({session, today, around}: Standing): ViewNote[] {
  const notes: ViewNote[] = [];
  const to = parseRuDate(session.to);
  // The comparison is one of text, so it is right only with both dates written year first:
  // 2030-02-10 comes after 2030-02-09. A date in the future gets its own message because the
  // general one wouldn't tell the user what to correct.
  if (to && to > today) {
    notes.push({
      text: `Отчёт за будущее нельзя: «По» - не позже сегодня (${formatDate(today)}).`,
    });
  } else if (!reportPeriod(session, today)) {
    notes.push({text: 'Проверьте даты периода.'});
  }
  // Stands outside the chain above, so an overlap is reported along with a fault in the dates.
  if (around.overlap) {
    notes.push({
      text: `Пересекается с отправленным отчётом за ${formatPeriod(around.overlap)}: отчёты идут подряд. ${LATE_WORK}`,
      warning: true,
    });
  }
  return notes;
}

function contentsCard(
  {rows, total}: ReportModel,
  totals: LineTotals,
  checks: readonly string[],
): ContentsCard {
  // When reportSections gives no division, all rows go into a single section with the whole total
  // as its subtotal, and the code below has just one shape to handle.
  const sections = reportSections(rows) ?? [{title: 'Работы', rows, subtotal: total}];
  const [fact, billed, difference] = comparison(totals);
  const notes: ViewNote[] = [];
  // The note appears only when comparison finds a difference between the work done and what is
  // billed.
  if (difference) notes.push({text: `по факту ${fact} · в отчёте ${billed} · ${difference}`});
  // `empty` has three outcomes. Rows leave it null. No rows with a positive total in fact means
  // that there was work but its lines are switched off. No rows and nothing in fact means there
  // was no work in the period.
  return {
    empty:
      rows.length > 0 ? null : totals.fact > 0 ? 'Все строки выключены.' : 'За период работ нет.',
    sections: sections
      .filter(section => section.rows.length > 0)
      .map(section => ({
        title: section.title,
        subtotal: formatRub(section.subtotal),
        rows: section.rows.map(row => ({
          text: `${lineTitle(row)}: ${qtyWithUnit(row.qty, row.unit)}${timesPrice(row.price)}`,
          amount: formatRub(row.amount),
        })),
      })),
    total: formatRub(total),
    notes: [...notes, ...checks.map(text => ({text, warning: true}))],
  };
}
