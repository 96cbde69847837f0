/*
 * Draws a month as a heading with two arrows, a row of weekday names and a grid of weeks. It keeps
 * no month of its own: an arrow passes the new month to `onView`, and the page turns when the
 * parent hands that back as `view`. What a day looks like is up to `renderDay`, which is called
 * for the days of the month but not for the blank cells around them. `MonthDay` is the pressable
 * cell meant for it.
 */
import type {ReactElement, ReactNode} from 'react';
import {Fragment} from 'react';
import {StyleSheet, Text, View} from 'react-native';
import {capitalized, formatMonth, toIsoDate} from '#/domain';
import {chosenButton} from '#/platform/chosen-button';
import {IconButton} from '#/ui/kit/IconButton';
import {fading, Pressable} from '#/ui/kit/Pressable';
import {TAP_MIN, type, usePalette} from '#/ui/theme';
import type {MonthsAround, MonthView} from './calendar-month';
import {monthGrid, shiftMonth, WEEKDAYS} from './calendar-month';

type MonthProps = {
  /**
   * The month is numbered from 0, as in `Date`.
   */
  view: MonthView;
  onView: (view: MonthView) => void;
  /** Where the arrows lead, when not just to the neighbours. */
  around?: MonthsAround;
  /** Gives the `MonthDay` of a date. */
  renderDay: (date: string, day: number) => ReactElement;
};

/** The weeks of a month under its name, which stands between the ways to its neighbours. */
export function Month({view, onView, around, renderDay}: MonthProps) {
  // `around` replaces both neighbours together. Without it `next` is never null, so the right
  // arrow is disabled only when `around` says that nothing follows. From January 2025 the default
  // left arrow leads to December 2024.
  const {previous, next} = around ?? {
    previous: shiftMonth(view, -1),
    next: shiftMonth(view, 1),
  };
  const palette = usePalette();
  const {year, month} = view;
  return (
    <>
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
          style={[type.heading, styles.centred, {color: palette.ink}]}
        >
          {capitalized(formatMonth(new Date(year, month, 1)))}
        </Text>
        <IconButton
          icon="chevron-right"
          label="Следующий месяц"
          disabled={next === null}
          repeats
          onPress={() => next && onView(next)}
        />
      </View>
      <View>
        <View aria-hidden style={styles.week}>
          {WEEKDAYS.map(weekday => (
            <Text key={weekday} style={[type.small, styles.centred, {color: palette.inkMuted}]}>
              {weekday}
            </Text>
          ))}
        </View>
        {monthGrid(year, month).map((week, row) => (
          <View key={row} style={styles.week}>
            {week.map((day, column) =>
              day === null ? (
                <View key={column} style={styles.day} />
              ) : (
                <Fragment key={column}>
                  {renderDay(toIsoDate(new Date(year, month, day)), day)}
                </Fragment>
              ),
            )}
          </View>
        ))}
      </View>
    </>
  );
}

type MonthDayProps = {
  /** What a screen reader says for it. */
  label: string;
  chosen: boolean;
  disabled: boolean;
  onPress: () => void;
  children: ReactNode;
};

/**
 * The cell takes the same `day` style as the blank ones, so it fills one seventh of the week
 * whatever its children are.
 */
export function MonthDay({label, chosen, disabled, onPress, children}: MonthDayProps) {
  return (
    <Pressable
      role="button"
      aria-label={label}
      {...chosenButton(chosen)}
      disabled={disabled}
      onPress={onPress}
      style={fading(styles.day)}
    >
      {children}
    </Pressable>
  );
}

/**
 * Weekday names and day cells both have `flex: 1` in a row of seven, which keeps each name above
 * its column. Blank cells must stay in the row for the same reason: in February 2024 three of them
 * push the 1st to Thursday.
 */
const styles = StyleSheet.create({
  head: {flexDirection: 'row', alignItems: 'center'},
  week: {flexDirection: 'row'},
  centred: {flex: 1, textAlign: 'center'},
  day: {flex: 1, minHeight: TAP_MIN, alignItems: 'center', justifyContent: 'center', gap: 2},
});
