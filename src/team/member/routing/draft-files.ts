import type {DraftFile} from '#/team/member/drafts/draft-format';
import {mimeOfFile} from '#/team/member/drafts/draft-format';

export const PDF = 'application/pdf';

/** A kept file as a draft names it before it is sent. */
export function draftFile(uri: string, fileId: string): DraftFile {
  const name = uri.slice(uri.lastIndexOf('/') + 1) || 'photo.jpg';
  return {uri, name, mime: mimeOfFile(uri), file_id: fileId, uploaded: false};
}
