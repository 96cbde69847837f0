import {Pressable, StyleSheet, Text, View} from 'react-native';
import {formatMonth} from '#/domain';
import type {MonthView} from '#/ui/dates/calendar-month';
import {shiftMonth} from '#/ui/dates/calendar-month';
import type {IconName} from '#/ui/kit/Icon';
import {Icon} from '#/ui/kit/Icon';
import {TAP_MIN, type, usePalette} from '#/ui/theme';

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
      <Step
        icon="chevron-left"
        name="Предыдущий месяц"
        onPress={() => onView(shiftMonth(view, -1))}
      />
      <Text
        role="heading"
        aria-live="polite"
        style={[type.heading, styles.title, {color: palette.ink}]}
      >
        {monthTitle(view)}
      </Text>
      <Step
        icon="chevron-right"
        name="Следующий месяц"
        disabled={isLast}
        onPress={() => onView(shiftMonth(view, 1))}
      />
    </View>
  );
}

function monthTitle({year, month}: MonthView): string {
  const title = formatMonth(new Date(year, month, 1));
  return title.charAt(0).toUpperCase() + title.slice(1);
}

type StepProps = {icon: IconName; name: string; disabled?: boolean; onPress: () => void};

function Step({icon, name, disabled, onPress}: StepProps) {
  const palette = usePalette();
  return (
    <Pressable
      role="button"
      aria-label={name}
      disabled={disabled}
      onPress={onPress}
      style={({pressed}) => [styles.step, pressed && styles.pressed, disabled && styles.disabled]}
    >
      <Icon name={icon} size={24} color={palette.ink} />
    </Pressable>
  );
}

const styles = StyleSheet.create({
  head: {flexDirection: 'row', alignItems: 'center'},
  title: {flex: 1, textAlign: 'center'},
  step: {width: TAP_MIN, height: TAP_MIN, alignItems: 'center', justifyContent: 'center'},
  pressed: {opacity: 0.6},
  disabled: {opacity: 0.3},
});
