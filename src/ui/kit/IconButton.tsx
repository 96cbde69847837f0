import type {StyleProp, ViewStyle} from 'react-native';
import {StyleSheet} from 'react-native';
import {TAP_MIN, usePalette} from '#/ui/theme';
import type {IconName} from './Icon';
import {Icon} from './Icon';
import {fading, Pressable} from './Pressable';

export type IconButtonProps = {
  icon: IconName;
  /** Says what the icon means. */
  label: string;
  onPress: () => void;
  disabled?: boolean;
  repeats?: boolean;
  /** The icon is muted, as beside many others of its kind. */
  quiet?: boolean;
  /** Of the icon, where `style` gives the button a fill. */
  color?: string;
  style?: StyleProp<ViewStyle>;
};

/** A bare icon to press, with the room that any button has. */
export function IconButton({
  icon,
  label,
  onPress,
  disabled,
  repeats,
  quiet,
  color,
  style,
}: IconButtonProps) {
  const {ink, inkMuted} = usePalette();
  return (
    <Pressable
      role="button"
      aria-label={label}
      disabled={disabled}
      repeats={repeats}
      onPress={onPress}
      style={fading([styles.button, style, disabled && styles.disabled])}
    >
      <Icon name={icon} size={22} color={color ?? (quiet ? inkMuted : ink)} />
    </Pressable>
  );
}

const styles = StyleSheet.create({
  button: {width: TAP_MIN, height: TAP_MIN, alignItems: 'center', justifyContent: 'center'},
  disabled: {opacity: 0.3},
});
