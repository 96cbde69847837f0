/*
 * Draws a letter derived from a name on a tinted disc or rounded square. The letter's colour is
 * picked from the palette's categories by the same name.
 */
import {StyleSheet, Text, View} from 'react-native';
import {fontOf, type, usePalette} from '#/ui/theme';
import {categoryOf, letterOf} from './avatar-letter';

type LetterAvatarProps = {name: string; size?: number; square?: boolean};

/** Stands beside the name itself, so a screen reader passes it over. */
export function LetterAvatar({name, size = 44, square}: LetterAvatarProps) {
  const palette = usePalette();
  // All measures follow `size`: at 44 the corner radius is 22 for a disc or about 14 for a square,
  // and the letter is about 17 high. Font scaling is off because the box would not grow with the
  // letter.
  return (
    <View
      aria-hidden
      style={[
        styles.avatar,
        {
          width: size,
          height: size,
          borderRadius: size * (square ? 0.32 : 0.5),
          backgroundColor: palette.surface2,
        },
      ]}
    >
      <Text
        allowFontScaling={false}
        style={[
          fontOf(type.heading),
          {fontSize: size * 0.38, color: palette.cats[categoryOf(name, palette.cats.length)]},
        ]}
      >
        {letterOf(name)}
      </Text>
    </View>
  );
}

const styles = StyleSheet.create({
  avatar: {alignItems: 'center', justifyContent: 'center'},
});
