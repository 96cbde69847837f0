import {useCallback, useEffect, useRef} from 'react';
import {seedDeps} from '#/db/app-db';
import {EMPTY_DRAFT, readManualDraft, saveManualDraft} from '#/ledger/output/output-drafts';
import {attempt} from '#/ui/errors/show-error';
import {useWorkspaceDb} from '#/ui/workspace/context';
import type {FollowedForm} from '#/widgets/forms/useFollowedForm';
import type {OpenedOutput} from './open-output';
import type {OutputState} from './output-state';
import {draftOf} from './output-state';

export type ChangeOutput = (change: (old: OutputState) => OutputState) => void;

/**
 * The ways to change the form. A new entry is stored as a draft with every change, before anything is
 * drawn, so that closing the app loses nothing, not even the failed job that the entry stands for.
 */
export function useOutputDraft(form: FollowedForm<OpenedOutput>, jobId?: string) {
  const db = useWorkspaceDb();
  const phase = useRef<'open' | 'left' | 'posted'>('open');
  const {change: changeFields, kept} = form;
  const keepsDraft = form.opened.mode === 'new';

  const store = useCallback(
    ({objectId, entry}: OutputState) => {
      if (!keepsDraft || !objectId || phase.current !== 'open') return;
      const draft = {...draftOf(entry), ...(jobId && {jobId})};
      if (attempt(() => saveManualDraft(db, objectId, draft, seedDeps))) kept();
    },
    [db, keepsDraft, jobId, kept],
  );
  const opening = useRef(form.fields);
  useEffect(() => {
    phase.current = 'open';
    store(opening.current);
    return () => {
      if (phase.current === 'open') phase.current = 'left';
    };
  }, [store]);

  const change = useCallback<ChangeOutput>(
    edit => {
      const next = changeFields(edit);
      if (next) store(next);
    },
    [changeFields, store],
  );

  /** A photo may be ready only after the form has gone on to another object, or was left. */
  const setPhotos = useCallback(
    (objectId: string, photos: string[]) => {
      let isHere = !keepsDraft;
      change(old => {
        isHere ||= phase.current === 'open' && old.objectId === objectId;
        return isHere ? {...old, entry: {...old.entry, photos}} : old;
      });
      if (isHere || phase.current === 'posted') return;
      const draft = readManualDraft(db, objectId) ?? EMPTY_DRAFT;
      attempt(() => saveManualDraft(db, objectId, {...draft, photos}, seedDeps));
    },
    [db, keepsDraft, change],
  );

  /** From now on nothing is stored as a draft any more. */
  const setPosted = useCallback(() => {
    phase.current = 'posted';
  }, []);
  return {change, setPhotos, setPosted};
}
