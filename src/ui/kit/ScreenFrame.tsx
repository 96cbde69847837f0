/*
 * Holds what scrolling screens share: the space at the end, pull to refresh, and keeping the
 * focused input above the keyboard. `useScreenScroll` makes one `ScreenFields` per screen and
 * tells it of the keyboard and the scroll offset. The caller spreads `scroll` on its scroller,
 * attaches `fields` to it and passes the same `fields` to `ScreenFrame`, whose context lets
 * children reach them.
 */
import type {ReactNode} from 'react';
import {useEffect, useState} from 'react';
import {RefreshControl, StyleSheet, useWindowDimensions, View} from 'react-native';
import {useSafeAreaInsets} from 'react-native-safe-area-context';
import {keepsFocusAbove} from '#/platform/scrolling';
import {refreshOrTimeout} from '#/ui/hooks/refresh-race';
import {useKeyboardPad} from '#/ui/hooks/useKeyboardPad';
import {spacing, TAB_BAR_SPACE, usePalette} from '#/ui/theme';
import {touchAround} from './open-sum';
import {ScreenFields, ScreenFieldsContext} from './screen-fields';

/** What floats over the screen's end and must not cover its last row. */
type ScreenBottom = 'tabs' | 'fab' | 'fab2' | 'stackFab' | 'stackFab2';

function bottomSpace(bottom: ScreenBottom | undefined, inset: number): number {
  // The first 10 points of the inset add nothing: an inset of 34 adds 24, one of 8 adds 0.
  const tabs = TAB_BAR_SPACE + Math.max(0, inset - 10);
  switch (bottom) {
    case undefined:
      return 2 * spacing.xl;
    case 'tabs':
      return tabs;
    case 'fab':
      return tabs + 72;
    case 'fab2':
      return tabs + 132;
    case 'stackFab':
      return 100 + inset;
    case 'stackFab2':
      return 160 + inset;
  }
}

/** What stays free between the focused input and the keyboard. */
const FIELD_MARGIN = 24;

export type ScreenOptions = {bottom?: ScreenBottom; onRefresh?: () => unknown};

/** The properties of whatever scrolls in a `ScreenFrame`. */
export function useScreenScroll({bottom, onRefresh}: ScreenOptions) {
  const palette = usePalette();
  const insets = useSafeAreaInsets();
  const pad = useKeyboardPad();
  const window = useWindowDimensions();
  // Made once in lazy state, so the scroller, the effects and the context share one object across
  // renders.
  const [fields] = useState(() => new ScreenFields());
  const [refreshing, setRefreshing] = useState(false);

  useEffect(() => fields.opened(), [fields]);
  // Passes on the lowest y an input may reach: a window of 800 with a pad of 300 gives 476. Null
  // means that no keyboard is in the way.
  useEffect(
    () => fields.keyboardMoved(pad > 0 ? window.height - pad - FIELD_MARGIN : null),
    [fields, pad, window.height],
  );

  const refresh = async () => {
    setRefreshing(true);
    await refreshOrTimeout(() => onRefresh?.());
    setRefreshing(false);
  };
  // An open keyboard replaces the space for floating buttons instead of adding to it: a pad of 300
  // gives 324.
  const paddingBottom = pad > 0 ? pad + FIELD_MARGIN : bottomSpace(bottom, insets.bottom);
  return {
    fields,
    paddingBottom,
    scroll: {
      style: keepsFocusAbove(paddingBottom),
      onScroll: (event: {nativeEvent: {contentOffset: {y: number}}}) =>
        fields.scrolled(event.nativeEvent.contentOffset.y),
      scrollEventThrottle: 32,
      nestedScrollEnabled: true,
      keyboardShouldPersistTaps: 'handled',
      refreshControl: onRefresh && (
        <RefreshControl
          refreshing={refreshing}
          onRefresh={() => void refresh()}
          colors={[palette.accent]}
          tintColor={palette.accent}
          progressBackgroundColor={palette.surface}
        />
      ),
    },
  } as const;
}

export function ScreenFrame({fields, children}: {fields: ScreenFields; children: ReactNode}) {
  const palette = usePalette();
  return (
    <View style={[styles.screen, {backgroundColor: palette.bg}]} onTouchStart={touchAround}>
      <ScreenFieldsContext value={fields}>{children}</ScreenFieldsContext>
    </View>
  );
}

const styles = StyleSheet.create({screen: {flex: 1}});
