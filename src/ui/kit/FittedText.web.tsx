import type {ReactNode} from 'react';
import {useCallback, useLayoutEffect, useRef} from 'react';
import type {StyleProp, TextStyle} from 'react-native';
import {Text} from 'react-native';

type FittedTextProps = {style: StyleProp<TextStyle>; children: ReactNode};

const SMALLEST = 0.75;
const STEP = 0.02;

/** Browsers don't fit text by themselves: the line is measured at full size, then scaled. */
export function FittedText({style, children}: FittedTextProps) {
  const line = useRef<Text>(null);
  const text = useRef<Text>(null);
  const fit = useCallback(() => {
    // Behind another screen it has no width. It stays as it is, or what is below it would jump on the way back.
    if (widthOf(line.current) === 0) return;
    const {style: zoomed} = text.current as unknown as HTMLElement;
    zoomed.zoom = '1';
    const room = widthOf(line.current) - 1;
    let zoom = room / widthOf(text.current);
    // Where letters take whole pixels, a line doesn't shrink in proportion.
    while (widthOf(text.current) > room && Number(zoomed.zoom) > SMALLEST) {
      zoomed.zoom = String(Math.max(SMALLEST, zoom));
      zoom -= STEP;
    }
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
