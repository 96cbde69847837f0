import {StyleSheet, Text, View} from 'react-native';
import {brigadeColor, brigadeLetter, letterOn} from '#/domain';
import type {BrigadeMark} from '#/ledger/crews/brigade-map';
import {fontOf, type} from '#/ui/theme';

type DotProps = {
  mark: Pick<BrigadeMark, 'id' | 'name' | 'color'>;
  size: number;
  /** The colour the dot stands on, so that it stays apart from what it overlaps. */
  ring: string;
};

/** A crew's colour and letter; whoever places it gives the name for screen readers. */
export function Dot({mark, size, ring}: DotProps) {
  const fill = brigadeColor(mark.color, mark.id);
  return (
    <View
      aria-hidden
      style={[
        styles.dot,
        {
          width: size,
          height: size,
          borderRadius: size / 2,
          backgroundColor: fill,
          borderColor: ring,
        },
      ]}
    >
      <Text
        allowFontScaling={false}
        style={[
          fontOf(type.heading),
          {
            fontSize: Math.round(size * 0.56),
            lineHeight: Math.round(size * 0.8),
            color: letterOn(fill),
          },
        ]}
      >
        {brigadeLetter(mark.name)}
      </Text>
    </View>
  );
}

const styles = StyleSheet.create({
  dot: {alignItems: 'center', justifyContent: 'center', borderWidth: 1.5},
});
