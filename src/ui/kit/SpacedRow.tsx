import type {ReactNode} from 'react';
import {StyleSheet, View} from 'react-native';
import {spacing} from '#/ui/theme';

/** A row of a `LongScreen` that stands apart from the next one, as cards do on a short screen. */
export function SpacedRow({children}: {children: ReactNode}) {
  return <View style={styles.row}>{children}</View>;
}

const styles = StyleSheet.create({
  row: {gap: spacing.md, marginBottom: spacing.md},
});
