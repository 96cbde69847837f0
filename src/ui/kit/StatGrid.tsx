import {Pressable, StyleSheet, Text, View} from 'react-native';
import {FittedText} from '#/ui/kit/FittedText';
import type {Tone} from '#/ui/money-text';
import {fontOf, fs, spacing, tabular, type, usePalette} from '#/ui/theme';

export type StatCell = {
  /** Unique within its grid. */
  label: string;
  value: string;
  tone?: Tone;
  onPress?: () => void;
};

export function StatGrid({cells, labelBelow}: {cells: readonly StatCell[]; labelBelow?: boolean}) {
  return (
    <View style={styles.grid}>
      {cells.map(cell => (
        <Cell key={cell.label} cell={cell} labelBelow={labelBelow} />
      ))}
    </View>
  );
}

function Cell({cell, labelBelow}: {cell: StatCell; labelBelow?: boolean}) {
  const palette = usePalette();
  const tone = cell.tone ?? 'neutral';
  const label = (
    <Text
      numberOfLines={2}
      style={[fontOf(type.small), {fontSize: fs(12), color: palette.inkMuted}]}
    >
      {cell.label}
    </Text>
  );
  const content = (
    <>
      {!labelBelow && label}
      <FittedText
        style={[
          fontOf(type.bodyStrong),
          tabular,
          {fontSize: fs(16), color: tone === 'neutral' ? palette.ink : palette[tone]},
        ]}
      >
        {cell.value}
      </FittedText>
      {labelBelow && label}
    </>
  );
  const look = [styles.cell, {backgroundColor: palette.bg, borderColor: palette.line}];
  if (!cell.onPress) return <View style={look}>{content}</View>;
  return (
    <Pressable
      role="button"
      onPress={cell.onPress}
      style={({pressed}) => [look, pressed && styles.pressed]}
    >
      {content}
    </Pressable>
  );
}

const styles = StyleSheet.create({
  grid: {flexDirection: 'row', flexWrap: 'wrap', gap: spacing.sm},
  cell: {
    flexBasis: '47%',
    flexGrow: 1,
    flexShrink: 1,
    gap: 1,
    paddingVertical: spacing.sm,
    paddingHorizontal: 11,
    borderWidth: 1,
    borderRadius: 10,
  },
  pressed: {opacity: 0.7},
});
