import type {ReactElement, ReactNode} from 'react';
import {useCallback} from 'react';
import {FlatList, StyleSheet, View} from 'react-native';
import type {ScreenOptions} from '#/ui/kit/ScreenFrame';
import {ScreenFrame, useScreenScroll} from '#/ui/kit/ScreenFrame';
import {spacing} from '#/ui/theme';

type LongScreenProps = ScreenOptions & {
  /** Stands above the rows and is always there, so that it may hold what the user types. */
  children?: ReactNode;
  /** Drawn only while they are near; each with a key, and with the space below it its own. */
  rows: readonly ReactElement[];
  foot?: ReactNode;
};

/** A screen with a list that may be of any length. */
export function LongScreen({children, rows, foot, ...options}: LongScreenProps) {
  const {fields, paddingBottom, scroll} = useScreenScroll(options);
  const attach = useCallback(
    (list: FlatList | null) =>
      fields.attach(
        list && {scrollTo: ({y, animated}) => list.scrollToOffset({offset: y, animated})},
      ),
    [fields],
  );
  return (
    <ScreenFrame fields={fields}>
      <FlatList
        ref={attach}
        data={rows}
        keyExtractor={row => String(row.key)}
        renderItem={({item}) => item}
        ListHeaderComponent={<View style={styles.head}>{children}</View>}
        ListFooterComponent={foot ? <View style={styles.foot}>{foot}</View> : null}
        contentContainerStyle={[styles.content, {paddingBottom}]}
        initialNumToRender={6}
        windowSize={9}
        {...scroll}
      />
    </ScreenFrame>
  );
}

const styles = StyleSheet.create({
  content: {padding: spacing.md},
  head: {gap: spacing.md, paddingBottom: spacing.md},
  foot: {gap: spacing.md},
});
