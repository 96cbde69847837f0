/*
 * Draws one round swatch for each entry of BRIGADE_COLORS, in a wrapping row that acts as a radio
 * group. It keeps no state: the parent passes in the index of the chosen colour and gets the
 * pressed index back through onChange, so a dot looks chosen only once the parent has taken the
 * new value.
 */
import {StyleSheet, Text, View} from 'react-native';
import {BRIGADE_COLORS, letterOn} from '#/domain';
import {Pressable} from '#/ui/kit/Pressable';
import {fontOf, radius, type, usePalette} from '#/ui/theme';

type ColorPickerProps = {value: number | null; letter: string; onChange: (index: number) => void};

export function ColorPicker({value, letter, onChange}: ColorPickerProps) {
  const {ink} = usePalette();
  return (
    <View role="radiogroup" aria-label="Цвет бригады" style={styles.row}>
      {BRIGADE_COLORS.map(({hex, name}, index) => {
        // The value is a position in BRIGADE_COLORS, not a hex, so reordering that list would
        // recolour what is already stored by index. A null value equals no index, and no dot is
        // marked.
        const selected = index === value;
        return (
          <Pressable
            key={hex}
            role="radio"
            aria-label={name}
            aria-checked={selected}
            hitSlop={5}
            onPress={() => onChange(index)}
            style={[
              styles.dot,
              {backgroundColor: hex, borderColor: selected ? ink : 'transparent'},
            ]}
          >
            {selected && (
              <Text
                allowFontScaling={false}
                style={[fontOf(type.heading), {fontSize: 15, color: letterOn(hex)}]}
              >
                {letter}
              </Text>
            )}
          </Pressable>
        );
      })}
    </View>
  );
}

/**
 * The 3-wide border is there on unchosen dots too, only transparent, so choosing one doesn't move
 * its neighbours.
 */
const styles = StyleSheet.create({
  row: {flexDirection: 'row', flexWrap: 'wrap', gap: 10},
  dot: {
    alignItems: 'center',
    justifyContent: 'center',
    width: 40,
    height: 40,
    borderWidth: 3,
    borderRadius: radius.pill,
  },
});
