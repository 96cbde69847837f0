import {eq, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import {engineMessage} from '#/db/engine-message';
import {isOneOf} from '#/db/one-of';
import {teamFiles} from '#/db/schema/team';
import {groupBy} from '#/domain';
import {FILE_REFERENCE} from '#/domain/file-reference';
import {BROKEN_CONTRACT} from '#/server/errors';
import type {Entity, WireRecord} from '#/server/formats/team-records';
import {fieldsOf, FILE_FIELDS, OPTIONAL_FIELDS, TEAM_REFERENCES} from '#/sync/capture/fields';
import type {Clash} from '#/sync/capture/state';
import {firstTwinId} from '#/sync/pass/rivals/twins';

export const CHANGED_ON_BOTH_SIDES =
  'Есть изменения одной записи на телефоне и сервере. Нужна сверка перед синхронизацией.';

/** Names the record of which there are two versions. */
export class ClashError extends DomainError {
  constructor(readonly record: Clash) {
    super(CHANGED_ON_BOTH_SIDES);
  }
}

/** A record names a row that this phone lacks. */
export class MissingRowError extends Error {
  constructor(readonly entity: Entity) {
    super(BROKEN_CONTRACT);
  }
}

/** Their live rows are unique in some columns, which one row may take over from another. */
const TAKING_TURNS: readonly Entity[] = ['object_works', 'consumption_norms', 'material_uses'];

/** Writes records of one entity into its table. Columns that don't travel are left as they are. */
export function applyRows(tx: Database, entity: Entity, records: readonly WireRecord[]): void {
  if (records.length === 0) return;
  const leaving = records.filter(record => record.deleted || TAKING_TURNS.includes(entity));
  try {
    if (entity === 'material_stock') {
      vacatePlaces(tx, records);
      upsert(
        tx,
        entity,
        records.filter(record => !record.deleted),
      );
    } else {
      if (entity === 'stock_moves') dropAskedQty(tx, leaving);
      markDeleted(tx, entity, leaving);
      upsert(tx, entity, records);
    }
  } catch (error) {
    const message = engineMessage(error);
    if (message.includes('UNIQUE constraint')) {
      throw new ClashError({entity, id: firstTwinId(tx, entity, records) ?? records[0]!.id});
    }
    if (!message.includes('FOREIGN KEY constraint')) throw error;
    console.warn('team sync', `${entity}: ${message}`);
    throw new MissingRowError(entity);
  }
}

/** A deleted stock row would keep its place from any other, and come back with what it held. */
function vacatePlaces(tx: Database, records: readonly WireRecord[]): void {
  const ids = records.map(({id}) => id);
  tx.run(sql`DELETE FROM material_stock WHERE ${isOneOf(sql`id`, ids)}`);
}

/** What was deleted elsewhere is not to come back with a correction here. */
function dropAskedQty(tx: Database, records: readonly WireRecord[]): void {
  const times = JSON.stringify(records.map(({id, updated_at}) => [id, updated_at]));
  tx.run(sql`
    UPDATE stock_moves SET asked_qty = NULL FROM json_each(${times}) gone
    WHERE stock_moves.id = gone.value ->> 0 AND deleted_at IS NOT gone.value ->> 1`);
}

function markDeleted(tx: Database, entity: Entity, records: readonly WireRecord[]): void {
  if (records.length === 0) return;
  const table = sql.identifier(entity);
  const rows = JSON.stringify(records.map(({id, updated_at}) => [id, updated_at]));
  tx.run(sql`
    UPDATE ${table} SET deleted_at = gone.value ->> 1, updated_at = gone.value ->> 1
    FROM json_each(${rows}) gone WHERE ${table}.id = gone.value ->> 0`);
}

function upsert(tx: Database, entity: Entity, records: readonly WireRecord[]): void {
  const optional = OPTIONAL_FIELDS[entity];
  const alike = groupBy(records, ({data}) => optional?.map(field => field in data).join());
  for (const group of alike.values()) upsertAlike(tx, entity, group);
}

/** Records with the same fields. */
function upsertAlike(tx: Database, entity: Entity, records: readonly WireRecord[]): void {
  const fields = fieldsOf(records[0]!);
  const columns = ['id', 'updated_at', 'deleted_at', ...fields];
  const rows = records.map(({id, updated_at, deleted, data}) => [
    ...[id, updated_at, deleted ? updated_at : null],
    ...fields.map(field => localValue(tx, field, data[field])),
  ]);
  const valueOf = (column: string) => `record.value ->> ${columns.indexOf(column)}`;
  const inserted = new Map(columns.map(column => [column, valueOf(column)]));
  if (entity === 'objects') inserted.set('shared_at', valueOf('updated_at'));
  // A deleted record may name a row that left before the server saw it; it needs no row here.
  const named = TEAM_REFERENCES[entity].filter(({field}) => fields.includes(field));
  const hasPlace = named.map(
    ({field, entity: target}) =>
      `(${valueOf(field)} IS NULL OR EXISTS (SELECT 1 FROM ${target} WHERE id = ${valueOf(field)}))`,
  );
  const updated = columns.slice(1).map(column => `${column} = ${replacing(entity, column)}`);
  tx.run(sql`
    INSERT INTO ${sql.identifier(entity)} (${sql.raw([...inserted.keys()].join(', '))})
    SELECT ${sql.raw([...inserted.values()].join(', '))} FROM json_each(${JSON.stringify(rows)}) record
    WHERE ${sql.raw(`${valueOf('deleted_at')} IS NULL OR (${hasPlace.join(' AND ') || 1})`)}
    ON CONFLICT (id) DO UPDATE SET ${sql.raw(updated.join(', '))}`);
}

const isFileField = (field: string) => FILE_FIELDS.some(name => name === field);

/** A record keeps the reference to a file that this phone lacks, until it comes. */
function localValue(tx: Database, field: string, value: unknown): unknown {
  if (!isFileField(field)) return value;
  if (typeof value !== 'string' || !value.startsWith(FILE_REFERENCE)) return value;
  const fileId = value.slice(FILE_REFERENCE.length);
  const file = tx.select().from(teamFiles).where(eq(teamFiles.file_id, fileId)).get();
  return file?.local_uri ?? value;
}

/** A deleted record keeps its address here, from which the trash brings the photo back: who sent it may lack the file. */
function replacing(entity: Entity, column: string): string {
  const received = `excluded.${column}`;
  if (!isFileField(column)) return received;
  const kept = `${entity}.${column}`;
  return `iif(excluded.deleted_at IS NOT NULL AND ${kept} GLOB 'file:*', ${kept}, ${received})`;
}

/** The cards' quantities, from their places. */
export function recountStock(tx: Database, materialIds: readonly string[]): void {
  tx.run(sql`
    UPDATE materials SET (stock_qty, customer_qty) = (
      SELECT round(total(own_qty) + total(customer_qty), 3), round(total(customer_qty), 3)
      FROM material_stock WHERE material_id = materials.id AND deleted_at IS NULL)
    WHERE ${isOneOf(sql`id`, materialIds)}`);
}
