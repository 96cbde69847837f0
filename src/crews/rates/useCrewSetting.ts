import {useEffect, useState} from 'react';
import type {OwnerTeamView} from '#/crews/useOwnerTeam';
import type {TeamApi} from '#/server/client/team/team-api';

/** What the server keeps of a crew, read when the screen opens: key the screen by what it shows. */
export function useCrewSetting<T>(
  {w, ask, busy}: OwnerTeamView,
  read: (api: TeamApi, space: string) => Promise<T>,
) {
  const isSignedIn = w.account !== null;
  const [value, setValue] = useState<T | null>(null);
  const [wasAsked, setWasAsked] = useState(false);
  const [reload] = useState(() => () => ask(read, setValue));
  useEffect(() => {
    if (isSignedIn) void reload().then(() => setWasAsked(true));
  }, [isSignedIn, reload]);
  return {value, setValue, isLoading: busy || (isSignedIn && !wasAsked), reload};
}

export function crewLabel({rows}: OwnerTeamView, id: string): string {
  return rows.find(row => row.id === id)?.label ?? 'бригада';
}
