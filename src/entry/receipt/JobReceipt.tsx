/*
 * Lets the user confirm the purchase recognised by a stored job. The outer component owns the job:
 * it opens the result, adds further photos, has it recognised anew and drops earlier corrections.
 * The inner one owns a single reading of it, whose edits it keeps and which it books or discards.
 * The key between them remounts the form when the reading is replaced, because the form takes its
 * contents once. After booking or discarding, the user goes on to another purchase that
 * `boughtBesides` finds, or else leaves the screen.
 */
import {router} from 'expo-router';
import {useCallback, useEffect, useState} from 'react';
import {appDb, seedDeps} from '#/db/app-db';
import {useBookOnce} from '#/entry/purchase/useBookOnce';
import type {PurchaseInput} from '#/ledger/buying/purchases';
import {addReceiptPhoto, discardJob, getJob} from '#/ledger/jobs/jobs';
import {deleteFile, keepFile} from '#/platform/kept-files';
import {confirmationOf} from '#/recognition/jobs/confirmation-route';
import {NothingToConfirm} from '#/recognition/jobs/NothingToConfirm';
import {useRecognition} from '#/recognition/jobs/useRecognition';
import {RECEIPT_PHOTOS} from '#/recognition/receipts/receipt-files';
import {boughtBesides} from '#/recognition/voice/bought-days';
import {requireAiConsent} from '#/server/identity/ai-consent';
import {useWorkspaceQueue, useWorkspaceQueueCounts} from '#/server/queue/workspace-queue';
import {askBeforeLoss} from '#/ui/dialogs/ask-before-loss';
import {attempt} from '#/ui/errors/show-error';
import {useBusy} from '#/ui/hooks/useBusy';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useSave} from '#/ui/hooks/useSave';
import {Button} from '#/ui/kit/Button';
import {Muted} from '#/ui/kit/Text';
import {leave} from '#/ui/navigation/leave';
import {useGoOn} from '#/ui/navigation/useGoOn';
import {useWorkspaceActions, useWorkspaceDb} from '#/ui/workspace/context';
import {usePhotoErrand} from '#/widgets/photos/photo-errand';
import {takePhoto} from '#/widgets/photos/take-photo';
import type {OpenedReceipt} from './open-receipt';
import {openJobReceipt, takesFurtherPhoto} from './open-receipt';
import type {ReceiptEntry} from './post-receipt';
import {closeCorrected, postJobReceipt, receiptInput} from './post-receipt';
import type {ReceiptFields} from './read-receipt';
import {keepCorrections} from './read-receipt';
import {takenLines} from './receipt-lines';
import {ReceiptForm} from './ReceiptForm';

const WAREHOUSE = '/(tabs)/warehouse';

const TEXTS = {
  document: {
    add: 'Добавить фото продолжения чека',
    hint: 'Не всё влезло или итог не сходится - доснимите следующую часть, чек разберётся заново по всем фото.',
    discard: 'Отбросить чек',
  },
  package: {
    add: 'Добавить фото упаковки',
    hint: 'Ещё товар или этикетка не читается - доснимите, всё распознается заново по всем фото.',
    discard: 'Отбросить',
  },
};

/** The purchase that a job has recognised. */
export function JobReceipt({id, site}: {id: string; site?: string}) {
  const db = useWorkspaceDb();
  const {isCurrent} = useWorkspaceActions();
  const {isInFront, recognise, handOver} = useRecognition();
  const counts = useWorkspaceQueueCounts();
  // `counts` isn't used by the query. As a dependency it has the job read again when the counts of
  // the queue change.
  const [stored, reload] = useDbQuery(() => openJobReceipt(getJob(db, id)), [db, id, counts], {
    still: true,
  });
  const {refreshQueueCounts} = useWorkspaceQueue();
  // The effect only returns its cleanup, so the work is done on leaving the screen or when a
  // dependency changes, not on opening it.
  useEffect(
    () => () => {
      if (attempt(() => closeCorrected(db, id, seedDeps))) refreshQueueCounts();
    },
    [db, id, refreshQueueCounts],
  );
  const [busy, run] = useBusy();
  // While the job is read anew it has no result: the old lines stay until the new ones are there.
  const [opened, setOpened] = useState(stored);
  // Setting state while drawing makes React draw again at once, and then the two are equal and it
  // stops. This needs `stored` to stay the same object between drawings: a fresh one each time
  // would loop.
  if (!busy && opened !== stored) setOpened(stored);

  // Part of the key of the form, since starting over leaves the number of photos as it was. With
  // two photos the key goes from "2:0" to "2:1", and a third photo makes it "3:1".
  const [round, setRound] = useState(0);
  // The kept corrections are dropped first, then the job is read without them, and the new round
  // remounts the form. Where dropping fails, the form stays with the edits it has.
  const startOver = () => {
    if (!attempt(() => keepCorrections(db, id, null, seedDeps))) return;
    reload();
    setRound(round + 1);
  };

  // Takes a photo that comes back by way of the errand and not as the result of `takePhoto`. Its
  // file has yet to be put into the folder of receipts, and `run` marks the form busy for this
  // too.
  const ask = usePhotoErrand({
    onReturn: ({photos: [photo]}) => {
      if (photo)
        void run(async () => addPhoto(await keepFile(photo.uri, RECEIPT_PHOTOS.folder, 'jpg')));
    },
  });
  const addContinuation = async () => {
    const photo = await takePhoto(ask, 'camera', RECEIPT_PHOTOS);
    if (photo) await addPhoto(photo);
  };
  const addPhoto = async (photo: string) => {
    // The photo must belong to the job before `recognise` reads it. If it can't be added, no job
    // holds the file, so it is deleted.
    if (!attempt(() => addReceiptPhoto(db, id, photo, seedDeps))) return deleteFile(photo);
    const job = await recognise(id);
    // If the reading is done but this workspace is no longer the current one, the result is handed
    // over by its route. If it isn't done and the screen is in front, the list of jobs takes its
    // place. In the other cases the screen just reads the job again.
    if (job?.status === 'done' && !isCurrent()) handOver(confirmationOf(job));
    else if (job?.status !== 'done' && isInFront()) {
      attempt(() => requireAiConsent(appDb, 'Фото сохранено'));
      router.replace('/jobs');
    } else reload();
  };

  return opened ? (
    <Recognised
      key={`${opened.files.length}:${round}`}
      id={id}
      site={site}
      opened={opened}
      busy={busy}
      onStartOver={startOver}
      onAddPhoto={() => run(addContinuation)}
    />
  ) : (
    <NothingToConfirm
      jobId={id}
      hint="Разбор этого чека не читается."
      goneHint="Чек уже проведён или не разобран."
    />
  );
}

type RecognisedProps = {
  id: string;
  site?: string;
  opened: OpenedReceipt;
  busy: boolean;
  onStartOver: () => void;
  onAddPhoto: () => void;
};

function Recognised({id, site, opened, busy, onStartOver, onAddPhoto}: RecognisedProps) {
  const db = useWorkspaceDb();
  const {refreshQueueCounts} = useWorkspaceQueue();
  const leaveFor = useGoOn();
  const texts = TEXTS[opened.from === 'package' ? 'package' : 'document'];

  // This function reaches `change` in the form and through it the memoised cards of the lines. A
  // new one on each drawing would make them all draw again.
  const keep = useCallback(
    (fields: ReceiptFields) => keepCorrections(db, id, fields, seedDeps),
    [db, id],
  );
  // Runs after the save or the discard, so the search for a further purchase sees what has just
  // been done. `replace` keeps the finished receipt out of the way back.
  const goOn = (finish: () => void) => {
    const next = boughtBesides(db, id);
    if (next) router.replace(confirmationOf(next));
    else finish();
  };
  const save = useSave(
    (input: PurchaseInput) => {
      // The files are deleted only once posting has returned them. If it throws, they stay.
      postJobReceipt(db, id, input, seedDeps).forEach(deleteFile);
      refreshQueueCounts();
    },
    () => goOn(() => leaveFor(WAREHOUSE, true)),
  );
  const bookOnce = useBookOnce(id);
  // With no line taken there is no purchase to post, so the job is discarded without a question.
  // `discard` is declared further down, which works because this runs on a press, after the whole
  // component has been drawn.
  const askAndSave = (entry: ReceiptEntry) =>
    attempt(() => {
      // What it corrects stands in the books.
      if (takenLines(entry.lines).length === 0) return discard();
      const input = receiptInput(entry, opened.from, opened.result.total);
      bookOnce(input, save);
    });

  const discard = useSave(
    () => {
      discardJob(db, id, seedDeps);
      refreshQueueCounts();
    },
    () => goOn(() => leave(WAREHOUSE)),
  );
  const askToDiscard = () => {
    // Looked up when the question is asked, so that the warning tells whether purchases of other
    // days remain.
    const others = boughtBesides(db, id) ? ' Купленное в другие дни останется.' : '';
    askBeforeLoss('Отбросить чек?', `Приход не будет проведён.${others}`, 'Отбросить', discard);
  };

  return (
    <ReceiptForm
      site={site}
      opened={opened}
      onSave={askAndSave}
      keep={keep}
      onStartOver={onStartOver}
      busy={busy}
      beforeSave={
        takesFurtherPhoto(opened) && (
          <>
            <Button
              title={busy ? 'Разбираю…' : texts.add}
              icon="camera"
              kind="secondary"
              disabled={busy}
              onPress={onAddPhoto}
            />
            <Muted>{texts.hint}</Muted>
          </>
        )
      }
      afterSave={
        <Button title={texts.discard} kind="danger" disabled={busy} onPress={askToDiscard} />
      }
    />
  );
}
