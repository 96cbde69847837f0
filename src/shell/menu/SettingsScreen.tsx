/*
 * Stacks the theme card above the text and haptics card.
 */
import {Screen} from '#/ui/kit/Screen';
import {TextPrefsCard} from './TextPrefsCard';
import {ThemeCard} from './ThemeCard';

export function SettingsScreen() {
  return (
    <Screen>
      <ThemeCard />
      <TextPrefsCard />
    </Screen>
  );
}
