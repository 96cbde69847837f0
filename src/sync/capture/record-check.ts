/*
 * Checks a team record in two stages: a schema parses the envelope, then the data is held against
 * the columns of the entity's table. The content stage runs from size to set of fields, then to
 * values, references and files, and the first failure throws. Later steps count on the earlier
 * ones: values are read by field name only once the set of fields is known to be exact.
 */
import type {SQLiteColumn} from 'drizzle-orm/sqlite-core';
import {DomainError} from '#/db/domain-error';
import {jsonBytes} from '#/domain';
import {FILE_REFERENCE} from '#/domain/file-reference';
import {RecordId, WireRecord} from '#/server/formats/team-records';
import {FILE_FIELDS, fieldsOf, syncColumn, TEAM_REFERENCES} from './fields';

/**
 * Bounds the data alone, without the envelope; exactly this many bytes still pass.
 */
const DATA_BYTES = 65_536;

/** Only what still waits in the outbox may name a file of this phone. */
export function validateTeamRecord(value: unknown, allowLocalFiles = false): WireRecord {
  return checkContent(WireRecord.parse(value), allowLocalFiles);
}

/** The same for a record whose outer form a schema has checked already. */
export function checkContent<T extends WireRecord>(record: T, allowLocalFiles = false): T {
  const {entity, data} = record;
  if (jsonBytes(data) > DATA_BYTES) throw new DomainError('Запись синхронизации превышает лимит');
  const fields = fieldsOf(record);
  // Equal counts and every expected field present leave no room for an unknown one. A field that
  // is null counts as present.
  if (Object.keys(data).length !== fields.length || !fields.every(field => field in data)) {
    throw new DomainError('Неполный или неизвестный состав записи синхронизации');
  }
  for (const field of fields) checkValue(data[field], syncColumn(entity, field));
  for (const {field} of TEAM_REFERENCES[entity]) {
    // Null gets this far only in a column that allows it, as `checkValue` has refused the others.
    if (data[field] != null) RecordId.parse(data[field]);
  }
  for (const field of FILE_FIELDS) {
    // Null, an empty string and a field that the entity doesn't have all mean no file.
    if (data[field]) checkFile(data[field] as string, allowLocalFiles);
  }
  if ('llm_raw' in data && data.llm_raw !== null) {
    throw new DomainError('Сырой ответ распознавания не передаётся в бригаду');
  }
  return record;
}

/** Whether any file field holds something. */
export function namesFile({data}: WireRecord): boolean {
  return FILE_FIELDS.some(field => data[field]);
}

function checkValue(value: unknown, column: SQLiteColumn): void {
  if (value === null) {
    if (column.notNull) throw new DomainError('Не заполнено обязательное поле синхронизации');
    return;
  }
  if (!hasTypeOf(value, column)) throw new DomainError('Неверный тип поля синхронизации');
  if (column.enumValues?.length && !column.enumValues.includes(value as string)) {
    throw new DomainError('Неизвестное значение поля синхронизации');
  }
}

/**
 * Nothing is coerced: 1 is no boolean and '5' is no number. An integer column refuses 2.5 and 2 **
 * 53, and a column of any other type takes a string.
 */
function hasTypeOf(value: unknown, {columnType}: SQLiteColumn): boolean {
  if (columnType === 'SQLiteBoolean') return typeof value === 'boolean';
  if (columnType === 'SQLiteInteger') return Number.isSafeInteger(value);
  if (columnType === 'SQLiteReal') return Number.isFinite(value);
  return typeof value === 'string';
}

function checkFile(address: string, allowLocalFiles: boolean): void {
  // What follows the prefix has to be a bare id, also where local files are allowed.
  if (address.startsWith(FILE_REFERENCE)) RecordId.parse(address.slice(FILE_REFERENCE.length));
  else if (!allowLocalFiles || !address.startsWith('file://')) {
    throw new DomainError('В записи синхронизации неизвестный путь файла');
  }
}
