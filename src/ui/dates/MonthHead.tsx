import {StyleSheet, Text, View} from 'react-native';
import {formatMonth} from '#/domain';
import {IconButton} from '#/ui/kit/IconButton';
import {type, usePalette} from '#/ui/theme';
import type {MonthView} from './calendar-month';
import {shiftMonth} from './calendar-month';

type MonthHeadProps = {
  view: MonthView;
  onView: (view: MonthView) => void;
  /** Whether the months after this one stay out of reach. */
  isLast?: boolean;
};

/** The name of the month on display between the ways to its neighbours. */
export function MonthHead({view, onView, isLast = false}: MonthHeadProps) {
  const palette = usePalette();
  return (
    <View style={styles.head}>
      <IconButton
        icon="chevron-left"
        label="Предыдущий месяц"
        repeats
        onPress={() => onView(shiftMonth(view, -1))}
      />
      <Text
        role="heading"
        aria-live="polite"
        style={[type.heading, styles.title, {color: palette.ink}]}
      >
        {monthTitle(view)}
      </Text>
      <IconButton
        icon="chevron-right"
        label="Следующий месяц"
        disabled={isLast}
        repeats
        onPress={() => onView(shiftMonth(view, 1))}
      />
    </View>
  );
}

function monthTitle({year, month}: MonthView): string {
  const title = formatMonth(new Date(year, month, 1));
  return title.charAt(0).toUpperCase() + title.slice(1);
}

const styles = StyleSheet.create({
  head: {flexDirection: 'row', alignItems: 'center'},
  title: {flex: 1, textAlign: 'center'},
});
