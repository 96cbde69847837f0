import {useEffect, useState} from 'react';
import type {ViewProps} from 'react-native';
import {DOUBLE_TAP_MS} from './double-tap-ms';

/**
 * Properties for the view around what has just come up under the finger: the second half of the double
 * tap that opened it must not answer it. `shown` names it where the same view shows the next.
 */
export function useDoubleTapShield(shown = ''): ViewProps {
  const [settled, setSettled] = useState<string | null>(null);
  useEffect(() => {
    const timer = setTimeout(() => setSettled(shown), DOUBLE_TAP_MS);
    return () => clearTimeout(timer);
  }, [shown]);
  const raised = settled !== shown;
  return {
    // Also keeps touches from what the system handles itself, such as the header's arrow.
    pointerEvents: raised ? 'box-only' : 'auto',
    // For a touch that landed while the next screen was still being worked out.
    onStartShouldSetResponderCapture: () => raised,
    collapsable: false,
  };
}
