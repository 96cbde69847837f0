import {useFocusEffect} from 'expo-router';
import {useCallback, useEffect, useMemo, useRef, useState} from 'react';
import {writtenRows} from '#/db/kept-reading';
import {sameData} from '#/ui/hooks/query-runs';
import {useTableVersion} from '#/ui/hooks/useTableVersion';
import {useToday, useWorkspaceDb} from '#/ui/workspace/context';
import type {FormState, Opened, ReadForm} from './form-state';
import {followBooks, openForm} from './form-state';

export interface FollowedForm<Form extends Opened> {
  opened: Form;
  fields: Form['start'];
  /** Gives the new fields; null when the edit has left them as they were. */
  change: (edit: (old: Form['start']) => Form['start']) => Form['start'] | null;
  /** The record is written, and the screen about to close: nothing is followed from now on. */
  saved: () => void;
  /** The books hold the fields as they stand, as they do with a draft that is stored as it is typed. */
  kept: () => void;
}

/**
 * A form that holds unsaved input on a record, a draft or an object. Whenever it comes to the front,
 * when one of the tables changes and on a new day it goes on from what the books say by then, and what
 * was typed stays. Null once that is gone.
 */
export function useFollowedForm<Form extends Opened>(
  read: ReadForm<Form>,
  tables: readonly string[],
): FollowedForm<Form> | null {
  const db = useWorkspaceDb();
  const today = useToday();
  const [state, setState] = useState(() => openForm(read, today));
  const version = useTableVersion(tables);
  const latest = useRef({state, read, isFront: false, isSaved: false, written: -1, day: today});
  useEffect(() => {
    latest.current.read = read;
  });

  const set = useCallback((next: FormState<Form> | null) => {
    latest.current.state = next;
    setState(next);
  }, []);
  const follow = useCallback(() => {
    const {current: form} = latest;
    const written = writtenRows(db);
    if (form.isSaved || (form.written === written && form.day === today)) return;
    form.written = written;
    form.day = today;
    const next = form.state
      ? followBooks(db, form.state, form.read, today)
      : openForm(form.read, today);
    if (!sameData(form.state, next)) set(next);
  }, [db, set, today]);

  // The opening has just read it all.
  useEffect(() => {
    latest.current.written = writtenRows(db);
  }, [db]);
  useFocusEffect(
    useCallback(() => {
      latest.current.isFront = true;
      latest.current.isSaved = false;
      follow();
      return () => {
        latest.current.isFront = false;
      };
    }, [follow]),
  );
  useEffect(() => {
    if (latest.current.isFront) follow();
  }, [version, follow]);

  const actions = useMemo(
    () => ({
      change(edit: (old: Form['start']) => Form['start']) {
        const {state: old} = latest.current;
        const fields: Form['start'] | null = old && edit(old.fields);
        if (!old || !fields || fields === old.fields) return null;
        set({...old, fields});
        return fields;
      },
      saved() {
        latest.current.isSaved = true;
      },
      kept() {
        const {state: old} = latest.current;
        if (old) latest.current.state = {...old, start: old.fields};
        latest.current.written = writtenRows(db);
      },
    }),
    [db, set],
  );
  return useMemo(
    () =>
      state && !state.isGone ? {...actions, opened: state.opened, fields: state.fields} : null,
    [actions, state],
  );
}
