/*
 * Draws one photo as a small button: a note while its file is still coming, then the picture,
 * cropped to the rounded frame.
 */
import {Image, StyleSheet, Text} from 'react-native';
import {isStillComing} from '#/domain/file-reference';
import {useDisplayUri} from '#/platform/display-uri';
import {fading, Pressable} from '#/ui/kit/Pressable';
import {radius, spacing, type, usePalette} from '#/ui/theme';

type ThumbnailProps = {
  uri: string;
  onPress: () => void;
  label?: string;
  width?: number;
  height?: number;
};

export function Thumbnail({
  uri,
  onPress,
  label = 'Открыть фото',
  width = 84,
  height = 84,
}: ThumbnailProps) {
  const palette = usePalette();
  // Asked for before the branch below, since a hook must run on every drawing. While there is no
  // address, the button shows just its background and border.
  const address = useDisplayUri(uri);
  return (
    <Pressable
      role="button"
      aria-label={label}
      onPress={onPress}
      style={fading([
        styles.photo,
        {width, height, borderColor: palette.line, backgroundColor: palette.surface2},
      ])}
    >
      {isStillComing(uri) ? (
        <Text style={[type.small, styles.coming, {color: palette.inkMuted}]}>ещё грузится</Text>
      ) : (
        address && (
          <Image source={{uri: address}} resizeMethod="resize" style={StyleSheet.absoluteFill} />
        )
      )}
    </Pressable>
  );
}

/**
 * Clipping is needed because the picture fills the frame absolutely and would cover the round
 * corners.
 */
const styles = StyleSheet.create({
  photo: {borderWidth: StyleSheet.hairlineWidth, borderRadius: radius.md, overflow: 'hidden'},
  coming: {margin: spacing.sm},
});
