import {and, eq} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {hasLive} from '#/db/has-rows';
import {immediately} from '#/db/immediately';
import {trash} from '#/db/schema/records';
import {teamDrafts} from '#/db/schema/team';
import {assertBrigadeWritable, assertRevisable, linkOfRecord} from '#/ledger/crews/guards';
import type {BrigadeLink, CrewEntity} from '#/ledger/crews/links';
import type {CrewRecordHooks} from '#/ledger/crews/record-hooks';
import type {RequestDraft} from '#/ledger/crews/revisions';
import {isAccepted, isUnsent, recordRevisions} from '#/ledger/crews/revisions';
import {revisionId, uuid5} from '#/sync/name-ids';
import {applyPresentPrices, carryFrozenPrices} from '#/team/member/mirror/prices';
import {command, OUT_OF_BOUNDS} from './command';
import {DraftBody, readDraft} from './draft-format';
import {changeDraft, removeDraft} from './draft-rows';
import {recordBody} from './record-body';
import {isRepeated} from './request-lines';

/** Turns every save and deletion on an owner's object into a request to him, in the same transaction. */
export const recordDrafting: CrewRecordHooks = {saved, deleting};

interface CrewRecord {
  entity: CrewEntity;
  id: string;
  link: BrigadeLink;
}

function saved(
  tx: Database,
  entity: CrewEntity,
  id: string,
  deps: ServiceDeps,
  replaces: string | null,
): void {
  const link = linkOfRecord(tx, entity, id);
  if (!link) return;
  assertBrigadeWritable(tx, link, deps);
  const revisions = replaces ? recordRevisions(tx, entity, replaces) : [];
  const [latest] = revisions;
  if (replaces && latest) moveRevisions(tx, entity, replaces, id);
  if (deps.byOwner) return;

  const now = deps.now();
  const record = {entity, id, link};
  if (replaces && revisions.some(isAccepted) && isInTrash(tx, replaces)) {
    // Accepted before its deletion arrived: the owner has it already.
    if (entity === 'outputs') carryFrozenPrices(tx, replaces, id, now);
    if (!isOfEarlierAccount(link, revisions)) compareWithAccepted(tx, record, revisions, now);
    return;
  }
  assertRevisable(tx, link, revisions);
  if (isOfEarlierAccount(link, revisions)) return takeOver(tx, record, revisions, now);
  withdraw(tx, revisions, now);
  if (latest && isUnsent(latest)) rewriteRevision(tx, record, latest, now);
  else addRevision(tx, record, latest, now);
}

function deleting(tx: Database, entity: CrewEntity, id: string, deps: ServiceDeps): void {
  const link = linkOfRecord(tx, entity, id);
  if (deps.byOwner || !link) return;
  const revisions = recordRevisions(tx, entity, id);
  const [latest] = revisions;
  assertRevisable(tx, link, revisions);
  withdraw(tx, revisions, deps.now());
  if (latest && isUnsent(latest)) removeDraft(tx, latest.id);
}

/** An object passes to whoever signs in, with the records that the account before has left there. */
function isOfEarlierAccount(link: BrigadeLink, revisions: readonly RequestDraft[]): boolean {
  return revisions.some(({account}) => account !== link.account);
}

/**
 * Under its old identity the server would take it for the earlier account's. The new one is the same
 * however often it is taken over, as it may be once more in a restored copy.
 */
export const takenOverId = (recordId: string, account: number) =>
  uuid5(recordId, `account:${account}`);

function takeOver(
  tx: Database,
  record: CrewRecord,
  revisions: readonly RequestDraft[],
  now: string,
): void {
  leaveToSender(tx, revisions, now);
  const record_id = takenOverId(revisions[0]!.record_id!, record.link.account);
  addRevision(tx, record, {record_id, rev: 0}, now);
}

/** Only the account that sent a request can withdraw it: it will, should it ever sign in here again. */
export function leaveToSender(tx: Database, revisions: readonly RequestDraft[], now: string): void {
  withdraw(tx, revisions, now);
  for (const revision of revisions) {
    if (isUnsent(revision)) removeDraft(tx, revision.id);
    else changeDraft(tx, revision.id, {local_id: null}, now);
  }
}

/** Sends records that an earlier account has left on an object from the account that it belongs to now. */
export function takeOverRecords(
  db: Database,
  records: readonly Pick<CrewRecord, 'entity' | 'id'>[],
  deps: Pick<ServiceDeps, 'now'>,
): void {
  immediately(db, tx => {
    for (const {entity, id} of records) {
      const link = linkOfRecord(tx, entity, id);
      const revisions = recordRevisions(tx, entity, id);
      if (!link || !isOfEarlierAccount(link, revisions)) continue;
      assertBrigadeWritable(tx, link);
      assertRevisable(tx, link, revisions);
      const now = deps.now();
      if (entity === 'outputs') applyPresentPrices(tx, id, now);
      takeOver(tx, {entity, id, link}, revisions, now);
    }
  });
}

/** What comes back from the trash may not be what was accepted, and must not pass for it. */
function compareWithAccepted(
  tx: Database,
  record: CrewRecord,
  revisions: readonly RequestDraft[],
  now: string,
): void {
  const accepted = readDraft(revisions.find(isAccepted)!);
  if (!accepted) return;
  const {id, request_id, body} = accepted;
  if (body.srv?.owner_rev) {
    // The owner's version may have found no record to rewrite: the next pass brings it again.
    changeDraft(tx, id, {body: {...body, srv: {...body.srv, owner_rev: 0}}}, now);
    return;
  }
  const restored = recordBody(tx, record.entity, record.id, record.link, request_id);
  if (!isRepeated(restored.body, body)) addRevision(tx, record, revisions[0], now);
}

function isInTrash(tx: Database, recordId: string): boolean {
  return hasLive(tx, trash, eq(trash.record_id, recordId));
}

function moveRevisions(tx: Database, entity: CrewEntity, from: string, to: string): void {
  tx.update(teamDrafts)
    .set({local_id: to})
    .where(and(eq(teamDrafts.record_entity, entity), eq(teamDrafts.local_id, from)))
    .run();
}

/** Not the latest alone: an earlier revision waits again once its acceptance is undone. */
function withdraw(tx: Database, revisions: readonly RequestDraft[], now: string): void {
  for (const revision of revisions) {
    const {id, status} = revision;
    const mayWait = status === 'pending' || (status === 'draft' && !isUnsent(revision));
    if (mayWait) changeDraft(tx, id, {status: 'cancelling', error: null}, now);
  }
}

function rewriteRevision(
  tx: Database,
  record: CrewRecord,
  unsent: RequestDraft,
  now: string,
): void {
  const {body} = sendable(tx, record, unsent);
  changeDraft(tx, unsent.id, {body, error: null}, now);
}

function addRevision(
  tx: Database,
  record: CrewRecord,
  previous: Pick<RequestDraft, 'record_id' | 'rev'> | undefined,
  now: string,
): void {
  const {account, space, owner_object_id: object_id} = record.link;
  const record_id = previous?.record_id ?? record.id;
  const rev = (previous?.rev ?? 0) + 1;
  const request_id = revisionId(record_id, rev);
  const revision = {request_id, object_id, record_entity: record.entity, record_id, rev};
  const {kind, body} = sendable(tx, record, revision);
  tx.insert(teamDrafts)
    .values({
      ...{id: uuid5(request_id, 'draft'), account, space, ...revision, local_id: record.id},
      ...{kind, body: JSON.stringify(body), status: 'draft', created_at: now, updated_at: now},
    })
    .onConflictDoNothing({target: teamDrafts.id})
    .run();
}

type Revision = Pick<
  RequestDraft,
  'request_id' | 'object_id' | 'record_entity' | 'record_id' | 'rev'
>;

/** What could never leave the phone is refused now, while the member has the form before him. */
function sendable(tx: Database, {entity, id, link}: CrewRecord, revision: Revision) {
  const content = recordBody(tx, entity, id, link, revision.request_id);
  if (!DraftBody.safeParse(content.body).success || !command({...revision, ...content})) {
    throw new DomainError(OUT_OF_BOUNDS);
  }
  return content;
}
