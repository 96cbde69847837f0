import {and, eq, inArray, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import {writeoffs} from '#/db/schema/ledger';
import {teamInbox} from '#/db/schema/team';
import type {Quantity} from '#/domain';
import {formatDate, namesakeKey, totalQty} from '#/domain';
import {recordOrigins} from '#/ledger/crews/origins';
import {getObject} from '#/ledger/objects/objects';
import {freeOwn} from '#/ledger/stock/places';
import {boughtByCrews} from '#/reports/lines/lying-material';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {viewsWhere} from '#/team/owner/inbox/stored-requests';
import {appliedGen} from './journal';
import {knownChoices} from './known-choices';
import type {PlacedRequest} from './request-terms';
import {entersBooks, materialLines, takesWhatThereIs} from './request-terms';

/** A crew has used what the owner's books don't have. */
export class MaterialLacking extends DomainError {
  constructor(
    message: string,
    /** The request that brings it, once it is accepted. */
    readonly purchaseId?: string,
  ) {
    super(message);
  }
}

/**
 * The crew's own purchase of the material, which is not in the books yet. Whoever entered it by hand
 * would have it twice.
 */
export function waitingPurchase(
  db: Database,
  use: PlacedRequest,
  material: {id?: string; name: string; unit: string},
): {id: string; advice: string} | null {
  const {object_id, kind, status} = teamInbox;
  const {object_id: place, member_id} = use;
  const mayWait = inArray(status, ['pending', 'approved']);
  function brings(request: OwnerRequest): boolean {
    const meant = knownChoices(db, request);
    return materialLines(request).some(({key, ref, name, unit}) => {
      const card = ref ?? meant[key]?.existing;
      const named = {name: name ?? '', unit: unit ?? ''};
      return card ? card === material.id : namesakeKey(named) === namesakeKey(material);
    });
  }
  // Until the owner has decided on it, he may yet agree to repay it.
  const mayEnter = (request: OwnerRequest) =>
    entersBooks(request.status === 'pending' ? {...request, consent: true} : request);
  const isHere = (request: OwnerRequest) => request.object_id === place;
  const where = takesWhatThereIs(use) ? eq(object_id, place) : undefined;
  const waiting = viewsWhere(db, and(where, eq(kind, 'purchase'), mayWait)).filter(
    request => mayEnter(request) && appliedGen(db, request.id) === null && brings(request),
  );
  // A crew takes what it has left to its next object.
  const purchase = waiting.find(isHere) ?? waiting.find(request => request.member_id === member_id);
  if (!purchase) return null;
  const day = purchase.date ? ` от ${formatDate(purchase.date)}` : '';
  const other = isHere(purchase) ? null : getObject(db, purchase.object_id ?? '');
  const at = other ? ` на объект «${other.name}»` : '';
  return {id: purchase.id, advice: `Он в закупке бригады${day}${at} - примите и её`};
}

/** What the owner writes off of a crew's purchase stays on the crew's phone, which then writes it off once more. */
export function usedByOwner(
  db: Database,
  {object_id}: PlacedRequest,
  material_id: string,
  lacking: Quantity,
): string | null {
  const isBought = boughtByCrews(db, object_id, [{material_id}]).length > 0;
  if (!isBought || freeOwn(db, material_id, null) > 0) return null;
  const {id, output_id, qty, deleted_at} = writeoffs;
  const isHere = and(eq(writeoffs.object_id, object_id), eq(writeoffs.material_id, material_id));
  const used = db
    .select({id, output_id, qty})
    .from(writeoffs)
    .where(and(isHere, isNull(deleted_at)))
    .all();
  const recordOf = (line: (typeof used)[number]) => line.output_id ?? line.id;
  const origins = recordOrigins(db, used.map(recordOf));
  return totalQty(used.filter(line => !origins.has(recordOf(line)))) >= lacking
    ? 'Купленное бригадой списывали и вы: отмените приёмку, и пусть она исправит количество'
    : null;
}
