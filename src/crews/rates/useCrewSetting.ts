import {useEffect, useState} from 'react';
import type {OwnerTeamView} from '#/crews/useOwnerTeam';
import {seedDeps} from '#/db/app-db';
import type {TeamApi} from '#/server/client/team/team-api';
import {loadCrews} from '#/team/crews/crew-list';

/** What the server keeps of a crew, read when the screen opens: key the screen by what it shows. */
export function useCrewSetting<T>(
  {w, ask, busy}: OwnerTeamView,
  read: (api: TeamApi, space: string) => Promise<T>,
) {
  const isSignedIn = w.account !== null;
  const [value, setValue] = useState<T | null>(null);
  const [wasAsked, setWasAsked] = useState(false);
  // What an earlier crew of his had agreed on goes over to this one first.
  const [reload] = useState(() => () => {
    const load = (api: TeamApi, space: string) =>
      loadCrews(w.db, api, space, seedDeps).then(() => read(api, space));
    return ask(load, setValue);
  });
  useEffect(() => {
    if (isSignedIn) void reload().then(() => setWasAsked(true));
  }, [isSignedIn, reload]);
  return {value, setValue, isLoading: busy || (isSignedIn && !wasAsked), reload};
}

export function crewLabel({rows}: OwnerTeamView, id: string): string {
  return rows.find(row => row.id === id)?.label ?? 'бригада';
}
