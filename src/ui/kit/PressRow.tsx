import type {ReactNode} from 'react';
import {useState} from 'react';
import type {StyleProp, ViewStyle} from 'react-native';
import {StyleSheet} from 'react-native';
import {Pressable} from './Pressable';

export const LONG_PRESS_MS = 350;

type PressRowProps = {
  /** What a screen reader says for the row as a whole. */
  label: string;
  /** What a tap does, for screen readers. */
  hint?: string;
  onPress?: () => void;
  onLongPress?: () => void;
  style?: StyleProp<ViewStyle>;
  children: ReactNode;
};

/**
 * A row or card that acts as a whole and may hold buttons of its own.
 * A browser refuses a button inside a button, so the button that keyboards and screen readers
 * find lies under the content; touches anywhere else on the row count for it.
 */
export function PressRow({label, hint, onPress, onLongPress, style, children}: PressRowProps) {
  const [pressed, setPressed] = useState(false);
  const press = {
    onPress,
    onLongPress,
    delayLongPress: LONG_PRESS_MS,
    onPressIn: () => setPressed(true),
    onPressOut: () => setPressed(false),
  };
  return (
    <Pressable
      {...press}
      accessible={false}
      focusable={false}
      tabIndex={-1}
      style={[style, pressed && styles.pressed]}
    >
      <Pressable
        {...press}
        role="button"
        aria-label={label}
        accessibilityHint={hint}
        style={StyleSheet.absoluteFill}
      />
      {children}
    </Pressable>
  );
}

const styles = StyleSheet.create({
  pressed: {opacity: 0.6},
});
