import {useEffect, useRef, useState} from 'react';
import {useWindowDimensions} from 'react-native';
import {useSafeAreaInsets} from 'react-native-safe-area-context';
import {watchKeyboard} from '#/platform/keyboard';
import {keyboardOverlap} from './keyboard-overlap';

/** The height at the bottom of the window that the keyboard covers; 0 while there is none. */
export function useKeyboardPad(): number {
  const [keyboardHeight, setKeyboardHeight] = useState(0);
  const window = useWindowDimensions();
  const {bottom} = useSafeAreaInsets();
  const restingHeight = useRef(window.height);

  useEffect(() => watchKeyboard(setKeyboardHeight), []);
  useEffect(() => {
    if (keyboardHeight === 0) restingHeight.current = window.height;
  }, [keyboardHeight, window.height]);

  return keyboardOverlap(keyboardHeight, restingHeight.current - window.height, bottom, true);
}
