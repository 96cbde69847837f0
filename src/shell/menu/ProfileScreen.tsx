import {Screen} from '#/ui/kit/Screen';
import {ProfileCard} from './ProfileCard';

export function ProfileScreen() {
  return (
    <Screen>
      <ProfileCard />
    </Screen>
  );
}
