/*
 * Shows a strip of tabs that scrolls sideways, with one tab marked and a count beside a label
 * where there is something to count. The caller owns the choice: `value` decides which tab is
 * marked, and a press only reports through `onChange`. The content that belongs to a tab is the
 * caller's to draw.
 */
import {StyleSheet, Text, View} from 'react-native';
import {SidewaysScroll} from '#/ui/tabs/SidewaysScroll';
import {fontOf, fs, tabular, type, usePalette} from '#/ui/theme';
import {Pressable} from './Pressable';

/**
 * A `count` of 0 is treated like a missing one: no badge is drawn.
 */
type FolderTab<T> = {value: T; label: string; count?: number};

type FolderTabsProps<T> = {
  options: readonly FolderTab<T>[];
  value: T;
  onChange: (value: T) => void;
};

/**
 * The values double as React keys, so each may occur only once in `options`.
 */
export function FolderTabs<T extends string | number>({
  options,
  value,
  onChange,
}: FolderTabsProps<T>) {
  const palette = usePalette();
  return (
    <SidewaysScroll
      role="tablist"
      style={[
        styles.plate,
        {backgroundColor: palette.surface2},
        palette.groupLine ? {borderWidth: 1, borderColor: palette.groupLine} : null,
      ]}
      contentContainerStyle={styles.tabs}
    >
      {options.map(option => {
        const selected = option.value === value;
        // On the marked tab the badge is filled with bronze. On the others it has the `surface2`
        // of the plate behind it, so the number seems to stand there without a box.
        return (
          <Pressable
            key={option.value}
            role="tab"
            aria-selected={selected}
            hitSlop={4}
            onPress={() => onChange(option.value)}
            style={[styles.tab, selected && [styles.selected, {backgroundColor: palette.chipOn}]]}
          >
            <Text
              style={[
                fontOf(type.bodyStrong),
                {fontSize: fs(14), color: selected ? palette.ink : palette.inkMuted},
              ]}
            >
              {option.label}
            </Text>
            {option.count ? (
              <View
                style={[
                  styles.badge,
                  {backgroundColor: selected ? palette.bronze : palette.surface2},
                ]}
              >
                <Text
                  style={[
                    fontOf(type.chip),
                    tabular,
                    {fontSize: fs(11), color: selected ? palette.onBronze : palette.ink},
                  ]}
                >
                  {option.count}
                </Text>
              </View>
            ) : null}
          </Pressable>
        );
      })}
    </SidewaysScroll>
  );
}

/**
 * The plate must not grow, or it would take spare height in a column. Its tabs stay on one line
 * and scroll where they don't fit, unlike the segments of `Choice`, which wrap.
 */
const styles = StyleSheet.create({
  plate: {borderRadius: 10, flexGrow: 0},
  tabs: {padding: 3, gap: 2},
  tab: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 6,
    minHeight: 40,
    paddingHorizontal: 14,
    borderRadius: 8,
  },
  selected: {boxShadow: '0 1px 2px rgba(0,0,0,0.18)'},
  badge: {
    minWidth: 20,
    paddingHorizontal: 5,
    paddingVertical: 1,
    borderRadius: 6,
    alignItems: 'center',
  },
});
