import {Pressable, StyleSheet} from 'react-native';
import type {IconName} from '#/ui/kit/Icon';
import {Icon} from '#/ui/kit/Icon';
import {radius, TAP_MIN, usePalette} from '#/ui/theme';

type SquareButtonProps = {
  icon: IconName;
  /** Says what the icon means. */
  label: string;
  onPress: () => void;
};

/** A small action beside what it acts on. */
export function SquareButton({icon, label, onPress}: SquareButtonProps) {
  const palette = usePalette();
  return (
    <Pressable
      role="button"
      aria-label={label}
      onPress={onPress}
      style={({pressed}) => [
        styles.button,
        {backgroundColor: palette.field, borderColor: palette.control},
        pressed && styles.pressed,
      ]}
    >
      <Icon name={icon} size={22} color={palette.ink} />
    </Pressable>
  );
}

const styles = StyleSheet.create({
  button: {
    width: TAP_MIN,
    height: TAP_MIN,
    alignItems: 'center',
    justifyContent: 'center',
    borderWidth: 1.5,
    borderRadius: radius.md,
  },
  pressed: {opacity: 0.7},
});
