/*
 * Offers the theme modes and passes the pick straight to the theme hook, with no apply step.
 */
import {Card} from '#/ui/kit/Card';
import {Choice} from '#/ui/kit/Choice';
import {Title} from '#/ui/kit/Text';
import {THEME_MODES, useThemeMode} from '#/ui/theme';

export function ThemeCard() {
  const {mode, setMode} = useThemeMode();
  return (
    <Card>
      <Title>Тема</Title>
      <Choice options={THEME_MODES} value={mode} onChange={setMode} />
    </Card>
  );
}
