import {and, eq, inArray} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import {teamInbox} from '#/db/schema/team';
import {formatDate, namesakeKey} from '#/domain';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {viewsWhere} from '#/team/owner/inbox/stored-requests';
import {appliedGen} from './journal';
import {entersBooks, itemLines} from './request-terms';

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
  objectId: string,
  material: {id?: string; name: string; unit: string},
): {id: string; advice: string} | null {
  const {object_id, kind, status} = teamInbox;
  const mayWait = inArray(status, ['pending', 'approved']);
  const brings = (request: OwnerRequest) =>
    itemLines(request).some(({ref, name, unit}) => {
      const named = {name: name ?? '', unit: unit ?? ''};
      return ref ? ref === material.id : namesakeKey(named) === namesakeKey(material);
    });
  // Until the owner has decided on it, he may yet agree to repay it.
  const mayEnter = (request: OwnerRequest) =>
    entersBooks(request.status === 'pending' ? {...request, consent: true} : request);
  const purchase = viewsWhere(db, and(eq(object_id, objectId), eq(kind, 'purchase'), mayWait)).find(
    request => mayEnter(request) && appliedGen(db, request.id) === null && brings(request),
  );
  if (!purchase) return null;
  const day = purchase.date ? ` от ${formatDate(purchase.date)}` : '';
  return {id: purchase.id, advice: `Он в закупке бригады${day} - сначала примите её`};
}
