import type {Job} from '#/ledger/jobs/jobs';

/** What a job waits for that isn't recognised yet. */
type JobWait = 'consent' | 'limit' | 'server' | 'network';

type Waiting = Pick<Job, 'attempts' | 'error_kind' | 'wait_until'>;

/** The consent may have been given or revoked since the last try, and most jobs were never tried. */
export function jobWait(job: Waiting, hasConsent: boolean): JobWait {
  if (!hasConsent) return 'consent';
  if (job.wait_until) return 'limit';
  // Jobs of older builds don't know the kind of their error.
  const failure = job.error_kind ?? (job.attempts > 0 ? 'server' : null);
  return failure === 'server' ? 'server' : 'network';
}
