import {useNavigation, useRoute} from 'expo-router';
import {useEffect, useMemo} from 'react';
import {Listeners} from '#/domain/waiting/listeners';

/** By the keys of their routes. */
const closing = new Set<string>();
const listeners = new Listeners();

/** Calls back at once whenever a screen begins to close, or stays after all. */
export const onClosing = listeners.add;

interface Closing {
  /** What the screen holds is about to be saved or given up: from now on it closes without a question. */
  begin: () => void;
  /** It stays after all. */
  end: () => void;
  isBegun: () => boolean;
}

/** Whether the screen closes by an action of its own, which all that stands on it can begin or learn of. */
export function useClosing(): Closing {
  const navigation = useNavigation();
  const {key} = useRoute();
  const screen = useMemo(
    () => ({
      begin: () => {
        closing.add(key);
        try {
          listeners.tell();
        } catch (error) {
          screen.end();
          throw error;
        }
      },
      end: () => {
        if (closing.delete(key)) listeners.tell();
      },
      isBegun: () => closing.has(key),
    }),
    [key],
  );
  useEffect(() => navigation.addListener('focus', screen.end), [navigation, screen]);
  return screen;
}
