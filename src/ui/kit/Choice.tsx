/*
 * Draws a group of segments of which one is marked, in the manner of radio buttons. It holds no
 * state: each option is compared with `value`, and a press hands that option's value to
 * `onChange`. The mark therefore moves only once the caller passes the new `value` back in.
 */
import {StyleSheet, Text, View} from 'react-native';
import {fontOf, fs, spacing, type, usePalette} from '#/ui/theme';
import {Pressable} from './Pressable';

export type ChoiceOption<T> = {
  value: T;
  label: string;
  /** Marks the option with a dot of this colour, as for an object that a crew works on. */
  dot?: string;
};

type ChoiceProps<T> = {
  label?: string;
  options: readonly ChoiceOption<T>[];
  /**
   * Null or undefined equals no option's value, so a group without an answer yet shows no mark.
   */
  value: T | null | undefined;
  onChange: (value: T) => void;
};

/**
 * `T` is kept to strings and numbers because a value serves as React key and is compared with
 * `===`. Values must differ within `options`, or two segments would share a key and be marked
 * together.
 */
export function Choice<T extends string | number>({
  label,
  options,
  value,
  onChange,
}: ChoiceProps<T>) {
  const palette = usePalette();
  return (
    <View style={styles.field}>
      {label ? <Text style={[type.small, {color: palette.textMuted}]}>{label}</Text> : null}
      <View
        role="radiogroup"
        aria-label={label}
        style={[
          styles.group,
          {backgroundColor: palette.surface2},
          palette.groupLine ? {borderWidth: 1, borderColor: palette.groupLine} : null,
        ]}
      >
        {options.map(option => {
          const selected = option.value === value;
          // Pressing the segment that is already marked calls `onChange` too, with the same value.
          return (
            <Pressable
              key={option.value}
              role="radio"
              aria-checked={selected}
              hitSlop={4}
              onPress={() => onChange(option.value)}
              style={[
                styles.segment,
                selected && [styles.selected, {backgroundColor: palette.chipOn}],
              ]}
            >
              {option.dot ? <View style={[styles.dot, {backgroundColor: option.dot}]} /> : null}
              <Text
                style={[
                  fontOf(type.chip),
                  styles.text,
                  {fontSize: fs(14), color: selected ? palette.ink : palette.inkMuted},
                ]}
              >
                {option.label}
              </Text>
            </Pressable>
          );
        })}
      </View>
    </View>
  );
}

/**
 * One line of segments at their least height makes a group 3 + 42 + 3 = 48 high, and 2 more where
 * the palette has a `groupLine`. A long label wraps inside its segment, since `text` may shrink
 * and `segment` is no wider than the group.
 */
const styles = StyleSheet.create({
  field: {gap: spacing.sm, alignItems: 'flex-start'},
  group: {
    flexDirection: 'row',
    flexWrap: 'wrap',
    gap: 2,
    padding: 3,
    borderRadius: 10,
    maxWidth: '100%',
  },
  segment: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 6,
    minHeight: 42,
    paddingHorizontal: 14,
    // Names on two lines must stand further apart than their lines.
    paddingVertical: 10,
    borderRadius: 8,
    maxWidth: '100%',
  },
  selected: {boxShadow: '0 1px 2px rgba(0,0,0,0.18)'},
  dot: {width: 8, height: 8, borderRadius: 4},
  text: {flexShrink: 1, minWidth: 0},
});
