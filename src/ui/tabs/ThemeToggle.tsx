/*
 * Puts a header button on the theme setting: it shows the current mode, and each press sets the
 * next one.
 */
import type {IconName} from '#/ui/kit/Icon';
import type {ThemeMode} from '#/ui/theme';
import {useThemeMode} from '#/ui/theme';
import {HeaderButton} from './HeaderButton';

/**
 * The `next` fields form a ring, system to light to dark and back, so repeated presses reach each
 * mode.
 */
const MODES: Record<ThemeMode, {icon: IconName; name: string; next: ThemeMode}> = {
  system: {icon: 'sun-moon', name: 'как в телефоне', next: 'light'},
  light: {icon: 'sun', name: 'светлая', next: 'dark'},
  dark: {icon: 'moon', name: 'тёмная', next: 'system'},
};

export function ThemeToggle() {
  const {mode, setMode} = useThemeMode();
  const {icon, name, next} = MODES[mode];
  return (
    <HeaderButton icon={icon} label={`Тема: ${name}. Переключить`} onPress={() => setMode(next)} />
  );
}
