/*
 * Words what the owner reads about crew reports and payouts: statuses, doubts, questions before an
 * action, and labels of records and payments. The functions build strings from what they are given
 * and keep no state. The doubts are driven by a table that `doubtTexts` walks in order, and
 * `acceptQuestion` puts the same paragraphs into its dialog text, so a change of wording there
 * shows in both places.
 */
import {earlierPay} from '#/crews/rates/changed-rates';
import type {PayoutLine} from '#/domain';
import {formatDate, formatRub, localDay, qtyWithUnit, sumKopecks, timesPrice} from '#/domain';
import {isAccepted} from '#/ledger/crews/revisions';
import type {MemberReportLine, OwnerReport, ReportStatus} from '#/server/formats/team/crew-reports';
import {failureReason, isNotOffered} from '#/sync/pass/failures';
import {leftOutNames} from '#/team/owner/inbox/acceptance-doubts';
import type {Doubt, Doubts} from '#/team/owner/inbox/report-doubts';
import type {Payment} from '#/team/owner/payouts/payments';
import type {PayoutRow} from '#/team/owner/payouts/payout-rows';
import type {ObjectNames} from './debts';
import {crewName} from './people';

/**
 * The type demands a text for each `ReportStatus`, so a new status doesn't compile without one.
 */
const REPORT_STATUS: Record<ReportStatus, string> = {
  submitted: 'ждёт приёмки',
  accepted: 'принят',
  returned: 'возвращён',
  withdrawn: 'отозван бригадой',
};

/**
 * Keyed by plain strings, so the compiler doesn't notice a missing status; `partStanding` then
 * shows the raw one.
 */
const PAYOUT_STATUS: Record<string, string> = {
  queued: 'ждёт связи',
  sent: 'выплачено',
  cancel_queued: 'отменяется',
  cancelled: 'отменена',
};

/**
 * An `Error` gets its text from `failureReason`; anything else that was thrown, undefined
 * included, reads as a lost connection.
 */
export function loadErrorText(error: unknown): string {
  // Has to come before the general case, or a server without these reports would be worded like
  // any other failure.
  if (isNotOffered(error)) {
    return 'Сервер ещё не умеет отчёты бригад - обновится сам.';
  }
  return error instanceof Error ? failureReason(error) : 'Нет связи с сервером';
}

/**
 * An empty object name falls back as well, not just a missing one.
 */
export const reportTitle = (r: OwnerReport) => `${crewName(r)} · ${r.object_name || 'объект'}`;

const period = (r: OwnerReport) => `${formatDate(r.period_from)} - ${formatDate(r.period_to)}`;

export function reportStanding(r: OwnerReport): string {
  // The day is added for an accepted report that has its time of acceptance; otherwise the status
  // stands alone.
  const acceptedAt = r.status === 'accepted' && r.accepted_at;
  // The timestamp becomes a local day first, so that an acceptance around midnight shows the
  // owner's date.
  const day = acceptedAt ? ` ${formatDate(localDay(acceptedAt))}` : '';
  return `${period(r)} · ${REPORT_STATUS[r.status]}${day}`;
}

/**
 * Ends with a space because the entries below append their own advice to it.
 */
const SENT_TWICE =
  'Если бригада прислала её дважды, отклоните эти записи, иначе они проведутся ещё раз и сумма станет долгом. ';

const MISTYPED = 'Если это опечатка, верните отчёт, чтобы её поправить, иначе сумма станет долгом.';

/**
 * The order here is the order of the paragraphs on the card and in the question. A kind without an
 * entry gets no paragraph, though the record itself still shows its doubt's text.
 */
const DOUBTS: [Doubt['kind'], about: string, advice: string][] = [
  [
    'asked',
    'Бригада просит отменить приёмку',
    'Ответьте ей в этих записях. Если она права, отмените приёмку и верните отчёт, иначе сумма станет долгом.',
  ],
  [
    'corrected',
    'В вашем учёте другое',
    'Отмените приёмку в этих записях и верните отчёт, чтобы их поправить, иначе сумма станет долгом.',
  ],
  [
    'unrated',
    'Работа принята без ставки бригады',
    'За неё ничего не начислено. Если должно быть, отмените приёмку в этих записях, задайте ставку и примите отчёт: потом будет поздно.',
  ],
  [
    'unpaid',
    'Закупка бригады без компенсации',
    'Если платите вы, согласитесь в этих записях и примите отчёт: потом будет поздно.',
  ],
  [
    'given',
    'Такой материал вы уже передали бригаде',
    'Если она внесла его как закупку, отклоните эти записи, иначе заплатите за свой материал.',
  ],
  [
    'undone',
    'Приёмка отменена, но записи не исправлены',
    'Верните отчёт, чтобы их поправить, или отклоните их, иначе примутся как есть и сумма станет долгом. Если не хватало только ставки, принимайте.',
  ],
  [
    'recorded',
    'Эта работа уже записана',
    SENT_TWICE +
      'Если вы внесли её сами, удалите свою запись (если в ней есть и другое - только эту работу) и примите эти, иначе бригада не получит за неё; материал, который вы с ней списали, потом допишите в них. ' +
      'Если это сделано сверх записанного, принимайте.',
  ],
  [
    'fuller',
    'Эта работа уже записана, но здесь больше работ или материала',
    'Если бригада прислала её дважды, оставьте эти записи, а другие отклоните (у принятых сначала отмените приёмку), иначе сумма станет долгом дважды. Если это сделано сверх записанного, принимайте.',
  ],
  [
    'own',
    'Эту работу записали и вы',
    'При приёмке выберите: взять её вместо вашей записи или провести ещё раз.',
  ],
  [
    'elsewhere',
    'То же самое бригада прислала на другом объекте',
    'Если она ошиблась объектом, отклоните лишние записи, а у принятых отмените приёмку, иначе сумма станет долгом дважды.',
  ],
  [
    'bought',
    'Похожая закупка уже записана',
    SENT_TWICE +
      'Если вы внесли её сами, важно, кто платил: вы - верните отчёт, бригада - примите эти и удалите свою.',
  ],
  ['volume', 'Проверьте объём', MISTYPED],
  ['price', 'Проверьте цену', MISTYPED],
  [
    'packed',
    'Материал может быть посчитан упаковками',
    'Верните отчёт, чтобы поправить количество, иначе оно спишется как есть.',
  ],
  [
    'stale',
    'Бригада исправила объём работ, а списание осталось прежним',
    'Верните отчёт, чтобы поправить материал, иначе он спишется как есть.',
  ],
  [
    'held',
    'Бригада не списала выданный ей материал',
    'Верните отчёт, чтобы она его дописала, иначе он не войдёт ни в маржу, ни в отчёт заказчику.',
  ],
  [
    'lying',
    'На объекте или на складе лежит материал для этих работ, а в записях его нет',
    'Если израсходован он, а не материал заказчика, нажмите при приёмке «Принять и списать», иначе он не войдёт ни в маржу, ни в отчёт заказчику.',
  ],
];

/** What speaks against accepting a report as it is. */
export function doubtTexts(r: OwnerReport, doubts: Doubts): string[] {
  // Makes one paragraph per kind that occurs, however many records it concerns. Two `recorded`
  // records of 3 500 ₽ and 500 ₽, both counted, give one paragraph with 2 records and 4 000 ₽.
  return DOUBTS.flatMap(([kind, about, advice]) => {
    // A record without doubts gives an empty list, so it adds nothing to what follows.
    const of = (line: MemberReportLine) =>
      doubts.get(line.request_id)?.filter(doubt => doubt.kind === kind) ?? [];
    const found = r.lines.flatMap(of);
    // Counts records and not doubts: a record with two doubts of the same kind counts once, and
    // its sum isn't doubled.
    const records = r.lines.filter(line => of(line).length > 0);
    if (records.length === 0) return [];
    // A record that isn't counted stays in the number of records but adds 0 to the sum, as the
    // crew gets nothing for it.
    const total = formatRub(sumKopecks(records.map(line => (line.counted ? line.total : 0))));
    // Not all kinds of doubt carry a reason; a missing or empty one becomes an empty list, which
    // `flatMap` drops.
    const reasons = found.flatMap(doubt => ('reason' in doubt && doubt.reason) || []);
    const said = reasons.map(reason => ` «${reason}».`).join('');
    const material = found.flatMap(doubt => ('material' in doubt ? doubt.material : []));
    // For these two kinds the paragraph also names the material that is left out of the records.
    const isLeftOut = kind === 'held' || kind === 'lying';
    const used = isLeftOut ? ` По нормам уходит: ${leftOutNames(kind, material)}.` : '';
    return `${about}: записей ${records.length}, бригаде за них ${total}.${said}${used} ${advice}`;
  });
}

/** Work keeps the rate at which it was accepted; what still waits has today's. */
export const followsRate = ({status, lines}: Pick<OwnerReport, 'status' | 'lines'>) =>
  status === 'submitted' && lines.some(line => line.kind === 'work' && line.status === 'pending');

/**
 * Joins the sum, the doubts and the consequence with blank lines. Without doubts the middle part
 * vanishes and leaves no gap.
 */
export function acceptQuestion(r: OwnerReport, doubts: Doubts): string {
  // The fragment ends with a comma in the first case because it is set into the middle of the last
  // sentence.
  const rate = earlierPay(r)
    ? 'по той ставке, которую вы выберете: с тех пор она изменилась,'
    : 'по текущей ставке';
  return [
    `${reportTitle(r)}\n${period(r)}: ${formatRub(r.total)}.`,
    ...doubtTexts(r, doubts),
    `Сумма станет вашим долгом бригаде. Записи отчёта, которые ещё ждали решения, примутся ${rate} и проведутся у вас как обычно.`,
  ].join('\n\n');
}

export function returnQuestion({lines}: Pick<OwnerReport, 'lines'>, reason: string): string {
  // One accepted record is enough for the extra sentence: `applied` brings it, a report with
  // nothing but `pending` records doesn't have it.
  const fixed = lines.some(isAccepted)
    ? ' Уже принятые записи она сама не поправит: если ошибка в них, отмените их приёмку.'
    : '';
  return `Бригада увидит причину: «${reason}». Записи останутся, отчёт она пришлёт заново.${fixed}`;
}

/**
 * Kinds that aren't listed are called a purchase by `recordLabel`.
 */
const RECORD_KIND: Partial<Record<string, string>> = {work: 'работа', writeoff: 'списание'};

/** Why a record adds nothing to its report's total; a write-off never does. */
function leftOut({kind, status, counted}: Pick<MemberReportLine, 'kind' | 'status' | 'counted'>) {
  // The status goes before the kind, so a rejected write-off is called rejected instead of passing
  // without a remark.
  if (status === 'rejected') return ' - отклонено';
  if (status === 'cancelled') return ' - отозвано бригадой';
  return counted || kind === 'writeoff' ? '' : ' (не компенсируется)';
}

export function recordLabel(
  record: Pick<MemberReportLine, 'date' | 'kind' | 'status' | 'counted'>,
): string {
  const {date, kind} = record;
  const day = date ? formatDate(date) : '';
  return `${day} · ${RECORD_KIND[kind] ?? 'закупка'}${leftOut(record)}`;
}

export function recordLineText({
  name,
  qty,
  unit,
  price,
}: MemberReportLine['lines'][number]): string {
  // Tests the type and not the truth of the price: a price of 0 is still shown as a price, and
  // only a missing one reads as having no rate.
  const rate = typeof price === 'number' ? timesPrice(price) : ' × без расценки';
  return `${name ?? ''}: ${qtyWithUnit(Number(qty), unit)}${rate}`;
}

const objectName = ({object_id}: PayoutLine, names: ObjectNames) =>
  names.get(object_id) ?? 'объект';

export function paymentLabel(payment: Payment, names: ObjectNames): string {
  // Several parts on one object name it once. Objects without a known name share the fallback
  // word, so they merge into one as well.
  const objects = new Set(payment.parts.map(part => objectName(part, names)));
  return `${formatDate(payment.pay_date)} · ${crewName(payment)} · ${[...objects].join(', ')}`;
}

/**
 * An empty or missing report_id means that the part stands on no report.
 */
const basisOf = ({report_id}: PayoutLine) => (report_id ? 'по отчёту' : 'аванс / без отчёта');

/** One of the objects and reports over which a payment is spread. */
export const partText = (part: PayoutLine, names: ObjectNames) =>
  `${objectName(part, names)}: ${formatRub(part.amount)} · ${basisOf(part)}`;

/** What has become of one part, which is named where there are several. */
export function partStanding(part: PayoutRow, {parts}: Payment, names: ObjectNames): string {
  const {status, via, cancel_reason} = part;
  // A single part leaves out its object and amount. The false or empty entries are filtered out
  // before joining, so no stray separators remain.
  return [
    parts.length > 1 ? partText(part, names) : basisOf(part),
    PAYOUT_STATUS[status] ?? status,
    via === 'lk' && 'внесено в кабинете',
    cancel_reason,
  ]
    .filter(Boolean)
    .join(' · ');
}

/**
 * Speaks of the payment's whole amount, not of one of its parts.
 */
export function cancelQuestion(payment: Payment): string {
  return `${crewName(payment)} · ${formatRub(payment.amount)} от ${formatDate(payment.pay_date)}. Расход уйдёт из «Денег», долг бригаде вернётся. Бригада увидит отмену.`;
}
