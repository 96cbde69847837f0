import {and, eq, inArray} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import {teamInbox} from '#/db/schema/team';
import {formatDate, namesakeKey} from '#/domain';
import {getObject} from '#/ledger/objects/objects';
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
