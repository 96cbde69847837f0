import {ProfileCard} from '#/shell/menu/ProfileCard';
import {Screen} from '#/ui/kit/Screen';

export function ProfileScreen() {
  return (
    <Screen>
      <ProfileCard />
    </Screen>
  );
}
