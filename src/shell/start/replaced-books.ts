import {forgetConversation} from '#/assistant/chat/useConversation';
import {clearLeftovers, holdFile} from '#/backup/backups';
import {addBooksGuard, onBooksReplaced} from '#/backup/replacement';
import {appDb, seedDeps} from '#/db/app-db';
import {recoverStuckJobs} from '#/ledger/jobs/jobs';
import {explainStock} from '#/ledger/past/explained-stock';
import {forgetSuccessors} from '#/ledger/successors';
import {updateReminders} from '#/notify/reminders';
import {holdDeletions} from '#/platform/kept-files';
import {keepLinksInUse} from '#/reports/sending/link-revocations';
import {refreshQueueCounts, runQueue} from '#/server/queue/queue-runner';
import {teamBooksReplaced, whileTeamRests} from '#/team/hosts/team-sync';
import {flushPendingDelete} from '#/ui/undo/pending-delete';
import {forgetForms} from '#/widgets/forms/unfinished-forms';

/** Keeps the app in step with a restore, an undo and a start over; gives the way to stop. */
export function followReplacedBooks(): () => void {
  void clearLeftovers();
  const stops = [
    holdDeletions(holdFile),
    addBooksGuard(whileTeamRests),
    // A deletion that waits is meant for the old books, and may take files that the new ones name.
    addBooksGuard(replace => {
      flushPendingDelete();
      return replace();
    }),
    onBooksReplaced(() => explainStock(appDb, seedDeps)),
    onBooksReplaced(() => keepLinksInUse(appDb)),
    onBooksReplaced(() => {
      recoverStuckJobs(appDb, seedDeps);
      refreshQueueCounts();
      void runQueue();
    }),
    onBooksReplaced(forgetSuccessors),
    onBooksReplaced(forgetForms),
    onBooksReplaced(() => forgetConversation()),
    onBooksReplaced(updateReminders),
    onBooksReplaced(teamBooksReplaced),
  ];
  return () => stops.forEach(stop => stop());
}
