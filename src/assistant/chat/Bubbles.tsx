/*
 * Draws what is said in the chat as bubbles, and the step in progress as a row with an icon. Both
 * components start from the same base style and lay palette colours over it while rendering, so
 * the style sheet holds measures and no colours. A said item picks its look by kind, and children
 * stand under its text inside the same frame.
 */
import type {ReactNode} from 'react';
import {StyleSheet, Text, View} from 'react-native';
import {Icon} from '#/ui/kit/Icon';
import {radius, spacing, type, usePalette} from '#/ui/theme';
import type {SaidItem} from './conversation';

type BubbleProps = Pick<SaidItem, 'kind' | 'text'> & {children?: ReactNode};

export function Bubble({kind, text, children}: BubbleProps) {
  const {bronze, onBronze, surface, line, ink, danger} = usePalette();
  // Text doesn't inherit colour from a View in React Native, so the text colour is split off here
  // and the rest goes to the frame.
  const {color, ...look} = {
    user: {color: onBronze, backgroundColor: bronze, borderColor: bronze},
    assistant: {color: ink, backgroundColor: surface, borderColor: line},
    error: {color: danger, backgroundColor: surface, borderColor: danger},
  }[kind];
  return (
    <View style={[styles.bubble, kind === 'user' && styles.own, look]}>
      <Text selectable style={[type.body, {color}]}>
        {text}
      </Text>
      {children}
    </View>
  );
}

export function ProgressBubble({label}: {label: string}) {
  const {surface, line, inkMuted} = usePalette();
  return (
    <View style={[styles.bubble, styles.progress, {backgroundColor: surface, borderColor: line}]}>
      <Icon name="sparkles" size={18} color={inkMuted} />
      <Text aria-live="polite" style={[type.body, styles.label, {color: inkMuted}]}>
        {`${label}…`}
      </Text>
    </View>
  );
}

const styles = StyleSheet.create({
  bubble: {
    alignSelf: 'flex-start',
    gap: spacing.sm,
    maxWidth: '88%',
    paddingHorizontal: 14,
    paddingVertical: 10,
    borderWidth: 1,
    borderRadius: radius.lg,
  },
  own: {alignSelf: 'flex-end'},
  progress: {flexDirection: 'row', alignItems: 'center', gap: spacing.sm},
  label: {flexShrink: 1},
});
