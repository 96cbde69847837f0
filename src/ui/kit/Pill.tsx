import {StyleSheet, Text} from 'react-native';
import {fontOf, radius, type} from '#/ui/theme';

type PillProps = {label: string; fill: string; ink: string};

/** A word or two that say how something stands. */
export function Pill({label, fill, ink}: PillProps) {
  return (
    <Text
      style={[
        type.small,
        fontOf(type.bodyStrong),
        styles.pill,
        {backgroundColor: fill, color: ink},
      ]}
    >
      {label}
    </Text>
  );
}

const styles = StyleSheet.create({
  pill: {
    alignSelf: 'flex-start',
    paddingHorizontal: 10,
    paddingVertical: 2,
    // Rounder corners would cut the first letter where the label takes several lines.
    borderRadius: radius.lg,
    overflow: 'hidden',
  },
});
