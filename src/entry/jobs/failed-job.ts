import {seedDeps} from '#/db/app-db';
import type {Database} from '#/db/database';
import {dropUnreadJob} from '#/ledger/jobs/jobs';
import {useWorkspaceQueue} from '#/server/queue/workspace-queue';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {deleteUnusedPhoto} from '#/widgets/photos/unused-photo';

type Booking = (tx: Database) => unknown;

/** Takes a failed job away with the files that no record took; all stays when `bookInstead` is refused. */
export function useDropFailedJob(): (jobId: string, bookInstead?: Booking) => void {
  const db = useWorkspaceDb();
  const {refreshQueueCounts} = useWorkspaceQueue();
  return (jobId, bookInstead) => {
    const files = db.transaction(tx => {
      bookInstead?.(tx);
      return dropUnreadJob(tx, jobId, seedDeps);
    });
    files.forEach(uri => deleteUnusedPhoto(db, uri));
    refreshQueueCounts();
  };
}

/** How a form books its record. One opened for a failed job leaves the job until then. */
export function useBookingInPlaceOf(jobId: string | undefined): (booking: Booking) => void {
  const db = useWorkspaceDb();
  const drop = useDropFailedJob();
  return booking => (jobId ? drop(jobId, booking) : void booking(db));
}
