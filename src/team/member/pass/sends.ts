import {and, asc, eq} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import {teamDrafts} from '#/db/schema/team';
import {storageOrder} from '#/db/storage-order';
import {unindexed} from '#/db/unindexed';
import {memberAccount} from '#/ledger/crews/joined-crews';
import type {CrewEntity} from '#/ledger/crews/links';
import {brigadeLink} from '#/ledger/crews/links';
import type {RequestDraft} from '#/ledger/crews/revisions';
import {isAccepted, recordRevisions} from '#/ledger/crews/revisions';
import type {TeamApi} from '#/server/client/team/team-api';
import {UnreadableFiles, unreadableText} from '#/server/files/unreadable-files';
import {
  errorStatus,
  errorText,
  hasNoRoom,
  isPermanentTeamError,
  isUnreadable,
} from '#/sync/pass/failures';
import {command} from '#/team/member/drafts/command';
import type {Draft, DraftFile} from '#/team/member/drafts/draft-format';
import {isRecordBound, readDraft} from '#/team/member/drafts/draft-format';
import {
  changeDraft,
  draftRow,
  noteError,
  removeDraft,
  rowOfSameRequest,
} from '#/team/member/drafts/draft-rows';
import {isRepeated} from '#/team/member/drafts/request-lines';
import {IS_NOT_HELD, NO_ACCESS, NO_ROOM, PASSING_ERRORS} from '#/team/member/membership';
import {brigadeObjectId} from '#/team/member/mirror/materialize';
import {takeRequest} from './answers';
import type {CancelApi} from './cancels';
import {cancelVersions} from './cancels';
import type {PassContext} from './pass-context';

export type SendApi = CancelApi & Pick<TeamApi, 'uploadFile' | 'createRequest'>;

const TOO_LATE = 'Заказчик уже принял прежнюю версию записи - эта правка не отправлена';
const DAMAGED = 'Запись повреждена - сохраните её заново';

/** Cancels go first, so that the revision which waited for one leaves in the same pass. */
export async function sendDrafts(
  db: Database,
  api: SendApi,
  context: PassContext,
): Promise<{sent: number; failed: number}> {
  await cancelVersions(db, api, context);
  const counts = {sent: 0, failed: 0};
  const full = new Set<string>();
  for (const id of waitingIds(db)) {
    // The member goes on working while the drafts before this one are sent.
    const row = draftRow(db, id);
    if (row?.status !== 'draft' || !isWaiting(row)) continue;
    if (full.has(row.space)) {
      noteError(db, row, NO_ROOM, context.now());
      continue;
    }
    try {
      if (isDue(db, row) && (await send(db, api, row, context))) counts.sent++;
    } catch (error) {
      counts.failed++;
      // It has arrived, and the list will tell what became of it.
      if (isUnreadable(error)) continue;
      if (!isPermanentTeamError(error)) throw error;
      if (hasNoRoom(error)) full.add(row.space);
      const refused = rowOfSameRequest(db, row);
      if (refused?.status === 'draft') noteError(db, refused, reasonOf(error), context.now());
    }
  }
  return counts;
}

const isWaiting = ({error}: RequestDraft) => error === null || PASSING_ERRORS.includes(error);

function reasonOf(refusal: unknown): string {
  if (hasNoRoom(refusal)) return NO_ROOM;
  const status = errorStatus(refusal);
  return status === 403 || status === 404 ? NO_ACCESS : errorText(refusal);
}

/** Oldest first: a purchase reaches the owner before the write-off of what was bought. */
function waitingIds(db: Database): string[] {
  const {id, account, status, created_at} = teamDrafts;
  return db
    .select({id})
    .from(teamDrafts)
    .where(and(eq(unindexed(account), memberAccount(db)), eq(status, 'draft'), IS_NOT_HELD))
    .orderBy(asc(created_at), storageOrder(teamDrafts))
    .all()
    .map(row => row.id);
}

/** A revision waits while its object is closed or an earlier one is being withdrawn. */
function isDue(db: Database, row: RequestDraft): boolean {
  if (!isRecordBound(row)) return true;
  const link = brigadeLink(db, brigadeObjectId(row.space, row.object_id));
  if (link?.disabled_at) return false;
  if (link?.revoked_at) throw new DomainError(NO_ACCESS);
  const revisions = recordRevisions(db, row.record_entity as CrewEntity, row.local_id!);
  if (revisions.some(({status}) => status === 'cancelling')) return false;
  const accepted = revisions.find(isAccepted);
  if (!accepted) return true;
  if (!repeats(row, accepted)) throw new DomainError(TOO_LATE);
  removeDraft(db, row.id);
  return false;
}

/** Of what the owner has corrected, the draft on the phone doesn't tell. */
function repeats(row: RequestDraft, accepted: RequestDraft): boolean {
  const [edit, sent] = [readDraft(row)?.body, readDraft(accepted)?.body];
  return !!edit && !!sent && !sent.srv?.owner_rev && isRepeated(edit, sent);
}

/** False when the member has taken the draft back before its post. */
async function send(
  db: Database,
  api: SendApi,
  row: RequestDraft,
  context: PassContext,
): Promise<boolean> {
  const draft = readDraft(row);
  const sent = draft && command(draft);
  if (!draft || !sent) throw new DomainError(DAMAGED);
  const {id, space, object_id, body} = draft;
  // From here on an edit makes a new revision instead of changing this one.
  if (!body.attempted) changeDraft(db, id, {body: {...body, attempted: true}}, context.now());

  const types = body.files.map(({mime}) => mime);
  for (const [place, file] of body.files.entries()) {
    if (file.uploaded) continue;
    const ref = context.fileRef(file);
    await api.uploadFile(space, object_id, file.file_id, ref).catch((error: unknown) => {
      if (!(error instanceof UnreadableFiles)) throw error;
      // No repeat would mend it, and the others mustn't wait for it.
      throw new DomainError(unreadableText([place], types));
    });
    const current = rowOfSameRequest(db, row);
    const waiting = current?.status === 'draft' && readDraft(current);
    if (!waiting) return false;
    markUploaded(db, waiting, file, context.now());
  }

  const request = await api.createRequest(space, sent);
  const answered = rowOfSameRequest(db, row);
  if (answered) takeRequest(db, answered, request, context);
  return true;
}

function markUploaded(db: Database, {id, body}: Draft, {file_id}: DraftFile, now: string): void {
  const files = body.files.map(file =>
    file.file_id === file_id ? {...file, uploaded: true} : file,
  );
  changeDraft(db, id, {body: {...body, files}}, now);
}
