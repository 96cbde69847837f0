import type {ReactNode} from 'react';
import type {StyleProp, TextStyle} from 'react-native';
import {Text} from 'react-native';

type FittedTextProps = {style: StyleProp<TextStyle>; children: ReactNode};

/** One line that shrinks to three quarters of its size before it is cut. */
export function FittedText({style, children}: FittedTextProps) {
  return (
    <Text numberOfLines={1} adjustsFontSizeToFit minimumFontScale={0.75} style={style}>
      {children}
    </Text>
  );
}
