import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import type {Money, Period} from '#/domain';
import {
  extraLine,
  formatRub,
  isRounding,
  isWorthReminding,
  kopecks,
  localDay,
  reportTotals,
} from '#/domain';
import {storedLines} from '#/ledger/bills/stored-lines';
import {paidBeyondBills} from '#/reports/editor/extras';
import {startLines} from '#/reports/lines/draft-lines';
import type {NeverBilled} from '#/reports/lines/never-billed';
import {linesToBill} from '#/reports/lines/never-billed';
import {draftToStore} from '#/reports/lines/report-changes';
import {isRoundedUp, ROUNDING} from '#/reports/lines/rounding';
import type {ReportContent} from '#/reports/records/records';
import {
  continueDraft,
  createReport,
  liveReport,
  nextReportPeriod,
  openDraft,
  sentPeriods,
} from '#/reports/records/records';
import {billPaidJob, paidJobNote, paidWithoutBill} from './paid-without-bill';
import {acceptVerbally} from './sent-reports';

/** What the customer has paid beyond all that is recorded. */
interface PaidBeyond {
  text: string;
  /** Makes it the price in one press. */
  settle?: {label: string; book: (deps: ServiceDeps) => void} | undefined;
}

/** It stays an advance for work that never comes: the price was agreed on the doorstep, or something was forgotten. */
export function paidBeyond(
  db: Database,
  objectId: string,
  {due, received, next}: Pick<NeverBilled, 'due' | 'received' | 'next'>,
  today: string,
): PaidBeyond | null {
  const job = next && paidWithoutBill(db, objectId, next);
  if (job && job.beyond > 0) {
    const book = (deps: ServiceDeps) => billJobBefore(db, objectId, deps);
    return {text: paidJobNote(job), settle: {label: 'Провести отдельно', book}};
  }
  const beyond = kopecks(received - due);
  if (!isWorthReminding(beyond)) return null;
  const paid = `Заказчик заплатил на ${formatRub(beyond)} больше, чем записано. Если забыта работа или материал со склада, внесите их.`;
  if (!billUpTo(db, objectId, beyond, today)) {
    return {
      text: `${paid} Если это цена за всё, добавьте их в отчёт своей строкой и отправьте его или нажмите «Принят на словах», иначе они останутся вашим долгом.`,
    };
  }
  return {
    text: `${paid} Если столько и договорились, нажмите «Это цена за всё», иначе эти деньги останутся вашим долгом.`,
    settle: {label: 'Это цена за всё', book: deps => billForAll(db, objectId, beyond, deps)},
  };
}

/** The next bill, or the last one where the customer holds no copy of it, with what was paid beyond it. */
function billUpTo(
  db: Database,
  objectId: string,
  beyond: Money,
  today: string,
): ReportContent | null {
  const next = nextBill(db, objectId, today);
  const bill = next ?? lastVerbal(db, objectId);
  const isBilled = bill !== null && reportTotals(bill.lines).billed > 0;
  if (!isBilled || bill.lines.some(isRoundedUp)) return null;
  const {billed} = reportTotals(next?.lines ?? []);
  // Otherwise more is open than this bill, or a price was typed in its draft.
  if (!isRounding(paidBeyondBills(db, objectId) - billed - beyond)) return null;
  return {...bill, lines: [...bill.lines, extraLine(ROUNDING, 'усл', 1, beyond)]};
}

function nextBill(db: Database, objectId: string, today: string): ReportContent | null {
  const draft = openDraft(db, objectId, today);
  if (draft) return {period: draft.period, lines: draftToStore(db, liveReport(db, draft.id))};
  const period = nextReportPeriod(db, objectId, today);
  const lines = linesToBill(db, objectId, period);
  return period && lines.length > 0 ? {period, lines} : null;
}

function lastVerbal(db: Database, objectId: string): ReportContent | null {
  const last = sentPeriods(db, objectId).at(-1);
  if (!last || liveReport(db, last.id).format !== 'verbal') return null;
  const {id, ...period} = last;
  return {period, lines: storedLines(db, id)};
}

function billForAll(db: Database, objectId: string, beyond: Money, deps: ServiceDeps): void {
  db.transaction(tx => {
    const bill = billUpTo(tx, objectId, beyond, localDay(deps.now()));
    if (bill) acceptVerbally(tx, {objectId, ...bill}, deps);
  });
}

function billJobBefore(db: Database, objectId: string, deps: ServiceDeps): void {
  db.transaction(tx => {
    const begun = openDraft(tx, objectId, localDay(deps.now()))?.id;
    if (begun) continueDraft(tx, begun, deps);
    const linesOf = (days: Period) => startLines(tx, objectId, days);
    billPaidJob(tx, begun ?? createReport(tx, objectId, linesOf, deps), deps);
  });
}
