import {router, useFocusEffect} from 'expo-router';
import {useCallback, useSyncExternalStore} from 'react';
import {onForeground} from '#/platform/app-state';
import {isImportKept} from '#/recognition/prices/kept-import';
import {keptPages} from '#/recognition/prices/kept-pages';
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

const CHECKED = {pathname: '/price-import', params: {pending: '1'}} as const;

const UNFINISHED = {
  title: 'Прайс не проверен до конца',
  note: 'Продолжите с того же места.',
  button: 'Продолжить',
  route: CHECKED,
};
const FROM_COMPUTER = {
  title: 'Прайс с компьютера готов',
  note: 'Разобран на сервере - проверьте и сохраните в прайс.',
  button: 'Проверить',
  route: CHECKED,
};
const PHOTOGRAPHED = {
  title: 'Фото прайса не разобраны',
  note: 'Разберите их, когда будет связь.',
  button: 'Открыть',
  route: '/price-import',
} as const;

/**
 * Leads to a price list that waits to be checked: one left unfinished, else one from a computer, for
 * which the server is asked whenever the screen shows, else photographed pages that nobody has read.
 */
export function PendingImportCard() {
  const db = useWorkspaceDb();
  const [isKept] = useDbQuery(() => isImportKept(db), [db]);
  const [hasPages] = useDbQuery(() => keptPages(db).length > 0, [db]);
  const waiting = useSyncExternalStore(subscribePendingImports, lastPendingImportCount);
  useFocusEffect(
    useCallback(() => {
      void pendingImportCount();
      // The phone lay aside while the files were sent, often for less than a minute.
      return onForeground(() => void pendingImportCount(true));
    }, []),
  );
  const waits = isKept ? UNFINISHED : waiting > 0 ? FROM_COMPUTER : hasPages ? PHOTOGRAPHED : null;
  if (!waits) return null;
  return (
    <Card>
      <Body bold>{waits.title}</Body>
      <Muted>{waits.note}</Muted>
      <Button title={waits.button} kind="secondary" onPress={() => router.push(waits.route)} />
    </Card>
  );
}
