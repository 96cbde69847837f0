/*
 * A scroll view that remembers its last measured heights and jumps to the end when they change for
 * the worse.
 */
import type {ReactNode} from 'react';
import {useRef} from 'react';
import {ScrollView, StyleSheet} from 'react-native';
import {spacing} from '#/ui/theme';

/** Keeps its end in view when more is said, and when the keyboard or a long question takes room. */
export function ChatList({children}: {children: ReactNode}) {
  const list = useRef<ScrollView>(null);
  // Kept in a ref, because a new height has to be compared but needs no new render.
  const heights = useRef({content: 0, frame: 0});
  // Each event knows one height, so the other is carried over. Content going from 300 to 340
  // scrolls; a frame growing from 400 to 600 leaves the reader's place alone.
  const measured = (change: Partial<typeof heights.current>) => {
    const before = heights.current;
    const {content, frame} = (heights.current = {...before, ...change});
    if (content > before.content || frame < before.frame) list.current?.scrollToEnd();
  };
  return (
    <ScrollView
      ref={list}
      keyboardShouldPersistTaps="handled"
      contentContainerStyle={styles.content}
      onContentSizeChange={(_width, content) => measured({content})}
      onLayout={event => measured({frame: event.nativeEvent.layout.height})}
    >
      {children}
    </ScrollView>
  );
}

const styles = StyleSheet.create({content: {padding: spacing.md, gap: spacing.sm}});
