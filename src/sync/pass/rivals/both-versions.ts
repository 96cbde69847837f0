import {like, or, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {hasAny} from '#/db/has-rows';
import {teamApplied} from '#/db/schema/team';
import {getPurchaseForEdit, updatePurchase} from '#/ledger/buying/purchase-edits';
import type {Purchase, PurchaseLine} from '#/ledger/buying/purchases';
import type {CashInput} from '#/ledger/money/cash';
import {getCashOp, updateCashOp} from '#/ledger/money/cash';
import {asSaved, getOutputForEdit, updateOutput} from '#/ledger/output/output-edits';
import type {Output, OutputLine, OutputMaterial} from '#/ledger/output/outputs';
import type {Entity} from '#/server/formats/team-records';
import type {Saying} from './both-changes';
import {withBothChanges} from './both-changes';

// Two devices may have made two versions of one record, each with another correction. The one that stands
// takes over what only the other one says, by an edit like any of the user's.

interface Content {
  /** Versions that differ in these are told apart by the user. */
  fixed: readonly string[];
  fields: readonly string[];
  /** The column by which its lines name the record. */
  link?: string;
  /** By table, what tells its lines apart, and what those of one kind say. */
  lines?: Record<string, readonly [key: string, said: string]>;
  correct: (tx: Database, id: string, said: Saying, deps: ServiceDeps) => unknown;
}

const PHOTOS = ['uri', 'json_array(uri)'] as const;

const CONTENTS: Partial<Record<Entity, Content>> = {
  outputs: {
    fixed: ['object_id'],
    fields: ['work_date', 'note'],
    link: 'output_id',
    lines: {
      output_items: [
        'object_work_id',
        `json_group_array(json_object('object_work_id', object_work_id, 'qty', qty, 'price', price))`,
      ],
      // A form adds up what several lines have used of one material.
      writeoffs: [
        'material_id',
        `json_array(json_object('material_id', material_id, 'qty', round(sum(qty), 3)))`,
      ],
      output_photos: PHOTOS,
    },
    correct(tx, id, said, deps) {
      const saved = getOutputForEdit(tx, id)!;
      const {work_date, note} = said as Pick<Output, 'work_date' | 'note'>;
      const items = linesIn<OutputLine>(said, 'output_items');
      const tools = saved.tools.map(material_id => ({material_id, qty: 1}));
      const input = {
        ...asSaved(saved),
        ...{work_date, note, items, photo_uris: linesIn<string>(said, 'output_photos')},
        writeoffs: [...linesIn<OutputMaterial>(said, 'writeoffs'), ...tools],
        allow_removed_work_ids: items.map(line => line.object_work_id),
      };
      updateOutput(tx, id, input, deps);
    },
  },
  purchases: {
    fixed: ['object_id', 'is_customer_supplied'],
    fields: ['supplier', 'doc_date', 'no_document'],
    link: 'purchase_id',
    lines: {
      purchase_items: [
        'material_id',
        `json_group_array(json_object('material_id', material_id, 'qty', qty, 'price', price))`,
      ],
      purchase_photos: PHOTOS,
      cash_ops: ['kind', 'json_array(kind)'],
    },
    correct(tx, id, said, deps) {
      const {object_id} = getPurchaseForEdit(tx, id)!.purchase;
      const {supplier, doc_date} = said as Pick<Purchase, 'supplier' | 'doc_date'>;
      const input = {
        ...{object_id, supplier, doc_date},
        no_document: Boolean(said.no_document),
        items: linesIn<PurchaseLine>(said, 'purchase_items'),
        photo_uris: linesIn<string>(said, 'purchase_photos'),
        cash_out: linesIn(said, 'cash_ops').length > 0,
      };
      updatePurchase(tx, id, input, deps);
    },
  },
  cash_ops: {
    fixed: ['object_id', 'kind', 'category'],
    fields: ['amount', 'op_date', 'note', 'report_id'],
    correct: (tx, id, said, deps) =>
      updateCashOp(tx, id, {...getCashOp(tx, id), ...(said as Partial<CashInput>)}, deps),
  },
};

function linesIn<Line>(said: Saying, table: string): Line[] {
  return Object.entries(said).flatMap(([field, lines]) =>
    typeof lines === 'string' && field.startsWith(`${table} `)
      ? (JSON.parse(lines) as string[]).map(line => JSON.parse(line) as Line)
      : [],
  );
}

/** Those that were written at one moment may come to another device in any order. */
const inOrder = (lines: string) =>
  JSON.stringify((JSON.parse(lines) as unknown[]).map(line => JSON.stringify(line)).sort());

/** A line goes only with its record: what was edited has said all that it still has. */
function sayingOf(
  tx: Database,
  {fixed, fields, link, lines = {}}: Content,
  {entity, id}: {entity: Entity; id: string},
): Saying {
  const columns = sql.raw([...fixed, ...fields].join(', '));
  const [said] = tx.all<Saying>(
    sql`SELECT ${columns} FROM ${sql.identifier(entity)} WHERE id = ${id}`,
  );
  const ofLines = Object.entries(lines).flatMap(([table, [key, line]]) =>
    tx
      .values<[string, string]>(
        sql`SELECT ${sql.raw(key)}, ${sql.raw(line)} FROM ${sql.identifier(table)}
        WHERE ${sql.raw(link!)} = ${id} GROUP BY 1 ORDER BY min(rowid)`,
      )
      .map(([kind, lines]) => [`${table} ${kind}`, inOrder(lines)]),
  );
  return {...said, ...(Object.fromEntries(ofLines) as Saying)};
}

/** The same more of a material may be for another work on each device: then both have used it. */
function isUsedForEach(before: Saying, ours: Saying, theirs: Saying): boolean {
  const fields = Object.keys({...ours, ...theirs});
  const differ = (field: string) => ours[field] !== theirs[field];
  return (
    fields.some(field => field.startsWith('output_items ') && differ(field)) &&
    fields.some(
      field => field.startsWith('writeoffs ') && !differ(field) && ours[field] !== before[field],
    )
  );
}

interface Versions {
  entity: Entity;
  /** What both were made of. */
  old: string;
  stands: string;
  gives: string;
}

/** Gives the version that stands what only the other one says. */
export type Correction = (tx: Database, deps: ServiceDeps) => void;

/** Null where the two contradict each other. */
export function correctionOf(tx: Database, versions: Versions): Correction | null {
  const {entity, old, stands, gives} = versions;
  const content = CONTENTS[entity];
  // What was accepted from a crew may have been taken back and accepted anew, which is no correction.
  const accepted = [old, stands, gives].map(id => like(teamApplied.records, `%${id}%`));
  if (!content || hasAny(tx, teamApplied, or(...accepted))) return null;
  const [before, ours, theirs] = [old, stands, gives].map(id =>
    sayingOf(tx, content, {entity, id}),
  ) as [Saying, Saying, Saying];
  const isFixed = (field: string) =>
    before[field] === ours[field] && before[field] === theirs[field];
  const both = content.fixed.every(isFixed) && withBothChanges(before, ours, theirs);
  if (!both || isUsedForEach(before, ours, theirs)) return null;
  const fields = Object.keys({...before, ...both});
  const isSaid = fields.every(field => both[field] === ours[field]);
  return (tx, deps) => {
    if (!isSaid) content.correct(tx, stands, both, deps);
  };
}
