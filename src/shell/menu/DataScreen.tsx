/*
 * Gathers what the user needs to look after his records. Three rows open routes of their own for
 * entries that wait for attention, for the data check and for the trash, while the backup and
 * start-over cards are drawn on the screen itself. It keeps no state and hands the cards nothing.
 */
import {router} from 'expo-router';
import {BackupCard} from '#/backup/screens/BackupCard';
import {StartOverCard} from '#/backup/screens/StartOverCard';
import {MenuGroup} from '#/ui/kit/MenuGroup';
import {Screen} from '#/ui/kit/Screen';

export function DataScreen() {
  return (
    <Screen>
      <MenuGroup
        rows={[
          {
            icon: 'mic',
            title: 'Требует внимания',
            hint: 'очередь разбора и черновики',
            onPress: () => router.push('/jobs'),
          },
          {
            icon: 'check',
            title: 'Проверить данные',
            hint: 'задвоения, минус на складе, чек не сходится',
            onPress: () => router.push('/audit'),
          },
          {
            icon: 'trash-2',
            title: 'Корзина',
            hint: 'удалённое можно вернуть',
            onPress: () => router.push('/trash'),
          },
        ]}
      />
      <BackupCard />
      <StartOverCard />
    </Screen>
  );
}
