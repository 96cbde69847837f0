import type {ReactElement, ReactNode, Ref} from 'react';
import {useCallback, useImperativeHandle, useRef, useState} from 'react';
import {FlatList, StyleSheet, View} from 'react-native';
import {bringToTop, dropFocus} from '#/platform/scrolling';
import {spacing} from '#/ui/theme';
import type {ScreenOptions} from './ScreenFrame';
import {ScreenFrame, useScreenScroll} from './ScreenFrame';

/** Brings a row into view, however far away it is. */
export interface RowScroller {
  show: (key: string) => void;
}

type LongScreenProps = ScreenOptions & {
  scroller?: Ref<RowScroller>;
  /** Stands above the rows and is always there, so that it may hold what the user types. */
  children?: ReactNode;
  /** Drawn only while they are near; each with a key, and with the space below it its own. */
  rows: readonly ReactElement[];
  foot?: ReactNode;
  /** The last rows come near: a list that is read in parts reads on. */
  onEnd?: () => void;
};

/** A row may be a card with a day's work: a few at a time keep the scrolling even. */
const SMALL_STEPS = {
  initialNumToRender: 6,
  maxToRenderPerBatch: 4,
  updateCellsBatchingPeriod: 20,
} as const;

/** A screen with a list that may be of any length. */
export function LongScreen({children, rows, foot, onEnd, scroller, ...options}: LongScreenProps) {
  const {fields, paddingBottom, scroll} = useScreenScroll(options);
  const drawn = useRef<FlatList<ReactElement>>(null);
  const attach = useCallback(
    (list: FlatList<ReactElement> | null) => {
      drawn.current = list;
      fields.attach(
        list && {scrollTo: ({y, animated}) => list.scrollToOffset({offset: y, animated})},
      );
    },
    [fields],
  );
  const views = useRef(new Map<string, View>());
  // Above rows that are still to be drawn, the foot would slide away from under the finger.
  const [isEndDrawn, setEndDrawn] = useState(rows.length === 0);
  const showRow = (index: number) => {
    drawn.current?.scrollToIndex({index, viewOffset: spacing.md, animated: false});
    bringToTop(drawn.current, views.current.get(String(rows[index]?.key)), spacing.md);
  };
  useImperativeHandle(scroller, () => ({
    show(key) {
      dropFocus();
      showRow(rows.findIndex(row => row.key === key));
    },
  }));
  return (
    <ScreenFrame fields={fields}>
      <FlatList
        ref={attach}
        data={rows}
        keyExtractor={row => String(row.key)}
        renderItem={({item}) => (
          <View
            ref={view => {
              const key = String(item.key);
              // Each drawing of the list comes by here, and would ask for another one.
              if (view && !isEndDrawn && item === rows.at(-1)) setEndDrawn(true);
              if (view) views.current.set(key, view);
              else views.current.delete(key);
            }}
          >
            {item}
          </View>
        )}
        ListHeaderComponent={<View style={styles.head}>{children}</View>}
        ListFooterComponent={foot && isEndDrawn ? <View style={styles.foot}>{foot}</View> : null}
        contentContainerStyle={[styles.content, {paddingBottom}]}
        windowSize={9}
        onEndReached={onEnd}
        onEndReachedThreshold={2}
        // The height of a row that was never drawn is unknown: go near it first.
        onScrollToIndexFailed={({index, averageItemLength}) => {
          drawn.current?.scrollToOffset({offset: index * averageItemLength, animated: false});
          setTimeout(showRow, 2 * SMALL_STEPS.updateCellsBatchingPeriod, index);
        }}
        // Android would take a focused input away with the part that has scrolled out of sight.
        removeClippedSubviews={false}
        {...SMALL_STEPS}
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
