/*
 * Draws a text button with an optional icon, in one of three colour sets picked by `kind`. A press
 * goes through `flushPendingDelete` before it reaches the caller's `onPress`.
 */
import {StyleSheet, Text} from 'react-native';
import type {ThemePalette} from '#/ui/theme';
import {fontOf, fs, radius, spacing, TAP_MIN, type, usePalette} from '#/ui/theme';
import {flushPendingDelete} from '#/ui/undo/pending-delete';
import type {IconName} from './Icon';
import {Icon} from './Icon';
import {Pressable} from './Pressable';

type ButtonKind = 'primary' | 'secondary' | 'danger';

type ButtonProps = {
  title: string;
  onPress: () => void;
  kind?: ButtonKind;
  disabled?: boolean;
  icon?: IconName;
};

/**
 * The border is part of every set: primary and danger repeat their fill colour, so that the border
 * width, and with it the size, stays equal across the kinds.
 */
function colors(kind: ButtonKind, palette: ThemePalette) {
  switch (kind) {
    case 'primary':
      return {fill: palette.bronze, ink: palette.onBronze, border: palette.bronze};
    case 'secondary':
      return {fill: palette.field, ink: palette.ink, border: palette.control};
    case 'danger':
      return {fill: palette.minusTint, ink: palette.minus, border: palette.minusTint};
  }
}

export function Button({title, onPress, kind = 'primary', disabled = false, icon}: ButtonProps) {
  const {fill, ink, border} = colors(kind, usePalette());
  return (
    <Pressable
      role="button"
      disabled={disabled}
      onPress={() => {
        // What the press checks or writes meets the books as the user has left them.
        flushPendingDelete();
        // Reached only once the flush has returned; if that throws, the caller's action does not
        // run.
        onPress();
      }}
      style={({pressed}) => [
        styles.button,
        {backgroundColor: fill, borderColor: border},
        pressed && styles.pressed,
        disabled && styles.disabled,
      ]}
    >
      {icon && <Icon name={icon} size={20} color={ink} />}
      <Text style={[fontOf(type.bodyStrong), styles.title, {fontSize: fs(16), color: ink}]}>
        {title}
      </Text>
    </Pressable>
  );
}

/**
 * `button` has a least height and no fixed one, so a title that wraps makes it grow. `pressed` and
 * `disabled` come last in the style list, and where both apply the opacity of 0.4 wins over 0.7.
 */
const styles = StyleSheet.create({
  button: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    gap: spacing.sm,
    minHeight: TAP_MIN,
    paddingHorizontal: spacing.md,
    paddingVertical: spacing.sm,
    borderWidth: 1.5,
    borderRadius: radius.md,
  },
  // Without the least width a browser lets a long file name stick out.
  title: {flexShrink: 1, minWidth: 0, textAlign: 'center'},
  pressed: {opacity: 0.7, transform: [{scale: 0.98}]},
  disabled: {opacity: 0.4},
});
