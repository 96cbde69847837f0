import {useFocusEffect} from 'expo-router';
import {useCallback, useRef} from 'react';

/**
 * For a form that sends the user to make a record which it lacks: `take` gives what was made, and
 * `onMade` gets it once the form is in view again. Call the result before leaving the form.
 */
export function useAskedRecord<Asked = true>(
  take: () => string | null,
  onMade: (id: string, asked: Asked) => void,
): (asked: Asked) => void {
  const asks = useRef<{asked: Asked} | null>(null);
  useFocusEffect(
    useCallback(() => {
      // One made for a form that is gone by now is not for this one.
      const made = take();
      const request = asks.current;
      asks.current = null;
      if (made && request) onMade(made, request.asked);
    }, [take, onMade]),
  );
  return useCallback(asked => {
    asks.current = {asked};
  }, []);
}
