/*
 * Explains a gap in the figures by two readings of the database: whether there is another device,
 * and whether the former warehouse is lacking. The second decides first and adds a link to
 * restoring from a copy.
 */
import {router} from 'expo-router';
import {hasOtherDevice} from '#/ledger/stock/elsewhere';
import {lacksFormerWarehouse} from '#/ledger/stock/former-warehouse';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Muted} from '#/ui/kit/Text';
import {TextLink} from '#/ui/kit/TextLink';
import {useWorkspaceDb} from '#/ui/workspace/context';

/** Beside figures that lack what another device has entered without an object. */
export function OwnWarehouseNote() {
  const db = useWorkspaceDb();
  const [isOneOfSeveral] = useDbQuery(() => hasOtherDevice(db), [db]);
  const [isInCopy] = useDbQuery(() => lacksFormerWarehouse(db), [db]);
  // Returns early, so the two notes never stand together even if both readings are true.
  if (isInCopy) {
    return (
      <>
        <Muted>
          Склад, общие доходы и расходы с другого вашего устройства сюда не приходят. Если вы им
          больше не пользуетесь, их вернёт его копия.
        </Muted>
        <TextLink title="Восстановить из копии" onPress={() => router.push('/backup-restore')} />
      </>
    );
  }
  return (
    isOneOfSeveral && (
      <Muted>
        Склад, общие доходы и расходы у каждого вашего устройства свои: внесённое с другого здесь не
        видно.
      </Muted>
    )
  );
}
