import {useFocusEffect} from 'expo-router';
import {useCallback, useEffect, useState} from 'react';
import {appDb} from '#/db/app-db';
import {isAppActive, onActiveChange} from '#/platform/app-state';
import {safeTeamFingerprint} from '#/team/passes/fingerprint';
import {TEAM_LIVE_EVERY_MS} from '#/team/passes/live-schedule';
import type {LiveReload, LiveSources} from '#/team/passes/live-screen';
import {LiveScreen} from '#/team/passes/live-screen';
import {liveTeamTick, onOwnerStart, refreshTeamNow} from './team-sync';

const SOURCES: LiveSources = {
  tick: liveTeamTick,
  refreshNow: refreshTeamNow,
  onOwnerStart,
  fingerprint: () => safeTeamFingerprint(appDb),
  appActive: isAppActive,
};

type Options = {every?: number; reloadOn?: LiveReload['reloadOn']};

/** Syncs and reloads while the screen is in sight. Gives the screen's pull-to-refresh. */
export function useTeamLive(
  reload: LiveReload['reload'] = () => {},
  {every = TEAM_LIVE_EVERY_MS, reloadOn = 'change'}: Options = {},
): () => Promise<void> {
  const [live] = useState(() => new LiveScreen(SOURCES, every, {reload, reloadOn}));
  useEffect(() => live.update({reload, reloadOn}));
  useEffect(() => onActiveChange(active => live.schedule.appState(active)), [live]);
  useFocusEffect(
    useCallback(() => {
      live.focus();
      return () => live.blur();
    }, [live]),
  );
  return live.refresh;
}
