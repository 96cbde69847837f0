/*
 * Fills its parent with a centred title and hint in the palette's colours, with whatever children
 * the caller adds below them, such as a button.
 */
import type {ReactNode} from 'react';
import {StyleSheet, Text, View} from 'react-native';
import {spacing, type, usePalette} from '#/ui/theme';

type EmptyScreenProps = {title: string; hint: string; children?: ReactNode};

/** Stands in for a form that has nothing to show, such as a record deleted meanwhile. */
export function EmptyScreen({title, hint, children}: EmptyScreenProps) {
  const palette = usePalette();
  return (
    <View style={[styles.screen, {backgroundColor: palette.bg}]}>
      <Text role="heading" style={[type.screenTitle, styles.text, {color: palette.ink}]}>
        {title}
      </Text>
      <Text style={[type.body, styles.text, {color: palette.inkMuted}]}>{hint}</Text>
      {children}
    </View>
  );
}

/**
 * `alignItems` centres each text as a box; `textAlign` is needed besides, for the lines of a text
 * that wraps.
 */
const styles = StyleSheet.create({
  screen: {
    flex: 1,
    alignItems: 'center',
    justifyContent: 'center',
    gap: spacing.sm,
    padding: spacing.lg,
  },
  text: {textAlign: 'center'},
});
