import {and, asc, count, eq, isNull, max} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {stamp} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {outputPhotos, purchasePhotos, purchases} from '#/db/schema/ledger';
import {assertBrigadeRecordChangeable} from '#/ledger/crews/guards';
import type {Handler} from './handler';
import {ref} from './handler';
import type {Payloads} from './payloads';
import {assertUncorrected, found, liveRow, recordSeen} from './seen';

const PHOTOS_MAX = 20;

const PHOTO_GONE = 'Вложение уже удалено';

interface Attached {
  id: string;
  /** The main photo of a purchase. */
  photoUri: string | null;
  /** Of the live photo rows, as is the highest position. */
  count: number;
  pos: number | null;
}

const ofPurchase = (id: string) =>
  and(eq(purchasePhotos.purchase_id, id), isNull(purchasePhotos.deleted_at));

function attachedToOutput(db: Database, id: string): Attached {
  const isIts = and(eq(outputPhotos.output_id, id), isNull(outputPhotos.deleted_at));
  const [photos] = db.select({count: count()}).from(outputPhotos).where(isIts).all();
  return {id, photoUri: null, pos: null, ...photos!};
}

function photoUriOf(db: Database, purchaseId: string): string | null {
  const uri = db.select({uri: purchases.photo_uri}).from(purchases);
  return uri.where(eq(purchases.id, purchaseId)).all()[0]!.uri;
}

function attachedToPurchase(db: Database, id: string): Attached {
  const photoUri = photoUriOf(db, id);
  const columns = {count: count(), pos: max(purchasePhotos.position)};
  const [photos] = db.select(columns).from(purchasePhotos).where(ofPurchase(id)).all();
  return {id, photoUri, ...photos!};
}

/** Refuses a record that can't take another photo. */
export function attachCheck(db: Database, {entity, record_id}: Payloads['attach_photo']): Attached {
  const attached =
    entity === 'outputs'
      ? attachedToOutput(db, recordSeen(db, 'output', record_id))
      : attachedToPurchase(db, recordSeen(db, 'purchase', record_id));
  assertBrigadeRecordChangeable(db, entity, attached.id);
  if (attached.count >= PHOTOS_MAX) {
    throw new DomainError(`У записи уже ${PHOTOS_MAX} вложений - лишние удалите в приложении`);
  }
  return attached;
}

function setMainPhoto(tx: Database, purchaseId: string, uri: string | null, now: string): void {
  tx.update(purchases)
    .set({photo_uri: uri, no_document: uri === null, updated_at: now})
    .where(eq(purchases.id, purchaseId))
    .run();
}

export const attachPhoto: Handler<'attach_photo'> = (tx, payload, deps, {file}) => {
  const uri = found(file, 'Вложение с ПК не скачалось');
  const {id, photoUri, count, pos} = attachCheck(tx, payload);
  const {entity} = payload;
  const photo = {...stamp(deps), uri};
  if (entity === 'outputs') {
    tx.insert(outputPhotos)
      .values({...photo, output_id: id})
      .run();
    return [ref('output_photos', photo.id), ref(entity, id)];
  }
  // Purchases of early versions name their one photo themselves; beside another it needs a row.
  const former = count === 0 && photoUri ? [{...stamp(deps), uri: photoUri, position: 0}] : [];
  const rows = [...former, {...photo, position: pos === null ? former.length : pos + 1}];
  tx.insert(purchasePhotos)
    .values(rows.map(row => ({...row, purchase_id: id})))
    .run();
  if (!photoUri) setMainPhoto(tx, id, uri, photo.created_at);
  return [...rows.map(row => ref('purchase_photos', row.id)), ref(entity, id)];
};

function retirePhoto(
  tx: Database,
  table: typeof outputPhotos | typeof purchasePhotos,
  id: string,
  deps: ServiceDeps,
): void {
  const now = deps.now();
  tx.update(table).set({deleted_at: now, updated_at: now}).where(eq(table.id, id)).run();
}

function renewMainPhoto(tx: Database, purchaseId: string, removed: string, now: string): void {
  const [next] = tx
    .select({uri: purchasePhotos.uri})
    .from(purchasePhotos)
    .where(ofPurchase(purchaseId))
    .orderBy(asc(purchasePhotos.position), asc(purchasePhotos.created_at))
    .all();
  if (!next || photoUriOf(tx, purchaseId) === removed)
    setMainPhoto(tx, purchaseId, next?.uri ?? null, now);
}

/** A correction of the record gives its photos new rows: those that went so are no deleted ones. */
function assertNotRenewed(tx: Database, {entity, photo_id}: Payloads['detach_photo']): void {
  const photos =
    entity === 'outputs'
      ? tx
          .select({record: outputPhotos.output_id})
          .from(outputPhotos)
          .where(eq(outputPhotos.id, photo_id))
      : tx
          .select({record: purchasePhotos.purchase_id})
          .from(purchasePhotos)
          .where(eq(purchasePhotos.id, photo_id));
  for (const {record} of photos.all()) {
    assertUncorrected(tx, entity === 'outputs' ? 'output' : 'purchase', record);
  }
}

/** The file stays on the phone. */
export const detachPhoto: Handler<'detach_photo'> = (tx, payload, deps) => {
  const {entity, photo_id} = payload;
  assertNotRenewed(tx, payload);
  if (entity === 'outputs') {
    const {output_id} = liveRow(tx, outputPhotos, photo_id, PHOTO_GONE);
    assertBrigadeRecordChangeable(tx, entity, output_id);
    retirePhoto(tx, outputPhotos, photo_id, deps);
    return [ref('output_photos', photo_id)];
  }
  const {purchase_id, uri} = liveRow(tx, purchasePhotos, photo_id, PHOTO_GONE);
  assertBrigadeRecordChangeable(tx, entity, purchase_id);
  retirePhoto(tx, purchasePhotos, photo_id, deps);
  renewMainPhoto(tx, purchase_id, uri, deps.now());
  return [ref('purchase_photos', photo_id)];
};
