/*
 * Attaches photos to outputs and purchases and detaches them, on behalf of cabinet commands. Both
 * handlers first make sure that the record can still be changed, then write the photo's row and
 * return refs to the rows concerned. Detaching only stamps deleted_at, so queries for present
 * photos must filter on it. A purchase also names one main photo in its own row, and both handlers
 * keep that in step with the photo rows; outputs have no such field.
 */
import {and, asc, count, eq, isNull, max} from 'drizzle-orm';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import {stamp} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {outputPhotos, purchasePhotos, purchases} from '#/db/schema/ledger';
import {assertBrigadeRecordChangeable} from '#/ledger/crews/guards';
import type {Handler} from './handler';
import {ref} from './handler';
import type {Payloads} from './payloads';
import {assertUncorrected, found, recordSeen} from './seen';

const PHOTOS_MAX = 20;

const PHOTOS = {
  outputs: {kind: 'output', table: outputPhotos, record: outputPhotos.output_id},
  purchases: {kind: 'purchase', table: purchasePhotos, record: purchasePhotos.purchase_id},
} as const;

/** Refuses a record that can't take another photo; gives its present id and how many it has. */
export function attachCheck(db: Database, {entity, record_id}: Payloads['attach_photo']) {
  const {kind, table, record} = PHOTOS[entity];
  // The id that comes back may differ from the one in the payload, so the steps below and the
  // callers use this one.
  const id = recordSeen(db, kind, record_id);
  assertBrigadeRecordChangeable(db, entity, id);
  const isIts = and(eq(record, id), isNull(table.deleted_at));
  const attached = db.select({count: count()}).from(table).where(isIts).get()!.count;
  // With 19 photos the twentieth still passes; with 20 the command is refused.
  if (attached >= PHOTOS_MAX) {
    throw new DomainError(`У записи уже ${PHOTOS_MAX} вложений - лишние удалите в приложении`);
  }
  return {id, attached};
}

const ofPurchase = (id: string) =>
  and(eq(purchasePhotos.purchase_id, id), isNull(purchasePhotos.deleted_at));

function mainPhotoOf(db: Database, purchaseId: string): string | null {
  const main = db.select({uri: purchases.photo_uri}).from(purchases);
  return main.where(eq(purchases.id, purchaseId)).get()!.uri;
}

/**
 * Writes both columns together: no_document is true exactly when there is no photo.
 */
function setMainPhoto(tx: Database, purchaseId: string, uri: string | null, now: string): void {
  const photo = {photo_uri: uri, no_document: uri === null};
  changeRow(tx, purchases, purchaseId, {...photo, updated_at: now});
}

export const attachPhoto: Handler<'attach_photo'> = (tx, payload, deps, {file}) => {
  const uri = found(file, 'Вложение с ПК не скачалось');
  const {id, attached} = attachCheck(tx, payload);
  const {entity} = payload;
  const photo = {...stamp(deps), uri};
  if (entity === 'outputs') {
    tx.insert(outputPhotos)
      .values({...photo, output_id: id})
      .run();
    return [ref('output_photos', photo.id), ref(entity, id)];
  }
  const main = mainPhotoOf(tx, id);
  // Null when the purchase has no live rows, since max runs over nothing.
  const last = tx.select({position: max(purchasePhotos.position)}).from(purchasePhotos);
  const {position} = last.where(ofPurchase(id)).get()!;
  // Purchases of early versions name their one photo themselves; beside another it needs a row.
  const former = attached === 0 && main ? [{...stamp(deps), uri: main, position: 0}] : [];
  // A main photo without a row takes position 0 and the new one 1; with neither, the new one gets
  // 0. If the last live row is at 3, the new one gets 4.
  const rows = [...former, {...photo, position: position === null ? former.length : position + 1}];
  tx.insert(purchasePhotos)
    .values(rows.map(row => ({...row, purchase_id: id})))
    .run();
  if (!main) setMainPhoto(tx, id, uri, photo.created_at);
  return [...rows.map(row => ref('purchase_photos', row.id)), ref(entity, id)];
};

/**
 * Must run after the removed row is stamped, because it picks from the live rows. The main photo
 * changes if it was the removed one, or if none are left.
 */
function renewMainPhoto(tx: Database, purchaseId: string, removed: string, now: string): void {
  const [next] = tx
    .select({uri: purchasePhotos.uri})
    .from(purchasePhotos)
    .where(ofPurchase(purchaseId))
    .orderBy(asc(purchasePhotos.position), asc(purchasePhotos.created_at))
    .all();
  if (!next || mainPhotoOf(tx, purchaseId) === removed)
    setMainPhoto(tx, purchaseId, next?.uri ?? null, now);
}

/** The file stays on the phone. */
export const detachPhoto: Handler<'detach_photo'> = (tx, {entity, photo_id}, deps) => {
  const {kind, table, record} = PHOTOS[entity];
  const isIt = eq(table.id, photo_id);
  const {uri, deleted_at} = table;
  const photo = tx.select({record, uri, deleted_at}).from(table).where(isIt).get();
  // A correction of the record gives its photos new rows: those that went so are no deleted ones.
  if (photo) assertUncorrected(tx, kind, photo.record);
  // A photo that never existed and one already deleted get the same refusal.
  const attached = found(photo?.deleted_at ? null : photo, 'Вложение уже удалено');
  assertBrigadeRecordChangeable(tx, entity, attached.record);
  const now = deps.now();
  tx.update(table).set({deleted_at: now, updated_at: now}).where(isIt).run();
  if (entity === 'purchases') renewMainPhoto(tx, attached.record, attached.uri, now);
  return [ref(entity === 'outputs' ? 'output_photos' : 'purchase_photos', photo_id)];
};
