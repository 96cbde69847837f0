import {useFocusEffect} from 'expo-router';
import {useCallback, useEffect, useMemo, useRef, useState} from 'react';
import {writtenRows} from '#/db/kept-reading';
import {withTables} from '#/db/noted-tables';
import {idsSince} from '#/ledger/successors';
import {attempt} from '#/ui/errors/show-error';
import {isTyped} from '#/ui/forms/typed';
import {sameData} from '#/ui/hooks/query-runs';
import {useClosing} from '#/ui/hooks/useClosing';
import {versions} from '#/ui/hooks/useTableVersion';
import {useBookDay, useWorkspaceDb} from '#/ui/workspace/context';
import type {FormState, Opened, ReadForm} from './form-state';
import {followBooks, openForm} from './form-state';
import {useEarlierInput, useUnfinishedForm} from './useUnfinishedForm';

export interface FollowedForm<Form extends Opened> {
  opened: Form;
  fields: Form['start'];
  /** Whether the user has entered something that the books don't hold. */
  isTyped: boolean;
  /** Gives the new fields; null when the edit has left them as they were. */
  change: (edit: (old: Form['start']) => Form['start']) => Form['start'] | null;
  enter: (entered: Partial<Form['start']>) => void;
  /** The books hold the fields as they stand, as they do with a draft that is stored as it is typed. */
  kept: () => void;
  /** Call it before going on to a screen that takes these fields along: only the others can get lost. */
  takeAlong: (...names: (keyof Form['start'])[]) => void;
}

const all = (fields: unknown) => fields;

/** What a merge drops there gets another id in the form, whatever that has read. */
const MERGED = ['materials', 'work_types', 'object_works'];

/**
 * A form that holds unsaved input on a record, a draft or an object. Whenever it comes to the front, when
 * one of the tables changes that it has read and on a new day it goes on from what the books say by then,
 * and what was typed stays; leaving it asks first. Null once that is gone.
 */
export function useFollowedForm<Form extends Opened>(
  read: ReadForm<Form>,
  /** The part of the fields that the user enters, where the form keeps its view there, too. */
  entered: (fields: Form['start']) => unknown = all,
  /** Where the route doesn't name it. */
  record?: string,
): FollowedForm<Form> | null {
  const db = useWorkspaceDb();
  const today = useBookDay();
  const closing = useClosing();
  const earlier = useEarlierInput<Pick<FormState<Form>, 'start' | 'fields' | 'today'>>(record);
  const [[opening, named]] = useState(() =>
    withTables(() => {
      const opened = openForm(read, today);
      if (!opened || !earlier) return opened;
      return followBooks(db, {...opened, ...earlier}, read, today, idsSince(db));
    }),
  );
  const [state, setState] = useState(opening);
  const latest = useRef({state, read, tables: named, isFront: false, written: -1, day: today});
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
    // What it stands on was just saved, and would be gone or another.
    if (closing.isBegun() || (form.written === written && form.day === today)) return;
    form.written = written;
    form.day = today;
    const {state: old, read: readNow} = form;
    const [next, tables] = withTables(() =>
      old ? followBooks(db, old, readNow, today) : openForm(readNow, today),
    );
    form.tables = tables;
    if (!sameData(old, next)) set(next);
  }, [db, set, today, closing]);

  // The opening has just read it all. Another form on this screen may have been saved before.
  useEffect(() => {
    latest.current.written = writtenRows(db);
    closing.end();
  }, [db, closing]);
  useFocusEffect(
    useCallback(() => {
      latest.current.isFront = true;
      follow();
      return () => {
        latest.current.isFront = false;
      };
    }, [follow]),
  );
  useEffect(
    () =>
      versions.subscribe(changed => {
        const {isFront, tables} = latest.current;
        if (isFront && [...MERGED, ...tables].some(table => changed.has(table))) follow();
      }),
    [follow],
  );

  const change = useCallback(
    (edit: (old: Form['start']) => Form['start']) => {
      const {state: old} = latest.current;
      const fields: Form['start'] | null = old && edit(old.fields);
      if (!old || !fields || fields === old.fields) return null;
      set({...old, fields});
      return fields;
    },
    [set],
  );
  const actions = useMemo(
    () => ({
      change,
      enter: (entered: Partial<Form['start']>) => void change(old => ({...old, ...entered})),
      kept() {
        const {state: old} = latest.current;
        if (old && old.start !== old.fields) set({...old, start: old.fields});
        latest.current.written = writtenRows(db);
      },
      takeAlong(...names: (keyof Form['start'])[]) {
        const {state: old} = latest.current;
        if (!old) return;
        const taken = Object.fromEntries(names.map(name => [name, old.fields[name]]));
        if (!isTyped({...old.start, ...taken}, old.fields)) attempt(closing.begin);
      },
    }),
    [db, change, set, closing],
  );
  const present = state?.isGone ? null : state;
  const hasInput = present !== null && isTyped(entered(present.start), entered(present.fields));
  useUnfinishedForm(
    hasInput ? {start: present.start, fields: present.fields, today: present.today} : null,
    earlier && hasInput ? () => set(openForm(read, today)) : null,
    record,
  );
  return useMemo(
    () =>
      present && {
        ...actions,
        opened: present.opened,
        fields: present.fields,
        isTyped: hasInput,
      },
    [actions, present, hasInput],
  );
}
