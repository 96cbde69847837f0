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

type PressableProps = NativeProps & {
  /** For an action that is wanted many times over, such as turning to the next month. */
  repeats?: boolean;
};

let lastPressed = '';

/**
 * Takes a hasty double tap for one: its second half would act again, or hit the row that has slid up
 * or the page that has come up under the finger.
 */
export function Pressable({onPress, repeats = false, ...props}: PressableProps) {
  const id = useId();
  const press = (event: GestureResponderEvent) => {
    if (isSecondTap(event) && !(repeats && lastPressed === id)) return;
    lastPressed = id;
    onPress?.(event);
  };
  return <NativePressable {...props} onPress={onPress && press} />;
}

/** The `style` of what fades while it is pressed. */
export const fading =
  (style: StyleProp<ViewStyle>, opacity = 0.6) =>
  ({pressed}: PressableStateCallbackType): StyleProp<ViewStyle> => [style, pressed && {opacity}];
