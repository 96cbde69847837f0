/*
 * Shows whether the phone lets the app notify and offers the way to change it: the system's
 * question while it can still be asked, otherwise the phone's settings. The permission is read on
 * mounting and at each return to the foreground, because the user may have changed it in the
 * settings meanwhile. Nothing is drawn while it is unknown or can't be read.
 */
import {useEffect, useState} from 'react';
import {appDb, seedDeps} from '#/db/app-db';
import {askToNotify} from '#/notify/permission';
import {updateReminders} from '#/notify/reminders';
import {onForeground} from '#/platform/app-state';
import type {NotificationPermission} from '#/platform/notifications';
import {askPermission, openAppSettings, readPermission} from '#/platform/notifications';
import {useBusy} from '#/ui/hooks/useBusy';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Muted, Title} from '#/ui/kit/Text';

export function PermissionCard() {
  const [permission, setPermission] = useState<NotificationPermission | null>(null);
  const [busy, run] = useBusy();
  useEffect(() => {
    const read = () => void readPermission().then(setPermission, () => setPermission(null));
    read();
    // The function that stops listening serves as the effect's cleanup, so the listener ends with
    // the card.
    return onForeground(read);
  }, []);

  const ask = async () => {
    const answer = await askToNotify(appDb, {readPermission, askPermission}, seedDeps);
    // An empty answer hides the card until a later read succeeds.
    setPermission(answer);
    if (!answer?.granted) return;
    // What is due today couldn't be scheduled until now.
    updateReminders();
  };

  if (!permission) return null;
  if (permission.granted) {
    return (
      <Card>
        <Title>Уведомления разрешены</Title>
        <Muted>
          Телефон показывает уведомления Zurade Doda. Выключить отдельные - ниже или в настройках
          телефона.
        </Muted>
      </Card>
    );
  }
  return (
    <Card>
      <Title>Уведомления выключены</Title>
      <Muted>
        Без разрешения телефон не покажет ни напоминаний, ни сообщений бригады. MAX и почта работают
        и без него.
      </Muted>
      {permission.canAskAgain ? (
        <Button title="Разрешить" disabled={busy} onPress={() => run(ask)} />
      ) : (
        <Button
          title="Открыть настройки телефона"
          kind="secondary"
          onPress={() => run(openAppSettings)}
        />
      )}
    </Card>
  );
}
