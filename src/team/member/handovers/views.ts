/*
 * Applies the server's records of handovers and returns to this phone's rows and stock. newsAmong
 * filters a page cheaply, and applyMemberHandover then decides again on the full row, picks one
 * change and runs it. A give updates its row and enters the stock when received; a known return
 * follows the owner's decision; an unknown accepted return is material that the owner took back
 * himself. The marks applied_at and restored_at tell whether the stock has moved, so a repeated
 * record doesn't move it twice.
 */
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {isOneOf} from '#/db/one-of';
import {brigadeHandovers, brigadeReturns} from '#/db/schema/team';
import {mapById} from '#/domain';
import {closeBuyByHandover} from '#/ledger/buying/served-wishes';
import {isBrigadeObject} from '#/ledger/crews/links';
import type {MemberHandover, MemberReturn} from '#/ledger/crews/member-handovers';
import {memberHandover, memberReturn} from '#/ledger/crews/member-handovers';
import type {MemberHandover as HandoverView} from '#/server/formats/team/handovers';
import {withoutCapture} from '#/sync/capture/state';
import {brigadeObjectId} from '#/team/member/mirror/materialize';
import {inBrackets, linesText, mirrorLines, moveLines} from './given-materials';
import {changeReturn, putBack} from './returns';

function isNewsOfGive(view: HandoverView, row?: Pick<MemberHandover, 'rev' | 'applied_at'>) {
  // A give that is stored as received but never entered the stock stays news at the same rev, so a
  // later pass can finish it.
  return !row || row.rev < view.rev || (view.status === 'received' && !row.applied_at);
}

function isNewsOfReturn(view: HandoverView, row?: Pick<MemberReturn, 'rev' | 'status'>) {
  // A return with no row here matters only when accepted, as only then has material left the
  // object.
  if (!row) return view.status === 'accepted';
  // At an equal rev another status is news too: the phone may hold a return as rejected while the
  // server has it as sent.
  return row.rev < view.rev || (row.rev === view.rev && row.status !== view.status);
}

/** Two queries for a page, of which most passes find nothing to apply. */
export function newsAmong(db: Database, views: readonly HandoverView[]): HandoverView[] {
  const ids = views.map(view => view.id);
  const [give, back] = [brigadeHandovers, brigadeReturns];
  const giveRows = db.select({id: give.id, rev: give.rev, applied_at: give.applied_at}).from(give);
  const returnRows = db.select({id: back.id, rev: back.rev, status: back.status}).from(back);
  const gives = mapById(giveRows.where(isOneOf(give.id, ids)).all());
  const returns = mapById(returnRows.where(isOneOf(back.id, ids)).all());
  // This looks at rev and status only; the space and the object are checked when the view is
  // applied.
  return views.filter(view =>
    view.kind === 'give'
      ? isNewsOfGive(view, gives.get(view.id))
      : isNewsOfReturn(view, returns.get(view.id)),
  );
}

/** Takes the server's record into the rows and the stock. Part of the caller's transaction. */
export function applyMemberHandover(db: Database, view: HandoverView, deps: ServiceDeps): boolean {
  // The decision is made before anything is written, so a view that is no news gives false and
  // leaves the database untouched.
  const apply = changeFor(db, view, deps);
  if (apply) withoutCapture(db, apply);
  return apply !== null;
}

function changeFor(db: Database, view: HandoverView, deps: ServiceDeps): (() => void) | null {
  const objectId = brigadeObjectId(view.space_id, view.object_id);
  if (view.kind === 'give') {
    const row = memberHandover(db, view.id);
    if (isOfAnother(view, row)) return null;
    // A give for an object that isn't a crew's on this phone is passed over. No row is stored, so
    // it is still news when the object appears.
    const applies = isNewsOfGive(view, row) && isBrigadeObject(db, objectId);
    return applies ? () => applyGive(db, view, row, objectId, deps) : null;
  }
  const row = memberReturn(db, view.id);
  if (isOfAnother(view, row) || !isNewsOfReturn(view, row)) return null;
  // A known return is settled on the object kept in its row, so no object check is needed.
  if (row) return () => applyReturnStatus(db, view, row, deps);
  return isBrigadeObject(db, objectId) ? () => applyTakeBack(db, view, objectId, deps) : null;
}

/** Phones make the ids, and one owner's must not reach another's material. */
function isOfAnother(view: HandoverView, row: {space: string} | undefined): boolean {
  return row !== undefined && row.space !== view.space_id;
}

function applyGive(
  db: Database,
  view: HandoverView,
  row: MemberHandover | undefined,
  object_id: string,
  deps: ServiceDeps,
): void {
  const {id, space_id: space, rev, status, created_at} = view;
  const now = deps.now();
  // The cards must exist before applyReceived moves stock by their ids.
  const lines = mirrorLines(db, view, now);
  const columns = {
    ...{space, object_id, rev, status},
    lines: JSON.stringify(lines),
    note: view.note ?? null,
    member_note: view.member_note ?? null,
    reason: view.reject_reason ?? null,
    received_at: view.received_at ?? null,
    notice: giveNotice(view, row),
    updated_at: now,
  };
  db.insert(brigadeHandovers)
    .values({id, created_at, ...columns})
    .onConflictDoUpdate({target: brigadeHandovers.id, set: columns})
    .run();
  // The row is read again because the one passed in is the state before the upsert, or missing for
  // a new give.
  if (status === 'received') applyReceived(db, memberHandover(db, id)!, deps);
}

/** Takes a received handover into the object's stock, once. */
export function applyReceived(db: Database, row: MemberHandover, deps: ServiceDeps): void {
  // This mark is what makes it once: it must be written in the same transaction as the stock move,
  // or a retry would add the material again.
  if (row.applied_at) return;
  const now = deps.now();
  moveLines(db, row.object_id, row.parsed, 'in', deps);
  // Receiving 20 m brings an awaited 50 m on the buying list down to 30.
  closeBuyByHandover(db, row.object_id, row.parsed, deps);
  changeRow(db, brigadeHandovers, row.id, {applied_at: now, notice: null, updated_at: now});
}

function giveNotice(view: HandoverView, row: MemberHandover | undefined): string | null {
  const summary = linesText(view.lines);
  if (view.status === 'cancelled') {
    // The member never saw this give, or has been told of the cancel already.
    if (!row || row.status === 'cancelled') return null;
    return `Заказчик отменил передачу: ${summary}${inBrackets(view.reject_reason)}`;
  }
  // A known give keeps its notice as it stands, so a null one is not filled again by a new rev.
  if (row) return row.notice;
  if (view.status !== 'sent') return null;
  return `Заказчик передал материал: ${summary} - отметьте «Получил»`;
}

function applyReturnStatus(db: Database, view: HandoverView, row: MemberReturn, deps: ServiceDeps) {
  const {status, rev, reject_reason: reason = null} = view;
  const changes: Partial<MemberReturn> = {status, rev, reason, error: null};
  if (status !== 'rejected' && row.restored_at) {
    // It was put back after a refusal, and yet an earlier post got through.
    moveLines(db, row.object_id, row.parsed, 'out', deps);
    Object.assign(changes, {restored_at: null, notice: null});
  }
  // With 15 of 40 on the way back, 25 lie there, and a rejection makes it 40 again. If the phone
  // had put them back already, only the row changes.
  if (status === 'rejected' && !row.restored_at) {
    putBack(db, row, `Заказчик не получил возврат${inBrackets(reason)}`, deps);
  } else if (status === 'accepted' && row.status !== 'accepted') {
    changes.notice = 'Заказчик принял возврат';
  }
  // This comes after putBack and has no restored_at or notice in that case, so what putBack wrote
  // stays.
  changeReturn(db, row.id, changes, deps.now());
}

/** What the owner has taken back leaves the object, even before the gives further down the list arrive. */
function applyTakeBack(db: Database, view: HandoverView, object_id: string, deps: ServiceDeps) {
  const {id, space_id: space, status, rev, note, created_at} = view;
  const now = deps.now();
  const lines = mirrorLines(db, view, now);
  // Only a view without a row gets here, so the stock goes down once and the plain insert meets no
  // existing id.
  moveLines(db, object_id, lines, 'out', deps);
  db.insert(brigadeReturns)
    .values({
      ...{id, space, object_id, status, rev, note, created_at},
      lines: JSON.stringify(lines),
      attempted: 1,
      notice: `Заказчик забрал материал: ${linesText(view.lines)}`,
      updated_at: now,
    })
    .run();
}
