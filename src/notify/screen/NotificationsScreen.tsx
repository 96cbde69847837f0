/*
 * Stacks the notification settings: the phone's permission, then the server's groups, then the
 * reminders made on the phone.
 */
import {Screen} from '#/ui/kit/Screen';
import {EveningCard} from './EveningCard';
import {NotifyGroupsBlock} from './NotifyGroupsBlock';
import {PermissionCard} from './PermissionCard';

export function NotificationsScreen() {
  return (
    <Screen>
      <PermissionCard />
      <NotifyGroupsBlock />
      <EveningCard />
    </Screen>
  );
}
