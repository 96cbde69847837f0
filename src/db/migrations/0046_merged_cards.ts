const RECORDS = ['purchase_items', 'writeoffs', 'stock_moves', 'material_uses'];

// What these find in the books of an earlier release, a pull finds in those of another device.

/** A merge has given what went over the moment at which the other card was deleted. */
const markMerged = (table: string, which: string) => `
UPDATE ${table} SET merged_at = updated_at
WHERE ${which} AND merged_at IS NULL AND created_at < updated_at AND deleted_at IS NULL
  AND updated_at IN (SELECT deleted_at FROM materials WHERE deleted_at IS NOT NULL)
  AND updated_at IS NOT (SELECT deleted_at FROM materials WHERE id = material_id)`;

const markCards = (table: string, which: string) => `
UPDATE materials SET merged_at = merge.at FROM (
  SELECT material_id, max(substr(merged_at, -24)) AS at FROM ${table}
  WHERE ${which} AND merged_at IS NOT NULL GROUP BY 1) merge
WHERE materials.id = merge.material_id AND coalesce(materials.merged_at, '') < merge.at`;

/** What was used before any was bought got its price later, when it was last changed. */
const markPriced = (which: string) => `
UPDATE writeoffs SET priced_at = updated_at
WHERE ${which} AND priced_at IS NULL AND cost > 0 AND created_at < updated_at
  AND deleted_at IS NULL AND NOT EXISTS (
    SELECT 1 FROM purchase_items line JOIN purchases p ON p.id = line.purchase_id
    WHERE line.material_id = writeoffs.material_id AND line.merged_at IS writeoffs.merged_at
      AND line.deleted_at IS NULL AND NOT p.is_customer_supplied
      AND coalesce(p.entered_at, p.created_at)
        <= coalesce(writeoffs.entered_at, writeoffs.created_at))`;

/** In the order in which they run. */
export const marksOf = (table: string, which = '1'): string[] => [
  markMerged(table, which),
  markCards(table, which),
  ...(table === 'writeoffs' ? [markPriced(which)] : []),
];

export default [
  ...[...RECORDS, 'brigade_given'].map(table => `ALTER TABLE ${table} ADD COLUMN merged_at text`),
  'ALTER TABLE writeoffs ADD COLUMN priced_at text',
  `CREATE INDEX writeoffs_priced_idx ON writeoffs (material_id, priced_at)
    WHERE priced_at IS NOT NULL`,
  ...['purchase_items', 'writeoffs', 'stock_moves'].map(
    table => `CREATE INDEX ${table}_merged_idx ON ${table} (material_id, merged_at)
      WHERE merged_at IS NOT NULL`,
  ),
  'ALTER TABLE materials DROP COLUMN merged_price',
  ...RECORDS.flatMap(table => marksOf(table)),
]
  .map(statement => `${statement};`)
  .join('\n--> statement-breakpoint\n');
