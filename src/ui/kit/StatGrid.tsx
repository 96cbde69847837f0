/*
 * Lays out labelled values in a grid, two to a row where they fit. Each `Cell` estimates from the
 * lengths of its texts whether half the column is enough, and otherwise takes a whole row. Nothing
 * is measured, so the layout is settled in the first render.
 */
import {StyleSheet, Text, View} from 'react-native';
import type {Tone} from '#/ui/numbers/money-text';
import {fontOf, fs, spacing, tabular, type, usePalette} from '#/ui/theme';
import {useColumnWidth} from './Column';
import {FittedText} from './FittedText';
import {fading, Pressable} from './Pressable';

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
  const width = useColumnWidth();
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
  // Shared by both branches below, so a cell looks the same whether or not it can be pressed.
  const look = [
    styles.cell,
    {backgroundColor: palette.bg, borderColor: palette.line},
    needsWholeRow(cell, width) && styles.wide,
  ];
  // Without an action the cell is a plain view, so screen readers don't announce a button.
  if (!cell.onPress) return <View style={look}>{content}</View>;
  return (
    <Pressable role="button" onPress={cell.onPress} style={fading(look, 0.7)}>
      {content}
    </Pressable>
  );
}

/** The width of a character beside the size of its font, on average. */
const CHARACTER = 0.55;
/** Bold figures of equal width are wider. */
const FIGURE = 0.63;

/** Whether half a row would cut the amount, drawn as small as it may be, or the two lines of the label. */
function needsWholeRow({label, value}: StatCell, appWidth: number): boolean {
  // Half the width less 60 for gaps and padding: a width of 360 leaves 120. If `fs` returns its
  // argument, a figure takes 0.63 * 16 * 0.75 = 7.56, so 15 characters fit and 16 need the row. A
  // label may fill 1.8 lines, here 216: 32 characters at 6.6 fit, 33 don't.
  const room = appWidth / 2 - 60;
  return (
    value.length * FIGURE * fs(16) * 0.75 > room || label.length * CHARACTER * fs(12) > 1.8 * room
  );
}

/**
 * Two cells at 47% leave 6% of the row for the gap; growing then shares out what remains, and a
 * cell alone on its row fills it.
 */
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
  wide: {flexBasis: '100%'},
});
