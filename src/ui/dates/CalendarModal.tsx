/*
 * Shows one month in a modal layer and hands the pressed day to `onPick` as an ISO date. The month
 * on display is local state that the arrows of `Month` change, while the chosen day stays with the
 * parent, which also has to unmount the modal after a pick. The layer holds a dialog host of its
 * own, so a dialog raised meanwhile can appear over the calendar.
 */
import {useState} from 'react';
import {StyleSheet, Text, View} from 'react-native';
import {formatDate, localNoon, toIsoDate} from '#/domain';
import {DialogHost} from '#/ui/dialogs/DialogHost';
import {Button} from '#/ui/kit/Button';
import {ModalLayer} from '#/ui/kit/ModalLayer';
import {tabular, type, usePalette} from '#/ui/theme';
import {monthOf} from './calendar-month';
import {Month, MonthDay} from './Month';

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
  // The initializer runs only on mount: a later change of `value` marks another day but does not
  // turn the page. Without a value the current month opens.
  const [view, setView] = useState(() => monthOf(localNoon(value ?? today)));
  return (
    <ModalLayer name="Календарь" onDismiss={onClose}>
      <View style={[styles.sheet, {backgroundColor: palette.surface, borderColor: palette.line}]}>
        <Month
          view={view}
          onView={setView}
          renderDay={(iso, day) => {
            const isChosen = iso === value;
            // ISO dates of four-digit years sort as text in date order. With a `max` of 2026-03-13
            // the 13th can still be pressed and the 14th cannot.
            const isBarred = max !== undefined && iso > max;
            const color = isBarred ? palette.inkMuted : palette.ink;
            return (
              <MonthDay
                label={formatDate(iso)}
                chosen={isChosen}
                disabled={isBarred}
                onPress={() => onPick(iso)}
              >
                <View
                  style={[
                    styles.mark,
                    iso === today && {borderColor: palette.bronze},
                    isChosen && {backgroundColor: palette.bronze},
                  ]}
                >
                  <Text style={[type.body, tabular, {color: isChosen ? palette.onBronze : color}]}>
                    {day}
                  </Text>
                </View>
              </MonthDay>
            );
          }}
        />
        <Button title="Сегодня" kind="secondary" onPress={() => onPick(today)} />
      </View>
      <DialogHost />
    </ModalLayer>
  );
}

/**
 * The mark has its border on every day, transparent except for today, so the ring changes no
 * sizes; a radius of half the 40 points makes it a circle.
 */
const styles = StyleSheet.create({
  sheet: {
    width: '100%',
    maxWidth: 400,
    padding: 12,
    borderWidth: StyleSheet.hairlineWidth,
    borderRadius: 20,
  },
  mark: {
    width: 40,
    height: 40,
    alignItems: 'center',
    justifyContent: 'center',
    borderWidth: 1.5,
    borderColor: 'transparent',
    borderRadius: 20,
  },
});
