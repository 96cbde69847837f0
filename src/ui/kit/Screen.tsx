/*
 * Joins the two halves of `ScreenFrame` around an ordinary `ScrollView`, for content short enough
 * to be rendered at once. The `fields` attached to the scroller must be the same ones the frame
 * hands to its children.
 */
import type {ReactNode} from 'react';
import {ScrollView, StyleSheet} from 'react-native';
import {spacing} from '#/ui/theme';
import type {ScreenOptions} from './ScreenFrame';
import {ScreenFrame, useScreenScroll} from './ScreenFrame';

export function Screen({children, ...options}: ScreenOptions & {children: ReactNode}) {
  const {fields, paddingBottom, scroll} = useScreenScroll(options);
  return (
    <ScreenFrame fields={fields}>
      <ScrollView
        ref={fields.attach}
        contentContainerStyle={[styles.content, {paddingBottom}]}
        {...scroll}
      >
        {children}
      </ScrollView>
    </ScreenFrame>
  );
}

const styles = StyleSheet.create({
  content: {padding: spacing.md, gap: spacing.md},
});
