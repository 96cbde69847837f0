import {useFocusEffect} from 'expo-router';
import {useCallback} from 'react';
import {onOnline} from '#/platform/network';

/** Asks the server when the screen comes to the front, and again when the network is back under it. */
export function useOnlineFocus(ask: () => void): void {
  useFocusEffect(
    useCallback(() => {
      ask();
      return onOnline(ask);
    }, [ask]),
  );
}
