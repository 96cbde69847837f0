/*
 * Keeps the drafts that a member writes by hand, outside the records of his own books. A save goes
 * through the body schema, the rules for its kind and a trial run of command, so a draft that
 * could not be sent is refused while the member can still correct it. After that it is either
 * inserted or, for an existing id, rewritten. Edits and deletions first turn away rows bound to a
 * record, and then look at the status and at whether a send has started.
 */
import {and, desc, eq} from 'drizzle-orm';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {immediately} from '#/db/immediately';
import {teamDrafts} from '#/db/schema/team';
import {storageOrder} from '#/db/storage-order';
import {memberAccount} from '#/ledger/crews/joined-crews';
import type {RequestDraft} from '#/ledger/crews/revisions';
import {isAttempted} from '#/ledger/crews/revisions';
import {totalToStore} from '#/ledger/limits';
import type {RequestKind} from '#/server/formats/team/requests';
import {command, OUT_OF_BOUNDS} from './command';
import type {Draft, DraftBodyInput} from './draft-format';
import {DraftBody, isEditable, isRecordBound, readDraft} from './draft-format';
import {changeDraft, draftRow, removeDraft} from './draft-rows';

const RETURN_FIRST = 'Отправленную запись сначала верните в черновики';

interface DraftInput {
  /** The free-standing draft to rewrite. */
  id?: string | null;
  space: string;
  /** The owner's id of the object. */
  object_id: string;
  kind: RequestKind;
  body: DraftBodyInput;
}

interface DraftFilter {
  space?: string | null;
  object_id?: string | null;
}

/** The member's drafts of both sorts, newest first, without the damaged ones. */
export function listDrafts(db: Database, {space, object_id}: DraftFilter = {}): Draft[] {
  const account = memberAccount(db);
  if (account === null) return [];
  // A filter field that is empty or null adds no condition. Storage order decides between drafts
  // with the same created_at.
  return db
    .select()
    .from(teamDrafts)
    .where(
      and(
        eq(teamDrafts.account, account),
        space ? eq(teamDrafts.space, space) : undefined,
        object_id ? eq(teamDrafts.object_id, object_id) : undefined,
      ),
    )
    .orderBy(desc(teamDrafts.created_at), desc(storageOrder(teamDrafts)))
    .all()
    .flatMap(row => readDraft(row) ?? []);
}

/**
 * Null stands both for a missing row and for one whose body is damaged.
 */
export function getDraft(db: Database, id: string): Draft | null {
  const row = draftRow(db, id);
  return row && readDraft(row);
}

/**
 * Rows bound to a record mirror the member's books, so changing them here would part the two.
 */
export function assertFreeStanding(row: RequestDraft): void {
  if (isRecordBound(row)) {
    throw new DomainError('Это запись объекта бригады: правьте или удаляйте её на самом объекте');
  }
}

export function saveDraft(db: Database, input: DraftInput, deps: ServiceDeps): string {
  return immediately(db, tx => saveDraftTx(tx, input, deps));
}

/** With `fixed` ids a second save changes nothing. */
export function saveDraftTx(
  tx: Database,
  input: DraftInput,
  deps: ServiceDeps,
  fixed?: Pick<RequestDraft, 'id' | 'request_id'>,
): string {
  const account = memberAccount(tx);
  if (account === null) throw new DomainError('Войдите в аккаунт участника бригады');
  const {space, object_id, kind} = input;
  // Whatever the input says, a saved draft counts as not yet attempted and no longer held;
  // JSON.stringify drops the undefined field.
  const body = {...checkedBody(input.body), attempted: false, held: undefined};
  checkKind(kind, body);
  // Fixed ids take precedence: with them the save goes to the insert below, even if the input
  // names a draft.
  if (input.id && !fixed) return rewriteDraft(tx, input.id, kind, body, deps);

  const {id, request_id} = fixed ?? {id: deps.newId(), request_id: deps.newId()};
  // Runs before the insert, so a refused draft leaves no row.
  assertSendable({request_id, object_id, kind, body});
  const now = deps.now();
  tx.insert(teamDrafts)
    .values({
      ...{id, request_id, account, space, object_id, kind, body: JSON.stringify(body)},
      ...{status: 'draft', created_at: now, updated_at: now},
    })
    .onConflictDoNothing({target: teamDrafts.id})
    .run();
  return id;
}

function rewriteDraft(
  tx: Database,
  id: string,
  kind: RequestKind,
  body: DraftBody,
  deps: ServiceDeps,
): string {
  const row = draftRow(tx, id);
  if (row) assertFreeStanding(row);
  // A missing draft gets the same refusal as one whose status does not allow editing.
  if (!row || !isEditable(row)) throw new DomainError(RETURN_FIRST);
  if (isOnItsWay(row)) {
    throw new DomainError('Запись могла уйти на сервер. Сначала верните её в черновики');
  }
  // An unsent draft keeps its request id. A rejected or cancelled one gets a new id, since the old
  // one stands for a request that has already been settled.
  const request_id = row.status === 'draft' ? row.request_id : deps.newId();
  // The object comes from the stored row: a rewrite changes the kind and body but moves the draft
  // to no other object or space.
  assertSendable({request_id, object_id: row.object_id, kind, body});
  const anew = {status: 'draft', reject_reason: null, error: null};
  changeDraft(tx, id, {request_id, kind, body, ...anew}, deps.now());
  return id;
}

/**
 * The status stays "draft" while a send is under way, so only the attempted mark tells that the
 * server may already have the request.
 */
const isOnItsWay = (row: RequestDraft) => row.status === 'draft' && isAttempted(row);

/** The forms keep all other bounds; figures are typed freely. */
function checkedBody(body: DraftBodyInput): DraftBody {
  const {data, error} = DraftBody.safeParse(body);
  if (data) return data;
  // A path such as items, 0, qty ends in the name of the field. One faulty figure is enough for
  // the readable refusal; any other fault is thrown on as the schema's own error.
  const isFigure = error.issues.some(({path}) => path.at(-1) === 'qty' || path.at(-1) === 'price');
  throw isFigure ? new DomainError(OUT_OF_BOUNDS) : error;
}

/**
 * Catches what the body schema lets through. A quantity of 0.0004 is positive, but it is rounded
 * before the command is checked and then fails.
 */
function assertSendable(draft: Parameters<typeof command>[0]): void {
  if (!command(draft)) throw new DomainError(OUT_OF_BOUNDS);
}

function checkKind(kind: RequestKind, body: DraftBody): void {
  if (kind === 'writeoff') {
    throw new DomainError('Списание уходит владельцу только с объекта бригады');
  }
  if (kind === 'purchase') checkPurchase(body);
  else checkWork(body);
  // Lines without a ref drop out here, so two new materials may share a name.
  const refs = body.items.flatMap(({ref}) => ref ?? []);
  if (new Set(refs).size < refs.length) throw new DomainError('Одна позиция указана дважды');
}

/**
 * A purchase for the customer needs no prices, and any that are given count as 0 in the total.
 */
function checkPurchase({items, customer}: DraftBody): void {
  for (const {ref, name, unit, price} of items) {
    if (!ref && !(name && unit)) {
      throw new DomainError('Укажите материал из списка или название и единицу нового');
    }
    if (!customer && price === undefined) throw new DomainError('Укажите цену из своего документа');
  }
  // What the owner's books could not hold would only come back refused.
  totalToStore(items.map(({qty, price = 0}) => ({qty, price: customer ? 0 : price})));
}

/**
 * Comparing with undefined refuses a price of 0 as well.
 */
function checkWork({items, customer, paid_by}: DraftBody): void {
  if (
    customer ||
    paid_by !== 'owner' ||
    items.some(({ref, price}) => !ref || price !== undefined)
  ) {
    throw new DomainError('Работа - только из прайса объекта и объём');
  }
}

export function deleteDraft(db: Database, id: string): void {
  const row = draftRow(db, id);
  if (!row) return;
  assertFreeStanding(row);
  // A draft whose send has started is held back like a pending one, since deleting it would lose
  // track of a request that may have arrived.
  if (row.status === 'pending' || row.status === 'approved' || isOnItsWay(row)) {
    throw new DomainError(RETURN_FIRST);
  }
  removeDraft(db, id);
}

/** The way out for a draft that the server has refused. */
export function deleteDraftLocally(db: Database, id: string): void {
  const row = draftRow(db, id);
  if (!row) return;
  assertFreeStanding(row);
  // The attempted mark is not consulted here: with an error noted, even a draft whose send had
  // started may go.
  if (row.status !== 'draft' || !row.error) {
    throw new DomainError('Удалить локально можно только неотправленную запись с ошибкой');
  }
  removeDraft(db, id);
}

/**
 * Only the error is cleared; the request id and the attempted mark stay, so the next send repeats
 * the same request.
 */
export function retryDraft(db: Database, id: string): void {
  changeRow(db, teamDrafts, id, {error: null});
}
