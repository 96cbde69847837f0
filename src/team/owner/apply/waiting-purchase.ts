import {and, eq, inArray} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import {teamInbox} from '#/db/schema/team';
import {formatDate, namesakeKey} from '#/domain';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {viewsWhere} from '#/team/owner/inbox/stored-requests';
import {appliedGen} from './journal';
import {entersBooks, itemLines} from './request-terms';

/** What a crew has used comes with a purchase of its own, which the owner has yet to accept. */
export class PurchaseFirst extends DomainError {
  constructor(
    readonly purchaseId: string,
    message: string,
  ) {
    super(message);
  }
}

/** To enter by hand what such a purchase brings would double it. */
export function assertNoPurchaseWaits(
  db: Database,
  objectId: string,
  material: {id?: string; name: string; unit: string},
  lack: string,
): void {
  const {object_id, kind, status} = teamInbox;
  const mayWait = inArray(status, ['pending', 'approved']);
  const brings = (request: OwnerRequest) =>
    itemLines(request).some(({ref, name, unit}) =>
      ref
        ? ref === material.id
        : namesakeKey({name: name ?? '', unit: unit ?? ''}) === namesakeKey(material),
    );
  const purchase = viewsWhere(db, and(eq(object_id, objectId), eq(kind, 'purchase'), mayWait)).find(
    request => entersBooks(request) && appliedGen(db, request.id) === null && brings(request),
  );
  if (!purchase) return;
  const day = purchase.date ? ` от ${formatDate(purchase.date)}` : '';
  throw new PurchaseFirst(
    purchase.id,
    `${lack}. Сначала примите закупку бригады${day} - этот материал в ней`,
  );
}
