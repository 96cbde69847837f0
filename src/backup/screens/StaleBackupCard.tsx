import {router} from 'expo-router';
import {lastDeliveryAt, staleBackupDays} from '#/backup/due';
import {appDb, nowIso} from '#/db/app-db';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useTableVersion} from '#/ui/hooks/useTableVersion';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Body, Muted} from '#/ui/kit/Text';

const readCopies = () => ({
  days: staleBackupDays(appDb, lastDeliveryAt(appDb), nowIso()),
  isOnPhone: lastDeliveryAt(appDb, ['phone']) !== null,
});

/** For the home screen: there are records that no copy outside the phone has held for days. */
export function StaleBackupCard() {
  const [{days, isOnPhone}] = useDbQuery(readCopies, [useTableVersion(['settings'])]);
  if (days === null) return null;
  return (
    <Card>
      <Body danger>{`Копии данных нет ${days} дн.`}</Body>
      <Muted>
        {isOnPhone
          ? 'Потеряется телефон - пропадут записи и копии в его папке. «Ещё → Данные и копии»: сохранить или включить копию на сервере.'
          : 'Потеряется телефон - пропадут записи. «Ещё → Данные и копии»: сохранить или включить автокопию.'}
      </Muted>
      <Button title="Открыть «Ещё»" kind="secondary" onPress={() => router.navigate('/more')} />
    </Card>
  );
}
