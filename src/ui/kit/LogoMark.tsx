/*
 * Draws the app's mark as a stroked path, bronze unless the caller gives a colour. Unlike `Icon`
 * it carries its own label, so screen readers announce it as an image.
 */
import {StyleSheet} from 'react-native';
import {Path, Svg} from 'react-native-svg';
import {usePalette} from '#/ui/theme';

export function LogoMark({size = 22, color}: {size?: number; color?: string}) {
  const palette = usePalette();
  return (
    <Svg
      width={size}
      height={size}
      viewBox="0 0 24 24"
      role="img"
      aria-label="Zurade Doda"
      style={styles.mark}
    >
      <Path
        d="M2.5 11 12 3l9.5 8M5 9v11.5h14V9M9 11.5h6L9 17h6"
        fill="none"
        stroke={color ?? palette.bronze}
        strokeWidth={2}
        strokeLinecap="round"
        strokeLinejoin="round"
      />
    </Svg>
  );
}

/**
 * Keeps the mark from being squeezed beside a long text.
 */
const styles = StyleSheet.create({
  mark: {flexShrink: 0},
});
