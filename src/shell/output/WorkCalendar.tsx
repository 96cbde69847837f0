/*
 * Draws a month in which days with records carry a dot and past workdays without output are
 * tinted, and offers to fill such a gap. It keeps no state: the chosen day and month come from the
 * parent, and taps go back through `onSelect` and `onView`. The missed days are worked out on each
 * render and serve both the tint and the link below the grid, which opens the output form with a
 * date filled in.
 */
import {router} from 'expo-router';
import {StyleSheet, Text, View} from 'react-native';
import {toIsoDate} from '#/domain';
import type {MonthsAround, MonthView} from '#/ui/dates/calendar-month';
import {Month, MonthDay} from '#/ui/dates/Month';
import {Card} from '#/ui/kit/Card';
import {fading, Pressable} from '#/ui/kit/Pressable';
import {Muted} from '#/ui/kit/Text';
import {TAP_MIN, tabular, type, usePalette} from '#/ui/theme';
import {missedWorkdays} from './missed-workdays';

type WorkCalendarProps = {
  view: MonthView;
  onView: (view: MonthView) => void;
  around: MonthsAround;
  selected: string | null;
  /**
   * Null drops the choice of a day, which brings back the whole month.
   */
  onSelect: (date: string | null) => void;
  /** The days that have records. */
  marked: ReadonlySet<string>;
  /** The days with any output. */
  workedDates: ReadonlySet<string>;
  /** The day of the first output. */
  firstEver: string | null;
  today?: Date;
};

export function WorkCalendar({
  view,
  onView,
  around,
  selected,
  onSelect,
  marked,
  workedDates,
  firstEver,
  today = new Date(),
}: WorkCalendarProps) {
  const palette = usePalette();
  const {year, month} = view;
  const todayDate = toIsoDate(today);
  const missed = missedWorkdays(workedDates, year, month, today, firstEver);
  // The chosen day if it was missed, else the latest missed one, as the list ascends. With 2, 4, 5
  // and 6 missed, choosing the 4th gives the 4th, while choosing the 3rd or nothing gives the 6th.
  // It is undefined only for an empty list, and then the link isn't drawn.
  const forgotten = missed.find(date => date === selected) ?? missed.at(-1);
  return (
    <Card>
      <Month
        view={view}
        onView={shown => {
          // Must come before `onView`: the parent's `onSelect` also sets the month, to the one
          // shown until now. In the other order that would overwrite the new month, and the
          // calendar would not turn.
          onSelect(null);
          onView(shown);
        }}
        around={around}
        renderDay={(date, day) => {
          const isSelected = date === selected;
          const isMissed = missed.includes(date);
          const isMarked = marked.has(date);
          // ISO dates sort as text in the order of time, so comparing strings is enough.
          const isFuture = date > todayDate;
          // The choice outranks the tint of a missed day, so the label below still names the day
          // as missed when its colour no longer does.
          const [fill, ink] = isSelected
            ? [palette.bronze, palette.onBronze]
            : isMissed
              ? [palette.bronzeTint, palette.ink]
              : [undefined, isFuture ? palette.inkMuted : palette.ink];
          // A day to come can be tapped only if it has records. The dot is laid out for unmarked
          // days as well, just without a colour, so the numbers keep to one line.
          return (
            <MonthDay
              label={`${day}${isMarked ? ', есть записи' : ''}${isMissed ? ', пропущен' : ''}`}
              chosen={isSelected}
              disabled={isFuture && !isMarked}
              onPress={() => onSelect(isSelected ? null : date)}
            >
              <View
                style={[
                  styles.circle,
                  {backgroundColor: fill},
                  date === todayDate &&
                    !isSelected && {borderWidth: 1, borderColor: palette.bronze},
                ]}
              >
                <Text allowFontScaling={false} style={[type.body, tabular, {color: ink}]}>
                  {day}
                </Text>
              </View>
              <View style={[styles.dot, isMarked && {backgroundColor: palette.cats[1]}]} />
            </MonthDay>
          );
        }}
      />
      {missed.length > 0 ? (
        <Pressable
          role="button"
          onPress={() => router.push({pathname: '/output/new', params: {workDate: forgotten}})}
          style={fading(styles.missed)}
        >
          <Text style={[type.body, {color: palette.bronzeLink}]}>
            {`Пропущенные будни · ${missed.length} - не забыли записать?`}
          </Text>
        </Pressable>
      ) : (
        <Muted>
          Тап по дню - записи только за него, ещё тап - весь месяц. Точка - есть записи.
        </Muted>
      )}
    </Card>
  );
}

const styles = StyleSheet.create({
  circle: {
    width: 32,
    height: 32,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: 16,
  },
  dot: {width: 5, height: 5, borderRadius: 2.5},
  missed: {minHeight: TAP_MIN, justifyContent: 'center'},
});
