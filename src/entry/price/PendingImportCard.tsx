import {router, useFocusEffect} from 'expo-router';
import {useCallback, useSyncExternalStore} from 'react';
import {
  lastPendingImportCount,
  pendingImportCount,
  subscribePendingImports,
} from '#/server/attention/price-imports';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Body, Muted} from '#/ui/kit/Text';

/** Announces a price list that was sent from a computer; asks for one whenever its screen shows. */
export function PendingImportCard() {
  const waiting = useSyncExternalStore(subscribePendingImports, lastPendingImportCount);
  useFocusEffect(useCallback(() => void pendingImportCount(), []));
  if (waiting === 0) return null;
  return (
    <Card>
      <Body bold>Прайс с компьютера готов</Body>
      <Muted>Разобран на сервере - проверьте и сохраните в прайс.</Muted>
      <Button
        title="Проверить"
        kind="secondary"
        onPress={() => router.push({pathname: '/price-import', params: {pending: '1'}})}
      />
    </Card>
  );
}
