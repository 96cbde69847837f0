import {seedDeps} from '#/db/app-db';
import type {Database} from '#/db/database';
import {discardJob, dropUnreadJob} from '#/ledger/jobs/jobs';
import {useWorkspaceQueue} from '#/server/queue/workspace-queue';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {deleteUnusedPhoto} from '#/widgets/photos/unused-photo';

type Step = (tx: Database) => unknown;

/** Runs a step that gives the files of the job it took away, and deletes those that no record took. */
function useTakingAway(): (step: (tx: Database) => string[]) => void {
  const db = useWorkspaceDb();
  const {refreshQueueCounts} = useWorkspaceQueue();
  return step => {
    db.transaction(step).forEach(uri => deleteUnusedPhoto(db, uri));
    refreshQueueCounts();
  };
}

export function useDropUnreadJob(): (jobId: string) => void {
  const takeAway = useTakingAway();
  return jobId => takeAway(tx => dropUnreadJob(tx, jobId, seedDeps));
}

/**
 * How a form books its record. One opened for a job leaves the job until then, and takes its place
 * even if it was recognised meanwhile: the day would be booked twice.
 */
export function useBookingInPlaceOf(jobId: string | undefined): (booking: Step) => void {
  const db = useWorkspaceDb();
  const takeAway = useTakingAway();
  return booking => {
    if (!jobId) return void booking(db);
    takeAway(tx => {
      booking(tx);
      return discardJob(tx, jobId, seedDeps);
    });
  };
}
