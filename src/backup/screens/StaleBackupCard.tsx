/*
 * Warns that records would be lost with the phone, and leads to the screen where copies are set
 * up. The wording turns on two things: names, when part of the data is in the account, and
 * isOnPhone, when a copy lies in the phone's own folder.
 */
import {router} from 'expo-router';
import {lastDeliveryAt} from '#/backup/due';
import {ONLY_HERE_IS_LOST, uncopiedWarning} from '#/backup/only-here';
import {isCopyToCome} from '#/backup/schedule';
import {appDb, nowIso} from '#/db/app-db';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Body, Muted} from '#/ui/kit/Text';

function readCopies() {
  const warning = isCopyToCome() ? null : uncopiedWarning(appDb, nowIso());
  // A null warning passes straight through. A copy on the phone does not silence the warning,
  // since it would be lost together with the phone; it only changes the advice.
  return warning && {...warning, isOnPhone: lastDeliveryAt(appDb, ['phone']) !== null};
}

/** For the home screen: there are records that no copy outside the phone has held for days. */
export function StaleBackupCard() {
  const [warning] = useDbQuery(readCopies);
  if (!warning) return null;
  const {days, names, isOnPhone} = warning;
  // Names «склад» and «закупки» end the text with «: склад, закупки».
  const lost = names ? `${ONLY_HERE_IS_LOST}: ${names.join(', ')}` : 'пропадут записи';
  return (
    <Card>
      <Body danger>
        {names ? `Не всё есть в аккаунте - уже ${days} дн.` : `Копии данных нет ${days} дн.`}
      </Body>
      <Muted>
        {isOnPhone
          ? `Потеряется телефон - ${lost}. Копии в его папке - тоже. «Ещё → Данные и копии»: сохранить или включить копию на сервере.`
          : `Потеряется телефон - ${lost}. «Ещё → Данные и копии»: сохранить или включить автокопию.`}
      </Muted>
      <Button title="Открыть «Ещё»" kind="secondary" onPress={() => router.navigate('/more')} />
    </Card>
  );
}
