import {router} from 'expo-router';
import {lastDeliveryAt, staleBackupDays} from '#/backup/due';
import {ONLY_HERE_IS_LOST, onlyHere} from '#/backup/only-here';
import {appDb, nowIso} from '#/db/app-db';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Body, Muted} from '#/ui/kit/Text';

function readCopies() {
  const days = staleBackupDays(appDb, lastDeliveryAt(appDb), nowIso());
  const names = days === null ? [] : onlyHere(appDb);
  return {
    days: names?.length === 0 ? null : days,
    lost: names ? `${ONLY_HERE_IS_LOST}: ${names.join(', ')}` : 'пропадут записи',
    isOnPhone: lastDeliveryAt(appDb, ['phone']) !== null,
  };
}

/** For the home screen: there are records that no copy outside the phone has held for days. */
export function StaleBackupCard() {
  const [{days, lost, isOnPhone}] = useDbQuery(readCopies);
  if (days === null) return null;
  return (
    <Card>
      <Body danger>{`Копии данных нет ${days} дн.`}</Body>
      <Muted>
        {isOnPhone
          ? `Потеряется телефон - ${lost}. Копии в его папке - тоже. «Ещё → Данные и копии»: сохранить или включить копию на сервере.`
          : `Потеряется телефон - ${lost}. «Ещё → Данные и копии»: сохранить или включить автокопию.`}
      </Muted>
      <Button title="Открыть «Ещё»" kind="secondary" onPress={() => router.navigate('/more')} />
    </Card>
  );
}
