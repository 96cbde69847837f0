/*
 * Draws a pressable tile with an optional icon on the left and three lines of text: caption, title
 * and hint. It holds no state; the caller supplies the words and the action, and the colours come
 * from the current palette.
 */
import {StyleSheet, Text, View} from 'react-native';
import type {IconName} from '#/ui/kit/Icon';
import {Icon} from '#/ui/kit/Icon';
import {fading, Pressable} from '#/ui/kit/Pressable';
import {spacing, type, usePalette} from '#/ui/theme';

type PlaqueProps = {
  caption: string;
  title: string;
  /**
   * Cut after two lines, and not part of the aria-label, which joins only caption and title, as in
   * 'Совместный доступ: Бригада'.
   */
  hint: string;
  /**
   * Without it the texts start at the left padding; no space is reserved.
   */
  icon?: IconName;
  onPress: () => void;
};

/** A tile as wide as the screen, for what the menu wants seen first. */
export function Plaque({caption, title, hint, icon, onPress}: PlaqueProps) {
  const palette = usePalette();
  const muted = [type.small, {color: palette.inkMuted}];
  return (
    <Pressable
      role="button"
      aria-label={`${caption}: ${title}`}
      onPress={onPress}
      style={fading(
        [styles.plaque, {backgroundColor: palette.surface, borderColor: palette.line}],
        0.75,
      )}
    >
      {icon && <Icon name={icon} size={27} color={palette.bronzeLink} />}
      <View style={styles.texts}>
        <Text style={muted}>{caption}</Text>
        <Text numberOfLines={1} style={[type.heading, {color: palette.ink}]}>
          {title}
        </Text>
        <Text numberOfLines={2} style={muted}>
          {hint}
        </Text>
      </View>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  plaque: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.md,
    padding: spacing.md,
    borderWidth: StyleSheet.hairlineWidth,
    borderRadius: 20,
  },
  texts: {flex: 1},
});
