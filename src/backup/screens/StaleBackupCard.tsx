import {router} from 'expo-router';
import {lastDeliveryAt, staleBackupDays} from '#/backup/due';
import {appDb, nowIso} from '#/db/app-db';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useTableVersion} from '#/ui/hooks/useTableVersion';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Body, Muted} from '#/ui/kit/Text';

const readDays = () => staleBackupDays(appDb, lastDeliveryAt(appDb), nowIso());

/** For the home screen: there are records that no copy has held for days. */
export function StaleBackupCard() {
  const [days] = useDbQuery(readDays, [useTableVersion(['settings'])]);
  if (days === null) return null;
  return (
    <Card>
      <Body danger>{`Копии данных нет ${days} дн.`}</Body>
      <Muted>
        Потеряется телефон - пропадут записи. «Ещё → Данные и копии»: сохранить или включить
        автокопию.
      </Muted>
      <Button title="Открыть «Ещё»" kind="secondary" onPress={() => router.navigate('/more')} />
    </Card>
  );
}
