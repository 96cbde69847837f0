import {Stack, usePathname} from 'expo-router';
import {useDoubleTapShield} from '#/platform/double-tap';
import {isSheet, sectionTitle} from '#/shell/routes/sections';
import {ScreenBoundary} from '#/ui/errors/ScreenBoundary';
import {fontOf, type, usePalette} from '#/ui/theme';
import {backButton} from './back-button';
import {sheetOptions} from './sheet-options';

/** The tabs with every other screen over them. */
export function AppStack() {
  const {bg, text} = usePalette();
  // A browser shows the next screen at once; a phone takes no touches while screens change.
  useDoubleTapShield(usePathname());
  return (
    <Stack
      screenLayout={({children}) => <ScreenBoundary>{children}</ScreenBoundary>}
      screenOptions={({route: {name}}) => ({
        title: sectionTitle(name) ?? '',
        headerStyle: {backgroundColor: bg},
        headerShadowVisible: false,
        headerTitleStyle: {...fontOf(type.heading), fontSize: type.heading.fontSize},
        headerTintColor: text,
        headerBackButtonDisplayMode: 'minimal',
        headerLeft: backButton,
        contentStyle: {backgroundColor: bg},
        ...(name === '(tabs)' && {headerShown: false}),
        ...(name === 'onboarding' && {
          headerLeft: () => null,
          headerBackVisible: false,
          gestureEnabled: false,
        }),
        ...(isSheet(name) && sheetOptions),
      })}
    />
  );
}
