/*
 * Draws a checkbox row that is one press target from end to end, and a variant of it with a bold
 * title and a count. The tick is controlled: what shows is the `on` prop, and a press only calls
 * `onPress`, so nothing changes on screen until the owner passes a new `on`. The variant builds on
 * the plain row and hands its state and handler through unchanged.
 */
import type {ReactNode} from 'react';
import {StyleSheet, View} from 'react-native';
import {spacing, TAP_MIN, tapSelect, usePalette} from '#/ui/theme';
import {Icon} from './Icon';
import {fading, Pressable} from './Pressable';
import {Body, Muted} from './Text';

type TickRowProps = {
  on: boolean;
  /** What a screen reader says for the whole row. */
  label: string;
  onPress: () => void;
  disabled?: boolean;
  /** The texts beside the tick box, one under the other. */
  children: ReactNode;
  /** Stands at the end of the row. */
  right?: ReactNode;
};

export function TickRow({on, label, onPress, disabled = false, children, right}: TickRowProps) {
  const palette = usePalette();
  return (
    <Pressable
      role="checkbox"
      aria-checked={on}
      aria-label={label}
      disabled={disabled}
      onPress={() => {
        // Runs before the owner's handler, so it happens even if that handler leaves `on` as it
        // was.
        tapSelect();
        onPress();
      }}
      style={fading([styles.row, disabled && styles.disabled])}
    >
      <Icon
        name={on ? 'square-check' : 'square'}
        size={24}
        color={on ? palette.ink : palette.inkMuted}
      />
      <View style={styles.texts}>{children}</View>
      {right}
    </Pressable>
  );
}

type TickAllProps = {
  on: boolean;
  title: string;
  count: string;
  onPress: () => void;
  disabled?: boolean;
};

/**
 * `on`, `onPress` and `disabled` travel in `row`. The count is joined to the label because the
 * label speaks for the whole row: title «Все» with count «3» gives «Все, 3».
 */
export function TickAll({title, count, ...row}: TickAllProps) {
  return (
    <TickRow {...row} label={`${title}, ${count}`} right={<Muted>{count}</Muted>}>
      <Body bold>{title}</Body>
    </TickRow>
  );
}

const styles = StyleSheet.create({
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 12,
    minHeight: TAP_MIN,
    paddingVertical: spacing.sm,
  },
  texts: {flex: 1, gap: spacing.xs / 2},
  disabled: {opacity: 0.4},
});
