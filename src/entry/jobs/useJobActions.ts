/*
 * Chooses by a job's status what a tap on it does. A recognised job opens its confirmation; any
 * other opens a dialog in which ask puts the case's own buttons before manual entry and deletion.
 * Dialogs stay open while the queue works, so retry and delete look the job up again before they
 * change it.
 */
import {router} from 'expo-router';
import {appDb, seedDeps} from '#/db/app-db';
import type {Job} from '#/ledger/jobs/jobs';
import {discardJob, liveJob, retryJob} from '#/ledger/jobs/jobs';
import {confirmationOf} from '#/recognition/jobs/confirmation-route';
import {noConsent} from '#/server/errors';
import {hasAiConsent} from '#/server/identity/ai-consent';
import {useWorkspaceQueue} from '#/server/queue/workspace-queue';
import type {DialogButton} from '#/ui/dialogs/app-alert';
import {appAlert} from '#/ui/dialogs/app-alert';
import {attempt} from '#/ui/errors/show-error';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {manualEntryOf} from './job-targets';
import {jobSubtitle, jobTitles} from './job-texts';

/**
 * Gives what a tap on a job does: one that isn't recognised can always be entered or deleted.
 * `onChanged` follows a job that was sent or is gone.
 */
export function useJobActions(onChanged: () => void): (job: Job) => () => void {
  const db = useWorkspaceDb();
  const {runQueue, refreshQueueCounts} = useWorkspaceQueue();

  const retry = ({id, status}: Job) =>
    attempt(() => {
      // The queue went on behind the dialog: a job that it has sent since is not sent twice.
      if (liveJob(db, id)?.status === status) retryJob(db, id, seedDeps);
      // Runs even when the retry was skipped, and onChanged is called only after the run has
      // ended.
      void runQueue().then(onChanged);
    });

  const ask = (job: Job, title: string, text: string, first: DialogButton[], cancel = 'Отмена') =>
    appAlert(title, `${jobTitles(db)(job)}\n\n${text}`, [
      ...first,
      {text: 'Ввести вручную', onPress: () => router.push(manualEntryOf(job))},
      {
        text: 'Удалить',
        style: 'destructive',
        // A job that has become done is kept, and onChanged alone lets the list catch up. A failed
        // discard stops here, so nothing is recounted for it.
        onPress: () => {
          // It may have been read meanwhile.
          if (liveJob(db, job.id)?.status !== 'done') {
            if (!attempt(() => discardJob(db, job.id, seedDeps))) return;
            refreshQueueCounts();
          }
          onChanged();
        },
      },
      {text: cancel, style: 'cancel'},
    ]);

  return job => {
    const {status, error, wait_until} = job;
    const again = (text: string) => [{text, onPress: () => retry(job)}];
    if (status === 'done') return () => router.push(confirmationOf(job));
    if (status === 'failed') {
      return () => ask(job, 'Не разобрано', error || 'Модель не справилась', again('Повторить'));
    }
    // Consent is passed as given, because the case without it is handled below with a text of its
    // own.
    const subtitle = jobSubtitle(job, true);
    if (status === 'processing') return () => ask(job, 'Разбирается', subtitle, [], 'Ждать');
    return () => {
      // Read at the tap, not at render, and checked before the limit: without consent a retry
      // would not help, so that dialog offers none.
      if (!hasAiConsent(appDb)) {
        const look = {text: 'Посмотреть', onPress: () => router.push('/ai-consent')};
        ask(job, 'Нужно согласие на распознавание', noConsent().message, [look], 'Не сейчас');
      } else if (wait_until) {
        ask(job, 'Ждёт лимита', error || subtitle, again('Повторить сейчас'), 'Ждать');
      } else ask(job, 'В очереди', subtitle, again('Разобрать сейчас'), 'Ждать');
    };
  };
}
