import {router, useFocusEffect} from 'expo-router';
import {useCallback, useRef} from 'react';

/** A record that a form lacks: the user makes it on the screen of that path, which hands it back. */
export function createdRecord<Asked>(pathname: '/object/new' | '/material/new') {
  let created: string | null = null;
  const take = (): string | null => {
    const id = created;
    created = null;
    return id;
  };

  /** Sends the user there, with the names that he has told; `onMade` gets the record once the form is in view again. */
  function useNew(
    onMade: (id: string, asked: Asked) => void,
  ): (asked: Asked, name?: string, customer?: string) => void {
    const asks = useRef<{asked: Asked} | null>(null);
    useFocusEffect(
      useCallback(() => {
        // One made for a form that is gone by now is not for this one.
        const made = take();
        const request = asks.current;
        asks.current = null;
        if (made && request) onMade(made, request.asked);
      }, [onMade]),
    );
    return useCallback((asked, name, customer) => {
      asks.current = {asked};
      router.push({pathname, params: {back: '1', name, customer}});
    }, []);
  }

  const remember = (id: string): void => {
    created = id;
  };
  return {remember, take, useNew};
}
