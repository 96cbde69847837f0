import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import type {Draft} from '#/team/member/drafts/draft-format';
import {isEditable} from '#/team/member/drafts/draft-format';
import {getDraft} from '#/team/member/drafts/free-drafts';
import type {MemberObject} from '#/team/member/mirror/member-objects';
import {memberObject} from '#/team/member/mirror/member-objects';
import {keyedAs} from '#/ui/forms/follow';
import type {Dated, ReadForm} from '#/widgets/forms/form-state';
import {dateNow, withDate} from '#/widgets/forms/form-state';
import {carriedPhotos} from './attached-files';
import type {DraftEntry} from './draft-form';
import {entryOf, newEntry} from './draft-form';

export type OpenedDraft = Dated<{
  object: MemberObject | null;
  draft: Draft | null;
  date: string;
  start: DraftEntry;
}>;

interface DraftParams {
  space: string;
  object: string;
  /** The draft to edit. */
  id?: string;
  /** A JSON list of the photos taken on the screen before. */
  photos?: string;
}

/** Reads the draft and its object whenever one of them has changed. */
export function readDraftForm(
  db: Database,
  {space, object: objectId, id, photos}: DraftParams,
  deps: ServiceDeps,
): ReadForm<OpenedDraft> {
  return (today, filled) => {
    const found = memberObject(db, space, objectId);
    // A refresh of the lists must not take away what is being typed.
    const object = filled && !found?.view ? filled.opened.object : found;
    if (!id) {
      if (!object?.view) return null;
      if (filled) {
        const date = dateNow(filled.start.date, filled, today);
        return {...filled.opened, object, start: {...filled.start, date}};
      }
      const opened = withDate({object, draft: null, date: today, start: newEntry()});
      // Photos from the screen before are stored nowhere else.
      return {...opened, fields: {...opened.start, files: carriedPhotos(photos, deps)}};
    }
    const draft = getDraft(db, id);
    if (!draft || (filled && !isEditable(draft))) return null;
    const start = entryOf(draft);
    if (filled) {
      const form = {start: filled.start.lines, current: filled.fields.lines};
      start.lines = keyedAs(start.lines, form, ({ref, name}) => ref ?? name);
    }
    return withDate({object, draft, date: draft.body.date, start});
  };
}
