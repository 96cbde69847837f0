/*
 * Draws a text as a QR code: qrPath lays it out with one unit to a module, border included, and
 * the viewBox stretches that grid to `size`, however many modules the text needs.
 */
import {useMemo} from 'react';
import {StyleSheet, View} from 'react-native';
import {Path, Rect, Svg} from 'react-native-svg';
import {qrPath} from './qr-picture';

/** Black on white in either theme, or cameras wouldn't read it. */
export function QrCode({value, size = 200}: {value: string; size?: number}) {
  const {d, size: side} = useMemo(() => qrPath(value), [value]);
  return (
    <View accessible role="img" aria-label="QR-код" style={styles.picture}>
      <Svg width={size} height={size} viewBox={`0 0 ${side} ${side}`}>
        <Rect width={side} height={side} fill="white" />
        <Path d={d} fill="black" />
      </Svg>
    </View>
  );
}

const styles = StyleSheet.create({
  picture: {alignSelf: 'center'},
});
