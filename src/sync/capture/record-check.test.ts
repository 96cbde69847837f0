/*
 * Pins down which records `validateTeamRecord` lets through and how it refuses the others. The
 * cases start from one valid purchase and override fields of its data or its envelope, so a
 * refusal can be traced to the override. A separate test holds the declared travelling fields and
 * references of each entity against its Drizzle table, so a new column or foreign key fails here
 * until someone decides whether it travels.
 */
import {getTableColumns} from 'drizzle-orm';
import {getTableConfig} from 'drizzle-orm/sqlite-core';
import {describe, expect, it, test} from 'vitest';
import {ZodError} from 'zod';
import {jsonBytes} from '#/domain';
import {STAYING} from '../../../tests/sync/expected-records';
import {ENTITY_ORDER} from './entity-order';
import {syncTable, TEAM_FIELDS, TEAM_REFERENCES} from './fields';
import {validateTeamRecord} from './record-check';

const ID = '01900000-0000-7000-8000-000000000001';
const TIME = '2026-03-10T09:00:00.000Z';

const PURCHASE = {
  created_at: TIME,
  object_id: ID,
  supplier: '',
  doc_date: '2026-03-10',
  total: 100,
  source: 'manual',
  photo_uri: null,
  llm_raw: null,
  is_customer_supplied: false,
  no_document: true,
};

function purchase(changes: object = {}, envelope: object = {}) {
  // The round trip through JSON drops keys that are undefined, so `{supplier: undefined}` gives
  // data that lacks the field, as it would arrive over the wire.
  const data = JSON.parse(JSON.stringify({...PURCHASE, ...changes})) as object;
  return {entity: 'purchases', id: ID, data, updated_at: TIME, deleted: false, ...envelope};
}

/**
 * The supplier is empty in `PURCHASE`, so this is exactly what may still be added. Each 'я' takes
 * two bytes in UTF-8: 1000 of them use 2000, and one-byte letters fill the rest. A limit counted
 * in characters would let one more 'x' through, and the first refusal below would fail.
 */
const room = 65_536 - jsonBytes(PURCHASE);
const filling = 'я'.repeat(1000) + 'x'.repeat(room - 2000);

describe('a record', () => {
  it.each([
    ['the largest data', purchase({supplier: filling})],
    ['an empty file', purchase({photo_uri: ''})],
    ['a file of the space', purchase({photo_uri: `razu-file:${ID}`})],
    ['a time with an offset', purchase({}, {updated_at: '2026-03-10T12:00:00+03:00'})],
  ])('passes with %s', (_, record) => {
    expect(validateTeamRecord(record)).toEqual(record);
  });

  // With `seller` in place of `supplier` the number of fields is right, so a check by count alone
  // would miss it. 2 ** 53 is the first whole number past the safe integers.
  it.each([
    [{supplier: `${filling}x`}, 'Запись синхронизации превышает лимит'],
    [{supplier: undefined}, 'Неполный или неизвестный состав записи синхронизации'],
    [{supplier: undefined, seller: ''}, 'Неполный или неизвестный состав записи синхронизации'],
    [{stock_qty: 1}, 'Неполный или неизвестный состав записи синхронизации'],
    [{total: null}, 'Не заполнено обязательное поле синхронизации'],
    [{total: 2.5}, 'Неверный тип поля синхронизации'],
    [{total: 2 ** 53}, 'Неверный тип поля синхронизации'],
    [{no_document: 1}, 'Неверный тип поля синхронизации'],
    [{supplier: 1}, 'Неверный тип поля синхронизации'],
    [{source: 'письмо'}, 'Неизвестное значение поля синхронизации'],
    [{photo_uri: 'file:///a.jpg'}, 'В записи синхронизации неизвестный путь файла'],
    [{llm_raw: '{}'}, 'Сырой ответ распознавания не передаётся в бригаду'],
  ])('is refused, case %#', (changes, message) => {
    expect(() => validateTeamRecord(purchase(changes))).toThrow(message);
  });

  // The first four break the envelope, which the schema parses; the last two pass it and fail when
  // an id inside the data is parsed. Both ways end in a `ZodError`, not a `DomainError`.
  it.each([
    purchase({}, {revision: 1}),
    purchase({}, {entity: 'settings'}),
    purchase({}, {id: '00000000-0000-0000-0000-000000000000'}),
    purchase({}, {updated_at: '2026-03-10 09:00:00'}),
    purchase({object_id: 'дом'}),
    purchase({photo_uri: `razu-file:${ID}.jpg`}),
  ])('fails its form, case %#', record => {
    expect(() => validateTeamRecord(record)).toThrow(ZodError);
  });

  it('names a file of the phone only while it waits', () => {
    expect(() => validateTeamRecord(purchase({photo_uri: 'file:///a.jpg'}), true)).not.toThrow();
    expect(() => validateTeamRecord(purchase({photo_uri: 'file:a'}), true)).toThrow('путь файла');
  });
});

test.each(ENTITY_ORDER)('each column of %s travels or is known to stay', entity => {
  const table = syncTable(entity);
  const named = ['id', 'updated_at', 'deleted_at', ...TEAM_FIELDS[entity]];
  // Both lists are sorted but keep duplicates, so a column that is named as travelling and as
  // staying fails as well.
  expect([...named, ...(STAYING[entity] ?? [])].sort()).toEqual(
    Object.keys(getTableColumns(table)).sort(),
  );

  for (const key of getTableConfig(table).foreignKeys) {
    const {columns, foreignTable} = key.reference();
    const reference = {field: columns[0]!.name, entity: getTableConfig(foreignTable).name};
    expect(TEAM_REFERENCES[entity]).toContainEqual(reference);
  }
  // What is referred to has to come strictly earlier in the order, so a table can't refer to
  // itself either.
  for (const reference of TEAM_REFERENCES[entity]) {
    expect(ENTITY_ORDER.indexOf(reference.entity)).toBeLessThan(ENTITY_ORDER.indexOf(entity));
  }
});
