import type {ReactNode} from 'react';
import {useCallback, useLayoutEffect, useRef} from 'react';
import type {StyleProp, TextStyle} from 'react-native';
import {Text} from 'react-native';

type FittedTextProps = {style: StyleProp<TextStyle>; children: ReactNode};

/** Browsers don't fit text by themselves: the line is measured at full size, then scaled. */
export function FittedText({style, children}: FittedTextProps) {
  const line = useRef<Text>(null);
  const text = useRef<Text>(null);
  const fit = useCallback(() => {
    const {style: zoomed} = text.current as unknown as HTMLElement;
    zoomed.zoom = '1';
    const room = widthOf(line.current) - 1;
    const needed = widthOf(text.current);
    if (needed > room) zoomed.zoom = String(Math.max(0.75, room / needed));
  }, []);
  useLayoutEffect(fit);
  return (
    <Text ref={line} numberOfLines={1} onLayout={fit} style={style}>
      <Text ref={text}>{children}</Text>
    </Text>
  );
}

function widthOf(text: Text | null): number {
  return (text as unknown as HTMLElement).getBoundingClientRect().width;
}
