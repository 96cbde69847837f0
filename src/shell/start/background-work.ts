import {useEffect} from 'react';
import {flushFeedbackDraft} from '#/account/feedback/sending';
import {startBackups} from '#/backup/schedule';
import {seedDeps} from '#/db/app-db';
import {followReminders} from '#/notify/reminders';
import {careForStorage} from '#/platform/storage-care';
import {sortTelling} from '#/recognition/voice/parts';
import {flushLinkRevocations} from '#/reports/sending/link-closing';
import {pendingLinkRevocations} from '#/reports/sending/link-revocations';
import {startQueueRunner} from '#/server/queue/queue-runner';
import {startUpdateChecks} from '#/update/app-checks';
import {followReplacedBooks} from './replaced-books';

type Stop = () => void;

/** Begins once the database is ready, in this order; each gives the way to end it. */
const readyEffects: readonly (() => Stop)[] = [
  followReplacedBooks,
  () => {
    careForStorage();
    return () => {};
  },
  () =>
    startQueueRunner({
      sortAnswer: sortTelling,
      flushLinkRevocations: (db, client) => flushLinkRevocations(db, client, seedDeps),
      pendingLinkRevocations,
      flushFeedbackDraft,
    }),
  followReminders,
  startUpdateChecks,
  startBackups,
];

/** The screens work without what fails here. */
function begin(effect: () => Stop): Stop {
  try {
    return effect();
  } catch (error) {
    console.warn('background work', error);
    return () => {};
  }
}

/** Everything that goes on behind the screens while the app is open. */
export function useBackgroundWork(): void {
  useEffect(() => {
    const stops = readyEffects.map(begin);
    return () => stops.forEach(stop => stop());
  }, []);
}
