import {router, useFocusEffect} from 'expo-router';
import {useCallback, useSyncExternalStore} from 'react';
import {onForeground} from '#/platform/app-state';
import {isImportKept} from '#/recognition/prices/kept-import';
import {
  lastPendingImportCount,
  pendingImportCount,
  subscribePendingImports,
} from '#/server/attention/price-imports';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Body, Muted} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';

/**
 * Leads to a price list that waits to be checked: one left unfinished, else one from a computer, for
 * which the server is asked whenever the screen shows.
 */
export function PendingImportCard() {
  const db = useWorkspaceDb();
  const [isKept] = useDbQuery(() => isImportKept(db), [db]);
  const waiting = useSyncExternalStore(subscribePendingImports, lastPendingImportCount);
  useFocusEffect(
    useCallback(() => {
      void pendingImportCount();
      // The phone lay aside while the files were sent, often for less than a minute.
      return onForeground(() => void pendingImportCount(true));
    }, []),
  );
  if (!isKept && waiting === 0) return null;
  return (
    <Card>
      <Body bold>{isKept ? 'Прайс не проверен до конца' : 'Прайс с компьютера готов'}</Body>
      <Muted>
        {isKept
          ? 'Продолжите с того же места.'
          : 'Разобран на сервере - проверьте и сохраните в прайс.'}
      </Muted>
      <Button
        title={isKept ? 'Продолжить' : 'Проверить'}
        kind="secondary"
        onPress={() => router.push({pathname: '/price-import', params: {pending: '1'}})}
      />
    </Card>
  );
}
