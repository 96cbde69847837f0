import {router} from 'expo-router';
import {seedDeps} from '#/db/app-db';
import type {Job} from '#/ledger/jobs/jobs';
import {liveJob, retryJob} from '#/ledger/jobs/jobs';
import {confirmationOf} from '#/recognition/jobs/confirmation-route';
import {useWorkspaceQueue} from '#/server/queue/workspace-queue';
import {appAlert} from '#/ui/dialogs/app-alert';
import {attempt} from '#/ui/errors/show-error';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {useDropFailedJob} from './failed-job';
import {manualEntryOf} from './job-targets';
import {limitEnd} from './job-texts';

/** Gives what a tap on a job does; nothing for one that only waits for its turn or its answer. */
export function useJobActions(reload: () => void): (job: Job) => (() => void) | undefined {
  const db = useWorkspaceDb();
  const {runQueue} = useWorkspaceQueue();
  const drop = useDropFailedJob();

  const retry = ({id, status}: Job) =>
    attempt(() => {
      // The queue went on behind the dialog: a job that it has sent since is not sent twice.
      if (liveJob(db, id)?.status === status) retryJob(db, id, seedDeps);
      void runQueue().then(reload);
    });

  const askAboutLimit = (job: Job, waitUntil: string) =>
    appAlert('Ждёт лимита', job.error || `Разберу ${limitEnd(waitUntil)}`, [
      {text: 'Повторить сейчас', onPress: () => retry(job)},
      {text: 'Ждать', style: 'cancel'},
    ]);

  const askAboutFailure = (job: Job) =>
    appAlert('Не разобрано', job.error || 'Модель не справилась', [
      {text: 'Повторить', onPress: () => retry(job)},
      {text: 'Ввести вручную', onPress: () => router.push(manualEntryOf(job))},
      {
        text: 'Удалить',
        style: 'destructive',
        onPress: () => {
          if (attempt(() => drop(job.id))) reload();
        },
      },
      {text: 'Отмена', style: 'cancel'},
    ]);

  return job => {
    const {status, wait_until} = job;
    if (status === 'done') return () => router.push(confirmationOf(job));
    if (status === 'failed') return () => askAboutFailure(job);
    if (status === 'pending' && wait_until) return () => askAboutLimit(job, wait_until);
    return undefined;
  };
}
