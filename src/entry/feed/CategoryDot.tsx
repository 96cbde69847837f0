/*
 * Draws an event's category icon in a round tinted spot. All measures follow from `size`: the
 * default 32 gives a radius of 16 and an icon of 18, as 17.6 is rounded.
 */
import {StyleSheet, View} from 'react-native';
import {Icon} from '#/ui/kit/Icon';
import {usePalette} from '#/ui/theme';
import type {Mark} from './feed-marks';

/** Stands beside the words that say the same, so a screen reader passes it over. */
export function CategoryDot({mark, size = 32}: {mark: Mark; size?: number}) {
  // A category without a colour in the palette falls back to plain ink.
  const palette = usePalette();
  return (
    <View
      aria-hidden
      style={[
        styles.dot,
        {
          width: size,
          height: size,
          borderRadius: size / 2,
          backgroundColor: palette.surface2,
        },
      ]}
    >
      <Icon
        name={mark.icon}
        size={Math.round(size * 0.55)}
        color={palette.cats[mark.cat] ?? palette.ink}
      />
    </View>
  );
}

const styles = StyleSheet.create({
  dot: {alignItems: 'center', justifyContent: 'center'},
});
