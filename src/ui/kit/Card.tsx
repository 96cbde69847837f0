import type {ReactElement, ReactNode} from 'react';
import type {StyleProp, ViewStyle} from 'react-native';
import {StyleSheet, View} from 'react-native';
import {spacing, usePalette} from '#/ui/theme';

export function Card({children, style}: {children: ReactNode; style?: StyleProp<ViewStyle>}) {
  const palette = usePalette();
  return (
    <View
      style={[styles.card, {backgroundColor: palette.surface, borderColor: palette.line}, style]}
    >
      {children}
    </View>
  );
}

type CardSliceProps = {first?: boolean; last?: boolean; children: ReactNode};

function CardSlice({first, last, children}: CardSliceProps) {
  const palette = usePalette();
  return (
    <View
      style={[
        styles.slice,
        {backgroundColor: palette.surface, borderColor: palette.line},
        first && styles.first,
        last && styles.last,
      ]}
    >
      {children}
    </View>
  );
}

/** One card of these lines, as rows of a `LongScreen`, which stand edge to edge; each keeps its key. */
export function cardSlices(lines: readonly ReactElement[]): ReactElement[] {
  return lines.map((line, index) => (
    <CardSlice key={line.key} first={index === 0} last={index === lines.length - 1}>
      {line}
    </CardSlice>
  ));
}

export function Gap({size = spacing.sm}: {size?: number}) {
  return <View style={{height: size}} />;
}

const RADIUS = 20;

const styles = StyleSheet.create({
  card: {
    borderWidth: StyleSheet.hairlineWidth,
    borderRadius: RADIUS,
    padding: spacing.md,
    gap: spacing.sm,
  },
  slice: {
    borderLeftWidth: StyleSheet.hairlineWidth,
    borderRightWidth: StyleSheet.hairlineWidth,
    paddingHorizontal: spacing.md,
    // Overlaps the slice above, or the background would shine through the seam.
    marginTop: -1,
    paddingTop: spacing.sm,
    // What the next slice covers: never the border of a button.
    paddingBottom: 1,
    gap: spacing.sm,
  },
  first: {
    borderTopWidth: StyleSheet.hairlineWidth,
    borderTopLeftRadius: RADIUS,
    borderTopRightRadius: RADIUS,
    marginTop: 0,
    paddingTop: spacing.md,
  },
  last: {
    borderBottomWidth: StyleSheet.hairlineWidth,
    borderBottomLeftRadius: RADIUS,
    borderBottomRightRadius: RADIUS,
    paddingBottom: spacing.md,
    marginBottom: spacing.md,
  },
});
