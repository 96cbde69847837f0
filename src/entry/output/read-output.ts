import type {Database} from '#/db/database';
import {capturedOn, getJob} from '#/ledger/jobs/jobs';
import {isPlaceLive} from '#/ledger/objects/place-to-store';
import {draftHasContent, readManualDraft} from '#/ledger/output/output-drafts';
import {recordNow} from '#/ledger/trash/versions';
import {sameData} from '#/ui/hooks/query-runs';
import type {Filled, ReadForm} from '#/widgets/forms/form-state';
import {dateNow} from '#/widgets/forms/form-state';
import type {OpenedOutput, OutputParams} from './open-output';
import {openOutput} from './open-output';
import {unmoved} from './output-move';
import {continueDraft, draftOf, holdsDraft} from './output-state';
import {typedOver} from './typed-over';

/** Reads what the form stands on, whenever the books have changed. */
export function readOutput(
  db: Database,
  {editId, copyId, jobId, ...params}: OutputParams,
): ReadForm<OpenedOutput> {
  return (now, filled) => {
    const job = jobId ? getJob(db, jobId) : null;
    // What was dictated is of the day of its recording, whenever it is typed.
    const today = job ? capturedOn(job) : now;
    const open = (records: OutputParams) => openOutput(db, {...params, jobId, ...records}, today);
    if (editId) {
      const opened = open({editId: recordNow(db, 'output', editId)});
      return opened && filled ? goingOn(db, opened, filled) : opened;
    }
    if (!filled) return open({copyId});
    if (!isPlaceLive(db, filled.fields.objectId)) return null;
    // A copy is a record of its own, whatever becomes of the first.
    const unchanged = {...filled.opened, start: filled.start};
    if (copyId) {
      const opened = open({copyId: recordNow(db, 'output', copyId)});
      return opened ? goingOn(db, opened, filled) : unchanged;
    }
    return draftNow(db, filled, unchanged, today);
  };
}

/** The draft holds all that was typed, so the form goes on with whatever became of it. */
function draftNow(
  db: Database,
  filled: Filled<OpenedOutput>,
  unchanged: OpenedOutput,
  today: string,
): OpenedOutput | null {
  const {start, fields} = filled;
  const {objectId, entry} = fields;
  const draft = objectId && readManualDraft(db, objectId);
  if (draft) {
    return holdsDraft(fields, draft)
      ? unchanged
      : {...unchanged, start: continueDraft(fields, draft)};
  }
  // Only under an object is there a draft that can have gone.
  if (objectId && draftHasContent(draftOf(entry))) return null;
  const date = dateNow(start.entry.date, filled, today);
  return {...unchanged, start: {...start, entry: {...start.entry, date}}};
}

function goingOn(db: Database, opened: OpenedOutput, {start, fields}: Filled<OpenedOutput>) {
  if (sameData(start, opened.start)) return opened;
  // A move was planned for the works as they were: with others it has to be asked for again.
  const isSame = sameData(start.entry.qty, opened.start.entry.qty);
  const kept = fields.move && !isSame ? unmoved(fields, start) : fields;
  return {...opened, fields: typedOver(db, opened, {start, fields: kept})};
}
