import {getJob, unreadRecording} from '#/ledger/jobs/jobs';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {RecordingPlayer} from '#/widgets/voice/RecordingPlayer';

/** For a form in which a dictation is typed in: what was said, to be heard meanwhile. */
export function JobRecording({jobId}: {jobId?: string | null}) {
  const db = useWorkspaceDb();
  const [uri] = useDbQuery(() => (jobId ? unreadRecording(getJob(db, jobId)) : null), [db, jobId]);
  return uri && <RecordingPlayer uri={uri} />;
}
