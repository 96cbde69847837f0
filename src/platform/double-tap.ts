import {useState} from 'react';
import {DOUBLE_TAP_MS} from './double-tap-ms';

/**
 * Properties for a layer that has just come up under the finger: the second half of the double tap
 * that opened it must not answer it.
 */
export function useDoubleTapShield(_shown?: string): object {
  const [shownAt] = useState(Date.now);
  return {onStartShouldSetResponderCapture: () => Date.now() - shownAt < DOUBLE_TAP_MS};
}
