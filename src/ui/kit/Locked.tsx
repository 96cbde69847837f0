import type {ReactNode} from 'react';
import {StyleSheet, View} from 'react-native';
import {spacing} from '#/ui/theme';

/** A part of a screen's form that can be read and, while `when` holds, not changed. */
export function Locked({when, children}: {when: boolean; children: ReactNode}) {
  return (
    <View aria-disabled={when} style={[styles.part, when && styles.locked]}>
      {children}
    </View>
  );
}

const styles = StyleSheet.create({
  part: {gap: spacing.md},
  locked: {opacity: 0.7, pointerEvents: 'none'},
});
