import {useFocusEffect} from 'expo-router';
import {useCallback, useEffect, useState} from 'react';
import {isAppActive, onActiveChange} from '#/platform/app-state';
import {TEAM_LIVE_EVERY_MS} from '#/team/passes/live-schedule';
import type {LiveSources} from '#/team/passes/live-screen';
import {LiveScreen} from '#/team/passes/live-screen';
import {liveTeamTick, refreshTeamNow} from './team-sync';

const SOURCES: LiveSources = {
  tick: liveTeamTick,
  refreshNow: refreshTeamNow,
  appActive: isAppActive,
};

interface Options {
  every?: number;
  /** Reads what the books don't hold, after every sync but that of the focus. */
  askServer?: () => unknown;
}

const nothing = () => {};

/** Syncs while the screen is in sight. Gives the screen's pull-to-refresh. */
export function useTeamLive({
  every = TEAM_LIVE_EVERY_MS,
  askServer = nothing,
}: Options = {}): () => Promise<void> {
  const [live] = useState(() => new LiveScreen(SOURCES, every, askServer));
  useEffect(() => live.update(askServer));
  useEffect(() => onActiveChange(active => live.schedule.appState(active)), [live]);
  useFocusEffect(
    useCallback(() => {
      live.schedule.focus();
      return () => live.schedule.blur();
    }, [live]),
  );
  return live.refresh;
}
