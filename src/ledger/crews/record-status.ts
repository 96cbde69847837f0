import {and, eq, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {brigadeReports, teamDrafts} from '#/db/schema/team';
import {storedJson} from '#/db/stored-json';
import type {Money, Quantity} from '#/domain';
import {hasOpenUndo} from './chips';
import type {CrewEntity} from './links';
import {isRepaid} from './potential';
import type {RequestDraft} from './revisions';
import {isAccepted, isUnsent, LATEST_FIRST, OF_EARLIER_ACCOUNT, requestsIn} from './revisions';
import {unheardRequests} from './unheard';

export const BRIGADE_MARK_LABEL = {
  draft: 'ещё не отправлено',
  sent: 'отправлено',
  accepted: 'принято',
  rejected: 'отклонено',
  closed: 'доступ закрыт',
} as const;

type RecordMarkKind = keyof typeof BRIGADE_MARK_LABEL;

/** How far a member's record has come on its way to the owner. */
interface RecordMark {
  mark: RecordMarkKind;
  label: string;
  reason: string | null;
  error: string | null;
}

/** A work that the member proposed and the owner has not added to his price list. */
export interface RefusedWork {
  name: string;
  unit: string;
  qty: Quantity;
  price: Money | null;
  reason: string | null;
}

/** What a record's status chip is made from. */
export interface RecordChipState {
  status: string;
  access_ended: boolean;
  /** Entered from an account that had the object before the present one. */
  from_earlier_account: boolean;
  attempted: boolean;
  reject_reason: string | null;
  error: string | null;
  owner_rev: number;
  after_owner_edit: boolean;
  unaccepted_at: string | null;
  unaccept_reason: string | null;
  unaccept_requested_at: string | null;
  unaccept_answer: 'kept' | 'undone' | null;
  unaccept_note: string | null;
  unaccept_phase: 'requested' | 'failed' | null;
  replaced_at: string | null;
  fix_pending: boolean;
  fix_failed: boolean;
  fixed_at: string | null;
  /** A purchase that he has paid himself, and that the owner accepted without repaying it. */
  not_repaid: boolean;
  refused: RefusedWork[];
  request_id: string;
  space: string;
}

const {local_id, request_id, space, body, reject_reason, error} = teamDrafts;

/** A former member hears of an acceptance by the report alone, which lists only what was accepted. */
const status = sql<string>`case
  when ${teamDrafts.status} = 'pending' and ${request_id} in ${requestsIn(eq(brigadeReports.status, 'accepted'))}
  then 'approved' else ${teamDrafts.status} end`;

const OF_DRAFT = {local_id, request_id, space, status, body, reject_reason, error};
const SHOWN = {...OF_DRAFT, earlier: OF_EARLIER_ACCOUNT};

type Revision = Pick<RequestDraft, keyof typeof OF_DRAFT> & {earlier: number};

interface Standing {
  latest: Revision;
  /** The newest of the accepted ones. */
  accepted?: Revision;
  /** Of the latest, or else of the one that it waits for. */
  error: string | null;
  /** Whether the member's access ended before the owner heard of the latest or answered. */
  isUnheard: boolean;
}

/** One query for all the lines of a feed; records without revisions are absent. */
function readEach<T>(
  db: Database,
  entity: CrewEntity,
  recordIds: readonly string[],
  read: (standing: Standing) => T,
): Map<string, T> {
  if (recordIds.length === 0) return new Map();
  const ofRecords = and(eq(teamDrafts.record_entity, entity), isOneOf(local_id, recordIds));
  const revisions = db.select(SHOWN).from(teamDrafts).where(ofRecords).orderBy(LATEST_FIRST).all();
  const unheard = unheardRequests(db, ofRecords);
  const standings = new Map<string, Standing>();
  for (const revision of revisions) {
    const standing = standings.get(revision.local_id!) ?? {
      latest: revision,
      error: null,
      isUnheard: unheard.has(revision.request_id),
    };
    if (isAccepted(revision)) standing.accepted ??= revision;
    standing.error ??= revision.error;
    standings.set(revision.local_id!, standing);
  }
  return new Map([...standings].map(([id, standing]) => [id, read(standing)]));
}

function markKind({latest, accepted, isUnheard}: Standing): RecordMarkKind {
  if (accepted) return 'accepted';
  if (isUnheard) return 'closed';
  if (latest.status === 'rejected') return 'rejected';
  return isUnsent(latest) ? 'draft' : 'sent';
}

function markOf(standing: Standing): RecordMark {
  const mark = markKind(standing);
  const {latest, error} = standing;
  return {mark, label: BRIGADE_MARK_LABEL[mark], reason: latest.reject_reason, error};
}

export function brigadeRecordMark(
  db: Database,
  entity: CrewEntity,
  recordId: string,
): RecordMark | null {
  return readEach(db, entity, [recordId], markOf).get(recordId) ?? null;
}

export function brigadeRecordMarks(
  db: Database,
  entity: CrewEntity,
  recordIds: readonly string[],
): Map<string, RecordMarkKind> {
  return readEach(db, entity, recordIds, markKind);
}

export function brigadeMarkText({mark, label, reason, error}: RecordMark): string {
  const why = mark === 'rejected' && reason ? ` - ${reason}` : '';
  return `Заказчику: ${label}${why}${error ? ` · не отправлено: ${error}` : ''}`;
}

interface StoredBody {
  attempted?: unknown;
  paid_by?: unknown;
  customer?: unknown;
  srv?: Record<string, unknown> | null;
}

const text = (value: unknown) => (typeof value === 'string' ? value : null);
const among = <T>(values: readonly T[], value: unknown) => values.find(v => v === value) ?? null;

function chipStateOf({latest, accepted, error, isUnheard}: Standing): RecordChipState {
  const source = accepted ?? latest;
  const stored = storedJson(source.body) as StoredBody | null;
  const srv = stored?.srv ?? {};
  const isOwnExpense = stored?.paid_by === 'member' && stored.customer !== true;
  return {
    status: source.status,
    access_ended: !accepted && isUnheard,
    from_earlier_account: source.earlier === 1,
    attempted: stored === null || stored.attempted === true,
    reject_reason: source.reject_reason,
    // An edit that came after the acceptance must not look accepted itself.
    error,
    owner_rev: typeof srv.owner_rev === 'number' ? srv.owner_rev : 0,
    after_owner_edit: srv.after_owner_edit === true,
    unaccepted_at: text(srv.unaccepted_at),
    unaccept_reason: text(srv.unaccept_reason),
    unaccept_requested_at: text(srv.unaccept_requested_at),
    unaccept_answer: among(['kept', 'undone'] as const, srv.unaccept_answer),
    unaccept_note: text(srv.unaccept_note),
    unaccept_phase: among(['requested', 'failed'] as const, srv.unaccept_phase),
    replaced_at: text(srv.replaced_at),
    fix_pending: srv.fix_pending === true,
    fix_failed: srv.fix_failed === true,
    fixed_at: text(srv.fixed_at),
    not_repaid: isOwnExpense && !isRepaid(stored, false, null),
    refused: Array.isArray(srv.refused) ? (srv.refused as RefusedWork[]) : [],
    request_id: source.request_id,
    space: source.space,
  };
}

export function brigadeRecordChipStates(
  db: Database,
  entity: CrewEntity,
  recordIds: readonly string[],
): Map<string, RecordChipState> {
  return readEach(db, entity, recordIds, chipStateOf);
}

export function brigadeRecordChipState(
  db: Database,
  entity: CrewEntity,
  recordId: string,
): RecordChipState | null {
  return brigadeRecordChipStates(db, entity, [recordId]).get(recordId) ?? null;
}

export const UNDO_ASKED =
  'Вы попросили отменить приёмку. Когда заказчик её отменит, исправьте запись.';

/** He has asked the owner to undo the acceptance: the record itself tells him once he can go on with it. */
export function isUndoAsked(db: Database, entity: CrewEntity, recordId: string): boolean {
  const state = brigadeRecordChipState(db, entity, recordId);
  return state !== null && hasOpenUndo(state);
}
