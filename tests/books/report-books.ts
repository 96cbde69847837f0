import type {WorkUnit} from '#/domain';
import type {OutputInput} from '#/ledger/output/outputs';
import {createOutput} from '#/ledger/output/outputs';
import {inItsRooms} from '#/ledger/output/same-room';
import {addObjectWork} from '#/ledger/prices/object-price-list';
import {openBooks} from './books';

export const MARCH = {from: '2026-03-01', to: '2026-03-31'};

/** Books of an object on which work goes on; the month that they tell of is over. */
export function openReportBooks(iso = '2026-04-05T09:00:00.000Z') {
  const books = openBooks(iso);
  const {db, deps} = books;
  const site = books.object('Дом');
  return {
    ...books,
    site,
    /** A line of the object's price list. */
    priced: (name: string, price: number, unit: WorkUnit = 'шт', object = site): string =>
      addObjectWork(db, object, {name, unit, price}, deps),
    work: (
      object_work_id: string,
      qty: number,
      work_date = '2026-03-10',
      input: Partial<OutputInput> = {},
    ): string => {
      const items = [{object_work_id, qty}];
      const entered = {object_id: site, work_date, items, writeoffs: [], ...input};
      const [id] = inItsRooms(db, entered).map(part => createOutput(db, part, deps));
      return id!;
    },
  };
}
