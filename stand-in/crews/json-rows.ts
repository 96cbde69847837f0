import type {Call} from '../frame/family';
import type {Store} from '../frame/store';

export interface Page {
  limit: number;
  offset: number;
}

/**
 * What passes between an owner and a crew is kept as JSON in one column of its table. The column
 * `changed` counts all changes: the clock gives two of them the same time.
 */
export function jsonRows<Row extends {id: string; member_id: string}>(
  table: string,
  column: string,
) {
  /** Stores a new row or the next state of one, as the last changed. */
  function save(store: Store, row: Row): Row {
    store.run(
      `INSERT INTO ${table} (id, member_id, changed, ${column})
        VALUES (?, ?, (SELECT coalesce(max(changed), 0) + 1 FROM ${table}), ?)
        ON CONFLICT (id) DO UPDATE SET changed = excluded.changed, ${column} = excluded.${column}`,
      row.id,
      row.member_id,
      JSON.stringify(row),
    );
    return row;
  }

  /** `clauses` is all that follows WHERE. */
  function select(store: Store, clauses: string, ...values: (string | number)[]): Row[] {
    return store
      .all<{json: string}>(`SELECT ${column} AS json FROM ${table} WHERE ${clauses}`, ...values)
      .map(row => JSON.parse(row.json) as Row);
  }

  /** The last changed first: a phone reads the first pages only. */
  function page(store: Store, {limit, offset}: Page, where: string, values: (string | number)[]) {
    const clauses = `${where} ORDER BY changed DESC LIMIT ? OFFSET ?`;
    return select(store, clauses, ...values, limit, offset);
  }

  /** The caller's own, also where his access has ended. */
  function pageOfMember(
    {store, accountId}: Call<'account'>,
    query: Page,
    which = 'true',
    values: string[] = [],
  ) {
    return page(store, query, `account_id = ? AND ${which}`, [accountId, ...values]);
  }

  return {
    save,
    select,
    find: (store: Store, id: string): Row | undefined => select(store, 'id = ?', id)[0],
    pageOfSpace: (store: Store, space: string, query: Page) =>
      page(store, query, 'space_id = ?', [space]),
    pageOfMember,
  };
}
