/*
 * Draws a bar with a hairline on top that stacks its children and fills the width with the page's
 * background colour.
 */
import type {ReactNode} from 'react';
import {StyleSheet, View} from 'react-native';
import {useSafeAreaInsets} from 'react-native-safe-area-context';
import {spacing, usePalette} from '#/ui/theme';

/** The way on stays in view, however long the page above it. */
export function PinnedFooter({children}: {children: ReactNode}) {
  const {bg, line} = usePalette();
  // The inset is added to the usual padding, so the last child stays clear of the system's bar at
  // the lower edge.
  const {bottom} = useSafeAreaInsets();
  return (
    <View
      style={[
        styles.footer,
        {backgroundColor: bg, borderColor: line, paddingBottom: bottom + spacing.sm},
      ]}
    >
      {children}
    </View>
  );
}

const styles = StyleSheet.create({
  footer: {
    gap: spacing.sm,
    paddingTop: spacing.sm,
    paddingHorizontal: spacing.md,
    borderTopWidth: StyleSheet.hairlineWidth,
  },
});
