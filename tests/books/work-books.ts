/*
 * Adds works to the common test books. `workType` and `priced` write rows straight into the
 * tables, while `work` goes through `createOutput`, so records of output pass the same code as in
 * the app. The id that `priced` returns is what `work` takes as its `object_work_id`.
 */
import {stamp} from '#/db/deps';
import {objectWorks, workTypes} from '#/db/schema/ledger';
import {brigadeWorks} from '#/db/schema/team';
import {brigadeLink} from '#/ledger/crews/links';
import type {OutputInput} from '#/ledger/output/outputs';
import {createOutput} from '#/ledger/output/outputs';
import {openBooks} from './books';

/** Books with works to record. */
export function openWorkBooks(iso?: string) {
  const books = openBooks(iso);
  const {db, deps} = books;

  const workType = (name = 'Штроба'): string => {
    const row = {...stamp(deps), name, unit: 'м' as const, default_price: 100};
    db.insert(workTypes).values(row).run();
    return row.id;
  };

  /** The work's line in the price list of an object. */
  const priced = (object_id: string, price = 100, work_type_id = workType()): string => {
    // Without a type given, the default has just inserted a new one, so two such lines never share
    // a type.
    const row = {...stamp(deps), object_id, work_type_id, price};
    db.insert(objectWorks).values(row).run();
    // On an object linked to a brigade's space the line also needs its origin there; the local id
    // serves as the remote one.
    const space = brigadeLink(db, object_id)?.space;
    if (space) {
      const origin = {object_work_id: row.id, object_id, space, remote_id: row.id};
      db.insert(brigadeWorks).values(origin).run();
    }
    return row.id;
  };

  /** One unit of the work done on the tenth of March. */
  const work = (object_id: string, object_work_id: string, input: Partial<OutputInput> = {}) =>
    createOutput(
      db,
      {
        object_id,
        work_date: '2026-03-10',
        items: [{object_work_id, qty: 1}],
        writeoffs: [],
        ...input,
      },
      deps,
    );

  return {...books, workType, priced, work};
}
