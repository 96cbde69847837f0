/*
 * Shows a card with a pressable head and folds the content below it. One boolean drives the
 * expanded state for screen readers, the direction of the chevron and the style that hides the
 * content.
 */
import type {ReactNode} from 'react';
import {useState} from 'react';
import {StyleSheet, Text, View} from 'react-native';
import {spacing, TAP_MIN, type, usePalette} from '#/ui/theme';
import {Card} from './Card';
import {Icon} from './Icon';
import {Pressable} from './Pressable';

type CollapsibleProps = {
  title: string;
  subtitle?: string;
  initiallyOpen?: boolean;
  children: ReactNode;
};

/** A card that folds; what was typed into its content outlives the folding. */
export function Collapsible({title, subtitle, initiallyOpen = false, children}: CollapsibleProps) {
  const {ink, inkMuted} = usePalette();
  // `initiallyOpen` counts on the first render only; changing it later neither opens nor folds a
  // mounted card.
  const [isOpen, setIsOpen] = useState(initiallyOpen);
  return (
    <Card>
      <Pressable
        role="button"
        aria-expanded={isOpen}
        onPress={() => setIsOpen(!isOpen)}
        style={styles.head}
      >
        <View style={styles.texts}>
          <Text style={[type.bodyStrong, {color: ink}]}>{title}</Text>
          {subtitle ? (
            <Text numberOfLines={1} style={[type.small, {color: inkMuted}]}>
              {subtitle}
            </Text>
          ) : null}
        </View>
        <Icon name={isOpen ? 'chevron-down' : 'chevron-right'} size={20} color={inkMuted} />
      </Pressable>
      <View style={!isOpen && styles.folded}>{children}</View>
    </Card>
  );
}

/**
 * `folded` hides the content by layout and leaves it mounted, which is why its state survives. The
 * children thus render, and their effects run, while the card is shut too.
 */
const styles = StyleSheet.create({
  head: {flexDirection: 'row', alignItems: 'center', gap: spacing.sm, minHeight: TAP_MIN},
  texts: {flex: 1},
  folded: {display: 'none'},
});
