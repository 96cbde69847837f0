import {useState} from 'react';
import {StyleSheet, Text, View} from 'react-native';
import {formatDate, localNoon, toIsoDate} from '#/domain';
import {chosenButton} from '#/platform/chosen-button';
import {DialogHost} from '#/ui/dialogs/DialogHost';
import {Button} from '#/ui/kit/Button';
import {ModalLayer} from '#/ui/kit/ModalLayer';
import {Pressable} from '#/ui/kit/Pressable';
import {TAP_MIN, tabular, type, usePalette} from '#/ui/theme';
import {monthGrid, monthOf, WEEKDAYS} from './calendar-month';
import {MonthHead} from './MonthHead';

type CalendarModalProps = {
  value: string | null;
  max?: string;
  onPick: (iso: string) => void;
  onClose: () => void;
};

/** A month to pick a day from; mounted only while it is open, so that it opens at the chosen day. */
export function CalendarModal({value, max, onPick, onClose}: CalendarModalProps) {
  const palette = usePalette();
  const today = toIsoDate(new Date());
  const [view, setView] = useState(() => monthOf(localNoon(value ?? today)));
  return (
    <ModalLayer name="Календарь" onDismiss={onClose}>
      <View style={[styles.sheet, {backgroundColor: palette.surface, borderColor: palette.line}]}>
        <MonthHead view={view} onView={setView} />
        <View style={styles.week}>
          {WEEKDAYS.map(weekday => (
            <Text key={weekday} style={[type.small, styles.weekday, {color: palette.inkMuted}]}>
              {weekday}
            </Text>
          ))}
        </View>
        {monthGrid(view.year, view.month).map((week, row) => (
          <View key={row} style={styles.week}>
            {week.map((day, column) => {
              if (day === null) return <View key={column} style={styles.day} />;
              const iso = toIsoDate(new Date(view.year, view.month, day));
              return (
                <Day
                  key={column}
                  day={day}
                  name={formatDate(iso)}
                  chosen={iso === value}
                  today={iso === today}
                  disabled={max !== undefined && iso > max}
                  onPress={() => onPick(iso)}
                />
              );
            })}
          </View>
        ))}
        <Button title="Сегодня" kind="secondary" onPress={() => onPick(today)} />
      </View>
      <DialogHost />
    </ModalLayer>
  );
}

type DayProps = {
  day: number;
  name: string;
  chosen: boolean;
  today: boolean;
  disabled: boolean;
  onPress: () => void;
};

function Day({day, name, chosen, today, disabled, onPress}: DayProps) {
  const palette = usePalette();
  const color = disabled ? palette.inkMuted : palette.ink;
  return (
    <Pressable
      role="button"
      aria-label={name}
      {...chosenButton(chosen)}
      disabled={disabled}
      onPress={onPress}
      style={({pressed}) => [styles.day, pressed && styles.pressed]}
    >
      <View
        style={[
          styles.mark,
          today && {borderColor: palette.bronze},
          chosen && {backgroundColor: palette.bronze},
        ]}
      >
        <Text style={[type.body, tabular, {color: chosen ? palette.onBronze : color}]}>{day}</Text>
      </View>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  sheet: {
    width: '100%',
    maxWidth: 400,
    padding: 12,
    borderWidth: StyleSheet.hairlineWidth,
    borderRadius: 20,
  },
  week: {flexDirection: 'row'},
  weekday: {flex: 1, textAlign: 'center'},
  day: {flex: 1, height: TAP_MIN, alignItems: 'center', justifyContent: 'center'},
  mark: {
    width: 40,
    height: 40,
    alignItems: 'center',
    justifyContent: 'center',
    borderWidth: 1.5,
    borderColor: 'transparent',
    borderRadius: 20,
  },
  pressed: {opacity: 0.6},
});
