import {router} from 'expo-router';
import {StyleSheet, Text, View} from 'react-native';
import {toIsoDate} from '#/domain';
import {chosenButton} from '#/platform/chosen-button';
import type {MonthsAround, MonthView} from '#/ui/dates/calendar-month';
import {monthGrid, WEEKDAYS} from '#/ui/dates/calendar-month';
import {MonthHead} from '#/ui/dates/MonthHead';
import {Card} from '#/ui/kit/Card';
import {Pressable} from '#/ui/kit/Pressable';
import {Muted} from '#/ui/kit/Text';
import {TAP_MIN, tabular, type, usePalette} from '#/ui/theme';
import {missedWorkdays} from './missed-workdays';

type WorkCalendarProps = {
  view: MonthView;
  onView: (view: MonthView) => void;
  around: MonthsAround;
  selected: string | null;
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
  const forgotten = missed.find(date => date === selected) ?? missed.at(-1);
  return (
    <Card>
      <MonthHead
        view={view}
        onView={shown => {
          onSelect(null);
          onView(shown);
        }}
        around={around}
      />
      <View>
        <View aria-hidden style={styles.week}>
          {WEEKDAYS.map(weekday => (
            <Text key={weekday} style={[type.small, styles.weekday, {color: palette.inkMuted}]}>
              {weekday}
            </Text>
          ))}
        </View>
        {monthGrid(year, month).map((week, row) => (
          <View key={row} style={styles.week}>
            {week.map((day, column) => {
              if (day === null) return <View key={column} style={styles.day} />;
              const date = toIsoDate(new Date(year, month, day));
              const isSelected = date === selected;
              return (
                <Day
                  key={column}
                  day={day}
                  selected={isSelected}
                  missed={missed.includes(date)}
                  marked={marked.has(date)}
                  today={date === todayDate}
                  future={date > todayDate}
                  onPress={() => onSelect(isSelected ? null : date)}
                />
              );
            })}
          </View>
        ))}
      </View>
      {missed.length > 0 ? (
        <Pressable
          role="button"
          onPress={() => router.push({pathname: '/output/new', params: {workDate: forgotten}})}
          style={({pressed}) => [styles.missed, pressed && styles.pressed]}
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

type DayProps = {
  day: number;
  selected: boolean;
  missed: boolean;
  marked: boolean;
  today: boolean;
  future: boolean;
  onPress: () => void;
};

function Day({day, selected, missed, marked, today, future, onPress}: DayProps) {
  const palette = usePalette();
  const [fill, ink] = selected
    ? [palette.bronze, palette.onBronze]
    : missed
      ? [palette.bronzeTint, palette.ink]
      : [undefined, future ? palette.inkMuted : palette.ink];
  return (
    <Pressable
      role="button"
      aria-label={`${day}${marked ? ', есть записи' : ''}${missed ? ', пропущен' : ''}`}
      {...chosenButton(selected)}
      disabled={future && !marked}
      onPress={onPress}
      style={({pressed}) => [styles.day, pressed && styles.pressed]}
    >
      <View
        style={[
          styles.circle,
          {backgroundColor: fill},
          today && !selected && {borderWidth: 1, borderColor: palette.bronze},
        ]}
      >
        <Text allowFontScaling={false} style={[type.body, tabular, {color: ink}]}>
          {day}
        </Text>
      </View>
      <View style={[styles.dot, marked && {backgroundColor: palette.cats[1]}]} />
    </Pressable>
  );
}

const styles = StyleSheet.create({
  week: {flexDirection: 'row'},
  weekday: {flex: 1, textAlign: 'center'},
  day: {flex: 1, minHeight: TAP_MIN, alignItems: 'center', justifyContent: 'center', gap: 2},
  circle: {
    width: 32,
    height: 32,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: 16,
  },
  dot: {width: 5, height: 5, borderRadius: 2.5},
  missed: {minHeight: TAP_MIN, justifyContent: 'center'},
  pressed: {opacity: 0.6},
});
