import {and, eq, gt} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {hasLive} from '#/db/has-rows';
import {immediately} from '#/db/immediately';
import {outputs, purchases, writeoffs} from '#/db/schema/ledger';
import {teamDrafts} from '#/db/schema/team';
import type {RequestDraft} from '#/ledger/crews/revisions';
import {isAccepted} from '#/ledger/crews/revisions';
import type {DraftBody} from '#/team/member/drafts/draft-format';
import {readDraft} from '#/team/member/drafts/draft-format';
import {changeDraft, removeDraft} from '#/team/member/drafts/draft-rows';
import {usesTheSame} from '#/team/member/drafts/request-lines';
import type {OwnerVersion} from './rewrites';
import {rewriteOutput, rewritePurchase, rewriteWriteoff} from './rewrites';

/** Whether the owner has corrected a request that still counts since the member last saw it. */
export function ownerVersionPending(
  seenRev: number | null,
  request: Pick<OwnerVersion, 'status' | 'owner_rev'>,
): boolean {
  return counts(request) && (request.owner_rev ?? 0) > (seenRev ?? 0);
}

const counts = (request: Pick<OwnerVersion, 'status'>) =>
  request.status === 'pending' || isAccepted(request);

/** Versions of the app before this one took the owner's lines and left the material as it was. */
export function ownersMaterialPending(
  {materials: followed = [], srv}: DraftBody,
  request: Pick<OwnerVersion, 'status' | 'owner_rev' | 'materials'>,
): boolean {
  const {owner_rev, materials} = request;
  const wasTaken = Boolean(owner_rev) && owner_rev === srv?.owner_rev;
  return (
    wasTaken && counts(request) && materials !== undefined && !usesTheSame(followed, materials)
  );
}

/**
 * Makes the member's record say what the owner's version says, and discards the edits that he has
 * not sent. Gives the record's new id, or null when there was no record to rewrite.
 */
export function applyOwnerVersion(
  db: Database,
  row: RequestDraft,
  version: OwnerVersion,
  deps: ServiceDeps,
): string | null {
  const {record_id, local_id, record_entity} = row;
  if (!record_id || !local_id || !record_entity) return null;
  const {table, rewrite} = recordKind(record_entity);

  return immediately(db, tx => {
    const isLive = hasLive(tx, table, eq(table.id, local_id));
    const newId = isLive ? rewrite(tx, local_id, version, {...deps, byOwner: true}) : null;
    const unsent = laterRevisions(tx, row).filter(({status}) => status === 'draft');
    for (const {id} of unsent) removeDraft(tx, id);

    const now = deps.now();
    const stored = readDraft(row)?.body;
    const body = stored && following(stored, version, unsent.length > 0 ? now : null);
    changeDraft(tx, row.id, {status: version.status, error: null, body}, now);
    return newId;
  });
}

/** False once the member has deleted what he had sent. */
export function isRecordLive(db: Database, {record_entity, local_id}: RequestDraft): boolean {
  if (!record_entity || !local_id) return true;
  const {table} = recordKind(record_entity);
  return hasLive(db, table, eq(table.id, local_id));
}

function recordKind(entity: string) {
  if (entity === 'outputs') return {table: outputs, rewrite: rewriteOutput};
  if (entity === 'purchases') return {table: purchases, rewrite: rewritePurchase};
  return {table: writeoffs, rewrite: rewriteWriteoff};
}

/** Of the same record. */
export function laterRevisions(db: Database, {record_id, rev}: RequestDraft) {
  if (!record_id) return [];
  return db
    .select({id: teamDrafts.id, status: teamDrafts.status})
    .from(teamDrafts)
    .where(and(eq(teamDrafts.record_id, record_id), gt(teamDrafts.rev, rev ?? 0)))
    .all();
}

function following(body: DraftBody, version: OwnerVersion, replacedAt: string | null): DraftBody {
  return {
    ...body,
    date: version.date ?? body.date,
    note: version.note ?? body.note,
    ...(version.materials && {
      materials: version.materials.map(({ref, ...line}) => (ref ? {...line, ref} : line)),
    }),
    srv: {
      ...body.srv,
      owner_rev: version.owner_rev ?? 0,
      owner_edited_at: version.owner_edited_at ?? null,
      replaced_at: replacedAt ?? body.srv?.replaced_at ?? null,
    },
  };
}

/** The member has read that the owner's version took the place of his edit. */
export function seenOwnerReplace(db: Database, requestId: string, now: string): void {
  const row = db.select().from(teamDrafts).where(eq(teamDrafts.request_id, requestId)).get();
  const draft = row && readDraft(row);
  if (!draft?.body.srv?.replaced_at) return;
  const srv = {...draft.body.srv, replaced_at: null};
  changeDraft(db, draft.id, {body: {...draft.body, srv}}, now);
}
