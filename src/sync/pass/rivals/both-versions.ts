import type {SQL} from 'drizzle-orm';
import {eq, like, or, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {findRow} from '#/db/find-row';
import {hasAny} from '#/db/has-rows';
import {outputItems, outputs} from '#/db/schema/ledger';
import {teamApplied} from '#/db/schema/team';
import type {Money} from '#/domain';
import {groupBy, totalQty} from '#/domain';
import {updatePurchase} from '#/ledger/buying/purchase-edits';
import type {Purchase, PurchaseLine} from '#/ledger/buying/purchases';
import type {CashInput} from '#/ledger/money/cash';
import {getCashOp, updateCashOp} from '#/ledger/money/cash';
import {usedForVolumes} from '#/ledger/output/corrected-material';
import type {WorkVolume} from '#/ledger/output/norm-material';
import {getOutputForEdit, takenMaterial, updateOutput} from '#/ledger/output/output-edits';
import type {Output} from '#/ledger/output/outputs';
import {linesByWork} from '#/ledger/prices/object-price-list';
import type {Entity} from '#/server/formats/team-records';
import type {Saying} from './both-changes';
import {withBothChanges} from './both-changes';

// Two devices may have made two versions of one record, each with another correction. The one that stands
// takes over what only the other one says, by an edit like any of the user's.

interface Content {
  fields: readonly string[];
  /** By table, what the record's lines say, each column by itself; `kind` tells them apart. */
  lines?: Record<string, (id: string) => SQL>;
  correct: (tx: Database, id: string, said: Saying, deps: ServiceDeps, before: Saying) => unknown;
}

const photosOf = (table: string, link: string) => (id: string) => sql`
  SELECT uri AS kind, 1 AS qty
  FROM ${sql.identifier(table)} WHERE ${sql.identifier(link)} = ${id} GROUP BY 1 ORDER BY min(rowid)`;

const CONTENTS: Partial<Record<Entity, Content>> = {
  outputs: {
    fields: ['object_id', 'work_date', 'note'],
    lines: {
      // Each object has a price list of its own: a work goes to another one at the price there.
      output_items: id => sql`
        SELECT work_type_id AS kind, qty,
          CASE WHEN item.price <> work.price OR work.deleted_at IS NOT NULL THEN item.price END AS price
        FROM output_items item JOIN object_works work ON work.id = object_work_id
        WHERE output_id = ${id} ORDER BY item.rowid`,
      // A form adds up what several lines have used of one material.
      writeoffs: id => sql`
        SELECT material_id AS kind, round(sum(qty), 3) AS qty
        FROM writeoffs WHERE output_id = ${id} GROUP BY 1 ORDER BY min(rowid)`,
      output_photos: photosOf('output_photos', 'output_id'),
    },
    correct(tx, id, said, deps, before) {
      const saved = getOutputForEdit(tx, id)!;
      const {work_date, note} = said as Pick<Output, 'work_date' | 'note'>;
      const used = materialIn(said, 'writeoffs');
      // What it has used besides was taken where it stood before the move, and goes along from there.
      const isTakenThere = used.some(({material_id, qty}) => {
        const taken = saved.writeoffs.filter(line => line.material_id === material_id);
        return qty > totalQty(taken);
      });
      const places = [...(isTakenThere ? [before.object_id] : []), said.object_id] as string[];
      let version = id;
      for (const object_id of new Set(places)) {
        const works = linesByWork(tx, object_id);
        const items = linesIn(said, 'output_items').map(({kind, qty, price}) => {
          return {object_work_id: works.get(kind) ?? '', qty, price: price ?? undefined};
        });
        const input = {
          ...{object_id, work_date, note, items},
          photo_uris: linesIn(said, 'output_photos').map(({kind}) => kind),
          writeoffs: takenMaterial({writeoffs: used, tools: saved.tools}),
          allow_removed_work_ids: items.map(line => line.object_work_id),
        };
        version = updateOutput(tx, version, input, deps);
      }
    },
  },
  purchases: {
    fields: ['object_id', 'is_customer_supplied', 'supplier', 'doc_date', 'no_document'],
    lines: {
      purchase_items: id => sql`
        SELECT material_id AS kind, qty, price
        FROM purchase_items WHERE purchase_id = ${id} ORDER BY rowid`,
      purchase_photos: photosOf('purchase_photos', 'purchase_id'),
      cash_ops: id => sql`SELECT DISTINCT kind, 1 AS qty FROM cash_ops WHERE purchase_id = ${id}`,
    },
    correct(tx, id, said, deps) {
      const {object_id, supplier, doc_date} = said as Pick<
        Purchase,
        'object_id' | 'supplier' | 'doc_date'
      >;
      const input = {
        ...{object_id, supplier, doc_date},
        is_customer_supplied: Boolean(said.is_customer_supplied),
        no_document: Boolean(said.no_document),
        items: materialIn(said, 'purchase_items') as PurchaseLine[],
        photo_uris: linesIn(said, 'purchase_photos').map(({kind}) => kind),
        cash_out: linesIn(said, 'cash_ops').length > 0,
      };
      updatePurchase(tx, id, input, deps);
    },
  },
  cash_ops: {
    fields: ['object_id', 'kind', 'category', 'amount', 'op_date', 'note', 'report_id'],
    correct: (tx, id, said, deps) =>
      updateCashOp(tx, id, {...getCashOp(tx, id), ...(said as Partial<CashInput>)}, deps),
  },
};

interface Line {
  kind: string;
  qty: number;
  price?: number | null;
}

function linesIn(said: Saying, table: string): Line[] {
  const lines = new Map<string, Line>();
  for (const [field, value] of Object.entries(said)) {
    const [of, column, kind] = field.split('\n') as [string, string, string];
    if (of !== table || value === null) continue;
    lines.set(kind, {...lines.get(kind), kind, [column]: value} as Line);
  }
  return [...lines.values()].flatMap(line =>
    typeof line.qty === 'string'
      ? (JSON.parse(line.qty) as string[]).map(one => JSON.parse(one) as Line)
      : line,
  );
}

const materialIn = (said: Saying, table: string) =>
  linesIn(said, table).map(({kind, ...line}) => ({...line, material_id: kind}));

/** Several lines of one kind are one field: nothing says which of them is which on the other device. */
function fieldsOf(table: string, kind: string, lines: readonly Line[]): [string, unknown][] {
  const all = JSON.stringify(lines.map(line => JSON.stringify(line)).sort());
  return Object.entries(lines[0]!).flatMap(([column, value]) =>
    column === 'kind' ? [] : [[[table, column, kind].join('\n'), lines.length > 1 ? all : value]],
  );
}

/** A line goes only with its record: what was edited has said all that it still has. */
function sayingOf(
  tx: Database,
  {fields, lines = {}}: Content,
  {entity, id}: {entity: Entity; id: string},
): Saying {
  const columns = sql.raw(fields.join(', '));
  const [said] = tx.all<Saying>(
    sql`SELECT ${columns} FROM ${sql.identifier(entity)} WHERE id = ${id}`,
  );
  const ofLines = Object.entries(lines).flatMap(([table, read]) =>
    [...groupBy(tx.all<Line>(read(id)), ({kind}) => kind)].flatMap(([kind, same]) =>
      fieldsOf(table, kind, same),
    ),
  );
  return {...said, ...Object.fromEntries(ofLines)};
}

/** The same more of a material may be for another work on each device: then both have used it. */
function isUsedForEach(before: Saying, ours: Saying, theirs: Saying): boolean {
  const fields = Object.keys({...ours, ...theirs});
  const differ = (field: string) => ours[field] !== theirs[field];
  return (
    fields.some(field => field.startsWith('output_items\nqty') && differ(field)) &&
    fields.some(
      field => field.startsWith('writeoffs\n') && !differ(field) && ours[field] !== before[field],
    )
  );
}

type Volumes = readonly WorkVolume[];

function volumesOf(tx: Database, outputId: string): Volumes {
  const {object_work_id, output_id, qty} = outputItems;
  return tx.select({object_work_id, qty}).from(outputItems).where(eq(output_id, outputId)).all();
}

function volumesIn(tx: Database, said: Saying): Volumes {
  const works = linesByWork(tx, said.object_id as string);
  return linesIn(said, 'output_items').map(({kind, qty}) => {
    return {object_work_id: works.get(kind) ?? '', qty};
  });
}

/** The material that the work takes for other volumes where that follows its norms. */
function usedByNorms(tx: Database, old: string, before: Saying, volumes: Volumes): Saying {
  const used = new Map(linesIn(before, 'writeoffs').map(({kind, qty}) => [kind, qty]));
  const now = usedForVolumes(tx, used, volumesOf(tx, old), volumes);
  const changed = [...now].filter(([id, qty]) => qty !== used.get(id));
  return Object.fromEntries(changed.map(([id, qty]) => [['writeoffs', 'qty', id].join('\n'), qty]));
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

/** The material of a version that has but followed its volumes, as it was before: nobody has corrected it. */
function untouched(
  tx: Database,
  {entity, old}: Versions,
  before: Saying,
  id: string,
  said: Saying,
): Saying {
  if (entity !== 'outputs') return {};
  const byNorms = Object.entries(usedByNorms(tx, old, before, volumesOf(tx, id)));
  const same = byNorms.flatMap(([field, qty]) => (said[field] === qty ? field : []));
  return Object.fromEntries(same.map(field => [field, before[field]]));
}

/**
 * What both versions say, or null where they contradict each other. Material that has but followed the volumes follows
 * those that are joined.
 */
function joinedSaying(
  tx: Database,
  versions: Versions,
  before: Saying,
  ours: Saying,
  theirs: Saying,
): Saying | null {
  const {old, stands, gives} = versions;
  const [ofOurs, ofTheirs] = [
    untouched(tx, versions, before, stands, ours),
    untouched(tx, versions, before, gives, theirs),
  ];
  const followed = {...ofOurs, ...ofTheirs};
  const [our, their] = [
    {...ours, ...ofOurs},
    {...theirs, ...ofTheirs},
  ];
  const both = withBothChanges(before, our, their);
  if (!both || isUsedForEach(before, our, their)) return null;
  const isLeft = (field: string) => field in followed && both[field] === before[field];
  if (!Object.keys(followed).some(isLeft)) return both;
  const byNorms = Object.entries(usedByNorms(tx, old, before, volumesIn(tx, both)));
  return {...both, ...Object.fromEntries(byNorms.filter(([field]) => isLeft(field)))};
}

/** Of the old record and its two versions. */
const sayingsOf = (tx: Database, content: Content, {entity, old, stands, gives}: Versions) =>
  [old, stands, gives].map(id => sayingOf(tx, content, {entity, id})) as [Saying, Saying, Saying];

/** By work, also of a version that has gone. */
const pricesIn = (tx: Database, outputId: string) =>
  new Map(
    tx.values<[string, Money]>(sql`
      SELECT work_type_id, item.price
      FROM output_items item JOIN object_works work ON work.id = object_work_id
      WHERE output_id = ${outputId}`),
  );

/**
 * Whether one version has corrected a price, and the other has taken the work to another object, where it costs what it
 * does there.
 */
export function leavesPrice(tx: Database, {entity, old, stands, gives}: Versions): boolean {
  if (entity !== 'outputs') return false;
  const placeOf = (id: string) => findRow(tx, outputs, id)?.object_id;
  const [stayed, moved] = placeOf(stands) === placeOf(old) ? [stands, gives] : [gives, stands];
  if (placeOf(stayed) === placeOf(moved)) return false;
  const others = [old, moved].map(id => pricesIn(tx, id));
  return [...pricesIn(tx, stayed)].some(([work, price]) =>
    others.every(prices => prices.has(work) && prices.get(work) !== price),
  );
}

/** Whether the version that stands has all that was corrected in the other one. */
export function saysAll(tx: Database, versions: Versions): boolean {
  const content = CONTENTS[versions.entity];
  if (!content || leavesPrice(tx, versions)) return false;
  const [before, ours, theirs] = sayingsOf(tx, content, versions);
  const their = {...theirs, ...untouched(tx, versions, before, versions.gives, theirs)};
  return Object.keys({...before, ...their}).every(field => {
    const [old, our, said] = [before, ours, their].map(one => one[field] ?? null);
    return said === old || said === our;
  });
}

/** Null where the two contradict each other. */
export function correctionOf(tx: Database, versions: Versions): Correction | null {
  const {entity, old, stands, gives} = versions;
  const content = CONTENTS[entity];
  // What was accepted from a crew may have been taken back and accepted anew, which is no correction.
  const accepted = [old, stands, gives].map(id => like(teamApplied.records, `%${id}%`));
  if (!content || hasAny(tx, teamApplied, or(...accepted))) return null;
  const [before, ours, theirs] = sayingsOf(tx, content, versions);
  const both = joinedSaying(tx, versions, before, ours, theirs);
  if (!both) return null;
  const fields = Object.keys({...before, ...both});
  const isSaid = fields.every(field => both[field] === ours[field]);
  return (tx, deps) => {
    if (!isSaid) content.correct(tx, stands, both, deps, before);
  };
}
