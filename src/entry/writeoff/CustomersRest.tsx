/*
 * Warns, on a write-off of one material, that the customer may have taken the rest, and leads to
 * the object where that is recorded instead.
 */
import {router} from 'expo-router';
import {RETURN_TO_CUSTOMER} from '#/entry/object/return-leftovers';
import {customersLeftovers} from '#/ledger/buying/customers-leftovers';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Muted} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';

/** Written off, what the customer has taken back would stand in his bill as used. */
export function CustomersRest({objectId, materialId}: {objectId: string; materialId: string}) {
  const db = useWorkspaceDb();
  // Looks for this very material among the object's leftovers of the customer; those of other
  // materials don't count.
  const [isThere] = useDbQuery(
    () => customersLeftovers(db, objectId).some(line => line.material_id === materialId),
    [db, objectId, materialId],
  );
  // Without such a leftover the form shows no hint at all.
  if (!isThere) return null;
  return (
    <>
      <Muted>
        {`Остаток забрал заказчик? Не списывайте, а нажмите «${RETURN_TO_CUSTOMER}» на карточке объекта.`}
      </Muted>
      <Button
        title="Открыть объект"
        kind="secondary"
        onPress={() => router.push({pathname: '/object/[id]', params: {id: objectId}})}
      />
    </>
  );
}
