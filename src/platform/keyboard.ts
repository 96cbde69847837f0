import {Keyboard} from 'react-native';

/** Tells the keyboard's height each time it has appeared, and 0 when it has gone. */
export function watchKeyboard(onHeight: (height: number) => void): () => void {
  const shown = Keyboard.addListener('keyboardDidShow', event =>
    onHeight(event.endCoordinates.height),
  );
  const hidden = Keyboard.addListener('keyboardDidHide', () => onHeight(0));
  return () => {
    shown.remove();
    hidden.remove();
  };
}

/** For a button that works on the focused field: on a phone a tap leaves the focus where it is. */
export const keepsFocus = {};

/** Keys of a hardware keyboard; phones reach the same actions through the screen reader. */
export function onKeys(_actions: Record<string, () => void>): object {
  return {};
}
