/*
 * Draws the name of a month between two arrows that report the month to go to through `onView`.
 * The parent owns the month on display and has to pass the new one back as `view`.
 */
import {StyleSheet, Text, View} from 'react-native';
import {capitalized, formatMonth} from '#/domain';
import {IconButton} from '#/ui/kit/IconButton';
import {type, usePalette} from '#/ui/theme';
import type {MonthsAround, MonthView} from './calendar-month';
import {shiftMonth} from './calendar-month';

type MonthHeadProps = {
  view: MonthView;
  onView: (view: MonthView) => void;
  /** Where the arrows lead, when not just to the neighbours. */
  around?: MonthsAround;
};

/** The name of the month on display between the ways to its neighbours. */
export function MonthHead({view, onView, around}: MonthHeadProps) {
  // A given `around` decides both arrows; a null `next` in it disables the right one. Otherwise
  // they step by one month, over the turn of the year too.
  const {previous, next} = around ?? {
    previous: shiftMonth(view, -1),
    next: shiftMonth(view, 1),
  };
  const palette = usePalette();
  return (
    <View style={styles.head}>
      <IconButton
        icon="chevron-left"
        label="Предыдущий месяц"
        repeats
        onPress={() => onView(previous)}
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
        disabled={next === null}
        repeats
        onPress={() => next && onView(next)}
      />
    </View>
  );
}

/**
 * Takes the 0-based month straight into `Date`; the 1st exists in every month, so the date can't
 * spill into the next.
 */
function monthTitle({year, month}: MonthView): string {
  return capitalized(formatMonth(new Date(year, month, 1)));
}

const styles = StyleSheet.create({
  head: {flexDirection: 'row', alignItems: 'center'},
  title: {flex: 1, textAlign: 'center'},
});
