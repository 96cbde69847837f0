/*
 * Draws a rounded card of tappable rows, each with an icon tile, a title, an optional hint and a
 * chevron. Callers may write rows as `condition && row`; what is left after the false ones are
 * dropped is drawn in the given order. The card keeps no state of its own, and a tap goes through
 * the kit's `Pressable` straight to the row's `onPress`.
 */
import {StyleSheet, Text, View} from 'react-native';
import {fontOf, type, usePalette} from '#/ui/theme';
import type {IconName} from './Icon';
import {Icon} from './Icon';
import {Pressable} from './Pressable';

export type MenuRow = {
  icon: IconName;
  /** Only where two rows of a group can have one title. */
  key?: string;
  /**
   * Doubles as the React key where `key` is missing, and is read aloud with the hint as one
   * phrase: «Title. Hint».
   */
  title: string;
  hint?: string;
  onPress: () => void;
};

/** A row that a condition has turned to false is left out, and a group without rows isn't drawn. */
export function MenuGroup({rows: offered}: {rows: readonly (MenuRow | false)[]}) {
  // Stays above the early return, since a hook has to run on every render, even when no row is
  // left.
  const palette = usePalette();
  const rows = offered.filter(row => row !== false);
  if (rows.length === 0) return null;
  return (
    <View style={[styles.group, {backgroundColor: palette.surface}]}>
      {rows.map(({key, icon, title, hint, onPress}) => (
        <Pressable
          key={key ?? title}
          role="button"
          aria-label={hint ? `${title}. ${hint}` : title}
          onPress={onPress}
          style={({pressed}) => [styles.row, pressed && {backgroundColor: palette.surface2}]}
        >
          <View style={[styles.tile, {backgroundColor: palette.surface2}]}>
            <Icon name={icon} size={22} color={palette.ink} />
          </View>
          <View style={styles.texts}>
            <Text style={[type.body, fontOf(type.bodyStrong), {color: palette.ink}]}>{title}</Text>
            {hint ? <Text style={[type.small, {color: palette.inkMuted}]}>{hint}</Text> : null}
          </View>
          <Icon name="chevron-right" size={20} color={palette.inkMuted} />
        </Pressable>
      ))}
    </View>
  );
}

const styles = StyleSheet.create({
  group: {borderRadius: 20, overflow: 'hidden', paddingVertical: 4},
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 14,
    minHeight: 60,
    paddingHorizontal: 14,
    paddingVertical: 10,
  },
  tile: {
    width: 38,
    height: 38,
    borderRadius: 11,
    alignItems: 'center',
    justifyContent: 'center',
  },
  texts: {flex: 1},
});
