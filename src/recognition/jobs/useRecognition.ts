import type {Href} from 'expo-router';
import {router, useNavigation} from 'expo-router';
import type {Job} from '#/ledger/jobs/jobs';
import {liveJob} from '#/ledger/jobs/jobs';
import {useWorkspaceQueue} from '#/server/queue/workspace-queue';
import {appAlert} from '#/ui/dialogs/app-alert';
import {fromSheet} from '#/ui/navigation/from-sheet';
import {leave} from '#/ui/navigation/leave';
import {useWorkspaceActions, useWorkspaceDb} from '#/ui/workspace/context';
import {confirmationOf} from './confirmation-route';

/** For a screen that waits for the answer to its job, while the user may go on to another one. */
export function useRecognition() {
  const db = useWorkspaceDb();
  const {runQueue} = useWorkspaceQueue();
  const {isCurrent} = useWorkspaceActions();
  const navigation = useNavigation();
  const isInFront = () => isCurrent() && navigation.isFocused();
  return {
    isInFront,
    /** The job after a run of the queue; null when it was booked or discarded meanwhile. */
    recognise: async (jobId: string): Promise<Job | null> => {
      await runQueue();
      return liveJob(db, jobId);
    },
    /** A late answer closes nothing: it opens on top of whatever the user has begun since. */
    handOver: (route: Href, inOwnPlace: (route: Href) => void = router.replace): void =>
      isInFront() ? inOwnPlace(route) : router.push(route),
  };
}

/** What a capture sheet says of a job that has to wait. */
export interface WaitingTexts {
  title: string;
  /** The server has failed, and is asked again. */
  busy: string;
  /** Nothing was tried yet; the job's own reason follows. */
  unsent: string;
}

/** Sends a sheet's job, then leaves the sheet as the outcome asks. */
export function useSheetRecognition(texts: WaitingTexts): (jobId: string) => Promise<void> {
  const {isInFront, recognise, handOver} = useRecognition();
  return async jobId => {
    const job = await recognise(jobId);
    if (job?.status === 'done') handOver(confirmationOf(job), fromSheet);
    else if (job?.status === 'failed') handOver('/jobs', fromSheet);
    else if (job && isInFront()) {
      appAlert(
        texts.title,
        job.attempts > 0 ? texts.busy : `${texts.unsent}\n\n${job.error ?? ''}`,
      );
      leave('/');
    }
  };
}
