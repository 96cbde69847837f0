/*
 * Draws the reports of one object as a single card of rows that can be tapped. The list keeps no
 * state: rows stand in the order they are given, and a tap hands the report's id to the caller,
 * which decides where it leads. Each row wraps by itself, as the two widths at the bottom tell
 * when a sum or a note still fits beside its neighbour.
 */
import {StyleSheet, Text, View} from 'react-native';
import {formatPeriod, formatRub} from '#/domain';
import {reportNote, statusOf} from '#/reports/records/status-texts';
import {Card} from '#/ui/kit/Card';
import {Icon} from '#/ui/kit/Icon';
import {MoneyText} from '#/ui/kit/Money';
import {fading, Pressable} from '#/ui/kit/Pressable';
import {fs, spacing, TAP_MIN, type, usePalette} from '#/ui/theme';
import type {ReportListItem} from './object-reports';
import {StatusChip} from './StatusChip';

type ReportListProps = {
  reports: readonly ReportListItem[];
  onOpen: (id: string) => void;
};

export function ReportList({reports, onOpen}: ReportListProps) {
  // An empty list leaves out the card too; the screen puts a hint in its place.
  if (reports.length === 0) return null;
  return (
    <Card style={styles.card}>
      {reports.map((report, index) => (
        <ReportRow
          key={report.id}
          report={report}
          first={index === 0}
          onPress={() => onOpen(report.id)}
        />
      ))}
    </Card>
  );
}

type ReportRowProps = {report: ReportListItem; first: boolean; onPress: () => void};

function ReportRow({report, first, onPress}: ReportRowProps) {
  const palette = usePalette();
  const {status, returned, billed} = report;
  const period = formatPeriod(report.period);
  // The whole row is one button, so the label gives a screen reader period and status in one
  // phrase.
  return (
    <Pressable
      role="button"
      aria-label={`Отчёт ${period}, ${statusOf(report)}`}
      onPress={onPress}
      style={fading([
        styles.row,
        !first && {borderTopWidth: StyleSheet.hairlineWidth, borderColor: palette.line},
      ])}
    >
      <View style={styles.texts}>
        <View style={styles.line}>
          <Text style={[type.bodyStrong, styles.grows, {minWidth: fs(PERIOD), color: palette.ink}]}>
            {period}
          </Text>
          <MoneyText
            text={formatRub(billed)}
            style={{...type.bodyStrong, ...styles.right}}
            color={palette.ink}
          />
        </View>
        <View style={styles.line}>
          <StatusChip status={status} returned={returned} />
          <Text style={[type.small, styles.grows, {minWidth: fs(NOTE), color: palette.textMuted}]}>
            {reportNote(report)}
          </Text>
        </View>
      </View>
      <Icon name="chevron-right" size={20} color={palette.inkMuted} />
    </Pressable>
  );
}

/** Where less than this is left, the neighbour takes a line of its own. */
const PERIOD = 175;
/**
 * The note needs this much beside the status chip, or it moves below it.
 */
const NOTE = 165;

/**
 * The card gives up its own padding and gap because the rows bring theirs, and the hairline has to
 * touch both neighbours. The auto margin of `right` keeps a sum at the right edge even after it
 * has wrapped.
 */
const styles = StyleSheet.create({
  card: {paddingVertical: 0, gap: 0},
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.sm,
    minHeight: TAP_MIN,
    paddingVertical: 12,
  },
  texts: {flex: 1, gap: spacing.xs},
  line: {flexDirection: 'row', flexWrap: 'wrap', columnGap: spacing.sm, rowGap: 2},
  grows: {flex: 1},
  right: {marginLeft: 'auto'},
});
