/*
 * Wraps a horizontal ScrollView so that its own scrolling goes before the swipe between tabs.
 */
import {useContext, useMemo} from 'react';
import type {ScrollViewProps} from 'react-native';
import {ScrollView} from 'react-native';
import {Gesture, GestureDetector} from 'react-native-gesture-handler';
import {scrollsSideways} from '#/platform/mouse';
import {TabSwipeContext} from './TabSwipe';

/** A strip that scrolls sideways without changing the tab it stands on. */
export function SidewaysScroll(props: ScrollViewProps) {
  const swipe = useContext(TabSwipeContext);
  // The swipe has to wait for this native scroll. Outside a TabSwipe the context is null, and the
  // plain strip is returned.
  const scroll = useMemo(() => swipe && Gesture.Native().blocksExternalGesture(swipe), [swipe]);
  // `props` come last, so a caller may override these defaults.
  const strip = (
    <ScrollView horizontal {...scrollsSideways} keyboardShouldPersistTaps="handled" {...props} />
  );
  if (!scroll) return strip;
  return (
    <GestureDetector gesture={scroll} touchAction="auto">
      {strip}
    </GestureDetector>
  );
}
