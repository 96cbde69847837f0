/*
 * Holds the list of files chosen for one price reading and stores it in the database after each
 * change. Documents and photos come in by separate ways but meet in `addFiles`, which applies the
 * limit, and then in `change`, which updates the ref, the state and the store together. The ref
 * exists for the cleanup on leaving, which must see the last list and whether it has been read.
 */
import {useEffect, useRef, useState} from 'react';
import {seedDeps} from '#/db/app-db';
import {pickDocuments} from '#/platform/document-picker';
import type {PhotoSource, PickedPhoto} from '#/platform/image-picker';
import {askForPhotos} from '#/platform/image-picker';
import {deleteFile, keepFile} from '#/platform/kept-files';
import {peekIncoming, takeIncoming} from '#/recognition/shared-files';
import {appAlert} from '#/ui/dialogs/app-alert';
import {attempt, showError} from '#/ui/errors/show-error';
import {useWorkspace} from '#/ui/workspace/context';
import type {AskForPhotos} from '#/widgets/photos/photo-errand';
import {usePhotoErrand} from '#/widgets/photos/photo-errand';
import {keepPages, keptPages} from './kept-pages';
import type {PriceFile} from './price-files';
import {
  FILE_LIMIT_BYTES,
  heldFile,
  pageFiles,
  PRICE_FILE_TYPES,
  PRICE_FILES_LIMIT,
  sharedPriceFile,
} from './price-files';

const PHOTO_QUALITY = 0.7;
/**
 * One shared array keeps `others` the same between renders; a fresh one would rerun the cleanup
 * effect below on each render.
 */
const NO_FILES: readonly PriceFile[] = [];

function refuseRest(): void {
  appAlert(
    'Много файлов',
    `За раз - не больше ${PRICE_FILES_LIMIT}. Остальные загрузите следующим заходом.`,
  );
}

async function pickedDocuments(): Promise<PriceFile[]> {
  const picked = await pickDocuments(PRICE_FILE_TYPES, {several: true});
  // A file of exactly the limit passes. The large ones are named in one alert, and the rest still
  // go on.
  const tooLarge = picked.filter(({size}) => size > FILE_LIMIT_BYTES);
  if (tooLarge.length > 0) appAlert('Файл больше 10 МБ', tooLarge.map(({name}) => name).join('\n'));
  return picked.filter(file => !tooLarge.includes(file));
}

/**
 * A refused camera gives an empty list and not an error, so the caller's chain goes on with
 * nothing to add.
 */
async function pickedPages(ask: AskForPhotos, source: PhotoSource): Promise<PickedPhoto[]> {
  if (source === 'camera' && !(await askForPhotos(source))) {
    appAlert('Нет доступа к камере', 'Разрешите камеру или выберите фото из галереи.');
    return [];
  }
  return ask(source, {quality: PHOTO_QUALITY, limit: PRICE_FILES_LIMIT});
}

export type ChosenFiles = ReturnType<typeof useChosenFiles>;

/** The files to be read together; with `shared`, those that another app has shared come first. */
export function useChosenFiles(shared: boolean) {
  const {db, key} = useWorkspace();
  const [kept] = useState(() => keptPages(db));
  const [files, setFiles] = useState<readonly PriceFile[]>(() =>
    shared ? peekIncoming(key).slice(0, PRICE_FILES_LIMIT).map(sharedPriceFile) : kept,
  );
  // Pages kept from before are not listed beside shared files, but each store writes them back;
  // otherwise it would drop them.
  const others = shared ? kept : NO_FILES;
  const latest = useRef({files, isRead: false});
  // Resets `isRead`, so files changed after a reading are not deleted on leaving.
  const change = (next: readonly PriceFile[]) => {
    latest.current = {files: next, isRead: false};
    setFiles(next);
    attempt(() => keepPages(db, [...others, ...next], seedDeps));
  };
  useEffect(
    () => () => {
      const {files: read, isRead} = latest.current;
      if (!isRead) return;
      // The read files leave the store before their pages are deleted, so that it doesn't go on
      // listing files that are gone.
      attempt(() => keepPages(db, others, seedDeps));
      read.forEach(({uri, isPage}) => isPage && deleteFile(uri));
    },
    [db, others],
  );
  useEffect(() => {
    // Rendering only peeks at the shared files; taking them is a side effect and belongs here.
    if (shared && takeIncoming(key).length > PRICE_FILES_LIMIT) refuseRest();
  }, [shared, key]);
  const addFiles = (added: readonly PriceFile[]) => {
    const all = [...files, ...added];
    if (all.length > PRICE_FILES_LIMIT) refuseRest();
    change(all.slice(0, PRICE_FILES_LIMIT));
  };
  const addPages = async (photos: readonly PickedPhoto[], found: readonly PriceFile[] = []) => {
    const keep = async ({uri, type}: PickedPhoto) => ({
      uri: await keepFile(uri, 'photos', 'jpg'),
      type,
    });
    const pages = await Promise.all(photos.map(keep));
    // Numbering goes on after what is there: with 2 files and 1 found again, `pageFiles` gets 3.
    addFiles([...found, ...pageFiles(pages, files.length + found.length)]);
  };
  const ask = usePhotoErrand({
    held: files.map(({uri}) => uri),
    onReturn: ({photos, held}) => {
      // The pages among them are back already.
      const lost = held.filter(uri => !files.some(file => file.uri === uri));
      void addPages(photos, lost.map(heldFile)).catch(showError);
    },
  });
  return {
    files,
    pickDocs: () => void pickedDocuments().then(addFiles, showError),
    pickPhotos: (source: PhotoSource) => void pickedPages(ask, source).then(addPages, showError),
    remove: (file: PriceFile) => {
      change(files.filter(other => other !== file));
      // Only pages are deleted here, since `addPages` stored them through `keepFile`; a picked
      // document is just dropped from the list.
      if (file.isPage) deleteFile(file.uri);
    },
    /** Once they are read, the pages go with the screen. */
    setRead: () => {
      latest.current.isRead = true;
    },
  };
}
