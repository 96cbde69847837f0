/*
 * Lets the member send material back to the owner, and keeps the rows of those returns.
 * createReturn checks the lines, takes them off the object and leaves a queued row in one
 * transaction. outgoingReturns lists such rows for sending, and changeReturn records what became
 * of them. If a return is refused, putBack undoes the stock move from the lines kept in the row.
 */
import {and, asc, eq} from 'drizzle-orm';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {stamp} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {immediately} from '#/db/immediately';
import {brigadeLinks, brigadeReturns} from '#/db/schema/team';
import {storageOrder} from '#/db/storage-order';
import type {MaterialQty, Quantity} from '#/domain';
import {qtyWithUnit, roundQty} from '#/domain';
import {memberAccount} from '#/ledger/crews/joined-crews';
import type {BrigadeLink} from '#/ledger/crews/links';
import {brigadeLink, isActiveLink} from '#/ledger/crews/links';
import type {HandoverLine, MemberReturn} from '#/ledger/crews/member-handovers';
import {qtyToStore} from '#/ledger/limits';
import {materialForRevert} from '#/ledger/stock/materials';
import {placeQty} from '#/ledger/stock/places';
import {cut} from '#/server/client/team/team-call';
import {HANDOVER_LINES_MAX} from '#/server/formats/team/handovers';
import {brigadeMaterialRemote, moveLines} from './given-materials';

/**
 * The material ids are this phone's; checkLine finds the owner's id for each.
 */
export interface ReturnInput {
  object_id: string;
  lines: readonly MaterialQty[];
  note?: string | null;
}

export function returnable(db: Database, objectId: string, materialId: string): Quantity {
  // A negative balance counts as zero, so nothing can be returned from it.
  return roundQty(Math.max(0, placeQty(db, materialId, objectId).customer));
}

/** The material leaves the object at once; the next pass tells the server. */
export function createReturn(db: Database, input: ReturnInput, deps: ServiceDeps): string {
  const {object_id} = input;
  // The checks, the stock move and the insert stand or fall together, so a refused return leaves
  // no trace.
  return immediately(db, tx => {
    const link = brigadeLink(tx, object_id);
    if (!link || !isActiveLink(link)) {
      throw new DomainError('Вернуть можно с объекта бригады, пока доступ открыт');
    }
    if (input.lines.length === 0 || input.lines.length > HANDOVER_LINES_MAX) {
      throw new DomainError(`Возврат: от 1 до ${HANDOVER_LINES_MAX} позиций`);
    }
    // Each line is checked before the first one moves, against the stock as it was before this
    // return.
    const lines = input.lines.map(line => checkLine(tx, link, line));
    const row = {...stamp(deps), space: link.space, object_id, status: 'queued'};
    moveLines(tx, object_id, lines, 'out', deps);
    // A note that is empty or only blanks is stored as null.
    const note = cut(input.note?.trim() ?? '') || null;
    tx.insert(brigadeReturns)
      .values({...row, lines: JSON.stringify(lines), note})
      .run();
    return row.id;
  });
}

function checkLine(db: Database, link: BrigadeLink, line: MaterialQty): HandoverLine {
  const {material_id} = line;
  const remote = brigadeMaterialRemote(db, material_id);
  // The member's own material has no remote row and fails here too, as does one from another
  // owner's space.
  if (remote?.space !== link.space) {
    throw new DomainError('Вернуть можно только материал от заказчика');
  }
  // Rounding comes before both checks: 0.0004 becomes 0 and is refused as not above zero, and
  // 5.001 stays above a limit of 5.
  const qty = roundQty(line.qty);
  if (!(qty > 0)) throw new DomainError('Количество возврата должно быть больше нуля');
  const {name, unit} = materialForRevert(db, material_id);
  const limit = returnable(db, link.object_id, material_id);
  if (qty > limit) {
    throw new DomainError(
      `Вернуть «${name}» можно не больше ${qtyWithUnit(limit, unit)} - столько на объекте`,
    );
  }
  return {material_id, remote_id: remote.remote_id, name, unit, qty: qtyToStore(qty)};
}

/** Oldest first, each with the owner's id of its object. Another account's wait for that account. */
export function outgoingReturns(db: Database): {id: string; owner_object_id: string}[] {
  const {id, object_id, status, created_at} = brigadeReturns;
  // With no account there is no one to send for, so the rows stay queued.
  const account = memberAccount(db);
  if (account === null) return [];
  // A revoked link still counts here: its return is posted, and the server's refusal brings the
  // material back.
  return db
    .select({id, owner_object_id: brigadeLinks.owner_object_id})
    .from(brigadeReturns)
    .innerJoin(brigadeLinks, eq(brigadeLinks.object_id, object_id))
    .where(and(eq(status, 'queued'), eq(brigadeLinks.account, account)))
    .orderBy(asc(created_at), storageOrder(brigadeReturns))
    .all();
}

export function changeReturn(
  db: Database,
  id: string,
  changes: Partial<typeof brigadeReturns.$inferInsert>,
  now: string,
): void {
  changeRow(db, brigadeReturns, id, {...changes, updated_at: now});
}

/** A refused return lies on the object again, and its notice says why. */
export function putBack(
  db: Database,
  refused: MemberReturn,
  why: string,
  deps: ServiceDeps,
  advice = '',
): void {
  const now = deps.now();
  // The lines go back exactly as they were taken off. A second call would add them again, so
  // callers first make sure that the return is not restored yet.
  moveLines(db, refused.object_id, refused.parsed, 'in', deps);
  const notice = `${why} - материал снова на объекте${advice}`;
  // The status is left to the caller, who knows whether the server or the owner refused.
  changeReturn(db, refused.id, {restored_at: now, notice}, now);
}
