import type {ReactNode} from 'react';
import {StyleSheet, View} from 'react-native';
import {onKeys} from '#/platform/keyboard';
import {spacing, TAP_MIN, tapSelect, usePalette} from '#/ui/theme';
import {Icon} from './Icon';
import {Pressable} from './Pressable';
import {Body, Muted} from './Text';

type TickRowProps = {
  on: boolean;
  /** What a screen reader says for the whole row. */
  label: string;
  onPress: () => void;
  disabled?: boolean;
  /** The texts beside the tick box; the first takes the room that is left. */
  children: ReactNode;
};

export function TickRow({on, label, onPress, disabled = false, children}: TickRowProps) {
  const palette = usePalette();
  const toggle = () => {
    tapSelect();
    onPress();
  };
  return (
    <Pressable
      role="checkbox"
      aria-checked={on}
      aria-label={label}
      disabled={disabled}
      onPress={toggle}
      {...(!disabled && onKeys({' ': toggle}))}
      style={({pressed}) => [styles.row, pressed && styles.pressed, disabled && styles.disabled]}
    >
      <Icon
        name={on ? 'square-check' : 'square'}
        size={24}
        color={on ? palette.ink : palette.inkMuted}
      />
      {children}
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

export function TickAll({title, count, ...row}: TickAllProps) {
  return (
    <TickRow {...row} label={`${title}, ${count}`}>
      <View style={styles.title}>
        <Body bold>{title}</Body>
      </View>
      <Muted>{count}</Muted>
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
  title: {flex: 1},
  pressed: {opacity: 0.6},
  disabled: {opacity: 0.4},
});
