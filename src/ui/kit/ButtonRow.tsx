import type {ReactElement} from 'react';
import {StyleSheet, View} from 'react-native';
import {spacing} from '#/ui/theme';

/** Side by side where the titles fit, else one under the other. */
export function ButtonRow({children}: {children: readonly [ReactElement, ReactElement]}) {
  return (
    <View style={styles.row}>
      <View style={styles.button}>{children[0]}</View>
      <View style={styles.button}>{children[1]}</View>
    </View>
  );
}

const styles = StyleSheet.create({
  row: {flexDirection: 'row', flexWrap: 'wrap', gap: spacing.sm},
  button: {flexGrow: 1},
});
