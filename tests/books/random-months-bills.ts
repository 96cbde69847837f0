import type {Money} from '#/domain';
import {linesToStore, localDay} from '#/domain';
import {recostZeroWriteoffs} from '#/ledger/money/home-money';
import {startLines} from '#/reports/lines/draft-lines';
import {neverBilled} from '#/reports/lines/never-billed';
import {changedReports, linesAnew} from '#/reports/lines/report-changes';
import {
  continueDraft,
  createReport,
  liveReport,
  openDraft,
  periodOf,
  reportsOfDays,
  saveSentEdits,
  sentPeriods,
} from '#/reports/records/records';
import {
  acceptReport,
  acceptVerbally,
  sendReport,
  withdrawReport,
} from '#/reports/sending/sent-reports';
import type {Books} from './random-months-entries';
import {today} from './random-months-entries';

function sendAnew({db, deps}: Books, id: string): void {
  const report = liveReport(db, id);
  const lines = linesToStore(linesAnew(db, report), true);
  // Of what was agreed by word the customer has no document that needs another version.
  if (report.format === 'verbal') saveSentEdits(db, id, lines, deps);
  else
    sendReport(db, id, {period: periodOf(report), lines, format: 'pdf', keepAccepted: true}, deps);
}

/** As the button for a new bill does it. */
function draft({db, deps}: Books, site: string): string | null {
  const day = localDay(deps.now());
  const open = openDraft(db, site, day);
  if (open) {
    continueDraft(db, open.id, deps);
    return open.id;
  }
  const {next} = neverBilled(db, site, day);
  const begun = next && reportsOfDays(db, site, next)[0]?.id;
  return (
    begun ?? (next && createReport(db, site, period => startLines(db, site, period), deps, next))
  );
}

/** Gives false where there is nothing to bill. */
function bill(books: Books, site: string): boolean {
  const id = draft(books, site);
  if (id) sendAnew(books, id);
  return id !== null;
}

/** The customer has heard it, and got no document. */
function agree(books: Books, site: string): void {
  const {db, deps} = books;
  const id = draft(books, site);
  if (!id) return;
  const report = liveReport(db, id);
  const lines = linesToStore(linesAnew(db, report), true);
  acceptVerbally(db, {objectId: site, period: periodOf(report), lines}, deps);
}

const lastSent = ({db}: Books, site: string) => {
  const last = sentPeriods(db, site).at(-1);
  return last ? [liveReport(db, last.id)] : [];
};

/** What becomes of the bills of an object. */
export const PAPERWORK = {
  bill,
  draft,
  agree,
  accept(books: Books, site: string) {
    for (const {id} of lastSent(books, site)) acceptReport(books.db, id, books.deps);
  },
  withdraw(books: Books, site: string) {
    for (const {id, accepted_at} of lastSent(books, site)) {
      if (!accepted_at) withdrawReport(books.db, id, books.deps);
    }
  },
};

/** Follows what home and the object's card ask for; gives what each customer owes in the end, before and after. */
export function settle(books: Books, billed: ReadonlySet<string>): Money[][] {
  const {db, deps, materials} = books;
  recostZeroWriteoffs(db, materials, deps);
  return Array.from(billed, site => {
    const owed = () => neverBilled(db, site, today(books)).due;
    sendNewVersions(books, site);
    const before = owed();
    while (bill(books, site));
    sendNewVersions(books, site);
    return [before, owed()];
  });
}

function sendNewVersions(books: Books, site: string): void {
  // A bill that has risen may take the payment of a later one, whose prices then follow the books again.
  for (const _ of sentPeriods(books.db, site)) {
    for (const {id} of changedReports(books.db, site)) sendAnew(books, id);
  }
}
