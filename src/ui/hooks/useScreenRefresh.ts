import {createContext, useCallback, useContext, useEffect, useRef, useState} from 'react';
import type {RefreshOperations, RefreshSteps} from './screen-refresh';
import {ScreenRefresh} from './screen-refresh';

/** Team sync lies above this room: its host fills this in around the screens. */
export const TeamRefreshContext = createContext<RefreshOperations>({
  signedIn: () => false,
  sync: () => Promise.resolve(),
});

/** The pull-to-refresh of a screen: team sync and its own server step, then its reload. */
export function useScreenRefresh(
  reload: RefreshSteps['reload'] = () => {},
  {server}: {server?: RefreshSteps['server']} = {},
): () => Promise<void> {
  const team = useContext(TeamRefreshContext);
  const [refresh] = useState(() => new ScreenRefresh(team));
  const steps = useRef<RefreshSteps>({reload, server});
  useEffect(() => {
    steps.current = {reload, server};
  });
  return useCallback(() => refresh.run(steps.current), [refresh]);
}
