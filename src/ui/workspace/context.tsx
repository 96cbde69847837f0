import {router} from 'expo-router';
import type {ReactNode} from 'react';
import {createContext, useContext, useEffect, useMemo, useState, useSyncExternalStore} from 'react';
import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import {bookDay} from '#/domain';
import {appAlert} from '#/ui/dialogs/app-alert';
import {currentDay, watchDay} from './day';
import {whileCurrent} from './while-current';

export type Workspace = {
  /** Keys the stores that each workspace has of its own. */
  key: string;
  name: string;
  db: Database;
  /** The signed-in account once confirmed. */
  account: number | null;
  /** The team space of a team workspace. */
  space: string | null;
};

const WorkspaceContext = createContext<Workspace | null>(null);
const TodayContext = createContext('');

type ProviderProps = {db: Database; account?: number | null; children: ReactNode};

export function PersonalWorkspaceProvider({db, account = null, children}: ProviderProps) {
  const workspace = useMemo<Workspace>(
    () => ({key: 'personal', name: 'Личное', db, account, space: null}),
    [db, account],
  );
  return (
    <WorkspaceContext value={workspace}>
      <TodayContext value={useSyncExternalStore(watchDay, currentDay)}>{children}</TodayContext>
    </WorkspaceContext>
  );
}

/** The local date. */
export function useToday(): string {
  return useContext(TodayContext);
}

/** The day of a new record, until the user names another. */
export function useBookDay(): string {
  return useSyncExternalStore(watchDay, () => bookDay(new Date()));
}

/** Whatever reads the books also draws again on a new day, and with it all that it works out from the clock. */
export function useWorkspace(): Workspace {
  useToday();
  const workspace = useContext(WorkspaceContext);
  if (!workspace) throw new DomainError('Экран должен находиться внутри PersonalWorkspaceProvider');
  return workspace;
}

export function useWorkspaceDb(): Database {
  return useWorkspace().db;
}

function screenActions() {
  let open = true;
  const isCurrent = () => open;
  return {
    actions: {
      router: whileCurrent(router, isCurrent),
      ...whileCurrent({appAlert}, isCurrent),
      isCurrent,
    },
    setOpen: (value: boolean) => {
      open = value;
    },
  };
}

/** For what follows a wait: a late answer never acts on a screen the user has left. */
export function useWorkspaceActions() {
  const [screen] = useState(screenActions);
  useEffect(() => {
    screen.setOpen(true);
    return () => screen.setOpen(false);
  }, [screen]);
  return screen.actions;
}
