/*
 * Draws a round icon button whose touch area is larger than its circle. The label is spoken, not
 * shown.
 */
import {StyleSheet} from 'react-native';
import type {IconName} from '#/ui/kit/Icon';
import {Icon} from '#/ui/kit/Icon';
import {fading, Pressable} from '#/ui/kit/Pressable';
import {HEADER_CIRCLE, HEADER_HIT_SLOP, HEADER_ICON, usePalette} from '#/ui/theme';

type HeaderButtonProps = {
  icon: IconName;
  /** What a screen reader says. */
  label: string;
  onPress: () => void;
  /** Draws the eye to the button. */
  tinted?: boolean;
};

/** A round button in the header of a tab. */
export function HeaderButton({icon, label, onPress, tinted}: HeaderButtonProps) {
  const palette = usePalette();
  // The circle is 34 points wide, and a slop of 9 on each side makes it answer over 52, the least
  // size for touch. `tinted` changes the background alone.
  return (
    <Pressable
      role="button"
      aria-label={label}
      hitSlop={HEADER_HIT_SLOP}
      onPress={onPress}
      style={fading([
        styles.circle,
        {
          backgroundColor: tinted ? palette.bronzeTint : palette.surface,
          borderColor: palette.line,
        },
      ])}
    >
      <Icon name={icon} size={HEADER_ICON} color={palette.ink} />
    </Pressable>
  );
}

/**
 * The radius is half the side; change both together or the button is no longer round.
 */
const styles = StyleSheet.create({
  circle: {
    width: HEADER_CIRCLE,
    height: HEADER_CIRCLE,
    alignItems: 'center',
    justifyContent: 'center',
    borderWidth: 1,
    borderRadius: HEADER_CIRCLE / 2,
  },
});
