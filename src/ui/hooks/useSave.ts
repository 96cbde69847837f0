import {useFocusEffect} from 'expo-router';
import {useCallback, useEffect, useRef} from 'react';
import {attempt} from '#/ui/errors/show-error';
import {leave} from '#/ui/navigation/leave';

const goBack = () => leave('/');

/** The screen takes the second half of a double tap with it, or it would hit what lies behind. */
const DOUBLE_TAP_MS = 200;

/**
 * The action of a screen's main button: `run` writes, then the screen closes or opens the next one.
 * One success a visit: the button stays alive until then, and a second press must not book twice.
 */
export function useSave<T = void, Given extends unknown[] = []>(
  run: (...given: Given) => T,
  close: (result: T) => void = goBack,
): (...given: Given) => void {
  const saved = useRef(false);
  const closing = useRef<ReturnType<typeof setTimeout>>(undefined);
  const latest = useRef({run, close});
  useEffect(() => {
    latest.current = {run, close};
  });
  useEffect(() => () => clearTimeout(closing.current), []);
  useFocusEffect(
    useCallback(() => {
      saved.current = false;
    }, []),
  );
  return useCallback((...given) => {
    if (saved.current) return;
    attempt(() => {
      const result = latest.current.run(...given);
      saved.current = true;
      closing.current = setTimeout(() => latest.current.close(result), DOUBLE_TAP_MS);
    });
  }, []);
}
