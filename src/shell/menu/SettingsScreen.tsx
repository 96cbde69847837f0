import {TextPrefsCard} from '#/shell/menu/TextPrefsCard';
import {ThemeCard} from '#/shell/menu/ThemeCard';
import {Screen} from '#/ui/kit/Screen';

export function SettingsScreen() {
  return (
    <Screen>
      <ThemeCard />
      <TextPrefsCard />
    </Screen>
  );
}
