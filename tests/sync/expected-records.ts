/*
 * Builds two pictures of a space and two of the stock on objects, each pair in one form so that
 * they can be compared key by key. One picture of the space comes from the server's records, the
 * other from a device's tables by following references: up from each row to a shared object, then
 * out to the cards that those rows need. Both pass through `comparable`. Stock is taken once from
 * the kept totals and once summed anew from purchases, write-offs and moves.
 */
import type {SQL} from 'drizzle-orm';
import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {WireRecord} from '#/server/formats/team-records';
import {MATERIAL_CACHES} from '#/sync/capture/fields';

// What a space must hold, worked out from the tables alone, without the capture's triggers.

type Row = Record<string, unknown>;

/** Rows by "table:id". A file stands as its digest, a flag as a number. */
export type Holdings = Record<string, Row>;

const CARDS = ['work_types', 'materials', 'consumption_norms'];
const TABLES = [
  ...CARDS,
  ...['objects', 'object_works', 'outputs', 'output_items', 'output_photos', 'writeoffs'],
  ...['purchases', 'purchase_items', 'purchase_photos', 'cash_ops', 'buy_items'],
  ...['material_stock', 'stock_moves', 'material_uses', 'reports', 'report_lines'],
];
const TARGETS: Record<string, string> = {
  work_type_id: 'work_types',
  material_id: 'materials',
  object_id: 'objects',
  from_object_id: 'objects',
  to_object_id: 'objects',
  object_work_id: 'object_works',
  output_id: 'outputs',
  purchase_id: 'purchases',
  done_purchase_id: 'purchases',
  report_id: 'reports',
};

/** The columns that don't travel. */
export const STAYING: Readonly<Record<string, readonly string[]>> = {
  objects: ['shared_at'],
  outputs: ['material_checked'],
  materials: [...MATERIAL_CACHES, 'merged_at'],
  reports: ['split_zones', 'sent_words'],
  report_lines: ['zone'],
  purchases: ['entered_at', 'elsewhere'],
  purchase_items: ['merged_at'],
  writeoffs: ['entered_at', 'merged_at', 'priced_at', 'elsewhere'],
  stock_moves: ['entered_at', 'asked_qty', 'merged_at', 'elsewhere'],
  material_uses: ['entered_at', 'merged_at'],
};

/** The keys of the rows that a row names, by field. */
export function referencesOf(row: Row): [field: string, key: string][] {
  return Object.entries(TARGETS)
    .filter(([field]) => row[field])
    .map(([field, table]) => [field, `${table}:${row[field] as string}`]);
}

function comparable(table: string, row: Row, digestOf: (address: string) => unknown): Row {
  // The id is already in the key, and holdings keep live rows alone, so neither of the first two
  // needs comparing.
  const staying = ['id', 'deleted_at', ...(STAYING[table] ?? [])];
  // Stock bookkeeping moves the time of a material with what stays.
  if (table === 'materials') staying.push('updated_at');
  const entries = Object.entries(row).filter(([field]) => !staying.includes(field));
  return Object.fromEntries(
    entries.map(([field, value]) => {
      // The address of one file may differ between the two sides, so its digest stands in; a null
      // one stays null.
      if (field.endsWith('uri') && value) return [field, digestOf(value as string)];
      return [field, typeof value === 'boolean' ? Number(value) : value];
    }),
  );
}

export function liveOnServer(
  records: readonly WireRecord[],
  digestOf: (reference: string) => unknown,
): Holdings {
  return Object.fromEntries(
    records
      .filter(({deleted}) => !deleted)
      .map(({entity, id, data, updated_at}) => [
        `${entity}:${id}`,
        comparable(entity, {...data, updated_at}, digestOf),
      ]),
  );
}

/** A card stays in the space once it was needed, so `sent` says which others count. */
export function liveInScope(
  db: Database,
  digestOf: (uri: string) => unknown,
  sent: Holdings,
): Holdings {
  const rows = new Map<string, Row>(
    TABLES.flatMap(table =>
      db
        .all<Row>(sql.raw(`SELECT * FROM ${table}`))
        .map(row => [`${table}:${row.id as string}`, row] as const),
    ),
  );
  const tableOf = (key: string) => key.split(':')[0]!;
  const isCard = (key: string) => CARDS.includes(tableOf(key));

  // Climbs from a row to its objects, as from a purchase line to the purchase and on to its
  // object. Each row named on the way must be in `rows`.
  function isShared(key: string): boolean {
    const row = rows.get(key)!;
    if (tableOf(key) === 'objects') return row.shared_at !== null;
    const named = referencesOf(row).map(([, target]) => target);
    // Asks for the column, not its value: a purchase with a null `object_id` finds no owner and
    // stays behind. A move from an unshared object to a shared one has two owners and stays too.
    const hasOwnPlace = 'object_id' in row || 'to_object_id' in row;
    const owners = named.filter(target =>
      hasOwnPlace ? tableOf(target) === 'objects' : !isCard(target),
    );
    // `every` holds for an empty list, so without the length check a row of no object would
    // travel.
    return owners.length > 0 && owners.every(isShared);
  }

  const travelling = new Set(
    [...rows.keys()].filter(key => (isCard(key) ? sent[key] : isShared(key))),
  );
  // The loop over a Set also reaches what is added meanwhile: a work on an object adds its work
  // type and that type's norms, and each norm in its turn adds its material.
  for (const key of travelling) {
    const row = rows.get(key)!;
    for (const [, target] of referencesOf(row)) if (isCard(target)) travelling.add(target);
    if (tableOf(key) !== 'object_works') continue;
    for (const [norm, {work_type_id}] of rows) {
      if (tableOf(norm) === 'consumption_norms' && work_type_id === row.work_type_id) {
        travelling.add(norm);
      }
    }
  }

  const holdings: Holdings = {};
  for (const key of travelling) {
    const row = {...rows.get(key)!};
    // Deleted rows drop out only now, so that references to them, when they travel, keep their
    // value.
    if (row.deleted_at !== null) continue;
    for (const [field, target] of referencesOf(row)) if (!travelling.has(target)) row[field] = null;
    holdings[key] = comparable(tableOf(key), row, digestOf);
  }
  return holdings;
}

/** By object and material, where something lies; on a crew's object stock follows what was handed over. */
type Stock = Record<string, string>;

/**
 * Values read like "5.0 0.0", own before customer's. Absolute values keep 2 and -2 from cancelling
 * out, while the float remainder of 0.1 + 0.2 - 0.3 makes no entry.
 */
function filled(db: Database, rows: SQL): Stock {
  return Object.fromEntries(
    db.values<[string, string]>(sql`
      SELECT object_id || ' ' || material_id, round(total(own), 3) || ' ' || round(total(customer), 3)
      FROM (${rows}) WHERE object_id IS NOT NULL AND object_id NOT IN (SELECT object_id FROM brigade_links)
      GROUP BY 1 HAVING abs(total(own)) + abs(total(customer)) > 0.0001 ORDER BY 1`),
  );
}

export function stockOnObjects(db: Database): Stock {
  return filled(
    db,
    sql`SELECT object_id, material_id, own_qty AS own, customer_qty AS customer FROM material_stock`,
  );
}

/**
 * A purchased 5 counts as own 5 and customer 0, or the reverse if the customer supplied it. A move
 * counts twice, minus where it leaves and plus where it arrives; a side without an object drops
 * out in `filled`.
 */
export function sumOfRecords(db: Database): Stock {
  return filled(
    db,
    sql`SELECT p.object_id, i.material_id, i.qty * NOT p.is_customer_supplied AS own,
        i.qty * p.is_customer_supplied AS customer
      FROM purchase_items i JOIN purchases p ON p.id = i.purchase_id WHERE i.deleted_at IS NULL
      UNION ALL SELECT object_id, material_id, -object_own_qty, -customer_qty
      FROM writeoffs WHERE deleted_at IS NULL
      UNION ALL SELECT from_object_id, material_id, -qty, 0 FROM stock_moves WHERE deleted_at IS NULL
      UNION ALL SELECT to_object_id, material_id, qty, 0 FROM stock_moves WHERE deleted_at IS NULL`,
  );
}
