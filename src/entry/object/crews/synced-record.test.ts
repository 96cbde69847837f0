/*
 * Small books with a few linked records are filled, and the tests check under what name, object
 * and screen the user is told of a row from the sync. Parts such as photos must lead to the record
 * that owns them. The last test narrows a whole status down to the card of one object.
 */
import {expect, test} from 'vitest';
import {addBuyItem} from '#/ledger/buying/buy-list';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import type {TeamStatusView} from '#/sync/sync-status';
import {openReportBooks} from '../../../../tests/books/report-books';
import {column} from '../../../../tests/sync/syncing-books';
import {statusOnObject, syncedRecord} from './synced-record';

const DAY = '2026-03-10';

function filledBooks() {
  const books = openReportBooks();
  const {db, deps, site, material, buy, priced, work} = books;
  const cable = material();
  const photo_uris = ['file:///photos/1.jpg'];
  buy(cable, 10, 100, site, {supplier: 'База', photo_uris});
  // This output comes first and has no note, so the first row of outputs, of its photos and of its
  // write-offs all lead to it.
  work(priced('Розетка', 300), 2, DAY, {photo_uris, writeoffs: [{material_id: cable, qty: 1}]});
  work(priced('Плитка', 900), 1, DAY, {note: 'Кухня'});
  const use = {material_id: cable, object_id: site, qty: 2, for_date: DAY};
  // A write-off by hand has no output_id, which is what sets it apart from the one booked with the
  // output.
  createManualWriteoff(db, use, deps);
  addBuyItem(db, {name: 'Клеммы', object_id: site, who: 'self'}, deps);
  // The condition goes into the SQL as it is, and rowid order makes the result the earliest row
  // that fits.
  const first = (entity: string, where = '1') => ({
    entity,
    id: column(db, `SELECT id FROM ${entity} WHERE ${where} ORDER BY rowid`)[0]!,
  });
  return {...books, first};
}

// For writeoffs and cash_ops the row decides, not the table: with an owner filled in they take its
// name, otherwise their own.
test.each([
  ['purchase_photos', '1', 'Закупка · База · 10.03.2026', '/purchase/new'],
  ['cash_ops', '1', 'Закупка · База · 10.03.2026', '/purchase/new'],
  ['output_photos', '1', 'Выработка · 10.03.2026', '/output/new'],
  ['outputs', "note = 'Кухня'", 'Выработка · Кухня · 10.03.2026', '/output/new'],
  ['writeoffs', 'output_id NOT NULL', 'Выработка · 10.03.2026', '/output/new'],
  ['writeoffs', 'output_id IS NULL', 'Списание · Кабель, 2\u00a0м · 10.03.2026', '/writeoff/new'],
  ['material_stock', 'object_id NOT NULL', 'Остаток · Кабель', '/object/[id]/material'],
  ['object_works', '1', 'Цена · Розетка', '/object/[id]/price'],
  ['buy_items', '1', 'Купить · Клеммы', '/buy/edit'],
])('of %s where %s the user knows «%s»', (entity, where, name, pathname) => {
  const {db, site, first} = filledBooks();
  expect(syncedRecord(db, first(entity, where))).toMatchObject({
    ...{name, objectId: site},
    opening: {pathname},
  });
});

test('a record that is held back is told of on the card of its own object only', () => {
  const {db, site, object, first} = filledBooks();
  const garage = object('Гараж');
  const reason = 'Файл не найден на телефоне';
  // A photo and its output are both held. They come to the same name, so the card lists one record
  // where quarantined keeps two.
  const held = ['output_photos', 'outputs'].map(entity => ({...first(entity), reason}));
  const state = {isSignedOut: false, status: 'ok' as const, lastError: null, retryAt: null};
  const view: TeamStatusView = {...state, waiting: 3, quarantined: held};
  expect(statusOnObject(db, view, site)).toMatchObject({
    view,
    held: [{name: 'Выработка · 10.03.2026'}],
  });
  // Both held records belong to the other object, so they are taken off the count: 3 - 2 = 1.
  expect(statusOnObject(db, view, garage)).toMatchObject({
    view: {...state, waiting: 1, quarantined: []},
    held: [],
  });

  // What stops the sync is told on both cards, with the object's name added only where it is
  // another's card.
  const stopped = {...view, clash: first('buy_items')};
  expect(statusOnObject(db, stopped, site).clash).toBe('Купить · Клеммы');
  expect(statusOnObject(db, stopped, garage).clash).toBe('Купить · Клеммы · Дом');
});
