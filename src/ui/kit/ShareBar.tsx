/*
 * Draws a thin bar filled in proportion to a share from 0 to 1, hidden from screen readers.
 */
import {StyleSheet, View} from 'react-native';
import {usePalette} from '#/ui/theme';

export function ShareBar({share, color}: {share: number; color?: string}) {
  const palette = usePalette();
  // 1.3 fills the bar and -0.2 empties it. NaN, as from 0 / 0, and Infinity both draw it empty.
  const filled = Number.isFinite(share) ? Math.min(1, Math.max(0, share)) : 0;
  return (
    <View aria-hidden style={[styles.track, {backgroundColor: palette.surface2}]}>
      <View
        style={[
          styles.fill,
          {width: `${Math.round(filled * 100)}%`, backgroundColor: color ?? palette.inkMuted},
        ]}
      />
    </View>
  );
}

const styles = StyleSheet.create({
  track: {height: 4, borderRadius: 2, overflow: 'hidden'},
  fill: {height: 4, borderRadius: 2},
});
