import type {GestureResponderEvent} from 'react-native';

/** A browser counts the clicks itself. */
export function isSecondTap(event?: GestureResponderEvent): boolean {
  const click = event?.nativeEvent as Partial<MouseEvent> | undefined;
  return (click?.detail ?? 0) > 1;
}

/** The header's arrow is a button of the app here, and no more than a button. */
export function useDoubleTapShield(): object {
  return {};
}
