import type {ReactNode} from 'react';
import {ScrollView, StyleSheet} from 'react-native';
import type {ScreenOptions} from '#/ui/kit/ScreenFrame';
import {ScreenFrame, useScreenScroll} from '#/ui/kit/ScreenFrame';
import {spacing} from '#/ui/theme';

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
