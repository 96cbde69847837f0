import {useFocusEffect} from 'expo-router';
import {useCallback, useEffect, useRef, useState} from 'react';
import {seedDeps} from '#/db/app-db';
import {onBackground} from '#/platform/app-state';
import {attempt} from '#/ui/errors/show-error';
import {useWorkspaceDb} from '#/ui/workspace/context';
import type {OpenImport} from './kept-import';
import {importKeptAt, keepImport, keptImport} from './kept-import';

/**
 * The price list under review, which outlives its screen and the app. Of a thousand rows not each touch
 * is stored: `keep` runs when a review begins or ends and whenever the screen or the app goes out of sight.
 * Without a review it keeps what `readSoFar` gives.
 */
export function useOpenImport(readSoFar: () => OpenImport | null) {
  const db = useWorkspaceDb();
  const [opened, setOpened] = useState(() => keptImport(db));
  const latest = useRef(() => opened);
  const [keptAt] = useState(() => importKeptAt(db));
  const stored = useRef({opened, keptAt});
  useEffect(() => {
    latest.current = () => opened ?? readSoFar();
  });
  /** Unless another screen or other books have gone on since. */
  const keep = useCallback(
    () =>
      void attempt(() => {
        const now = latest.current();
        if (now && now === stored.current.opened) return;
        if (importKeptAt(db) !== stored.current.keptAt) return;
        keepImport(db, now, seedDeps);
        stored.current = {opened: now, keptAt: importKeptAt(db)};
      }),
    [db],
  );
  useFocusEffect(
    useCallback(() => {
      const keptAt = importKeptAt(db);
      if (keptAt === stored.current.keptAt) return;
      stored.current = {opened: keptImport(db), keptAt};
      setOpened(stored.current.opened);
    }, [db]),
  );
  const stage = opened && opened.saved.length;
  useEffect(keep, [keep, stage]);
  useEffect(() => {
    const stopListening = onBackground(keep);
    return () => {
      stopListening();
      keep();
    };
  }, [keep]);
  return {opened, setOpened, keep};
}
