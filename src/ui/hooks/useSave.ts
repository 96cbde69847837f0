import {useFocusEffect} from 'expo-router';
import {useCallback, useRef} from 'react';
import {showError} from '#/ui/errors/show-error';
import {leave} from '#/ui/navigation/leave';
import {useClosing} from './useClosing';
import {useLatest} from './useLatest';

const goBack = () => leave('/');

/**
 * The action of a screen's main button: `run` writes, then the screen closes or opens the next one.
 * One success a visit: the button stays alive until then, and a second press must not book twice.
 */
export function useSave<T = void, Given extends unknown[] = []>(
  run: (...given: Given) => T,
  close: (result: T) => void = goBack,
): (...given: Given) => void {
  const closing = useClosing();
  const saved = useRef(false);
  const latest = useLatest({run, close});
  useFocusEffect(
    useCallback(() => {
      saved.current = false;
    }, []),
  );
  return useCallback(
    (...given) => {
      if (saved.current) return;
      try {
        // First: what the books hold must not come back as input, even if the app ends right after.
        closing.begin();
        let result: T;
        try {
          result = latest.current.run(...given);
        } catch (error) {
          closing.end();
          throw error;
        }
        saved.current = true;
        latest.current.close(result);
      } catch (error) {
        showError(error);
      }
    },
    [closing, latest],
  );
}
