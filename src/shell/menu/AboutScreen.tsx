/*
 * Shows the card with the app's version as a screen of its own.
 */
import {Screen} from '#/ui/kit/Screen';
import {AppVersionCard} from '#/update/AppVersionCard';

export function AboutScreen() {
  return (
    <Screen>
      <AppVersionCard />
    </Screen>
  );
}
