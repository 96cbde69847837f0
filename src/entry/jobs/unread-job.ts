import {seedDeps} from '#/db/app-db';
import type {Database} from '#/db/database';
import {consumeJob, jobFiles, liveJob} from '#/ledger/jobs/jobs';
import {useWorkspaceQueue} from '#/server/queue/workspace-queue';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {deleteUnusedPhoto} from '#/widgets/photos/unused-photo';

/**
 * How a form books its record. One opened for a job leaves the job until then, and takes its place
 * even if it was recognised meanwhile: the day would be booked twice.
 */
export function useBookingInPlaceOf(
  jobId: string | undefined,
): (booking: (tx: Database) => unknown) => void {
  const db = useWorkspaceDb();
  const {refreshQueueCounts} = useWorkspaceQueue();
  return booking => {
    const job = jobId ? liveJob(db, jobId) : null;
    if (!job) return void booking(db);
    db.transaction(tx => {
      booking(tx);
      consumeJob(tx, job.id, seedDeps);
    });
    jobFiles(job).forEach(uri => deleteUnusedPhoto(db, uri));
    refreshQueueCounts();
  };
}
