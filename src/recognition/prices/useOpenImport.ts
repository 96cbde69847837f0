import {useCallback, useEffect, useRef, useState} from 'react';
import {seedDeps} from '#/db/app-db';
import {onBackground} from '#/platform/app-state';
import {attempt} from '#/ui/errors/show-error';
import {useWorkspaceDb} from '#/ui/workspace/context';
import type {OpenImport} from './kept-import';
import {keepImport, keptImport} from './kept-import';

/**
 * The price list under review, which outlives its screen and the app. Of a thousand rows not each touch
 * is stored: `keep` runs when a review begins or ends and whenever the screen or the app goes out of sight.
 * Without a review it keeps what `readSoFar` gives.
 */
export function useOpenImport(readSoFar: () => OpenImport | null) {
  const db = useWorkspaceDb();
  const [opened, setOpened] = useState(() => keptImport(db));
  const latest = useRef(() => opened);
  useEffect(() => {
    latest.current = () => opened ?? readSoFar();
  });
  const keep = useCallback(
    () => void attempt(() => keepImport(db, latest.current(), seedDeps)),
    [db],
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
