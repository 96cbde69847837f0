import {useState} from 'react';

/** The longest pause within a hasty double tap. */
const DOUBLE_TAP_MS = 350;

/**
 * Properties for a layer that has just come up under the finger: the second half of the double tap
 * that opened it must not answer it.
 */
export function useDoubleTapShield(_shown?: string): object {
  const [shownAt] = useState(Date.now);
  return {onStartShouldSetResponderCapture: () => Date.now() - shownAt < DOUBLE_TAP_MS};
}
