import {hasOtherDevice} from '#/ledger/stock/elsewhere';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Muted} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';

/** Beside figures that lack what another device has bought for its warehouse. */
export function OwnWarehouseNote() {
  const db = useWorkspaceDb();
  const [isOneOfSeveral] = useDbQuery(() => hasOtherDevice(db), [db]);
  return (
    isOneOfSeveral && (
      <Muted>
        Склад у каждого вашего устройства свой: что куплено на склад с другого, здесь не видно.
      </Muted>
    )
  );
}
