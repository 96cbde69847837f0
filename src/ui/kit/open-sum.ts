import type {GestureResponderEvent} from 'react-native';

/**
 * On a phone a tap on a button leaves the focus in the field, and the sum typed there unworked.
 * So the focused sum is worked out at the first touch outside its field, before the press acts.
 */
let openSum: (() => void) | null = null;
let touchOfField: object | null = null;

export function watchSum(workOut: () => void): () => void {
  openSum = workOut;
  return () => {
    if (openSum === workOut) openSum = null;
  };
}

/** Touches rise from the inside out: the field hears of its own before what holds it does. */
export function touchField({nativeEvent}: Pick<GestureResponderEvent, 'nativeEvent'>): void {
  touchOfField = nativeEvent;
}

/** For the `onTouchStart` of whatever holds fields together with buttons. */
export function touchAround({nativeEvent}: Pick<GestureResponderEvent, 'nativeEvent'>): void {
  if (nativeEvent !== touchOfField) openSum?.();
}
