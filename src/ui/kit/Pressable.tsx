import {useId} from 'react';
import type {
  GestureResponderEvent,
  PressableProps as NativeProps,
  PressableStateCallbackType,
  StyleProp,
  ViewStyle,
} from 'react-native';
// eslint-disable-next-line no-restricted-imports -- the one that all others are
import {Pressable as NativePressable} from 'react-native';
import {isSecondTap} from '#/platform/double-tap';
import {onKeys} from '#/platform/keyboard';

type PressableProps = Omit<NativeProps, 'onPress'> & {
  onPress?: () => void;
  /** For an action that is wanted many times over, such as turning to the next month. */
  repeats?: boolean;
};

let lastPressed = '';

/** A browser's space bar presses buttons only. */
const PRESSED_BY_SPACE: readonly unknown[] = ['checkbox', 'radio', 'tab'];

/**
 * Takes a hasty double tap for one: its second half would act again, or hit the row that has slid up
 * or the page that has come up under the finger.
 */
export function Pressable({onPress, repeats = false, ...props}: PressableProps) {
  const id = useId();
  const press = (event?: GestureResponderEvent) => {
    if (isSecondTap(event) && !(repeats && lastPressed === id)) return;
    lastPressed = id;
    onPress?.();
  };
  const hasKey = !props.disabled && PRESSED_BY_SPACE.includes(props.role);
  return (
    <NativePressable {...props} {...(hasKey && onKeys({' ': press}))} onPress={onPress && press} />
  );
}

/** The `style` of what fades while it is pressed. */
export const fading =
  (style: StyleProp<ViewStyle>, opacity = 0.6) =>
  ({pressed}: PressableStateCallbackType): StyleProp<ViewStyle> => [style, pressed && {opacity}];
