import {hasOtherDevice} from '#/ledger/stock/elsewhere';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Muted} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';

/** Beside figures that lack what another device has entered without an object. */
export function OwnWarehouseNote() {
  const db = useWorkspaceDb();
  const [isOneOfSeveral] = useDbQuery(() => hasOtherDevice(db), [db]);
  return (
    isOneOfSeveral && (
      <Muted>
        Склад, общие доходы и расходы у каждого вашего устройства свои: внесённое с другого здесь не
        видно.
      </Muted>
    )
  );
}
