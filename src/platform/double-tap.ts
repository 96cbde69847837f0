import {useEffect, useState} from 'react';
import type {GestureResponderEvent, ViewProps} from 'react-native';

/** The longest pause within a hasty double tap. */
const DOUBLE_TAP_MS = 350;
const FINGER_WIDTH = 48;

let last = {at: -DOUBLE_TAP_MS, x: 0, y: 0};

/** Whether this tap came so soon after another at the same place that the user meant one. Asked once a tap. */
export function isSecondTap(event?: GestureResponderEvent): boolean {
  // A screen reader presses without a touch.
  if (event?.nativeEvent.pageX === undefined) return false;
  const {pageX: x, pageY: y, timestamp: at} = event.nativeEvent;
  const isSecond =
    at - last.at < DOUBLE_TAP_MS && Math.hypot(x - last.x, y - last.y) < FINGER_WIDTH;
  last = {at, x, y};
  return isSecond;
}

/**
 * Properties for the view around the screens: the second half of the double tap that opened or closed
 * one must not reach what the system handles itself, such as the header's arrow. `shown` names it.
 */
export function useDoubleTapShield(shown: string): ViewProps {
  const [settled, setSettled] = useState<string | null>(null);
  useEffect(() => {
    const timer = setTimeout(() => setSettled(shown), DOUBLE_TAP_MS);
    return () => clearTimeout(timer);
  }, [shown]);
  const raised = settled !== shown;
  return {
    pointerEvents: raised ? 'box-only' : 'auto',
    // For a touch that landed while the next screen was still being worked out.
    onStartShouldSetResponderCapture: () => raised,
    collapsable: false,
  };
}
