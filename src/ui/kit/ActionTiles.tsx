/*
 * Draws a sideways scrolling strip of tiles, each an icon above a label of at most two lines.
 * Every tile gets its width from the character count of its label, so nothing is measured after
 * layout.
 */
import {StyleSheet, Text} from 'react-native';
import {SidewaysScroll} from '#/ui/tabs/SidewaysScroll';
import {fs, spacing, type, usePalette} from '#/ui/theme';
import type {IconName} from './Icon';
import {Icon} from './Icon';
import {fading, Pressable} from './Pressable';

export type ActionTile = {
  icon: IconName;
  /** Unique within its strip. */
  label: string;
  onPress: () => void;
};

/** The main actions of a screen, in a strip that runs to its side edges. */
export function ActionTiles({tiles}: {tiles: readonly ActionTile[]}) {
  const palette = usePalette();
  return (
    <SidewaysScroll style={styles.strip} contentContainerStyle={styles.tiles}>
      {tiles.map(({icon, label, onPress}) => (
        <Pressable
          key={label}
          role="button"
          aria-label={label}
          onPress={onPress}
          style={fading(
            [
              styles.tile,
              {
                width: tileWidth(label),
                backgroundColor: palette.surface,
                borderColor: palette.line,
              },
            ],
            0.7,
          )}
        >
          <Icon name={icon} size={22} color={palette.ink} />
          <Text numberOfLines={2} style={[type.chip, styles.label, {color: palette.ink}]}>
            {label}
          </Text>
        </Pressable>
      ))}
    </SidewaysScroll>
  );
}

/** Wide enough for the label on two lines, and no word broken apart. */
function tileWidth(label: string): number {
  // Tries each split into two lines and keeps the one whose longer line is shortest. 'Add new
  // item' gives 12 unsplit, 8 as 'Add' / 'new item' and 7 as 'Add new' / 'item', so 7 characters
  // set the width. A single word has only the unsplit case.
  const words = label.split(/\s+/);
  const widths = words.map((_, index) => {
    const lines = [words.slice(0, index), words.slice(index)];
    return Math.max(...lines.map(line => line.join(' ').length));
  });
  return Math.max(84, Math.min(...widths) * fs(7.6) + 2 * spacing.sm);
}

/**
 * The negative margin of `strip` cancels a side padding of `spacing.md` around it, and the same
 * padding in `tiles` brings the first tile back in line.
 */
const styles = StyleSheet.create({
  strip: {marginHorizontal: -spacing.md, flexGrow: 0},
  tiles: {gap: spacing.sm, paddingHorizontal: spacing.md},
  tile: {
    minHeight: 76,
    padding: spacing.sm,
    gap: 6,
    alignItems: 'center',
    borderWidth: 1,
    borderRadius: 14,
  },
  label: {textAlign: 'center'},
});
