/*
 * Draws a card of totals: a line of three headings, then one bordered row for each entry of
 * `rows`, with its label above its sums. Headings and sums sit in the same flexible cells, which
 * keeps them in line with each other. The font size of the sums is worked out once for the whole
 * card, from the width of the column and the longest string.
 */
import {StyleSheet, Text, View} from 'react-native';
import {Card} from '#/ui/kit/Card';
import {useColumnWidth} from '#/ui/kit/Column';
import {FittedText} from '#/ui/kit/FittedText';
import {MoneyText} from '#/ui/kit/Money';
import {Title} from '#/ui/kit/Text';
import {spacing, type, usePalette} from '#/ui/theme';
import type {TotalRow} from './editor-view';

const HEADINGS = ['по факту', 'в отчёте', 'разница'];

/** The width of a sum's character beside the size of its font, on average. */
const CHARACTER = 0.48;

/** One size for all sums, at which the longest fits its column. */
function sumSize(rows: readonly TotalRow[], appWidth: number): number {
  // The two `spacing.sm` are the gaps that `styles.columns` leaves between three cells, so a
  // change of that gap or of the number of headings has to be repeated here.
  const room = (appWidth - 4 * spacing.md - 2 * spacing.sm) / HEADINGS.length;
  // Texts such as «нет в учёте» count as well. Without rows this is -Infinity and the size becomes
  // zero, but then no sum is drawn.
  const longest = Math.max(...rows.flatMap(row => row.sums.map(sum => sum.length)));
  // Rounded down so that the longest sum stays within the estimate: with room for 110 and 14
  // characters, 110 / 6.72 gives 16, or the body size if that is smaller.
  return Math.min(type.body.fontSize, Math.floor(room / (longest * CHARACTER)));
}

export function Totals({rows}: {rows: readonly TotalRow[]}) {
  const {ink, inkMuted, line} = usePalette();
  const fontSize = sumSize(rows, useColumnWidth());
  return (
    <Card>
      <Title>Итоги</Title>
      <View style={styles.columns}>
        {HEADINGS.map(heading => (
          <View key={heading} style={styles.cell}>
            <FittedText style={[type.small, {color: inkMuted, textAlign: 'right'}]}>
              {heading}
            </FittedText>
          </View>
        ))}
      </View>
      {rows.map(({label, sums}, index) => {
        // The grand total is known only by its place, so `editorView` has to keep it last.
        const font = index === rows.length - 1 ? type.bodyStrong : type.body;
        // Labels serve as keys and must differ within a report. A row without a difference has two
        // sums, and its third cell stays empty to hold the column.
        return (
          <View key={label} style={[styles.row, {borderColor: line}]}>
            <Text style={[font, {color: inkMuted}]}>{label}</Text>
            <View style={styles.columns}>
              {HEADINGS.map((heading, column) => (
                <View key={heading} style={styles.cell}>
                  <MoneyText
                    fitted
                    text={sums[column] ?? ''}
                    style={{...font, fontSize, textAlign: 'right'}}
                    color={ink}
                  />
                </View>
              ))}
            </View>
          </View>
        );
      })}
    </Card>
  );
}

const styles = StyleSheet.create({
  row: {borderTopWidth: StyleSheet.hairlineWidth, paddingTop: spacing.sm},
  columns: {flexDirection: 'row', gap: spacing.sm},
  cell: {flex: 1},
});
