import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {daysBetween} from '#/domain';
import {DAYS_APART} from '#/ledger/buying/booked-before';
import {capturedOn, discardJob, listJobs, liveJob, namedDay} from '#/ledger/jobs/jobs';
import {leftToEnter} from '#/ledger/output/draft-pool';
import {openCorrections} from './corrections';
import {openDictation} from './dictation';
import {isDoneElsewhere} from './draft';
import {placedMoney} from './placed-money';
import type {ToldEntry} from './told-money';
import type {ToldLine} from './told-so-far';

/**
 * Whether all that was told stands in the books by now. What is there is done, also for who leaves it without a word;
 * of what no line has, as «всё как вчера», only the user knows.
 */
export function closeDone(db: Database, jobId: string, deps: ServiceDeps): boolean {
  // The record that he repeated for it has taken its place.
  if (!liveJob(db, jobId)) return true;
  const told = openDictation(db, jobId);
  if (!told || !isDoneElsewhere(told.start)) return false;
  const {job, result, start} = told;
  // What was remarked beside work was read when that was booked, and stands there.
  const isBooked = start.paidLater?.length && result.items.some(line => !line.is_correction);
  if (result.warnings.length > 0 && !isBooked) return false;
  // Some weeks later it is the next one of the same round sum.
  const isEntered = ({words, entered, day}: ToldEntry) =>
    entered &&
    start.paidLater?.includes(words) &&
    daysBetween(entered.date, namedDay(day, capturedOn(job))) < DAYS_APART;
  const isDone =
    openCorrections<ToldLine>(db, [...start.items, ...start.writeoffs]).length === 0 &&
    (['paid', 'bought'] as const).every(what =>
      placedMoney(db, told, start, what).every(one => one.words === '' || isEntered(one)),
    );
  if (isDone) discardJob(db, jobId, deps);
  return isDone;
}

/** Whoever put a payment off may enter it without looking at what he told of it. */
export function closePutOff(db: Database, deps: ServiceDeps): void {
  for (const job of listJobs(db, ['done'])) {
    if (leftToEnter(job)) closeDone(db, job.id, deps);
  }
}
