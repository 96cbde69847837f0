import {useFocusEffect} from 'expo-router';
import {useCallback, useMemo, useRef, useState} from 'react';
import {seedDeps} from '#/db/app-db';
import {formatDate, maskRuDate, parseRuDate} from '#/domain';
import {liveJob} from '#/ledger/jobs/jobs';
import type {Repeat} from '#/ledger/output/recorded-work';
import {fileExists} from '#/platform/kept-files';
import type {VoiceBuyDraft} from '#/recognition/voice-buys';
import type {DateState} from '#/ui/dates/useRuDate';
import {changedLine} from '#/ui/kit/line-key';
import {useRuDate} from '#/ui/dates/useRuDate';
import {attempt} from '#/ui/errors/show-error';
import {sameData} from '#/ui/hooks/query-runs';
import {usePendingDelete} from '#/ui/undo/usePendingDelete';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {lineTaking} from '#/widgets/materials/created-material';
import {deleteUnusedPhoto} from '#/widgets/photos/unused-photo';
import type {Dictation} from './dictation';
import {openDictation, storeDraft} from './dictation';
import type {VoiceConfirmDraft, VoiceWorkLine, VoiceWriteoffLine} from './draft';
import {changedWork, included, pricedAs, unheededPrices} from './draft';
import {withoutRecorded, withWorks, withWriteoff} from './followed-writeoffs';

/** The state of the form, stored in the job with every change so that leaving loses nothing. */
export function useVoiceDraft({job, object, start, hasDraft}: Dictation) {
  const db = useWorkspaceDb();
  const [draft, setDraft] = useState(start);
  const [isSaved, setSaved] = useState(hasDraft);
  const latest = useRef(start);
  const lastStored = useRef(start);

  const edits = useMemo(() => {
    const change = (changed: Partial<VoiceConfirmDraft>) => {
      latest.current = {...latest.current, ...changed};
      setDraft(latest.current);
      attempt(() => {
        if (!storeDraft(db, job.id, latest.current, seedDeps)) return;
        lastStored.current = latest.current;
        setSaved(true);
      });
    };
    return {
      change,
      changeWork: (key: number, changed: Partial<VoiceWorkLine>) => {
        const items = changedWork(latest.current.items, key, changed);
        change(withWorks(db, latest.current, items, object.id));
      },
      changeWriteoff: (key: number, changed: Partial<VoiceWriteoffLine>) =>
        change({writeoffs: withWriteoff(db, latest.current.writeoffs, key, changed, object.id)}),
      takeMaterial: (material_id: string, asking: number | null) => {
        const {writeoffs} = latest.current;
        const line = lineTaking(included(writeoffs), asking);
        if (line)
          change({writeoffs: withWriteoff(db, writeoffs, line.key, {material_id}, object.id)});
      },
      changeBuy: (key: number, changed: Partial<VoiceBuyDraft>) =>
        change({buys: changedLine(latest.current.buys, key, changed)}),
      // Whoever goes again enters the rest of it.
      goToEnter: (told: string) =>
        change({wentToEnter: {[told]: seedDeps.now(), ...latest.current.wentToEnter}}),
      /** Gives the draft with them; `isForObject` makes them the object's, too. */
      takeSpokenPrices: (isForObject: boolean) => {
        const said = new Set(unheededPrices(latest.current));
        const items = latest.current.items.map(line => {
          if (!said.has(line)) return line;
          // What is done for nothing once costs something the next time.
          const updatePrice = isForObject && line.spoken !== 0;
          return {...line, ...pricedAs(line, line.listed!, true), updatePrice};
        });
        change({items});
        return latest.current;
      },
      /** Gives what is left. */
      leaveOut: (repeat: Repeat) => {
        change(withoutRecorded(db, latest.current, repeat));
        return latest.current;
      },
    };
  }, [db, job.id, object.id]);
  const {change} = edits;

  const field = useRuDate(start.date);
  const date: DateState = {
    ...field,
    setText(typed) {
      field.setText(typed);
      const day = parseRuDate(maskRuDate(typed));
      if (day) change({date: day});
    },
  };

  // The same job may have been open on a second screen: what was entered there must not be lost here.
  // A form that nobody has touched yet starts anew from the books.
  const {setText: setDateText} = field;
  // A record that he has deleted from here may come back while he is here again.
  const deleting = usePendingDelete();
  useFocusEffect(
    useCallback(() => {
      const stored = openDictation(db, job.id);
      const isUntouched = latest.current === lastStored.current;
      if (!stored || !(stored.hasDraft || isUntouched)) return;
      if (sameData(stored.start, lastStored.current)) return;
      latest.current = lastStored.current = stored.start;
      setDraft(stored.start);
      setSaved(stored.hasDraft);
      setDateText(formatDate(stored.start.date));
      // eslint-disable-next-line react-hooks/exhaustive-deps -- the last says when to read again
    }, [db, job.id, setDateText, deleting]),
  );

  const setPhotos = (photos: string[]) => {
    if (liveJob(db, job.id)) return change({photos});
    // Taken after the job was booked or discarded, a photo would belong to nothing.
    photos.forEach(uri => deleteUnusedPhoto(db, uri));
    change({photos: photos.filter(fileExists)});
  };
  return {draft, isSaved, date, setPhotos, ...edits};
}
