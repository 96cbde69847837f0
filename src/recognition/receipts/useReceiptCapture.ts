/*
 * Keeps the photos and the PDF of the receipt sheet and turns them into jobs, to be parsed now or
 * later. React state holds what the sheet shows, while `SheetFiles` tracks which files on disk
 * still belong to it: those that are held when it closes are deleted. Photos and PDFs both pass
 * through `enqueue`, which adds a job or replaces an earlier one. When the sheet goes with photos
 * still held, the cleanup of the last effect asks whether to keep them.
 */
import {useCallback, useEffect, useRef, useState} from 'react';
import {appDb, seedDeps} from '#/db/app-db';
import {isAppActive} from '#/platform/app-state';
import {deleteFile, fileExists} from '#/platform/kept-files';
import {askAfterSheet, useSheetQuestion} from '#/recognition/jobs/sheet-question';
import {useSheetRecognition} from '#/recognition/jobs/useRecognition';
import {requireAiConsent} from '#/server/identity/ai-consent';
import {useWorkspaceQueue} from '#/server/queue/workspace-queue';
import {appAlert} from '#/ui/dialogs/app-alert';
import {attempt, showError} from '#/ui/errors/show-error';
import {useBusy} from '#/ui/hooks/useBusy';
import {useClosing} from '#/ui/hooks/useClosing';
import {leave} from '#/ui/navigation/leave';
import {useWorkspace} from '#/ui/workspace/context';
import {dropForm, holdForm, quietly} from '#/widgets/forms/unfinished-forms';
import {useEarlierInput, useHeldInput} from '#/widgets/forms/useUnfinishedForm';
import type {KeptPdf} from './receipt-files';
import {keepPickedPdf, keepSharedReceipt} from './receipt-files';
import type {DocumentCapture} from './receipt-jobs';
import {enqueueInstead, enqueueReceipt} from './receipt-jobs';
import {SheetFiles} from './sheet-files';

const WAITING = {
  title: 'Документ сохранён',
  offline: 'Разберу чек, когда появится связь.',
};

const LOST = 'Снятые фото будут удалены.';

interface CaptureOptions {
  /** The object, null for the warehouse. */
  place: string | null;
  isPackage: boolean;
  /** Another app has shared the document. */
  takesShared: boolean;
  /** The job whose place the document takes. */
  insteadOf?: string;
}

/** The photos and the file of the receipt sheet, and the ways in which they become a job. */
export function useReceiptCapture({place, isPackage, takesShared, insteadOf}: CaptureOptions) {
  const {db, key: workspace} = useWorkspace();
  const {runQueue} = useWorkspaceQueue();
  const recognise = useSheetRecognition(WAITING);
  const [busy, run] = useBusy();
  const closing = useClosing();
  const earlier = useEarlierInput<string[]>();
  // Photos of an unfinished form come back, except those whose files are gone. The same list seeds
  // `files`, so they are held from the start.
  const [photos, setPhotos] = useState<readonly string[]>(() => (earlier ?? []).filter(fileExists));
  const [sharedPdf, setSharedPdf] = useState<KeptPdf | null>(null);
  const [files] = useState(() => new SheetFiles(deleteFile, photos));
  const dropPhotos = useCallback(() => files.deleteHeld(), [files]);
  const hasPhotos = photos.length > 0;
  const params = {
    mode: isPackage ? 'package' : 'document',
    objectId: place ?? '',
    ...(insteadOf && {jobId: insteadOf}),
  };
  useHeldInput(hasPhotos ? photos : null, {params});
  const askToDrop = useSheetQuestion(hasPhotos, LOST, dropPhotos);

  useEffect(() => {
    if (!takesShared) return;
    keepSharedReceipt(workspace).then(({pdf, photos: shared}) => {
      // If the sheet has closed during the copying, this deletes the files at once.
      files.hold(pdf ? [pdf.uri] : shared);
      if (pdf) setSharedPdf(pdf);
      // The user may have taken some of his own meanwhile.
      setPhotos(taken => [...shared, ...taken]);
    }, showError);
  }, [takesShared, workspace, files]);

  const enqueue = (capture: DocumentCapture) => {
    if (!insteadOf) return enqueueReceipt(db, place, capture, seedDeps);
    const {jobId, files: earlierFiles} = enqueueInstead(db, insteadOf, place, capture, seedDeps);
    // Deleted only after the transaction has gone through: if it throws, the earlier job still
    // needs them.
    earlierFiles.forEach(deleteFile);
    return jobId;
  };

  const enqueuePhotos = () => {
    closing.begin();
    try {
      const mode = isPackage ? 'package' : undefined;
      const jobId = enqueue({photos, mode});
      // Given only when the job exists. If `enqueue` throws, the photos stay held and on the
      // sheet.
      files.give(photos);
      setPhotos([]);
      return jobId;
    } finally {
      closing.end();
    }
  };

  const enqueuePdf = ({uri}: KeptPdf) => {
    files.give([uri]);
    try {
      return enqueue({pdf: uri});
    } catch (error) {
      // The file was given away above, so closing the sheet would no longer delete it.
      deleteFile(uri);
      throw error;
    }
  };

  // The cleanup below belongs to an effect that doesn't run on every render. Without this ref it
  // would see the photos and the place of an old render.
  const latest = useRef({photos, params, enqueuePhotos});
  useEffect(() => {
    latest.current = {photos, params, enqueuePhotos};
  });
  useEffect(() => {
    const close = files.open();
    return () => {
      const {photos: left, params: sheet, enqueuePhotos: enqueueLeft} = latest.current;
      // No photo is waiting for a decision, so closing just deletes what else is held, such as a
      // shared PDF that wasn't parsed.
      if (!left.some(uri => files.isHeld(uri))) return close();
      // The phone has ended the app, and the next start brings them back.
      if (!isAppActive()) return;
      // The photos are put among the unfinished forms before the question is asked; both answers
      // take them out again.
      const ask = () => {
        holdForm(files, {pathname: '/receipt', params: sheet, input: left});
        askAfterSheet(LOST, keep, drop);
      };
      const drop = () => {
        quietly(() => dropForm(files));
        close();
      };
      // If queueing fails, the form is held anew and the question comes back. `close` has to wait
      // for success: by then the queued photos are given away, and it deletes only the rest.
      const keep = () => {
        const isKept = attempt(() => {
          dropForm(files);
          enqueueLeft();
        });
        if (!isKept) return ask();
        close();
        void runQueue();
      };
      ask();
    };
  }, [files, runQueue]);

  const saveForLater = () => {
    enqueuePhotos();
    void runQueue();
    const kept = isPackage ? 'Фото сохранены' : 'Чек сохранён';
    // The job is saved by now. If the check throws, only the message is left out, and the sheet is
    // left either way.
    if (attempt(() => requireAiConsent(appDb, kept))) {
      appAlert(
        kept,
        'Разберу в фоне. Проверить и провести - плашка вверху экрана, когда будет минута.',
      );
    }
    leave('/');
  };

  const cancel = () => (hasPhotos ? askToDrop(() => leave('/')) : leave('/'));

  return {
    busy,
    photos,
    sharedPdf,
    changePhotos: (uris: readonly string[]) => {
      // A photo that is missing from the new list stays held, so closing the sheet deletes its
      // file.
      files.hold(uris);
      setPhotos(uris);
    },
    /** The photos go on to another screen, and outlive the sheet. */
    handOver: () => files.give(photos),
    parse: () => run(() => recognise(enqueuePhotos())),
    parseShared: (pdf: KeptPdf) =>
      run(() => {
        setSharedPdf(null);
        return recognise(enqueuePdf(pdf));
      }),
    pickPdf: () =>
      run(async () => {
        const pdf = await keepPickedPdf();
        if (pdf) await recognise(enqueuePdf(pdf));
      }),
    // It waits for nothing, but a second press must not queue the same photos again.
    saveForLater: () => run(() => Promise.resolve().then(saveForLater)),
    cancel,
  };
}
