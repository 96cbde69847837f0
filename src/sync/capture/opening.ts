import {and, asc, eq, isNull, notExists, sql} from 'drizzle-orm';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {inBulk} from '#/db/immediately';
import {materialStock, objects} from '#/db/schema/ledger';
import {brigadeLinks} from '#/db/schema/team';
import {storageOrder} from '#/db/storage-order';
import {sha256Hex} from '#/domain/sha256';
import type {Pause} from '#/domain/waiting/pause';
import {giveWay} from '#/domain/waiting/pause';
import {isBrigadeObject} from '#/ledger/crews/links';
import {setObjectOpener} from '#/ledger/crews/sharing';
import {RecordId, TEAM_UUID} from '#/server/formats/team-records';
import {DICTIONARIES, OBJECT_TABLES} from './entity-order';
import {hasSharedObjects, readTeamState} from './state';
import {BUMP, dropUnsent, ofObject, quote, retractRows, touchRows} from './statements';
import {armCapture} from './triggers';

type Clock = Pick<ServiceDeps, 'now'>;

let autoOpen = false;

/** On while the signed-in account has a team identity: new objects are then opened as they are made. */
export function setTeamAutoOpen(on: boolean): void {
  autoOpen = on;
  setObjectOpener(on ? openForTeamTx : null);
}

export function teamAutoOpenEnabled(): boolean {
  return autoOpen;
}

function isOpen(tx: Database, objectId: string): boolean {
  const object = tx
    .select({shared_at: objects.shared_at})
    .from(objects)
    .where(and(eq(objects.id, RecordId.parse(objectId)), isNull(objects.deleted_at)))
    .get();
  if (!object) throw new DomainError('Объект не найден');
  return object.shared_at !== null;
}

function requireCapture(tx: Database): void {
  if (readTeamState(tx).suppressed) {
    throw new DomainError('Идёт приём данных с сервера. Повторите через минуту.');
  }
}

/** False when it was open already, and for another owner's object, which is not ours to send. */
export function openForTeamTx(tx: Database, objectId: string, clock: Clock): boolean {
  if (isOpen(tx, objectId) || isBrigadeObject(tx, objectId)) return false;
  requireCapture(tx);
  if (!armCapture(tx)) {
    throw new DomainError('Очередь бригады не готова. Перезапустите приложение.');
  }
  openWithRows(tx, objectId, clock);
  return true;
}

/** Also for a restored object whose deletion the server hasn't heard of. */
export function openWithRows(tx: Database, objectId: string, clock: Clock): void {
  renewStockIds(tx, objectId);
  changeRow(tx, objects, objectId, {shared_at: clock.now()});
  touchObjectRows(tx, objectId);
}

export function openForTeam(db: Database, objectId: string, clock: Clock): boolean {
  return inBulk(db, tx => openForTeamTx(tx, objectId, clock));
}

/** Captures all rows of the object, deleted ones too. */
function touchObjectRows(tx: Database, objectId: string): void {
  for (const entity of OBJECT_TABLES) {
    tx.run(sql.raw(touchRows(entity, ofObject(entity, quote(entity), objectId))));
  }
  // A purchase may bring what was wanted on another object, whose item couldn't name it till now.
  const brought = `SELECT p.id FROM purchases p WHERE ${ofObject('purchases', 'p', objectId)}`;
  tx.run(sql.raw(touchRows('buy_items', `done_purchase_id IN (${brought})`)));
}

/**
 * A migration gave stock rows ids that are no UUIDs; nothing refers to them. The new id comes from
 * the place, so that a restored copy meets its own rows on the server and not their doubles.
 */
function renewStockIds(tx: Database, objectId: string): void {
  const {id, material_id, object_id} = materialStock;
  const rows = tx.select({id, material_id}).from(materialStock).where(eq(object_id, objectId));
  for (const row of rows.all().filter(row => !TEAM_UUID.test(row.id))) {
    const digest = sha256Hex(`${objectId}:${row.material_id}`);
    const uuid = digest.replace(/^(.{8})(.{4})(.{3})(.{3})(.{12}).*/, '$1-$2-8$3-8$4-$5');
    changeRow(tx, materialStock, row.id, {id: uuid});
  }
}

/** Oldest first. */
export function unsharedObjectIds(db: Database): string[] {
  const link = db.select().from(brigadeLinks).where(eq(brigadeLinks.object_id, objects.id));
  return db
    .select({id: objects.id})
    .from(objects)
    .where(and(isNull(objects.deleted_at), isNull(objects.shared_at), notExists(link)))
    .orderBy(asc(objects.created_at), storageOrder(objects))
    .all()
    .map(({id}) => id);
}

/** An object that can't be opened keeps no other out; the first failure is raised at the end. */
export async function openAllForTeam(
  db: Database,
  clock: Clock,
  pause: Pause = giveWay,
): Promise<number> {
  const failures: unknown[] = [];
  let opened = 0;
  for (const id of unsharedObjectIds(db)) {
    try {
      if (openForTeam(db, id, clock)) opened++;
    } catch (error) {
      failures.push(error);
    }
    await pause();
  }
  if (failures.length > 0) throw failures[0];
  return opened;
}

interface CloseOptions {
  hasUnacceptedCrewRecords?: (db: Database, objectId: string) => boolean;
}

/** False when it was not open. */
export function closeForTeamTx(tx: Database, objectId: string, options?: CloseOptions): boolean {
  if (!isOpen(tx, objectId)) return false;
  requireCapture(tx);
  if (options?.hasUnacceptedCrewRecords?.(tx, objectId)) {
    throw new DomainError(
      'Есть непринятые записи бригады. Примите или отклоните их, потом закройте объект.',
    );
  }
  const run = (statement: string) => tx.run(sql.raw(statement));
  run(BUMP);
  for (const entity of [...OBJECT_TABLES].reverse()) {
    retractRows(entity, {where: ofObject(entity, 'r', objectId)}).forEach(run);
  }
  changeRow(tx, objects, objectId, {shared_at: null});
  if (!hasSharedObjects(tx)) DICTIONARIES.map(dropUnsent).forEach(run);
  return true;
}

export function closeForTeam(db: Database, objectId: string, options?: CloseOptions): boolean {
  return inBulk(db, tx => closeForTeamTx(tx, objectId, options));
}

/** Live moves between the object and others that are not shared. */
export function personalMovesCount(db: Database, objectId: string): number {
  const id = RecordId.parse(objectId);
  return db.all(sql`
    SELECT 1 FROM stock_moves m JOIN objects other ON other.id IN (m.from_object_id, m.to_object_id)
    WHERE (m.from_object_id = ${id} OR m.to_object_id = ${id}) AND m.deleted_at IS NULL
      AND other.id <> ${id} AND other.shared_at IS NULL`).length;
}
