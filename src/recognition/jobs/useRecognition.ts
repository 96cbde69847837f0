import type {Href} from 'expo-router';
import {router} from 'expo-router';
import {appDb} from '#/db/app-db';
import type {Job} from '#/ledger/jobs/jobs';
import {liveJob} from '#/ledger/jobs/jobs';
import {noConsent} from '#/server/errors';
import {hasAiConsent} from '#/server/identity/ai-consent';
import {jobWait} from '#/server/queue/job-wait';
import {useWorkspaceQueue} from '#/server/queue/workspace-queue';
import {appAlert} from '#/ui/dialogs/app-alert';
import {showError} from '#/ui/errors/show-error';
import {fromSheet} from '#/ui/navigation/from-sheet';
import {leave} from '#/ui/navigation/leave';
import {useInFront} from '#/ui/navigation/useInFront';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {whenNobodySpeaks} from '#/widgets/voice/voice-input';
import {confirmationOf} from './confirmation-route';

/** By job, the wait of the screen that has asked for it last: it alone opens the answer. */
const lastWaits = new Map<string, Promise<unknown>>();

/** For a screen that waits for the answer to its job, while the user may go on to another one. */
export function useRecognition() {
  const db = useWorkspaceDb();
  const {runQueue, subscribe} = useWorkspaceQueue();
  const isInFront = useInFront();
  return {
    isInFront,
    /** The job once the queue has tried it; null when it was booked, discarded or asked for again meanwhile. */
    recognise: async (jobId: string): Promise<Job | null> => {
      let stop = () => {};
      // The run goes on with other jobs, whose photos may take a slow line long.
      const tried = new Promise<void>(resolve => {
        const look = () => isUntried(liveJob(db, jobId)) || resolve();
        stop = subscribe(look);
        look();
      });
      const wait = Promise.race([runQueue(), tried]).finally(stop);
      lastWaits.set(jobId, wait);
      await wait;
      if (lastWaits.get(jobId) !== wait) return null;
      lastWaits.delete(jobId);
      return liveJob(db, jobId);
    },
    /** A late answer closes nothing: it opens on top of whatever the user has begun since. */
    handOver: (route: Href, inOwnPlace: (route: Href) => void = router.replace): void =>
      isInFront() ? inOwnPlace(route) : void whenNobodySpeaks().then(() => router.push(route)),
  };
}

function isUntried(job: Job | null): boolean {
  return job?.status === 'processing' || (job?.status === 'pending' && job.error_kind === null);
}

/** What a screen says of a job that has to wait. */
interface WaitingTexts {
  title: string;
  /** For one that waits for the network; the job's own reason follows. */
  offline: string;
  /** Where to look for it meanwhile. */
  status?: string;
}

const BUSY = 'Сервер сейчас занят - повторю автоматически через минуту.';
const LIMITED = 'Разберу, когда лимит обновится. Ввести вручную можно уже сейчас.';

/** Says why a job waits. Where the consent is missing, it leads there: the job then runs by itself. */
export function tellWhyItWaits(job: Job, {title, offline, status = ''}: WaitingTexts): void {
  const wait = jobWait(job, hasAiConsent(appDb));
  if (wait === 'consent') return showError(noConsent(title));
  const reason = job.error_kind === 'consent' ? null : job.error;
  const text = {
    server: `${BUSY} ${status}`,
    limit: `${LIMITED} ${status}\n\n${reason ?? ''}`,
    network: `${offline} ${status}\n\n${reason ?? ''}`,
  };
  appAlert(title, text[wait].trim());
}

/** Sends a sheet's job, then leaves the sheet as the outcome asks. */
export function useSheetRecognition(texts: WaitingTexts): (jobId: string) => Promise<void> {
  const {isInFront, recognise, handOver} = useRecognition();
  return async jobId => {
    const job = await recognise(jobId);
    if (job?.status === 'done') handOver(confirmationOf(job), fromSheet);
    else if (job?.status === 'failed') handOver('/jobs', fromSheet);
    else if (job && isInFront()) {
      tellWhyItWaits(job, texts);
      leave('/');
    }
  };
}
