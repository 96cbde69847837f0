import {seedDeps} from '#/db/app-db';
import {discardJob, liveJob} from '#/ledger/jobs/jobs';
import {useWorkspaceQueue} from '#/server/queue/workspace-queue';
import {askBeforeLoss} from '#/ui/dialogs/ask-before-loss';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useSave} from '#/ui/hooks/useSave';
import {Button} from '#/ui/kit/Button';
import {EmptyScreen} from '#/ui/kit/EmptyScreen';
import {useWorkspaceDb} from '#/ui/workspace/context';

type NothingToConfirmProps = {
  jobId: string;
  title?: string;
  /** Why a job that is still there can't be confirmed. */
  hint: string;
  /** For one that was booked or discarded, or that isn't read yet. */
  goneHint?: string;
};

/** Stands in for the confirmation of a result that no form can take: the only way left is out. */
export function NothingToConfirm({
  jobId,
  title = 'Нечего подтверждать',
  hint,
  goneHint = hint,
}: NothingToConfirmProps) {
  const db = useWorkspaceDb();
  const {refreshQueueCounts} = useWorkspaceQueue();
  const [isStuck] = useDbQuery(() => liveJob(db, jobId)?.status === 'done', [db, jobId]);
  const remove = useSave(() => {
    discardJob(db, jobId, seedDeps);
    refreshQueueCounts();
  });
  const askToRemove = () =>
    askBeforeLoss('Удалить запись?', 'Вернуть её можно из корзины.', 'Удалить', remove);
  return (
    <EmptyScreen title={title} hint={isStuck ? hint : goneHint}>
      {isStuck && <Button title="Удалить" kind="danger" onPress={askToRemove} />}
    </EmptyScreen>
  );
}
