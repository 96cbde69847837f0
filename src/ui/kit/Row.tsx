import {StyleSheet, Text, View} from 'react-native';
import type {Tone} from '#/ui/numbers/money-text';
import {fs, spacing, type, usePalette} from '#/ui/theme';
import {MoneyText} from './Money';

type RowProps = {
  label: string;
  value: string;
  strong?: boolean;
  danger?: boolean;
  tone?: Tone;
  secondary?: boolean;
};

/** Where less than this is left beside the value, the value takes a line of its own. */
const LABEL_WIDTH = 110;
const LETTER_WIDTH = 9;

/** No word is to be broken for the value's sake. */
function labelWidth(label: string): number {
  return Math.max(LABEL_WIDTH, ...label.split(' ').map(word => word.length * LETTER_WIDTH));
}

export function Row({label, value, strong, danger, tone, secondary}: RowProps) {
  const palette = usePalette();
  const meaning = tone ?? (danger ? 'minus' : 'neutral');
  const neutral = secondary ? palette.inkMuted : palette.ink;
  const valueStyle = secondary ? type.small : strong ? type.bodyStrong : type.body;
  return (
    <View style={styles.row}>
      <Text
        style={[
          secondary ? type.small : type.body,
          styles.label,
          {flexBasis: fs(labelWidth(label)), color: palette.textMuted},
        ]}
      >
        {label}
      </Text>
      <View style={styles.value}>
        <MoneyText
          text={value}
          style={{...valueStyle, textAlign: 'right'}}
          color={meaning === 'neutral' ? neutral : palette[meaning]}
        />
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  row: {flexDirection: 'row', flexWrap: 'wrap', alignItems: 'flex-start', columnGap: spacing.md},
  // Or a browser lets a long word push the value out.
  label: {flexGrow: 1, flexShrink: 1, minWidth: 0},
  value: {flexShrink: 1, marginLeft: 'auto'},
});
