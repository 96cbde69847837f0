import {AccessibilityInfo} from 'react-native';

/** Says a text through the screen reader, after what it is saying now: iOS knows no live regions. */
export function announce(text: string): void {
  AccessibilityInfo.announceForAccessibilityWithOptions(text, {queue: true});
}
