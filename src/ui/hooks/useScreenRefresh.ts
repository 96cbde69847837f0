import {createContext, useCallback, useContext, useState} from 'react';
import type {RefreshOperations} from './screen-refresh';
import {ScreenRefresh} from './screen-refresh';
import {useLatest} from './useLatest';

/** Team sync lies above this room: its host fills this in around the screens. */
export const TeamRefreshContext = createContext<RefreshOperations>({
  signedIn: () => false,
  sync: () => Promise.resolve(),
});

/** The pull-to-refresh of a screen: team sync, and beside it what the screen itself asks the server. */
export function useScreenRefresh(askServer?: () => Promise<unknown>): () => Promise<void> {
  const team = useContext(TeamRefreshContext);
  const [refresh] = useState(() => new ScreenRefresh(team));
  const ask = useLatest(askServer);
  return useCallback(() => refresh.run(ask.current), [refresh, ask]);
}
