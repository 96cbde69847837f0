import {useMemo} from 'react';
import {StyleSheet, View} from 'react-native';
import {Path, Rect, Svg} from 'react-native-svg';
import {qrPath} from './qr-picture';

const SIZE = 220;

/** Black on white in either theme, or cameras wouldn't read it. */
export function QrCode({value}: {value: string}) {
  const {d, size} = useMemo(() => qrPath(value), [value]);
  return (
    <View accessible role="img" aria-label="QR-код" style={styles.picture}>
      <Svg width={SIZE} height={SIZE} viewBox={`0 0 ${size} ${size}`}>
        <Rect width={size} height={size} fill="white" />
        <Path d={d} fill="black" />
      </Svg>
    </View>
  );
}

const styles = StyleSheet.create({
  picture: {alignSelf: 'center'},
});
