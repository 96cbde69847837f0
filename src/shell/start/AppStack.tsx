import {Stack, usePathname, useSegments} from 'expo-router';
import type {ReactNode} from 'react';
import {StyleSheet, View} from 'react-native';
import {useDoubleTapShield} from '#/platform/double-tap';
import {isSheet, sectionTitle} from '#/shell/routes/sections';
import {ScreenBoundary} from '#/ui/errors/ScreenBoundary';
import {useColumnWidth} from '#/ui/kit/Column';
import {fontOf, type, usePalette} from '#/ui/theme';
import {backButton} from './back-button';
import {sheetOptions} from './sheet-options';

/** What the way back and the edges take of a header's width. */
const BESIDE_TITLE = 88;
/** Of a bold letter's width, beside its height. */
const LETTER = 0.58;

/** A long title in large text gets as small as its line needs. */
function titleSize(title: string, width: number): number {
  const fitting = (width - BESIDE_TITLE) / (Math.max(1, title.length) * LETTER);
  return Math.min(type.heading.fontSize, Math.floor(fitting));
}

/** The tabs with every other screen over them. */
export function AppStack() {
  const {bg, text} = usePalette();
  const width = useColumnWidth();
  return (
    <Shielded>
      <Stack
        screenLayout={({children}) => <ScreenBoundary>{children}</ScreenBoundary>}
        screenOptions={({route: {name}}) => ({
          title: sectionTitle(name) ?? '',
          headerStyle: {backgroundColor: bg},
          headerShadowVisible: false,
          headerTitleStyle: {
            ...fontOf(type.heading),
            fontSize: titleSize(sectionTitle(name) ?? '', width),
          },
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
    </Shielded>
  );
}

/** A double tap must not close two screens. The tabs are one: changing them never holds up the next touch. */
function Shielded({children}: {children: ReactNode}) {
  const [root] = useSegments();
  const path = usePathname();
  const shield = useDoubleTapShield(root === '(tabs)' ? root : path);
  return (
    <View style={styles.fill} {...shield}>
      {children}
    </View>
  );
}

const styles = StyleSheet.create({fill: {flex: 1}});
