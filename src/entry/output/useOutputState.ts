import {useCallback, useEffect, useRef, useState} from 'react';
import {seedDeps} from '#/db/app-db';
import {readManualDraft, saveManualDraft} from '#/ledger/output/output-drafts';
import {attempt} from '#/ui/errors/show-error';
import {useWorkspaceDb} from '#/ui/workspace/context';
import type {OpenedOutput} from './open-output';
import type {OutputState} from './output-state';
import {draftOf, emptyEntry} from './output-state';

export type ChangeOutput = (change: (old: OutputState) => OutputState) => void;

/**
 * The state of the form. A new entry is stored as a draft with every change, before anything is
 * drawn, so that closing the app loses nothing, not even the failed job that the entry stands for.
 */
export function useOutputState({mode, start}: OpenedOutput, jobId?: string) {
  const db = useWorkspaceDb();
  const [state, setState] = useState(start);
  const latest = useRef(start);
  const phase = useRef<'open' | 'left' | 'posted'>('open');
  const keepsDraft = mode === 'new';

  const store = useCallback(
    ({objectId, entry}: OutputState) => {
      if (!keepsDraft || !objectId || phase.current !== 'open') return;
      const draft = {...draftOf(entry), ...(jobId && {jobId})};
      attempt(() => saveManualDraft(db, objectId, draft, seedDeps));
    },
    [db, keepsDraft, jobId],
  );
  useEffect(() => {
    store(latest.current);
    return () => {
      if (phase.current === 'open') phase.current = 'left';
    };
  }, [store]);

  const change = useCallback<ChangeOutput>(
    edit => {
      const next = edit(latest.current);
      if (next === latest.current) return;
      latest.current = next;
      setState(next);
      store(next);
    },
    [store],
  );

  /** A photo may be ready only after the form has gone on to another object, or was left. */
  const setPhotos = useCallback(
    (objectId: string, photos: string[]) => {
      const isHere = phase.current === 'open' && latest.current.objectId === objectId;
      if (isHere || !keepsDraft) {
        change(old => ({...old, entry: {...old.entry, photos}}));
      } else if (phase.current !== 'posted') {
        const draft = readManualDraft(db, objectId) ?? draftOf(emptyEntry(''));
        attempt(() => saveManualDraft(db, objectId, {...draft, photos}, seedDeps));
      }
    },
    [db, keepsDraft, change],
  );

  /** From now on nothing is stored as a draft any more. */
  const setPosted = useCallback(() => {
    phase.current = 'posted';
  }, []);
  return {state, change, setPhotos, setPosted};
}
