import type {ServiceDeps} from '#/db/deps';
import {storedJson} from '#/db/stored-json';
import {documents, fileIn} from '#/platform/files';
import {liesIn} from '#/platform/kept-files';
import type {DraftFile} from '#/team/member/drafts/draft-format';
import {draftFile, PDF, REQUEST_FILES_LIMIT} from '#/team/member/drafts/draft-format';

/** Any link can open the form, so only what the app has kept as a photo is taken. */
export function carriedPhotos(photos: string | undefined, deps: ServiceDeps): DraftFile[] {
  const listed = storedJson(photos);
  if (!Array.isArray(listed)) return [];
  const folders = ['photos', 'receipts'].map(name => `${fileIn(documents, name)}/`);
  const isKept = (uri: unknown): uri is string =>
    typeof uri === 'string' && folders.some(folder => liesIn(folder, uri));
  return [...new Set(listed.filter(isKept))]
    .slice(0, REQUEST_FILES_LIMIT)
    .map(uri => draftFile(uri, deps.newId()));
}

/** A file that stays keeps its id, under which it may be on the server already. */
export function withPhotos(
  files: readonly DraftFile[],
  uris: readonly string[],
  deps: ServiceDeps,
): DraftFile[] {
  const added = uris.filter(uri => files.every(file => file.uri !== uri));
  return [
    ...files.filter(({mime, uri}) => mime === PDF || uris.includes(uri)),
    ...added.map(uri => draftFile(uri, deps.newId())),
  ];
}
