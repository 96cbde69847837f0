import type {Job} from '#/ledger/jobs/jobs';
import {jobContext} from '#/ledger/jobs/jobs';

/** The form in which the user types what the job could not bring. */
export function manualEntryOf(job: Job) {
  const objectId = job.kind === 'voice_receipt' ? null : jobContext(job)?.object_id;
  return {
    pathname: `/${job.kind === 'voice_output' ? 'output' : 'purchase'}/new` as const,
    params: {jobId: job.id, ...(objectId ? {objectId} : {})},
  };
}
